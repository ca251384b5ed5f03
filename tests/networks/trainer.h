/*!
 * \file trainer.h
 * \brief What it takes to train a network through the C interface: binding, first weights and an
 *  optimizer.
 *
 * The tests of this folder make their own data and are judged on data that they have not learned
 * from. They run alike every time; --gtest_random_seed=N gives them other data and first weights.
 */
#pragma once

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>
#include <numeric>
#include <random>

#include "c_api/c_api_testing.h"

using Floats = std::vector<float>;

/*! \brief A test with random numbers. */
class Networks : public ::testing::Test {
 protected:
  /*! \brief A whole number from `least` to `most`. */
  int Draw(int least, int most) { return std::uniform_int_distribution(least, most)(random_); }
  float Gaussian(float deviation) { return std::normal_distribution(0.0f, deviation)(random_); }

  std::mt19937 random_{static_cast<uint32_t>(GTEST_FLAG_GET(random_seed))};
};

// ---- Symbols ----

/*! \brief An operator that brings no weights, and so needs no name of its own. */
inline Symbol Apply(const char* op, const std::vector<QVSymbolHandle>& inputs,
                    const Params& params = {}) {
  return Symbol::Make(op, op, inputs, params);
}

inline Symbol Relu(const Symbol& x) { return Apply("Activation", {x}, {{"act_type", "relu"}}); }

/*! \brief A convolution of 3x3 that divides height and width by its stride, rounding up. */
inline Symbol Convolve(const std::string& name, const Symbol& x, int filters,
                       const char* stride = "(1,1)") {
  return Symbol::Make("Convolution", name.c_str(), {x},
                      {{"kernel", "(3,3)"},
                       {"pad", "(1,1)"},
                       {"stride", stride},
                       {"num_filter", std::to_string(filters).c_str()}});
}

inline Symbol Output(const Symbol& symbol, uint32_t index) {
  QVSymbolHandle output = nullptr;
  EXPECT_OK(QVSymbolGetOutput(symbol, index, &output));
  return Symbol(output);
}

// ---- Arrays ----

inline size_t Size(const Shape& shape) {
  return std::accumulate(shape.begin(), shape.end(), size_t{1}, std::multiplies());
}

inline Array Zeros(const Shape& shape, int device = 0) {
  QVNDArrayHandle handle = nullptr;
  EXPECT_OK(QVNDArrayCreate(shape.data(), shape.size(), QV_CPU, device, 0, &handle));
  const Floats zeros(Size(shape));
  EXPECT_OK(QVNDArraySyncCopyFromCPU(handle, zeros.data(), zeros.size()));
  return Array(handle);
}

inline void Fill(const Array& array, const Floats& values) {
  EXPECT_OK(QVNDArraySyncCopyFromCPU(array, values.data(), values.size()));
}

/*! \brief The share of the rows of `scores` whose greatest stands where their label says. */
inline double Accuracy(const Floats& scores, const Floats& labels) {
  const size_t classes = scores.size() / labels.size();
  double right = 0;
  for (size_t i = 0; i < labels.size(); ++i) {
    const float* row = &scores[i * classes];
    right += std::max_element(row, row + classes) - row == labels[i];
  }
  return right / labels.size();
}

// ---- Training ----

/*! \brief A symbol bound to arrays. Every argument that is not an input is a weight. */
class Network {
 public:
  using Arrays = std::map<std::string, Array>;
  using Shapes = std::map<std::string, Shape>;

  /*! \param host A network whose weights, and whose memory for values in between, this one uses. */
  Network(const Symbol& symbol, const Shapes& input_shapes, int device = 0,
          const Network* host = nullptr) {
    const Shapes shapes = InferShapes(symbol, input_shapes);
    const auto add = [&](Arrays& arrays, const std::string& name) -> QVNDArrayHandle {
      return arrays.emplace(name, Zeros(shapes.at(name), device)).first->second;
    };
    std::vector<QVNDArrayHandle> args, grads, aux;
    for (const std::string& name : symbol.List(QVSymbolListArguments)) {
      const bool is_input = input_shapes.count(name);
      args.push_back(is_input ? add(inputs, name)
                     : host   ? host->weights.at(name)
                              : add(weights, name));
      grads.push_back(is_input ? nullptr : add(gradients, name));
    }
    for (const std::string& name : symbol.List(QVSymbolListAuxiliaryStates)) {
      aux.push_back(host ? host->states.at(name) : add(states, name));
    }
    const std::vector<uint32_t> requests(args.size(), QV_GRAD_WRITE);
    QVExecutorHandle executor = nullptr;
    EXPECT_OK(QVExecutorBindEX(symbol, QV_CPU, device, 0, nullptr, nullptr, nullptr, args.size(),
                               args.data(), grads.data(), requests.data(), aux.size(), aux.data(),
                               host ? host->executor_.get() : nullptr, &executor));
    executor_.reset(executor);
  }

