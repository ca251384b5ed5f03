/*! \file kernel.h
 *  \brief The kernel of an operator, without engine and graph around it. */
#pragma once

#include <quorvel/ndarray.h>
#include <quorvel/op_attr_types.h>
#include <zorbel/op.h>

#include <algorithm>
#include <string>
#include <unordered_map>
#include <vector>

namespace quorvel {

/*! \brief Runs the kernel of an operator on float32 arrays, which hold ones until they are filled.
 */
class Kernel {
 public:
  /*! \brief The first output has the shape `out`, and so have the others unless `rest` is given. */
  Kernel(const char* op, std::unordered_map<std::string, std::string> params, const Shapes& in,
         const TShape& out, const TShape& rest = {})
      : compute_(zorbel::Op::GetAttr<FCompute>("FCompute<cpu>")[zorbel::Op::Get(op)]) {
    node_.attrs.op = zorbel::Op::Get(op);
    node_.attrs.dict = std::move(params);
    if (node_.attrs.op->attr_parse_fn) node_.attrs.op->attr_parse_fn(&node_.attrs);
    for (const TShape& shape : in) inputs_.push_back(MakeBlob(shape));
    for (size_t i = 0; i < node_.num_outputs(); ++i) {
      outputs_.push_back(MakeBlob(i == 0 || rest.ndim() == 0 ? out : rest));
    }
    req.assign(outputs_.size(), kWriteTo);
    ctx_.requested = {ResourceManager::Get()->Request({}, ResourceRequest::kTempSpace)};
  }
  template <typename F>
  void Fill(size_t input, F next) {
    std::generate_n(inputs_[input].dptr<float>(), inputs_[input].Size(), next);
  }
  void operator()() const { compute_(node_.attrs, ctx_, inputs_, req, outputs_); }

  Requests req;

 private:
  TBlob MakeBlob(const TShape& shape) {
    const TBlob blob = arrays_.emplace_back(shape, Context()).data();
    std::fill_n(blob.dptr<float>(), blob.Size(), 1.0f);
    return blob;
  }

  const FCompute& compute_;
  zorbel::Node node_;
  OpContext ctx_;
  /*! \brief Aligned and paged as operators find their arrays, which plain vectors are not. */
  std::vector<NDArray> arrays_;
  Blobs inputs_, outputs_;
};

}  // namespace quorvel
