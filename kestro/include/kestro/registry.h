/*!
 * \file registry.h
 * \brief What the library offers by name: one registry for each type of entry.
 */
#pragma once

#include <kestro/logging.h>
#include <kestro/parameter.h>
#include <kestro/unique_name.h>

#include <map>
#include <string>
#include <utility>
#include <vector>

/*!
 * \brief Registers an entry while the library loads; setters may be chained:
 *  `KESTRO_REGISTER(PassFunctionReg, "Gradient").describe("...");`
 */
#define KESTRO_REGISTER(EntryType, name)                                      \
  [[maybe_unused]] static EntryType& KESTRO_UNIQUE_NAME(kestro_registered_) = \
      kestro::Registry<EntryType>::Get()->__REGISTER__(name)

/*! \brief Ends a description with the place of the registration. */
#define DEFINED_HERE "\n\nDefined in " __FILE__ ":L" DEFINED_HERE_TEXT(__LINE__)
/*! \brief The older form, which the operators keep that have always had it. */
#define FROM_HERE "\n\nFrom:" __FILE__ ":" DEFINED_HERE_TEXT(__LINE__)
#define DEFINED_HERE_TEXT(line) DEFINED_HERE_TEXT_OF(line)
#define DEFINED_HERE_TEXT_OF(line) #line

namespace kestro {

/*!
 * \brief The entries of one type, by name. Static initialisers fill it while the library loads;
 *  afterwards it is only read, without a lock. It is never destroyed: threads may read it while the
 *  process exits.
 */
template <typename EntryType>
class Registry {
 public:
  static Registry* Get() {
    static auto* const inst = new Registry;
    return inst;
  }

  /*! \brief Makes the entry of a new name. */
  EntryType& __REGISTER__(const std::string& name) {
    CHECK_EQ(fmap_.count(name), 0U) << name << " already registered";
    auto* const entry = new EntryType();
    entry->name = name;
    const_list_.push_back(entry);
    fmap_[name] = entry;
    return *entry;
  }

  /*! \brief The entry of a name, made if there is none. */
  EntryType& __REGISTER_OR_GET__(const std::string& name) {
    const auto it = fmap_.find(name);
    return it != fmap_.end() ? *it->second : __REGISTER__(name);
  }

  /*! \brief Gives a registered entry a further name. */
  void AddAlias(const std::string& key_name, const std::string& alias) {
    EntryType* e = fmap_.at(key_name);
    fmap_.emplace(alias, e);
    CHECK_EQ(e, fmap_.at(alias)) << "Entry " << e->name
                                 << " already registered under different entry";
  }

  /*! \brief The entry of a name or alias, null if there is none. */
  const EntryType* Find(const std::string& name) const {
    const auto it = fmap_.find(name);
    return it != fmap_.end() ? it->second : nullptr;
  }

  /*! \brief All entries in the order of their registration. */
  const std::vector<const EntryType*>& List() const { return const_list_; }

  std::vector<std::string> ListNamesAndAliases() const {
    std::vector<std::string> names;
    for (const auto& [name, entry] : fmap_) names.push_back(name);
    return names;
  }

 private:
  Registry() = default;

  std::vector<const EntryType*> const_list_;
  std::map<std::string, EntryType*> fmap_;
};

/*! \brief What entries have in common: a name and their documentation. */
template <typename EntryType>
class RegEntryBase {
 public:
  std::string name;
  std::string description;
  /*! \brief The documentation of the inputs and parameters. */
  std::vector<ParamFieldInfo> arguments;

  EntryType& describe(const std::string& text) {
    description = text;
    return self();
  }
  EntryType& add_argument(const std::string& argument, const std::string& type,
                          const std::string& text) {
    arguments.push_back({argument, type, type, text});
    return self();
  }
  /*! \brief Documents the fields of a parameter struct: `Param::__MANAGER__()->GetFieldInfo()`. */
  EntryType& add_arguments(const std::vector<ParamFieldInfo>& fields) {
    arguments.insert(arguments.end(), fields.begin(), fields.end());
    return self();
  }

 protected:
  EntryType& self() { return static_cast<EntryType&>(*this); }
};

/*! \brief The base of entries that are functions. */
template <typename EntryType, typename FunctionType>
class FunctionRegEntryBase : public RegEntryBase<EntryType> {
 public:
  FunctionType body{};
  std::string return_type;

  EntryType& set_function(FunctionType function) {
    body = std::move(function);
    return this->self();
  }
  EntryType& set_result_type(const std::string& type) {
    return_type = type;
    return this->self();
  }
};

}  // namespace kestro
