/*!
 * \file c_api_common.h
 * \brief What the functions of all C interfaces share. It is not for callers of these interfaces.
 *
 * An exported function converts its arguments, calls one thing and hands out the result, all of it
 * inside a Guard, which turns every exception into the status -1 and the thread's last error:
 *
 *     int ZBSymbolCopy(ZBSymbolHandle symbol, ZBSymbolHandle* out) {
 *       return Guard([&] { ReturnObject(Deref<Symbol>(symbol, "symbol").Copy(), out); });
 *     }
 *
 *     int ZBSymbolPrint(ZBSymbolHandle symbol, const char** out) {
 *       return Guard([&] {
 *         std::ostringstream os;
 *         Deref<Symbol>(symbol, "symbol").Print(os);
 *         *CHECK_NOTNULL(out) = ZBAPIThreadLocalEntry::Get()->ReturnText(os.str());
 *       });
 *     }
 *
 * Free functions need no guard, since destructors do not throw.
 */
#pragma once

#include <cxxabi.h>
#include <kestro/logging.h>
#include <kestro/parameter.h>
#include <kestro/registry.h>
#include <kestro/thread_local.h>

#include <cstdint>
#include <iterator>
#include <string>
#include <utility>
#include <vector>

/*! \brief The pointer that a caller has passed; it is an error, which names it, if it is null. */
#define CHECK_NOTNULL(argument) zorbel::NotNull(argument, #argument)

namespace zorbel {

/*! \brief Makes the exception that is being handled the thread's last error. Returns -1. */
int ReportException() noexcept;

/*! \brief Runs the body of an exported function and returns its status: 0, or -1 if it throws. */
template <typename Body>
int Guard(Body&& body) {
  try {
    body();
    return 0;
  } catch (const abi::__forced_unwind&) {
    throw;  // A callback has ended this thread, as an interpreter that is shutting down does.
  } catch (...) {
    return ReportException();
  }
}

template <typename T>
T* NotNull(T* argument, const char* name) {
  if (argument == nullptr) LOG(FATAL) << "Check  notnull: " << name;
  return argument;
}

/*! \brief The object behind a handle that a caller has passed as the argument `name`. */
template <typename T>
T& Deref(void* handle, const char* name) {
  return *static_cast<T*>(NotNull(handle, name));
}

/*! \brief The pairs of two lists of texts, which may be null if the count is 0. */
std::vector<std::pair<std::string, std::string>> TextPairs(uint32_t count, const char* const* keys,
                                                           const char* const* vals);

/*! \brief Hands out an object behind a new handle, which the caller will free. */
template <typename T>
void ReturnObject(T object, void** out) {
  CHECK_NOTNULL(out);
  *out = new T(std::move(object));
}

/*! \brief Hands out the handles of all entries of a registry: its own list, not a copy. */
template <typename EntryType>
void ReturnRegistry(uint32_t* out_size, void*** out_array) {
  const std::vector<const EntryType*>& entries = kestro::Registry<EntryType>::Get()->List();
  *CHECK_NOTNULL(out_size) = static_cast<uint32_t>(entries.size());
  // Callers know entries as plain `void*` and have no way to change them.
  *CHECK_NOTNULL(out_array) =
      entries.empty() ? nullptr : reinterpret_cast<void**>(const_cast<EntryType**>(entries.data()));
}

/*!
 * \brief A text or lists that an interface has handed out to one thread, which reads them without
 *  freeing them.
 */
struct ReturnEntry {
  /*! \brief A text, or those of a list one after the other. */
  std::string result_string;
  /*! \brief Points into `result_string`, or to texts that live as long as the process. */
  std::vector<const char*> result_cstrings;
  std::vector<void*> result_handles;

  const char* ReturnText(std::string text) {
    result_string = std::move(text);
    return result_string.c_str();
  }

  void ReturnTexts(const std::vector<std::string>& texts, uint32_t* out_size,
                   const char*** out_array);

  /*! \brief Hands out objects, each behind a new handle that the caller will free. */
  template <typename T>
  void ReturnObjects(std::vector<T> objects, uint32_t* out_size, void*** out_array) {
    CHECK_NOTNULL(out_size);
    CHECK_NOTNULL(out_array);
    result_handles.clear();
    result_handles.reserve(objects.size());
    for (T& object : objects) result_handles.push_back(new T(std::move(object)));
    *out_size = static_cast<uint32_t>(objects.size());
    *out_array = objects.empty() ? nullptr : result_handles.data();
  }

  /*! \brief Hands out the documentation of an operator, a function or whatever is registered. */
  template <typename EntryType>
  void ReturnInfo(const EntryType& entry, const char** name, const char** description,
                  uint32_t* num_args, const char*** arg_names, const char*** arg_type_infos,
                  const char*** arg_descriptions) {
    *CHECK_NOTNULL(name) = entry.name.c_str();
    *CHECK_NOTNULL(description) = entry.description.c_str();
    ReturnArguments(entry.arguments, num_args, arg_names, arg_type_infos, arg_descriptions);
  }

 private:
  void ReturnArguments(const std::vector<kestro::ParamFieldInfo>& arguments, uint32_t* num_args,
                       const char*** arg_names, const char*** arg_type_infos,
                       const char*** arg_descriptions);
};

/*! \brief The entries of each thread. An interface derives its own type of entry from this. */
template <typename Entry>
struct ThreadEntries {
  /*! \brief The entry of the latest text, which can be large, and of what functions work with. */
  static Entry* Get() { return kestro::ThreadLocalStore<Entry>::Get(); }

  /*!
   * \brief The entry for the next list, or short text, of an exported function.
   *
   * Each function has entries of its own, so that a list lasts while other functions are called. It
   * takes them in turn, so that two of its lists can be compared.
   */
  template <auto function>
  static Entry* Get() {
    struct Lists {
      Entry entries[16];
      size_t count = 0;
    };
    Lists* const lists = kestro::ThreadLocalStore<Lists>::Get();
    return &lists->entries[lists->count++ % std::size(lists->entries)];
  }
};

}  // namespace zorbel
