/*!
 * \file thread_local.h
 * \brief One instance of a type for each thread, kept until the process exits.
 */
#pragma once

#include <memory>
#include <mutex>
#include <utility>
#include <vector>

namespace kestro {

/*!
 * \brief Gives every thread its own T, made when the thread first asks for it. The instances
 *  outlive their threads, and are never destroyed: threads may use them while the process exits.
 */
template <typename T>
class ThreadLocalStore {
 public:
  static T* Get() {
    static thread_local T* ptr = nullptr;
    if (ptr == nullptr) ptr = Create();
    return ptr;
  }

  static ThreadLocalStore* Singleton() {
    static auto* const inst = new ThreadLocalStore;
    return inst;
  }

 private:
  ThreadLocalStore() = default;

  static T* Create() {
    auto instance = std::make_unique<T>();
    ThreadLocalStore* store = Singleton();
    const std::lock_guard<std::mutex> lock(store->instances_mutex_);
    store->instances_.push_back(std::move(instance));
    return store->instances_.back().get();
  }

  std::mutex instances_mutex_;
  std::vector<std::unique_ptr<T>> instances_;
};

}  // namespace kestro
