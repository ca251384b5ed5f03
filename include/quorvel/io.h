/*!
 * \file io.h
 * \brief Data iterators, which bring training data from files into arrays batch by batch.
 */
#pragma once

#include <kestro/data.h>
#include <kestro/parameter.h>
#include <kestro/registry.h>
#include <quorvel/ndarray.h>
#include <quorvel/tensor_blob.h>

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace quorvel {

/*!
 * \brief One stage on the way from files to batches; it owns the stage below it.
 *
 * After Init it stands before the first item. An item belongs to the stage and is overwritten by
 * the next one.
 */
template <typename DType>
class IIterator : public kestro::DataIter<DType> {
 public:
  /*!
   * \brief Called once, before anything else.
   * \param kwargs the parameters of all stages: each takes its own and passes the whole list on.
   */
  virtual void Init(const kestro::parameter::KeyValues& kwargs) = 0;
  /*!
   * \brief Tells where the first blob of the next item would be copied to. A stage that computes
   *  that blob may do so there, if it fits.
   */
  virtual void OfferMemory(const TBlob& blob) {}
};

/*! \brief One example: views of its data, its label and whatever else it has. */
struct DataInst {
  uint32_t index = 0;
  Blobs data;
  /*! \brief Free for stages of your own; ours leave it as it is, and no batch has it. */
  std::string extra_data;
};

/*! \brief A batch as callers get it. */
struct DataBatch {
  /*! \brief The data, the labels and whatever else the examples have. */
  std::vector<NDArray> data;
  /*! \brief The number of each example within the data, zeros where the iterator does not count. */
  std::vector<uint64_t> index;
  /*! \brief How many examples at the end only fill the batch up. */
  int num_batch_padd = 0;
  /*! \brief Free for iterators of your own; ours leave it empty. */
  std::string extra_data;
};

/*! \brief A data iterator in the registry, where callers find it by name. */
struct DataIteratorReg
    : kestro::FunctionRegEntryBase<DataIteratorReg,
                                   std::function<std::unique_ptr<IIterator<DataBatch>>()>> {};

}  // namespace quorvel
