/*! \file storage.h
 *  \brief Storage, the one source of the memory behind arrays and workspaces. */
#pragma once

#include <quorvel/base.h>

#include <cstddef>
#include <memory>

namespace quorvel {

/*! \brief Gives out blocks of memory by device. Its members may be called on any thread. */
class Storage {
 public:
  /*! \brief A block. Whoever holds the handle gives it back, once. */
  struct Handle {
    void* dptr = nullptr;
    /*! \brief The bytes that were asked for. */
    size_t size = 0;
    Context ctx;
  };

  virtual ~Storage() = default;
  /*! \brief Throws std::bad_alloc if there is not enough memory. */
  virtual Handle Alloc(size_t size, Context ctx) = 0;
  virtual void Free(Handle handle) = 0;
  /*! \brief Free without keeping the block for later requests. */
  virtual void DirectFree(Handle handle) = 0;

  /*! \brief The storage of the process, made on first use. */
  static Storage* Get();
  /*! \brief The same as a shared pointer. The storage lasts as long as the process. */
  static std::shared_ptr<Storage> _GetSharedRef();
};

}  // namespace quorvel
