/*! \file run_layer.h
 *  \brief A layer for float32 without engine and graph, for requests that no table can make. */
#pragma once

#include <quorvel/operator.h>
#include <quorvel/resource.h>

#include <list>
#include <memory>
#include <vector>

#include "operator/check_operators.h"
#include "testing.h"

class RunLayer {
 public:
  using Arrays = std::vector<std::vector<float>>;
  /*! \brief What all outputs and gradients hold before a pass. */
  static constexpr float kPreset = 7;

  RunLayer(const char* name, const quorvel::OperatorProperty::KwArgs& params,
           const std::vector<Values>& inputs)
      : layer_(quorvel::OperatorProperty::Create(name)) {
    layer_->Init(params);
    for (const Values& input : inputs) {
      in_shape_.emplace_back(input.shape.begin(), input.shape.end());
      inputs_.push_back(Blob(in_shape_.back(), {input.data.begin(), input.data.end()}));
    }
    quorvel::Types types(inputs.size(), vexil::kFloat32);
    quorvel::Shapes aux_shape;
    layer_->InferShape(&in_shape_, &out_shape_, &aux_shape);
    operator_.reset(layer_->CreateOperatorEx({}, &in_shape_, &types));
    outputs_ = Preset(out_shape_);
    ctx_.requested = {quorvel::ResourceManager::Get()->Request({}, {})};
  }

  /*! \brief Returns all outputs, the hidden ones too. */
  Arrays Forward(quorvel::OpReqType req = quorvel::kWriteTo) {
    outputs_ = Preset(out_shape_);
    operator_->Forward(ctx_, inputs_, std::vector(outputs_.size(), req), outputs_, {});
    return Get(outputs_);
  }
  /*! \brief Returns the gradients of the inputs, where those of the outputs are kPreset. */
  Arrays Backward() {
    const Blobs grads = Preset(in_shape_);
    operator_->Backward(ctx_, Preset(out_shape_), inputs_, outputs_,
                        std::vector(grads.size(), quorvel::kWriteTo), grads, {});
    return Get(grads);
  }

  /*! \brief Expects the visible outputs to be added or left alone, and the others to be stored. */
  void ExpectRequestsObeyed() {
    SCOPED_TRACE(layer_->TypeString());
    Arrays added = Forward(), skipped = added;
    for (int i = 0; i < layer_->NumVisibleOutputs(); ++i) {
      for (float& x : added[i]) x += kPreset;
      for (float& x : skipped[i]) x = kPreset;
    }
    EXPECT_EQ(Forward(quorvel::kAddTo), added);
    EXPECT_EQ(Forward(quorvel::kNullOp), skipped);
  }

 private:
  using Blobs = quorvel::Blobs;

  quorvel::TBlob Blob(const quorvel::TShape& shape, std::vector<float> values) {
    memory_.push_back(std::move(values));
    return {memory_.back().data(), shape, vexil::cpu::kDevMask, vexil::kFloat32};
  }
  Blobs Preset(const quorvel::Shapes& shapes) {
    Blobs blobs;
    for (const auto& shape : shapes)
      blobs.push_back(Blob(shape, std::vector(shape.Size(), kPreset)));
    return blobs;
  }
  static Arrays Get(const Blobs& blobs) {
    Arrays arrays;
    for (const auto& b : blobs) arrays.emplace_back(b.dptr<float>(), b.dptr<float>() + b.Size());
    return arrays;
  }

  std::unique_ptr<quorvel::OperatorProperty> layer_;
  std::unique_ptr<quorvel::Operator> operator_;
  quorvel::Shapes in_shape_, out_shape_;
  std::list<std::vector<float>> memory_;
  Blobs inputs_, outputs_;
  quorvel::OpContext ctx_;
};
