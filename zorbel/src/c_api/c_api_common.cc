/*
 * Keeps the last error text of each thread and converts between C arrays and C++ containers for
 * the C functions. ReportException stores the message of the exception in flight, which
 * ZBGetLastError hands out on the same thread. TextPairs copies incoming texts, and the
 * ReturnEntry methods hold the arrays behind outgoing lists until the entry is used again.
 */
#include <kestro/process.h>
#include <kestro/thread_local.h>
#include <zorbel/c_api.h>
#include <zorbel/c_api_common.h>

#include <exception>

namespace {

struct ErrorEntry {
  std::string message;
};

}  // namespace

const char* ZBGetLastError() {
  // The pointer is good until the next error on this thread replaces the message.
  return kestro::ThreadLocalStore<ErrorEntry>::Get()->message.c_str();
}

void ZBAPISetLastError(const char* msg) {
  kestro::ThreadLocalStore<ErrorEntry>::Get()->message = msg != nullptr ? msg : "";
}

namespace zorbel {

int ReportException() noexcept {
  try {
    try {
      // Rethrowing needs an exception that is being handled, so this works only when called from a
      // catch block; anywhere else it would end the program.
      throw;
    } catch (const kestro::ExitError& error) {
      // Here the thread holds no lock that others may need.
      kestro::AwaitExit();
      ZBAPISetLastError(error.what());
    } catch (const std::exception& error) {
      ZBAPISetLastError(error.what());
    } catch (...) {
      ZBAPISetLastError("An exception of unknown type");
    }
  } catch (...) {
    // There is no memory for the message. The status still tells of the failure.
  }
  return -1;
}

std::vector<std::pair<std::string, std::string>> TextPairs(uint32_t count, const char* const* keys,
                                                           const char* const* vals) {
  if (count != 0) {
    CHECK_NOTNULL(keys);
    CHECK_NOTNULL(vals);
  }
  std::vector<std::pair<std::string, std::string>> pairs;
  for (uint32_t i = 0; i < count; ++i) {
    pairs.emplace_back(CHECK_NOTNULL(keys[i]), CHECK_NOTNULL(vals[i]));
  }
  return pairs;
}

void ReturnEntry::ReturnTexts(const std::vector<std::string>& texts, uint32_t* out_size,
                              const char*** out_array) {
  result_string.clear();
  for (const std::string& text : texts) result_string.append(text.c_str(), text.size() + 1);
  result_cstrings.clear();
  // Pointers are taken once the buffer is complete, since appending may move it. For "a" and "bc"
  // it holds 5 chars with the closing zeros, and the texts start at 0 and 2.
  const char* next = result_string.data();
  for (const std::string& text : texts) {
    result_cstrings.push_back(next);
    next += text.size() + 1;
  }
  *CHECK_NOTNULL(out_size) = static_cast<uint32_t>(result_cstrings.size());
  *CHECK_NOTNULL(out_array) = result_cstrings.empty() ? nullptr : result_cstrings.data();
}

void ReturnEntry::ReturnArguments(const std::vector<kestro::ParamFieldInfo>& arguments,
                                  uint32_t* num_args, const char*** arg_names,
                                  const char*** arg_type_infos, const char*** arg_descriptions) {
  // One list holds the three that the caller gets, one after the other.
  result_cstrings.clear();
  for (const auto& arg : arguments) result_cstrings.push_back(arg.name.c_str());
  for (const auto& arg : arguments) result_cstrings.push_back(arg.type_info_str.c_str());
  for (const auto& arg : arguments) result_cstrings.push_back(arg.description.c_str());
  const size_t n = arguments.size();
  // The texts are not copied, so arguments must outlive the pointers. With 2 arguments the list
  // has 6 of them: names from 0, types from 2, descriptions from 4.
  const char** const begin = n == 0 ? nullptr : result_cstrings.data();
  *CHECK_NOTNULL(num_args) = static_cast<uint32_t>(n);
  *CHECK_NOTNULL(arg_names) = begin;
  *CHECK_NOTNULL(arg_type_infos) = begin + n;
  *CHECK_NOTNULL(arg_descriptions) = begin + 2 * n;
}

}  // namespace zorbel
