/*! \file layer.h
 *  \brief A layer at work, without engine and graph around it. */
#pragma once

#include <quorvel/operator.h>
#include <quorvel/resource.h>

#include <algorithm>
#include <memory>
#include <string>
#include <vector>

namespace quorvel {

/*! \brief A layer for float32, with arrays for everything that it reads and writes. */
class Layer {
 public:
  /*! \brief Takes the shape of the first input, and of as many more as cannot be inferred. */
  Layer(const std::string& name, const OperatorProperty::KwArgs& params, const TShape& data,
        const Shapes& more = {}) {
    const std::unique_ptr<OperatorProperty> layer(OperatorProperty::Create(name.c_str()));
    layer->Init(params);
    Shapes in(layer->ListArguments().size()), out(layer->ListOutputs().size()), aux;
    in[0] = data;
    std::copy(more.begin(), more.end(), in.begin() + 1);
    layer->InferShape(&in, &out, &aux);
    std::vector<int> types(in.size(), vexil::kFloat32);
    operator_.reset(layer->CreateOperatorEx({}, &in, &types));
    inputs_ = MakeBlobs(in);
    input_grads_ = MakeBlobs(in);
    outputs_ = MakeBlobs(out);
    output_grads_ = MakeBlobs(out);
    states_ = MakeBlobs(aux);
    const auto request = [](const std::vector<ResourceRequest>& requests) {
      OpContext ctx;
      ctx.is_train = true;
      for (const auto& r : requests)
        ctx.requested.push_back(ResourceManager::Get()->Request({}, r));
      return ctx;
    };
    forward_ = request(layer->ForwardResource(in));
    backward_ = request(layer->BackwardResource(in));
  }

  /*! \brief Gives each element of an input the value `element(its index)`. */
  template <typename F>
  void Fill(size_t input, F element) {
    const TBlob& blob = inputs_[input];
    for (size_t i = 0, size = blob.Size(); i < size; ++i) blob.dptr<float>()[i] = element(i);
  }

  void Forward() {
    operator_->Forward(forward_, inputs_, Requests(outputs_.size(), kWriteTo), outputs_, states_);
  }
  void Backward() {
    operator_->Backward(backward_, output_grads_, inputs_, outputs_,
                        Requests(inputs_.size(), kWriteTo), input_grads_, states_);
  }

 private:
  Blobs MakeBlobs(const Shapes& shapes) {
    Blobs blobs;
    for (const TShape& shape : shapes) {
      arrays_.emplace_back(shape.Size(), 0.1f);
      blobs.emplace_back(arrays_.back().data(), shape, vexil::cpu::kDevMask, vexil::kFloat32);
    }
    return blobs;
  }

  std::unique_ptr<Operator> operator_;
  std::vector<std::vector<float>> arrays_;
  Blobs inputs_, input_grads_, outputs_, output_grads_, states_;
  OpContext forward_, backward_;
};

}  // namespace quorvel
