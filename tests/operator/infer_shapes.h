/*! \file infer_shapes.h
 *  \brief What a layer infers from shapes that no array could have: those with unknown parts. */
#pragma once

#include <quorvel/operator.h>

#include <memory>
#include <sstream>
#include <string>
#include <vector>

using quorvel::Shapes;

/*! \brief A layer with parameters like "kernel=(2,2) num_filter=8". */
inline std::unique_ptr<quorvel::OperatorProperty> MakeLayer(const char* name,
                                                            const std::string& params) {
  quorvel::OperatorProperty::KwArgs kwargs;
  std::istringstream words(params);
  for (std::string key, value; std::getline(words >> std::ws, key, '=') >> value;) {
    kwargs.emplace_back(key, value);
  }
  std::unique_ptr<quorvel::OperatorProperty> layer(quorvel::OperatorProperty::Create(name));
  layer->Init(kwargs);
  return layer;
}

/*! \brief The shapes of all inputs and then all outputs. Those that are left out were unknown. */
inline Shapes InferShapes(const char* name, const std::string& params, Shapes in, Shapes out = {}) {
  const auto layer = MakeLayer(name, params);
  in.resize(layer->ListArguments().size());
  out.resize(layer->ListOutputs().size());
  Shapes aux(layer->ListAuxiliaryStates().size());
  layer->InferShape(&in, &out, &aux);
  in.insert(in.end(), out.begin(), out.end());
  return in;
}
