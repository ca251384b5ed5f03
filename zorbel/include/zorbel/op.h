/*! \file op.h
 *  \brief Operators, their registration and their attributes. */
#pragma once

#include <kestro/any.h>
#include <kestro/logging.h>
#include <kestro/registry.h>
#include <kestro/unique_name.h>
#include <zorbel/node.h>

#include <cstddef>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <typeinfo>
#include <utility>
#include <vector>

/*!
 * \brief Registers an operator while the library loads, or goes on with the registration of one.
 *
 *     ZORBEL_REGISTER_OP("square")
 *         .describe("The square of every element.")
 *         .set_attr<FInferShape>("FInferShape", ElemwiseShape<1, 1>)
 *         .set_attr<FInferType>("FInferType", ElemwiseType<1, 1>)
 *         .add_argument("data", "ndarray-or-symbol", "The values to square.");
 */
#define ZORBEL_REGISTER_OP(name)                                       \
  [[maybe_unused]] static zorbel::Op& KESTRO_UNIQUE_NAME(zorbel_op_) = \
      kestro::Registry<zorbel::Op>::Get()->__REGISTER_OR_GET__(name)

namespace zorbel {

template <typename T>
class OpMap;

/*!
 * \brief An operator that nodes can have; one object for each, as long as the process lives.
 *
 * Beyond the few fields below, whatever there is to know about an operator is an attribute: a value
 * under a name. op_attr_types.h lists the attributes that this library reads. Who reads one fetches
 * the table of all operators' values once; looking up an operator in it is cheap:
 *
 *     static const auto& infer_shape = Op::GetAttr<FInferShape>("FInferShape");
 *     if (infer_shape.count(node.attrs.op)) infer_shape[node.attrs.op](node.attrs, &in, &out);
 */
class Op : public kestro::RegEntryBase<Op> {
 public:
  /*! \brief The `num_inputs` of an operator that takes as many as it is given. */
  static constexpr uint32_t kAnyNumber = UINT32_MAX;

  uint32_t num_inputs = 1;
  uint32_t num_outputs = 1;
  /*! \brief If set, these tell the numbers for a node, in place of the two above. */
  std::function<uint32_t(const NodeAttrs& attrs)> num_outputs_fn;
  std::function<uint32_t(const NodeAttrs& attrs)> num_inputs_fn;
  /*! \brief If set, makes the parsed parameters of a node from its texts. */
  std::function<void(NodeAttrs* attrs)> attr_parse_fn;

  Op(const Op&) = delete;
  Op& operator=(const Op&) = delete;

  /*! \brief Operators are numbered from 0 in the order in which they were registered. */
  uint32_t index() const { return index_; }

  Op& set_num_inputs(uint32_t n) {
    num_inputs = n;
    return *this;
  }
  Op& set_num_inputs(std::function<uint32_t(const NodeAttrs& attrs)> fn) {
    num_inputs_fn = std::move(fn);
    return *this;
  }
  Op& set_num_outputs(uint32_t n) {
    num_outputs = n;
    return *this;
  }
  Op& set_num_outputs(std::function<uint32_t(const NodeAttrs& attrs)> fn) {
    num_outputs_fn = std::move(fn);
    return *this;
  }
  Op& set_attr_parse_fn(std::function<void(NodeAttrs* attrs)> fn) {
    attr_parse_fn = std::move(fn);
    return *this;
  }
  /*! \brief Makes the operator known under another name, too. */
  Op& add_alias(const std::string& alias);

  /*!
   * \brief Gives the operator an attribute.
   *
   * Of values at different levels the highest counts. Two values at one level are an error, and so
   * are values of different types, for whatever operators.
   */
  template <typename T>
  Op& set_attr(const std::string& attr_name, T value, int plevel = 10);

  /*! \brief Makes the operator a member of a group. */
  Op& include(const std::string& group_name);
  /*! \brief Calls a function once for each member of a group, those included later as well. */
  static void AddGroupTrigger(const std::string& group_name, std::function<void(Op*)> trigger);

  /*! \brief The operator of this name or alias, which must exist. */
  static const Op* Get(const std::string& name);
  /*! \brief The values of an attribute. The table never moves, so callers keep the reference. */
  template <typename T>
  static const OpMap<T>& GetAttr(std::string_view name);

 private:
  friend class kestro::Registry<Op>;
  Op();

  /*! \brief Calls a function with the OpMap of an attribute, empty at first, under a lock. */
  static void UpdateAttrMap(const std::string& attr_name,
                            const std::function<void(kestro::any* map)>& updater);

  uint32_t index_;
};

/*! \brief The values of one attribute. Variables, which have no operator, have none. */
template <typename T>
class OpMap {
 public:
  size_t count(const Op* op) const {
    return op != nullptr && op->index() < data_.size() && data_[op->index()].second != 0;
  }
  /*! \brief The operator's value, which must exist. */
  const T& operator[](const Op* op) const {
    CHECK(op != nullptr);
    const uint32_t idx = op->index();
    CHECK(idx < data_.size() && data_[idx].second)
        << "Attribute " << attr_name_ << " has not been registered for Operator " << op->name;
    return data_[idx].first;
  }
  T get(const Op* op, const T& default_value) const {
    return count(op) ? data_[op->index()].first : default_value;
  }

 private:
  friend class Op;
  explicit OpMap(const std::string& attr_name) : attr_name_(attr_name) {}

  std::string attr_name_;
  /*! \brief The value and its level for each operator, by index. Level 0: there is no value. */
  std::vector<std::pair<T, int>> data_;
};

template <typename T>
Op& Op::set_attr(const std::string& attr_name, T value, int plevel) {
  CHECK_GT(plevel, 0) << "plevel in set_attr must be greater than 0";
  UpdateAttrMap(attr_name, [&](kestro::any* pmap) {
    if (pmap->empty()) *pmap = OpMap<T>(attr_name);
    CHECK(pmap->type() == typeid(OpMap<T>))
        << "Attribute " << attr_name << " of operator " << name
        << " is registered as inconsistent types previously " << pmap->type().name() << " current "
        << typeid(OpMap<T>).name();
    auto& data = kestro::get<OpMap<T>>(*pmap).data_;
    if (data.size() <= index_) data.resize(index_ + 1);
    auto& p = data[index_];
    CHECK(p.second != plevel) << "Attribute " << attr_name << " of operator " << name
                              << " is already registered with same plevel=" << plevel;
    if (p.second < plevel) p = {std::move(value), plevel};
  });
  return *this;
}

template <typename T>
const OpMap<T>& Op::GetAttr(std::string_view name) {
  const std::string attr_name(name);
  const OpMap<T>* map = nullptr;
  UpdateAttrMap(attr_name, [&](kestro::any* pmap) {
    if (pmap->empty()) *pmap = OpMap<T>(attr_name);
    map = &kestro::get<OpMap<T>>(*pmap);
  });
  return *map;
}

}  // namespace zorbel
