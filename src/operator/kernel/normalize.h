/*! \file normalize.h
 *  \brief What batch normalisation and instance normalisation have in common. */
#pragma once

#include <string>
#include <vector>

#include "operator/common/layer.h"

namespace quorvel {
namespace op {

enum NormalizationInputs { kData, kGamma, kBeta };
enum NormalizationOutputs { kOut, kMean, kVar };

/*!
 * \brief Channels that are normalised each by a mean and a variance of its own.
 *
 *     output = (data - mean) / sqrt(var + eps) * gamma + beta
 *
 * The data are images of channels of neighbouring elements.
 */
struct Normalization {
  /*! \brief The extents of the data. If there are no elements, `images` is 0, and `positions` is
   * not. */
  size_t images, channels, positions;
  /*! \brief The length of gamma and beta. If there are more channels, they take them in turn. */
  size_t scales;
  float eps;
  /*! \brief One for each channel. */
  float *mean, *var;

  /*! \brief Computes the output; with `measure`, first the mean and the variance of the data. */
  void Forward(bool measure, const Blobs& in_data, OpReqType req, const TBlob& out) const;
  /*!
   * \brief Computes the gradients of all inputs.
   *
   * With `measured`, mean and variance count as functions of the data. `space` has room for two
   * values of each channel.
   */
  void Backward(bool measured, const TBlob& out_grad, const Blobs& in_data, const OpReqType* req,
                const Blobs& in_grad, float* space) const;
};

/*! \brief The base of the two layers' properties. */
template <typename Layer, typename Param>
class NormalizationProperty : public InPlace<LayerProperty<Layer, Param>> {
 public:
  std::vector<std::string> ListArguments() const override { return {"data", "gamma", "beta"}; }
  std::vector<std::string> ListOutputs() const override { return {"output", "mean", "var"}; }

  std::vector<ResourceRequest> BackwardResource(const Shapes& in_shape) const override {
    return {ResourceRequest::kTempSpace};
  }
  std::vector<int> DeclareBackwardDependency(const std::vector<int>& out_grad,
                                             const std::vector<int>& in_data,
                                             const std::vector<int>& out_data) const override {
    return {out_grad[0], out_data[kMean], out_data[kVar], in_data[kData], in_data[kGamma]};
  }
};

}  // namespace op
}  // namespace quorvel
