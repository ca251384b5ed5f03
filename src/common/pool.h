/*!
 * \file pool.h
 * \brief Memory for small objects that are made and freed at a high rate, often by two threads.
 */
#pragma once

#include <cstddef>
#include <new>
#include <utility>

namespace quorvel::common {

/*!
 * \brief A block that starts on a cache line of its own.
 *
 * The memory of freed blocks serves later ones of about the same size; it never goes back to the
 * system, so that objects may still be made and freed while the process exits.
 */
void* PoolAllocate(size_t size);
/*! \brief Frees a block of PoolAllocate, on any thread. */
void PoolFree(void* block, size_t size);

/*! \brief Makes an object in a block that has `extra` more bytes behind it. */
template <typename T, typename... Args>
T* PoolNew(size_t extra, Args&&... args) {
  static_assert(std::is_nothrow_constructible_v<T, Args...>);
  return new (PoolAllocate(sizeof(T) + extra)) T(std::forward<Args>(args)...);
}

template <typename T>
void PoolDelete(T* object, size_t extra) {
  object->~T();
  PoolFree(object, sizeof(T) + extra);
}

}  // namespace quorvel::common
