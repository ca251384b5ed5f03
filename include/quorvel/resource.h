/*! \file resource.h
 *  \brief Workspace and random numbers for kernels. */
#pragma once

#include <kestro/logging.h>
#include <quorvel/base.h>
#include <quorvel/engine.h>
#include <vexil/tensor.h>

#include <cstddef>
#include <cstdint>
#include <memory>

namespace vexil {
class Random;
}

namespace quorvel {

/*! \brief What an operator asks for before it runs. */
struct ResourceRequest {
  enum Type : int32_t {
    /*! \brief A random generator. */
    kRandom,
    /*! \brief Memory that keeps its content only while the operation runs. */
    kTempSpace
  };

  Type type = kTempSpace;

  ResourceRequest() = default;
  ResourceRequest(Type type) : type(type) {}  // NOLINT: the type is all there is to a request
};

/*!
 * \brief A granted request. Copies stand for the same generator or workspace, which lasts until the
 *  last of them is gone: an executor may outlive the thread that has bound it.
 *
 * An operation that uses a resource lists its variable among those it writes, so that the engine
 * lets one operation at a time have it.
 */
struct Resource {
  ResourceRequest req;
  engine::Var* var = nullptr;
  /*! \brief Which of the workspaces it is. */
  int32_t id = 0;
  std::shared_ptr<void> ptr_;

  /*! \brief The generator. It draws numbers of every element type. */
  vexil::Random* get_random() const {
    CHECK_EQ(req.type, ResourceRequest::kRandom);
    return static_cast<vexil::Random*>(ptr_.get());
  }
  /*! \brief Workspace for so many elements. The next call may move it. */
  template <typename DType>
  DType* get_space(size_t size) const {
    CHECK_EQ(req.type, ResourceRequest::kTempSpace);
    return static_cast<DType*>(get_space_internal(size * sizeof(DType)));
  }
  /*! \brief The same in the shape of a tensor. */
  template <typename Device, int ndim, typename DType>
  vexil::Tensor<Device, ndim, DType> get_space_typed(const vexil::Shape<ndim>& shape,
                                                     vexil::Stream<Device>* stream) const {
    return {get_space<DType>(shape.Size()), shape, stream};
  }
  /*! \brief A second workspace beside that one, always in the memory of the host. */
  template <int ndim, typename DType>
  vexil::Tensor<vexil::cpu, ndim, DType> get_host_space_typed(
      const vexil::Shape<ndim>& shape) const {
    return {static_cast<DType*>(get_host_space_internal(shape.Size() * sizeof(DType))), shape};
  }

  void* get_space_internal(size_t size) const;
  void* get_host_space_internal(size_t size) const;
};

/*! \brief Grants the requests of one thread. */
class ResourceManager {
 public:
  virtual ~ResourceManager() = default;
  virtual Resource Request(Context ctx, const ResourceRequest& req) = 0;
  /*! \brief Starts the random numbers of this thread's operations anew, in the order of pushes. */
  virtual void SeedRandom(uint32_t seed) = 0;

  /*! \brief The manager of the calling thread, made on first use. */
  static ResourceManager* Get();
};

}  // namespace quorvel
