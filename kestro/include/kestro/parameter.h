/*!
 * \file parameter.h
 * \brief Structs of documented parameters, filled from texts.
 *
 * \code
 *  struct ClipParam : kestro::Parameter<ClipParam> {
 *    float a_min, a_max;
 *    KESTRO_DECLARE_PARAMETER(ClipParam) {
 *      KESTRO_DECLARE_FIELD(a_min).set_default(0).describe("The least value.");
 *      KESTRO_DECLARE_FIELD(a_max).describe("The greatest value.");
 *    }
 *  };
 *  param.Init(pairs_of_key_and_value);
 * \endcode
 */
#pragma once

#include <kestro/logging.h>
#include <kestro/optional.h>

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <iosfwd>
#include <map>
#include <memory>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

/*! \brief Heads the function that declares the fields of a parameter struct. */
#define KESTRO_DECLARE_PARAMETER(Struct)              \
  static constexpr const char* kStructName = #Struct; \
  void __DECLARE__(kestro::parameter::ParamManagerSingleton<Struct>* manager)

/*! \brief Declares a data member as a parameter of the same name; setters may be chained. */
#define KESTRO_DECLARE_FIELD(member) this->DECLARE(manager, #member, member)

namespace kestro {

/*! \brief The error of a parameter that is unknown, missing, malformed or out of bounds. */
struct ParamError : Error {
  using Error::Error;
};

/*! \brief The documentation of one parameter. */
struct ParamFieldInfo {
  std::string name;
  std::string type;
  /*! \brief The type with whether the parameter is required, or else its default. */
  std::string type_info_str;
  std::string description;
};

/*! \brief How messages and documentation call a type of parameter; specialise it for others. */
template <typename T>
inline constexpr const char* kTypeName = "";
template <>
inline constexpr const char* kTypeName<int> = "int";
template <>
inline constexpr const char* kTypeName<uint32_t> = "int (non-negative)";
template <>
inline constexpr const char* kTypeName<uint64_t> = "long (non-negative)";
template <>
inline constexpr const char* kTypeName<float> = "float";
template <>
inline constexpr const char* kTypeName<double> = "double";
template <>
inline constexpr const char* kTypeName<bool> = "boolean";
template <>
inline constexpr const char* kTypeName<std::string> = "string";
template <>
inline constexpr const char* kTypeName<optional<int>> = "int or None";

namespace parameter {

/*! \brief Reads, checks, prints and documents one field of a parameter struct. */
class FieldAccessEntry {
 public:
  virtual ~FieldAccessEntry() = default;

  /*! \brief The functions below get the address of the struct that the field is part of. */
  virtual void SetDefault(void* head) const = 0;
  virtual void Set(void* head, const std::string& value) const;
  virtual void Check(const void* head) const {}
  std::string GetStringValue(const void* head) const;
  virtual ParamFieldInfo GetFieldInfo() const;

 protected:
  virtual void Read(std::istream& is, void* head) const = 0;
  virtual void Print(std::ostream& os, const void* head) const = 0;
  virtual void PrintDefaultValueString(std::ostream& os) const = 0;
  std::string DefaultValueString() const;
  [[noreturn]] void ThrowInvalidFormat(const std::string& value) const;
  [[noreturn]] void ThrowMissing() const;

  bool has_default_ = false;
  size_t index_ = 0;
  std::string key_;
  std::string type_;
  std::string description_;

  friend class ParamManager;
};

template <typename T>
class FieldEntry;

/*! \brief A field of any type that can be read from a stream and written to one. */
template <typename T>
class FieldEntryBase : public FieldAccessEntry {
 public:
  FieldEntry<T>& set_default(const T& value) {
    default_value_ = value;
    has_default_ = true;
    return self();
  }
  FieldEntry<T>& describe(const std::string& description) {
    description_ = description;
    return self();
  }

