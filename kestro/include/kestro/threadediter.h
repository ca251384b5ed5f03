/*!
 * \file threadediter.h
 * \brief An iterator whose items are made ahead of their use, on a thread of their own.
 */
#pragma once

#include <kestro/data.h>
#include <kestro/logging.h>
#include <kestro/process.h>

#include <condition_variable>
#include <cstddef>
#include <deque>
#include <exception>
#include <functional>
#include <mutex>
#include <thread>
#include <utility>

namespace kestro {

/*!
 * \brief Fills cells ahead of the consumer, who gets them in order and gives them back for reuse.
 *
 * What the functions of Init throw reaches the consumer: Next throws it once the cells from before
 * are used up, and again until a BeforeFirst succeeds.
 */
template <typename DType>
class ThreadedIter : public DataIter<DType> {
 public:
  ThreadedIter() = default;
  ~ThreadedIter() override { Destroy(); }
  ThreadedIter(const ThreadedIter&) = delete;
  ThreadedIter& operator=(const ThreadedIter&) = delete;

  /*! \brief Bounds the number of cells besides those that the consumer holds; 8 at first. */
  void set_max_capacity(size_t max_capacity) { max_capacity_ = max_capacity; }

  /*!
   * \brief Starts the producer.
   * \param next fills a cell, which it makes with `new` when it gets null; false at the end.
   * \param beforefirst goes back to the first item.
   */
  void Init(std::function<bool(DType**)> next, std::function<void()> beforefirst = NotImplemented) {
    producer_sig_ = kProduce;
    produce_end_ = false;
    error_ = nullptr;
    producer_ = StartThread([this, next = std::move(next), beforefirst = std::move(beforefirst)] {
      std::unique_lock<std::mutex> lock(mutex_);
      while (producer_sig_ != kDestroy) {
        if (producer_sig_ == kBeforeFirst) {
          Reset(&lock, beforefirst);
        } else if (!produce_end_ && (queue_.size() < max_capacity_ || !free_cells_.empty())) {
          Produce(&lock, next);
        } else {
          producer_cond_.wait(lock);
        }
      }
    });
  }

  /*! \brief Takes the next cell, which is the caller's until Recycle; false at the end. */
  bool Next(DType** out) {
    std::unique_lock<std::mutex> lock(mutex_);
    if (producer_sig_ == kDestroy) return false;
    CHECK(producer_sig_ == kProduce)
        << "Make sure you call BeforeFirst not inconcurrent with Next!";
    consumer_cond_.wait(lock, [this] { return !queue_.empty() || produce_end_; });
    if (queue_.empty()) {
      if (error_) std::rethrow_exception(error_);
      return false;
    }
    *out = queue_.front();
    queue_.pop_front();
    producer_cond_.notify_one();
    return true;
  }

  /*! \brief Gives a cell back and sets the pointer to null. */
  void Recycle(DType** inout) {
    std::lock_guard<std::mutex> lock(mutex_);
    free_cells_.push_back(std::exchange(*inout, nullptr));
    producer_cond_.notify_one();
  }

  bool Next() override {
    if (out_data_) Recycle(&out_data_);
    return Next(&out_data_);
  }

  const DType& Value() const override {
    CHECK(out_data_) << "Calling Value at beginning or end?";
    return *out_data_;
  }

  void BeforeFirst() override {
    std::unique_lock<std::mutex> lock(mutex_);
    if (out_data_) free_cells_.push_back(std::exchange(out_data_, nullptr));
    if (producer_sig_ == kDestroy) return;
    CHECK(producer_sig_ == kProduce);
    producer_sig_ = kBeforeFirst;
    producer_cond_.notify_one();
    consumer_cond_.wait(lock, [this] { return producer_sig_ != kBeforeFirst; });
    if (reset_error_) std::rethrow_exception(std::exchange(reset_error_, nullptr));
  }

  /*! \brief Whether the producer was told to end; one that takes long for a cell asks meanwhile. */
  bool Stopping() {
    std::lock_guard<std::mutex> lock(mutex_);
    return producer_sig_ == kDestroy;
  }

  /*! \brief Ends the producer and deletes all cells but those that the consumer took. */
  void Destroy() {
    {
      std::lock_guard<std::mutex> lock(mutex_);
      producer_sig_ = kDestroy;
      producer_cond_.notify_one();
    }
    if (producer_.joinable()) producer_.join();
    for (std::deque<DType*>* cells : {&free_cells_, &queue_}) {
      for (DType* cell : *cells) delete cell;
      cells->clear();
    }
    delete std::exchange(out_data_, nullptr);
  }

  static void NotImplemented() { LOG(FATAL) << "BeforeFirst is not supported"; }

 private:
  enum Signal { kProduce, kBeforeFirst, kDestroy };
  using Lock = std::unique_lock<std::mutex>;

  // Both functions get the lock held, let it go while the owner's function runs, and return with
  // it.
  void Produce(Lock* lock, const std::function<bool(DType**)>& next) {
    DType* cell = nullptr;
    if (!free_cells_.empty()) {
      cell = free_cells_.front();
      free_cells_.pop_front();
    }
    lock->unlock();
    try {
      const bool more = next(&cell);
      lock->lock();
      produce_end_ = !more;
      CHECK(cell || produce_end_);
      if (cell) (more ? queue_ : free_cells_).push_back(cell);
    } catch (...) {
      if (!lock->owns_lock()) lock->lock();
      delete cell;
      produce_end_ = true;
      error_ = std::current_exception();
    }
    consumer_cond_.notify_all();
  }

  void Reset(Lock* lock, const std::function<void()>& beforefirst) {
    lock->unlock();
    std::exception_ptr error;
    try {
      beforefirst();
    } catch (...) {
      error = std::current_exception();
    }
    lock->lock();
    free_cells_.insert(free_cells_.end(), queue_.begin(), queue_.end());
    queue_.clear();
    produce_end_ = error != nullptr;
    error_ = reset_error_ = error;
    if (producer_sig_ == kBeforeFirst) producer_sig_ = kProduce;
    consumer_cond_.notify_all();
  }

  std::thread producer_;
  std::mutex mutex_;
  std::condition_variable producer_cond_;
  std::condition_variable consumer_cond_;
  Signal producer_sig_ = kProduce;
  size_t max_capacity_ = 8;
  /*! \brief No further cell comes until a reset, because of error_ if there is one. */
  bool produce_end_ = false;
  std::exception_ptr error_;
  /*! \brief The failure of the reset that BeforeFirst is waiting for. */
  std::exception_ptr reset_error_;
  std::deque<DType*> queue_;
  std::deque<DType*> free_cells_;
  DType* out_data_ = nullptr;
};

}  // namespace kestro
