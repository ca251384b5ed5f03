/*!
 * \file thread_local.h
 * \brief One instance of a type for each thread.
 */
#pragma once

#include <kestro/logging.h>
#include <pthread.h>

#include <memory>

namespace kestro {

/*!
 * \brief Gives every thread its own T, made when the thread first asks for it, and destroyed when
 *  the thread ends.
 *
 * Unlike those of a thread_local object, the instances of threads that run when the process exits
 * are never destroyed: these threads may use them until the end.
 */
template <typename T>
class ThreadLocalStore {
 public:
  static T* Get() {
    T*& mine = Mine();
    if (mine == nullptr) mine = Create();
    return mine;
  }

 private:
  static T*& Mine() {
    static thread_local T* mine = nullptr;
    return mine;
  }

  static T* Create() {
    static const pthread_key_t key = [] {
      pthread_key_t key;
      CHECK_EQ(pthread_key_create(&key, Destroy), 0);
      return key;
    }();
    auto instance = std::make_unique<T>();
    CHECK_EQ(pthread_setspecific(key, instance.get()), 0);
    return instance.release();
  }

  static void Destroy(void* instance) {
    // What runs after this, on the thread's way out, gets a new one.
    Mine() = nullptr;
    delete static_cast<T*>(instance);
  }
};

}  // namespace kestro