  void Locate(const std::string& key, const void* head, const T& member) {
    key_ = key;
    if (type_.empty()) type_ = kTypeName<T>;
    offset_ = reinterpret_cast<const char*>(&member) - static_cast<const char*>(head);
  }
  void SetDefault(void* head) const override {
    if (!has_default_) ThrowMissing();
    Get(head) = default_value_;
  }

 protected:
  virtual void PrintValue(std::ostream& os, const T& value) const { os << value; }
  void Read(std::istream& is, void* head) const override { is >> Get(head); }
  void Print(std::ostream& os, const void* head) const override { PrintValue(os, Get(head)); }
  void PrintDefaultValueString(std::ostream& os) const override { PrintValue(os, default_value_); }

  FieldEntry<T>& self() { return static_cast<FieldEntry<T>&>(*this); }
  T& Get(void* head) const { return *reinterpret_cast<T*>(static_cast<char*>(head) + offset_); }
  const T& Get(const void* head) const { return Get(const_cast<void*>(head)); }

  T default_value_{};

 private:
  std::ptrdiff_t offset_ = 0;
};

/*! \brief A number, which may have bounds; both are themselves allowed. */
template <typename T>
class FieldEntryNumeric : public FieldEntryBase<T> {
 public:
  FieldEntry<T>& set_range(T begin, T end) {
    end_ = end;
    has_end_ = true;
    return set_lower_bound(begin);
  }
  FieldEntry<T>& set_lower_bound(T begin) {
    begin_ = begin;
    has_begin_ = true;
    return this->self();
  }
  void Check(const void* head) const override;

 private:
  bool has_begin_ = false;
  bool has_end_ = false;
  T begin_{};
  T end_{};
};

/*! \brief An integer, or an optional one, whose values may have names: then only those are read. */
template <typename T, typename Base>
class FieldEntryNamed : public Base {
 public:
  FieldEntry<T>& add_enum(const std::string& key, int value);
  void Set(void* head, const std::string& value) const override;
  ParamFieldInfo GetFieldInfo() const override;

 protected:
  void PrintEnums(std::ostream& os) const;
  void PrintValue(std::ostream& os, const T& value) const override;
  void PrintDefaultValueString(std::ostream& os) const override;

 private:
  std::map<std::string, int> enum_map_;
  std::map<int, std::string> enum_back_map_;
};

/*!
 * \brief The field of type T. A type that wants other setters or checks specialises this class
 *  where the type is defined, deriving from FieldEntryBase<T>.
 */
template <typename T>
class FieldEntry
    : public std::conditional_t<std::is_arithmetic_v<T>, FieldEntryNumeric<T>, FieldEntryBase<T>> {
};

template <>
class FieldEntry<int> : public FieldEntryNamed<int, FieldEntryNumeric<int>> {};

template <>
class FieldEntry<optional<int>>
    : public FieldEntryNamed<optional<int>, FieldEntryBase<optional<int>>> {};

template <>
class FieldEntry<float> : public FieldEntryNumeric<float> {
 public:
  void Set(void* head, const std::string& value) const override;
};

template <>
class FieldEntry<double> : public FieldEntryNumeric<double> {
 public:
  void Set(void* head, const std::string& value) const override;
};

template <>
class FieldEntry<bool> : public FieldEntryBase<bool> {
 public:
  void Set(void* head, const std::string& value) const override;

 protected:
  void PrintValue(std::ostream& os, const bool& value) const override;
};

template <>
class FieldEntry<std::string> : public FieldEntryBase<std::string> {
 public:
  void Set(void* head, const std::string& value) const override;

 protected:
  void PrintDefaultValueString(std::ostream& os) const override;
};

/*! \brief What to do with a key that names no field. */
enum ParamInitOption {
  kIgnoreUnknown,
  kRejectUnknown,
  /*! \brief Ignores keys such as `__lr_mult__`, rejects others. */
  kIgnoreHidden,
};
/*! \brief Whether a key is one of these: a note on an object, not a parameter of it. */
bool IsHidden(const std::string& key);

using KeyValues = std::vector<std::pair<std::string, std::string>>;

/*! \brief The fields of one parameter struct. */
class ParamManager {
 public:
  explicit ParamManager(std::string name) : name_(std::move(name)) {}

