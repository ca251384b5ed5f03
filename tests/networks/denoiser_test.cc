// An encoder and a decoder learn to free discs from noise, by a loss that the library doesn't have.

#include "networks/trainer.h"

namespace {

// Odd sides do not survive halving and doubling, so the decoder must crop.
constexpr uint32_t kBatch = 16, kHeight = 17, kWidth = 21;
constexpr int kSteps = 400;

/*!
 * \brief The loss sqrt((data - label)^2 + 0.1), as a binding would supply it. Like the library's
 *  own losses it gives its data out, and starts the backward pass.
 */
namespace robust_loss {

const char *arguments[] = {"data", "label", nullptr}, *outputs[] = {"output", nullptr},
           *states[] = {nullptr};

bool List(char*** names, void* list) {
  *names = static_cast<char**>(list);
  return true;
}

bool InferShape(int count, int* ndims, unsigned** shapes, void*) {
  std::fill_n(ndims, count, ndims[0]);
  std::fill_n(shapes, count, shapes[0]);
  return true;
}

bool DeclareDependencies(const int*, const int* inputs, const int*, int* count, int** deps, void*) {
  static thread_local int needed[2];
  std::copy_n(inputs, 2, needed);
  *count = 2;
  *deps = needed;
  return true;
}

// A pass may queue operators and return, as this one does...
bool Forward(int size, QVNDArrayHandle* handles, int*, const int*, bool, void*) {
  const std::vector<Array> arrays(handles, handles + size);
  const Array &data = arrays[0], &output = arrays[2];
  return InvokeInto("_copy", {data}, output) == 0;
}

// ...or wait for the values and compute by itself. Nothing here asks it to add to a gradient.
bool Backward(int size, QVNDArrayHandle* handles, int*, const int*, bool, void*) {
  const std::vector<Array> arrays(handles, handles + size);
  const Floats data = arrays[0].values(), label = arrays[1].values();
  Floats gradient(data.size());
  for (size_t i = 0; i < data.size(); ++i) {
    const float error = data[i] - label[i];
    gradient[i] = error / std::sqrt(error * error + 0.1f) / data.size();
  }
  return QVNDArraySyncCopyFromCPU(arrays[3], gradient.data(), gradient.size()) == 0;
}

bool Create(const char*, int, unsigned**, int*, int*, CustomOpInfo* out, void*) {
  out->forward = Forward;
  out->backward = Backward;
  return true;
}

bool Describe(const char*, int, const char**, const char**, CustomOpPropInfo* out) {
  out->list_arguments = out->list_outputs = out->list_auxiliary_states = List;
  out->p_list_arguments = arguments;
  out->p_list_outputs = outputs;
  out->p_list_auxiliary_states = states;
  out->infer_shape = InferShape;
  out->declare_backward_dependency = DeclareDependencies;
  out->create_operator = Create;
  return true;
}

}  // namespace robust_loss

Symbol CropLike(const Symbol& x, const Symbol& model) {
  return Apply("Crop", {x, model}, {{"num_args", "2"}});
}

Symbol EncoderAndDecoder() {
  const Symbol noisy = Symbol::Variable("noisy");
  const Symbol half = Relu(Convolve("half", noisy, 8, "(2,2)"));        // 9x11
  const Symbol quarter = Relu(Convolve("quarter", half, 16, "(2,2)"));  // 5x6
  Symbol x = Symbol::Make(
      "Deconvolution", "widen", {quarter},  // 10x12
      {{"kernel", "(4,4)"}, {"stride", "(2,2)"}, {"pad", "(1,1)"}, {"num_filter", "8"}});
  x = Relu(CropLike(x, half));
  x = Apply("UpSampling", {x}, {{"scale", "2"}, {"sample_type", "nearest"}, {"num_args", "1"}});
  x = Convolve("restore", CropLike(x, noisy), 1);
  return Apply("Custom", {x, Symbol::Variable("clean")}, {{"op_type", "robust_loss"}});
}

double SquaredDistance(const Floats& a, const Floats& b) {
  double sum = 0;
  for (size_t i = 0; i < a.size(); ++i) sum += (a[i] - b[i]) * (a[i] - b[i]);
  return sum;
}

class Denoiser : public Networks {
 protected:
  /*! \brief Fills the inputs with a disc in each image. */
  void Feed(const Network& net) {
    Floats clean, noisy;
    for (uint32_t i = 0; i < kBatch; ++i) {
      const int row = Draw(2, kHeight - 3), column = Draw(2, kWidth - 3), radius = Draw(4, 7);
      for (int y = 0; y < int{kHeight}; ++y) {
        for (int x = 0; x < int{kWidth}; ++x) {
          clean.push_back((y - row) * (y - row) + (x - column) * (x - column) < radius * radius);
          noisy.push_back(clean.back() + Gaussian(0.5));
        }
      }
    }
    Fill(net.inputs.at("clean"), clean);
    Fill(net.inputs.at("noisy"), noisy);
  }
};

}  // namespace

TEST_F(Denoiser, LearnsByACustomLoss) {
  static const int registered = QVCustomOpRegister("robust_loss", robust_loss::Describe);
  EXPECT_OK(registered);
  const Shape shape = {kBatch, 1, kHeight, kWidth};
  const Network net(EncoderAndDecoder(), {{"noisy", shape}, {"clean", shape}});
  net.Initialize(random_);
  Adam adam(0.01, kSteps);
  for (int step = 0; step < kSteps && !HasFailure(); ++step) {
    Feed(net);
    net.FindGradients();
    adam.Update(net.weights, net.gradients);
  }

  Feed(net);
  const Floats clean = net.inputs.at("clean").values(), noisy = net.inputs.at("noisy").values();
  Fill(net.inputs.at("clean"), Floats(clean.size()));  // no peeking
  EXPECT_LT(SquaredDistance(net.Predict(), clean), 0.15 * SquaredDistance(noisy, clean));
}
