// Whole training steps, each beside the time that its matrix products alone take.
#include <benchmark/benchmark.h>
#include <quorvel/c_api.h>
#include <quorvel/executor.h>
#include <vexil/blas.h>
#include <zorbel/op.h>

#include <memory>

namespace quorvel {
namespace {

using zorbel::Op;
using zorbel::Symbol;
using Params = std::unordered_map<std::string, std::string>;

// Adds one operator to a network. Only the input called data is connected; inputs such as weights
// are left open and show up later in the list of names that Trainer reads.
Symbol Layer(const char* op, const char* name, const Symbol& data, const Params& params) {
  uint32_t count;
  const char** names;
  // As a static it runs on the first call only, and it has to come before Op::Get below. The count
  // and names it fills in are not used.
  static const int listed = QVListAllOpNames(&count, &names);  // makes the layers known
  CHECK_EQ(listed, 0);
  return Symbol::CreateFunctor(Op::Get(op), params)({}, {{"data", &data}}, name);
}

Symbol Dense(const char* name, const Symbol& data, const char* units) {
  return Layer("FullyConnected", name, data, {{"num_hidden", units}});
}
Symbol Relu(const Symbol& data) { return Layer("Activation", "", data, {{"act_type", "relu"}}); }
Symbol ConvolveAndPool(const char* name, const Symbol& data, const char* filters) {
  // The kernel of 5 without padding takes 4 off each side length, and the pooling halves the rest:
  // 28 becomes 24, then 12.
  const Symbol output =
      Relu(Layer("Convolution", name, data, {{"kernel", "(5,5)"}, {"num_filter", filters}}));
  return Layer("Pooling", "", output,
               {{"kernel", "(2,2)"}, {"stride", "(2,2)"}, {"pool_type", "max"}});
}

/*! \brief A network that ends in a loss, and the momentum of its weights. */
class Trainer {
 public:
  // Infers the shapes of all inputs from that of data alone, then creates a value, a gradient and
  // a momentum for each input and binds them to an executor.
  Trainer(const Symbol& output, const TShape& data) {
    const Symbol net = Layer("SoftmaxOutput", "softmax", output, {});
    const std::vector<std::string> names = net.ListInputNames(Symbol::kAllInputs);
    std::vector<uint32_t> dims(data.begin(), data.end());
    // The shapes of all keys lie in one array, and key k owns the dimensions from offsets[k] to
    // offsets[k + 1]. With a single key, that is all of dims.
    const uint32_t offsets[] = {0, data.ndim()};
    const char* key = "data";
    uint32_t size, ignored;
    const uint32_t *ndims, *ignored_ndims, **shapes, **ignored_shapes;
    int complete;
    // Of the three groups of shapes that come back, only the first, that of the inputs, is used.
    // Its order has to match names, since both are read with the same index below.
    CHECK_EQ(QVSymbolInferShape(const_cast<Symbol*>(&net), 1, &key, offsets, dims.data(), &size,
                                &ndims, &shapes, &ignored, &ignored_ndims, &ignored_shapes,
                                &ignored, &ignored_ndims, &ignored_shapes, &complete),
             0);
    Requests requests;
    for (uint32_t i = 0; i < size; ++i) {
      // Everything except the data and the labels is trained, biases included.
      const bool is_weight = names[i] != "data" && names[i] != "softmax_label";
      // All three lists grow for every input, even those without a gradient, so that one index
      // fits them all.
      for (std::vector<NDArray>* arrays : {&args_, &grads_, &momenta_}) {
        arrays->emplace_back(TShape(shapes[i], shapes[i] + ndims[i]), Context());
        // Weights start at 0.01; data, labels, gradients and momenta start at zero.
        arrays->back() = arrays == &args_ && i > 0 && is_weight ? 0.01f : 0.0f;
      }
      requests.push_back(is_weight ? kWriteTo : kNullOp);
      if (is_weight) weights_.push_back(i);
    }
    // The executor works on the arrays in args_ and grads_, which Step then updates in place.
    executor_.reset(Executor::Bind(net, Context(), {}, args_, grads_, requests, {}));
  }

  // The order matters: Backward needs the results of Forward, and the update needs the gradients
  // of Backward. No gradients are passed to Backward because the network ends in its own loss.
  void Step() {
    executor_->Forward(true);
    executor_->Backward({});
    static const char *const keys[] = {"lr", "momentum"}, *const values[] = {"0.01", "0.9"};
    static const Op* const update = Op::Get("sgd_mom_update");
    for (uint32_t i : weights_) {
      const QVNDArrayHandle inputs[] = {&args_[i], &grads_[i], &momenta_[i]};
      // The output is the weight array itself. Passing it with a count of 1 makes the operator
      // write there instead of creating a new array.
      QVNDArrayHandle output = &args_[i], *outputs = &output;
      int count = 1;
      CHECK_EQ(
          QVImperativeInvoke(const_cast<Op*>(update), 3, inputs, &count, &outputs, 2, keys, values),
          0);
    }
  }

