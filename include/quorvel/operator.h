/*! \file operator.h
 *  \brief The two interfaces of a layer: what it is, and the object that runs it. */
#pragma once

#include <kestro/registry.h>
#include <quorvel/op_attr_types.h>

#include <functional>
#include <map>
#include <string>
#include <utility>
#include <vector>

namespace quorvel {

/*! \brief How a call of an operator completes; what Operator::exec_type returns. */
enum OpExecKind {
  /*! \brief The work is finished when the call returns. */
  kExecSync,
  /*! \brief It calls OpContext::async_on_complete when it is done, and may be destroyed before. */
  kExecAsync,
  /*! \brief Like kExecSync, for a copy between devices, which runs alone since it may wait. */
  kExecCrossDeviceCopy
};

/*! \brief A layer at work, made for one device and one set of input shapes and types. */
class Operator {
 public:
  virtual ~Operator() = default;
  /*! \brief Computes the outputs, each by its request; may change the auxiliary states. */
  virtual void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
                       const Blobs& out_data, const Blobs& aux_states) = 0;
  /*!
   * \brief Computes the gradients of the arguments, each by its request.
   *
   * Of `out_grad`, `in_data` and `out_data` only those blobs are filled that the property's
   * DeclareBackwardDependency names.
   */
  virtual void Backward(const OpContext& ctx, const Blobs& out_grad, const Blobs& in_data,
                        const Blobs& out_data, const Requests& req, const Blobs& in_grad,
                        const Blobs& aux_states);
  virtual OpExecKind exec_type() const { return kExecSync; }
};

/*! \brief A configured layer: its names, shapes, types and needs, and the maker of its Operator. */
class OperatorProperty {
 public:
  using KwArgs = std::vector<std::pair<std::string, std::string>>;

  virtual ~OperatorProperty() = default;
  virtual void Init(const KwArgs& kwargs) = 0;
  virtual std::map<std::string, std::string> GetParams() const = 0;

  virtual std::vector<std::string> ListArguments() const { return {"data"}; }
  virtual std::vector<std::string> ListOutputs() const { return {"output"}; }
  /*! \brief Inputs that the layer itself updates, such as moving statistics. */
  virtual std::vector<std::string> ListAuxiliaryStates() const { return {}; }
  virtual int NumOutputs() const { return static_cast<int>(ListOutputs().size()); }
  /*! \brief How many of the first outputs a user sees; only these receive gradients. */
  virtual int NumVisibleOutputs() const { return NumOutputs(); }

  /*! \brief Fills in what follows from what is known; false while that is not enough. A shape
   *  without dimensions and a dimension 0 are unknown. */
  virtual bool InferShape(Shapes* in_shape, Shapes* out_shape, Shapes* aux_shape) const = 0;
  /*! \brief The same for element types, -1 being unknown. The default is float32 only. */
  virtual bool InferType(Types* in_type, Types* out_type, Types* aux_type) const;

  /*! \brief Whether both passes store their results even when asked to add them. */
  virtual bool AlwaysStores() const { return false; }
  /*!
   * \brief Whether an argument has a gradient; a label has none. Backward passes zeros on for it
   *  by the request, but a caller's own array for that gradient is left alone.
   */
  virtual bool HasGradient(size_t argument) const { return true; }
  /*! \brief See TAcceptsEmptyInputs. */
  virtual bool AcceptsEmptyInputs() const { return false; }

  virtual OperatorProperty* Copy() const = 0;
  virtual Operator* CreateOperator(Context ctx) const = 0;
  /*! \brief Refuses what a caller can get wrong about the inputs, and makes the operator for them.
   */
  virtual Operator* CreateOperatorEx(Context ctx, Shapes* in_shape, Types* in_type) const;
  /*! \brief The name that the layer is registered under. */
  virtual std::string TypeString() const = 0;

  virtual std::vector<ResourceRequest> ForwardResource(const Shapes& in_shape) const { return {}; }
  virtual std::vector<ResourceRequest> BackwardResource(const Shapes& in_shape) const { return {}; }

  /*!
   * \brief Selects, from numbers that stand for arrays, those that Backward reads, in its order.
   *
   * The fewer it names, the sooner their memory serves others.
   */
  virtual std::vector<int> DeclareBackwardDependency(const std::vector<int>& out_grad,
                                                     const std::vector<int>& in_data,
                                                     const std::vector<int>& out_data) const;
  /*! \brief Pairs (argument, output) that may share memory. */
  virtual std::vector<std::pair<int, void*>> ForwardInplaceOption(
      const std::vector<int>& in_data, const std::vector<void*>& out_data) const {
    return {};
  }
  /*! \brief Pairs (something that Backward reads, argument gradient) that may share memory. */
  virtual std::vector<std::pair<int, void*>> BackwardInplaceOption(
      const std::vector<int>& out_grad, const std::vector<int>& in_data,
      const std::vector<int>& out_data, const std::vector<void*>& in_grad) const {
    return {};
  }

  /*! \brief The caller's objects for what Backward reads, in the order it declares. */
  template <typename T>
  std::vector<T> BackwardInputs(const std::vector<T>& out_grad, const std::vector<T>& in_data,
                                const std::vector<T>& out_data) const {
    std::vector<T> all;
    std::vector<int> numbers[3];
    const std::vector<T>* given[3] = {&out_grad, &in_data, &out_data};
    for (int i = 0; i < 3; ++i) {
      for (const T& object : *given[i]) {
        numbers[i].push_back(static_cast<int>(all.size()));
        all.push_back(object);
      }
    }
    std::vector<T> selected;
    for (int i : DeclareBackwardDependency(numbers[0], numbers[1], numbers[2])) {
      CHECK(0 <= i && i < static_cast<int>(all.size()))
          << TypeString() << " declares a backward dependency that does not exist";
      selected.push_back(all[i]);
    }
    return selected;
  }

  /*! \brief A new property of the layer registered under `type_name`; the caller owns it. */
  static OperatorProperty* Create(const char* type_name);
};

/*! \brief A registered layer: its documentation and the maker of its property. */
struct OperatorPropertyReg
    : public kestro::FunctionRegEntryBase<OperatorPropertyReg, std::function<OperatorProperty*()>> {
  /*! \brief The parameter that holds the number of inputs, for layers that take any number. */
  std::string key_var_num_args;

  OperatorPropertyReg& set_key_var_num_args(const std::string& key) {
    key_var_num_args = key;
    return *this;
  }
  /*! \brief Fails unless the property calls itself what it is registered as. */
  OperatorPropertyReg& check_name();
};

}  // namespace quorvel
