/*!
 * \file lazy_alloc_array.h
 * \brief One object for each device id, made when it is first asked for.
 */
#pragma once

#include <kestro/logging.h>
#include <kestro/process.h>

#include <array>
#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

namespace quorvel::common {

/*! \brief Owns its objects until it is destroyed. Looking up a small id takes no lock. */
template <typename T>
class LazyAllocArray {
 public:
  LazyAllocArray() = default;
  LazyAllocArray(const LazyAllocArray&) = delete;
  LazyAllocArray& operator=(const LazyAllocArray&) = delete;

  /*! \brief The object of an id; `creator` returns a new one as a std::unique_ptr<T>. */
  template <typename Creator>
  T* Get(int index, const Creator& creator) {
    CHECK_GE(index, 0) << "there is no such device";
    if (static_cast<size_t>(index) < known_.size()) {
      if (T* object = known_[index].load(std::memory_order_acquire)) return object;
    }
    const std::lock_guard<std::mutex> lock(mutex_);
    std::unique_ptr<T>& object = objects_[index];
    if (object == nullptr) object = creator();
    if (static_cast<size_t>(index) < known_.size()) {
      known_[index].store(object.get(), std::memory_order_release);
    }
    return object.get();
  }

  /*! \brief Calls a function with every object made so far. Meanwhile there may come others. */
  template <typename Function>
  void ForEach(const Function& function) {
    std::vector<T*> all;
    {
      const std::lock_guard<std::mutex> lock(mutex_);
      for (const auto& [index, object] : objects_) all.push_back(object.get());
    }
    for (T* object : all) {
      if (object != nullptr) function(object);
    }
  }

  /*! \brief Is empty from now on. The objects are left as they are. */
  void Forget() {
    const std::lock_guard<std::mutex> lock(mutex_);
    for (auto& [index, object] : objects_) object.release();
    objects_.clear();
    for (std::atomic<T*>& object : known_) object = nullptr;
  }

 private:
  kestro::HeldAtFork<std::mutex> mutex_;
  /*! \brief Callers choose the ids, so memory must not grow with their size. */
  std::map<int, std::unique_ptr<T>> objects_;
  std::array<std::atomic<T*>, 16> known_{};
};

}  // namespace quorvel::common