 private:
  std::vector<NDArray> args_, grads_, momenta_;
  // Indices into the three lists of the inputs that are trained.
  std::vector<uint32_t> weights_;
  // Declared last and therefore destroyed first, while the arrays it was bound to still exist.
  std::unique_ptr<Executor> executor_;
};

void Train(benchmark::State& state, const Symbol& output, const TShape& data) {
  Trainer trainer(output, data);
  // As a training loop that looks at its loss now and then.
  while (state.KeepRunningBatch(16)) {
    // KeepRunningBatch counts 16 iterations at once, so the loop must do exactly 16 steps for the
    // time per step to be right.
    for (int i = 0; i < 16; ++i) trainer.Step();
    // Steps may only be queued when Step returns. Waiting inside the loop puts their work into the
    // measured time.
    Engine::Get()->WaitForAll();
  }
}

struct Product {
  // Describes a product of rows x inner and inner x columns, done count times, once for each image
  // if count is not 1.
  size_t rows, columns, inner, count;
};

/*! \brief The forward product, the gradient of the weights, and that of the input if it is asked.
 */
template <typename Gemm>
void Multiply(const Product& p, bool input_grad, Gemm gemm, const float* a, const float* b,
              float* out) {
  // The second matrix is stored as columns x inner, like the weights of a layer, and is transposed
  // here.
  gemm(false, true, p.rows, p.columns, p.inner, a, p.inner, b, p.inner, false, out, p.columns, 1);
  // Now a stands for the gradient of the output, rows x columns. Transposed and multiplied by the
  // rows x inner input, it gives columns x inner.
  gemm(true, false, p.columns, p.inner, p.rows, a, p.columns, b, p.inner, false, out, p.inner, 1);
  if (!input_grad) return;
  gemm(false, false, p.rows, p.inner, p.columns, a, p.columns, b, p.inner, false, out, p.inner, 1);
}

void RunProducts(benchmark::State& state, const std::vector<Product>& products) {
  // All products read the same two arrays, as only the time counts. 2^22 floats are enough for the
  // largest demand, 64 images with 64 * 400 + 32 * 400 = 38,400 floats each, or 2,457,600.
  const std::vector<float> a(1 << 22, 0.01f), b = a;
  std::vector<float> out = a;
  for (auto _ : state) {
    for (const Product& p : products) {
      // The first layer reads the data itself, which needs no gradient; it is recognised by its
      // address.
      const bool input_grad = &p != products.data();
      if (p.count == 1) {
        Multiply(p, input_grad, vexil::ParallelGemm<float>, a.data(), b.data(), out.data());
        continue;
      }
      // One for each image.
      const size_t size = p.rows * std::max(p.columns, p.inner) + p.columns * p.inner;
      // The three results of one image overwrite each other, and each fits into size floats. Every
      // image has its own stretch of out, so threads do not collide.
      kestro::ParallelFor(p.count, 1, [&](size_t begin, size_t end) {
        for (size_t i = begin; i < end; ++i) {
          Multiply(p, input_grad, vexil::Gemm<float>, a.data(), b.data(), &out[i * size]);
        }
      });
    }
  }
}

void BM_TrainConvolutions(benchmark::State& state) {
  Symbol net = ConvolveAndPool("conv1", Symbol::CreateVariable("data"), "16");
  net = ConvolveAndPool("conv2", net, "32");
  Train(state, Dense("full2", Relu(Dense("full1", net, "128")), "10"), {64, 1, 28, 28});
}
BENCHMARK(BM_TrainConvolutions)->UseRealTime();

void BM_ProductsOfConvolutions(benchmark::State& state) {
  // The sizes follow from the network above. In conv1, 24 * 24 = 576 positions meet 16 filters of
  // 5 * 5 * 1 = 25 weights, in conv2 8 * 8 = 64 positions meet 32 filters of 5 * 5 * 16 = 400. The
  // last pooling leaves 4 * 4 * 32 = 512 inputs for full1. Change both together.
  RunProducts(state, {{576, 16, 25, 64}, {64, 32, 400, 64}, {64, 128, 512, 1}, {64, 10, 128, 1}});
}
BENCHMARK(BM_ProductsOfConvolutions)->UseRealTime();

void BM_TrainDense(benchmark::State& state) {
  Symbol net = Relu(Dense("full1", Symbol::CreateVariable("data"), "1024"));
  net = Relu(Dense("full2", net, "1024"));
  Train(state, Dense("full3", net, "10"), {100, 784});
}
BENCHMARK(BM_TrainDense)->UseRealTime();

void BM_ProductsOfDense(benchmark::State& state) {
  // One product for each layer of BM_TrainDense, with 100 samples as rows: 784 inputs to 1024,
  // 1024 to 1024, and 1024 to 10.
  RunProducts(state, {{100, 1024, 784, 1}, {100, 1024, 1024, 1}, {100, 10, 1024, 1}});
}
BENCHMARK(BM_ProductsOfDense)->UseRealTime();

}  // namespace
}  // namespace quorvel
