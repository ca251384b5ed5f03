/*!
 * \file comm.h
 * \brief Communicators, which sum the arrays of a key for a store and hand its value out.
 */
#pragma once

#include <quorvel/ndarray.h>

#include <cstddef>
#include <map>
#include <unordered_map>
#include <vector>

namespace quorvel::kvstore {

/*! \brief The buffers and the checks. Where a sum lies and who computes it is left open. */
class Comm {
 public:
  virtual ~Comm() = default;

  /*! \brief Fixes the shape of the sums of a key; otherwise its first sum does. */
  void Init(int key, const TShape& shape) { entries_[key].shape = shape; }
  /*!
   * \brief The only source itself, or else the key's merge buffer, which will receive their sum.
   *  If it refuses the sources, it has changed nothing.
   */
  NDArray Reduce(int key, const std::vector<NDArray>& src, int priority);
  void Broadcast(const NDArray& src, const std::vector<NDArray*>& dst, int priority) const;

 protected:
  struct BufferEntry {
    TShape shape;
    /*! \brief Made when it is first needed, and anew when sums get another element type. */
    NDArray merged;
    /*! \brief For sources of another element type, by position; the others are read in place. */
    std::vector<NDArray> copies;
  };

  /*! \brief The device for the buffers of a key, whose entry exists. */
  virtual Context Place(int key, const std::vector<NDArray>& src) = 0;
  /*! \brief Pushes the sum of arrays that are like `merged` in shape and element type. */
  virtual void Sum(const std::vector<NDArray>& terms, NDArray* merged, int priority) const = 0;

  std::unordered_map<int, BufferEntry> entries_;
};

/*! \brief Sums on the engine's priority workers, beside the computation of further gradients. */
class CommCPU : public Comm {
 public:
  CommCPU();

 private:
  Context Place(int key, const std::vector<NDArray>& src) override { return Context(); }
  void Sum(const std::vector<NDArray>& terms, NDArray* merged, int priority) const override;

  const int reduction_threads_;
  /*! \brief Arrays of fewer elements are summed by one thread. */
  const size_t bigarray_bound_;
};

/*! \brief Spreads the keys over the devices of the first sum, so that each has as much to do. */
class CommDevice : public Comm {
 private:
  struct Device {
    Context ctx;
    size_t elements = 0;
  };

  Context Place(int key, const std::vector<NDArray>& src) override;
  void Sum(const std::vector<NDArray>& terms, NDArray* merged, int priority) const override;
  void InitMergeBuffer(const std::vector<NDArray>& src);
  void PlaceOnLeastLoaded(int key);

  /*! \brief By their ids; empty until the first sum. */
  std::map<int, Device> devices_;
  std::unordered_map<int, Context> places_;
};

}  // namespace quorvel::kvstore