  /*! \brief Draws weights that keep the size of a signal from layer to layer. Biases stay 0. */
  void Initialize(std::mt19937& random) const {
    for (const auto& [name, weight] : weights) {
      const Shape shape = weight.shape();
      Floats values(Size(shape));
      if (shape.size() > 1) {
        std::normal_distribution normal(0.0f, std::sqrt(1.0f * shape[0] / values.size()));
        for (float& value : values) value = normal(random);
      } else if (name.find("_gamma") != std::string::npos) {
        values.assign(values.size(), 1);
      }
      Fill(weight, values);
    }
  }

  /*! \brief Queues both passes. All outputs must be losses, or pass no gradient on. */
  void FindGradients() const {
    EXPECT_OK(QVExecutorForward(executor_.get(), true));
    EXPECT_OK(QVExecutorBackward(executor_.get(), 0, nullptr));
  }

  /*! \brief The first output for the present inputs. */
  Floats Predict() const {
    EXPECT_OK(QVExecutorForward(executor_.get(), false));
    uint32_t count = 0;
    QVNDArrayHandle* handles = nullptr;
    EXPECT_OK(QVExecutorOutputs(executor_.get(), &count, &handles));
    const std::vector<Array> outputs(handles, handles + count);
    return outputs.at(0).values();
  }

  Arrays inputs, weights, gradients, states;

 private:
  /*! \brief The shapes of all arguments and auxiliary states. */
  static Shapes InferShapes(const Symbol& symbol, const Shapes& known) {
    std::vector<const char*> keys;
    std::vector<uint32_t> offsets = {0}, dims;
    for (const auto& [name, shape] : known) {
      keys.push_back(name.c_str());
      dims.insert(dims.end(), shape.begin(), shape.end());
      offsets.push_back(dims.size());
    }
    struct {
      std::vector<std::string> names;
      uint32_t count = 0;
      const uint32_t *ndims = nullptr, **dims = nullptr;
    } args{symbol.List(QVSymbolListArguments)}, outs, aux{symbol.List(QVSymbolListAuxiliaryStates)};
    int complete = 0;
    EXPECT_OK(QVSymbolInferShape(symbol, keys.size(), keys.data(), offsets.data(), dims.data(),
                                 &args.count, &args.ndims, &args.dims, &outs.count, &outs.ndims,
                                 &outs.dims, &aux.count, &aux.ndims, &aux.dims, &complete));
    EXPECT_TRUE(complete);
    Shapes shapes;
    for (const auto& found : {args, aux}) {
      for (uint32_t i = 0; i < found.count; ++i) {
        shapes[found.names[i]] = Shape(found.dims[i], found.dims[i] + found.ndims[i]);
      }
    }
    return shapes;
  }

  Owner executor_{nullptr, {QVExecutorFree}};
};

/*! \brief The optimizer, with a learning rate that falls to 0 over the given number of steps. */
class Adam {
 public:
  Adam(double rate, int steps) : rate_(rate), steps_(steps) {}

  /*! \brief Queues the next step of one weight. */
  void Update(const std::string& name, const Array& weight, const Array& gradient) {
    auto& [mean, variance, step] = states_.try_emplace(name, weight.shape()).first->second;
    const double rate = rate_ * (steps_ - step) / steps_;
    ++step;
    // Both averages start from 0, and the operator leaves it to its caller to make up for that.
    const double correction = std::sqrt(1 - std::pow(0.999, step)) / (1 - std::pow(0.9, step));
    EXPECT_OK(InvokeInto("adam_update", {weight, gradient, mean, variance}, weight,
                         {{"lr", std::to_string(rate * correction).c_str()}}));
  }

  /*! \brief Queues the next step of all weights. */
  void Update(const Network::Arrays& weights, const Network::Arrays& gradients) {
    for (const auto& [name, weight] : weights) Update(name, weight, gradients.at(name));
  }

 private:
  struct State {
    explicit State(const Shape& shape) : mean(Zeros(shape)), variance(Zeros(shape)) {}
    Array mean, variance;
    int step = 0;
  };

  double rate_;
  int steps_;
  std::map<std::string, State> states_;
};