  void AddEntry(const std::string& key, std::unique_ptr<FieldAccessEntry> entry);

  /*!
   * \brief Sets the fields of the struct at `head` from pairs of key and value, in their order, and
   *  the others to their defaults.
   * \param unknown if given, gets the pairs whose key names no field; the option is then unused
   */
  template <typename Iterator>
  void RunInit(void* head, Iterator begin, Iterator end, KeyValues* unknown,
               ParamInitOption option) const {
    std::vector<bool> selected(entries_.size());
    for (; begin != end; ++begin) {
      Set(head, begin->first, begin->second, unknown, option, &selected);
    }
    SetDefaults(head, selected);
  }

  /*! \brief The value of every field as text. */
  std::map<std::string, std::string> GetDict(const void* head) const;
  std::vector<ParamFieldInfo> GetFieldInfo() const;
  void PrintDocString(std::ostream& os) const;

 private:
  void Set(void* head, const std::string& key, const std::string& value, KeyValues* unknown,
           ParamInitOption option, std::vector<bool>* selected) const;
  void SetDefaults(void* head, const std::vector<bool>& selected) const;

  std::string name_;
  std::vector<std::unique_ptr<FieldAccessEntry>> entries_;
  std::map<std::string, FieldAccessEntry*> entry_map_;
};

template <typename Struct>
struct ParamManagerSingleton {
  ParamManagerSingleton() : manager(Struct::kStructName) { Struct().__DECLARE__(this); }
  ParamManager manager;
};

}  // namespace parameter

/*! \brief The base of a parameter struct: `struct P : kestro::Parameter<P>`. */
template <typename Struct>
class Parameter {
 public:
  /*! \brief Sets every field, from pairs of key and value or else to its default. */
  template <typename Container>
  void Init(const Container& pairs, parameter::ParamInitOption option = parameter::kIgnoreHidden) {
    __MANAGER__()->RunInit(head(), pairs.begin(), pairs.end(), nullptr, option);
  }
  /*! \brief The same, but appends the pairs whose key names no field to `unknown`. */
  template <typename Container>
  void Init(const Container& pairs, parameter::KeyValues* unknown) {
    __MANAGER__()->RunInit(head(), pairs.begin(), pairs.end(), unknown, parameter::kRejectUnknown);
  }

  /*! \brief The value of every field as text. */
  std::map<std::string, std::string> __DICT__() const {
    return __MANAGER__()->GetDict(static_cast<const Struct*>(this));
  }

  /*! \brief The fields of the struct, for their documentation. */
  static const parameter::ParamManager* __MANAGER__() {
    // Never destroyed: threads may parse while the process exits.
    static const auto* const inst = new parameter::ParamManagerSingleton<Struct>;
    return &inst->manager;
  }

 protected:
  template <typename T>
  parameter::FieldEntry<T>& DECLARE(parameter::ParamManagerSingleton<Struct>* manager,
                                    const std::string& key, T& member) {
    auto owned = std::make_unique<parameter::FieldEntry<T>>();
    parameter::FieldEntry<T>& entry = *owned;
    entry.Locate(key, head(), member);
    manager->manager.AddEntry(key, std::move(owned));
    return entry;
  }

 private:
  Struct* head() { return static_cast<Struct*>(this); }
};

/*! \brief An environment variable, read as a parameter of type T; the default if it is not set. */
template <typename T>
T GetEnv(const char* name, const T& default_value) {
  const char* text = std::getenv(name);
  if (text == nullptr) return default_value;
  T value{};
  parameter::FieldEntry<T> entry;
  entry.Locate(name, &value, value);
  entry.Set(&value, text);
  return value;
}

}  // namespace kestro
