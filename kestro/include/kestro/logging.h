/*!
 * \file logging.h
 * \brief Log lines, and the checks by which everything in the library fails.
 */
#pragma once

#include <kestro/error.h>

#include <memory>
#include <ostream>
#include <string>
#include <type_traits>

/*!
 * \brief Starts a log line: `LOG(INFO) << "text"`, likewise `WARNING` and `ERROR`.
 *  `LOG(FATAL)` throws a kestro::Error with the text at the end of the statement.
 */
#define LOG(severity) KESTRO_LOG_##severity

/*! \brief Throws a kestro::Error unless the condition holds; text may be streamed into it. */
#define CHECK(condition) \
  while (!(condition)) KESTRO_LOG_FATAL << "Check failed: " #condition " "

/*! \brief Comparing checks evaluate each side once and tell both values when they fail. */
#define CHECK_EQ(x, y) KESTRO_CHECK_COMPARISON(EQ, x, y, #x " == " #y)
#define CHECK_NE(x, y) KESTRO_CHECK_COMPARISON(NE, x, y, #x " != " #y)
#define CHECK_LT(x, y) KESTRO_CHECK_COMPARISON(LT, x, y, #x " < " #y)
#define CHECK_LE(x, y) KESTRO_CHECK_COMPARISON(LE, x, y, #x " <= " #y)
#define CHECK_GT(x, y) KESTRO_CHECK_COMPARISON(GT, x, y, #x " > " #y)
#define CHECK_GE(x, y) KESTRO_CHECK_COMPARISON(GE, x, y, #x " >= " #y)

#define KESTRO_LOG_INFO kestro::LogMessage(__FILE__, __LINE__).stream()
#define KESTRO_LOG_WARNING KESTRO_LOG_INFO
#define KESTRO_LOG_ERROR KESTRO_LOG_INFO
// `&` binds less tightly than `<<`, so it gets the stream once everything has been written to it.
#define KESTRO_LOG_FATAL kestro::ThrowFatal() & kestro::LogMessageFatal(__FILE__, __LINE__).stream()
// Loops that never come round: unlike `if`, they cannot capture an `else` of the caller.
#define KESTRO_CHECK_COMPARISON(name, x, y, shown)                                 \
  while (kestro::LogCheckError kestro_check_error = kestro::LogCheck_##name(x, y)) \
  KESTRO_LOG_FATAL << "Check failed: " shown << kestro_check_error.text()

namespace kestro {

/*! \brief A line for standard error, written as a whole when the statement ends. */
class LogMessage {
 public:
  LogMessage(const char* file, int line);
  ~LogMessage();
  LogMessage(const LogMessage&) = delete;
  LogMessage& operator=(const LogMessage&) = delete;
  std::ostream& stream() { return *stream_; }

 private:
  std::unique_ptr<std::ostream> stream_;
};

/*! \brief The message of an error that ThrowFatal is about to throw. */
class LogMessageFatal {
 public:
  [[gnu::cold]] LogMessageFatal(const char* file, int line);
  std::ostream& stream() { return *stream_; }

 private:
  std::unique_ptr<std::ostream> stream_;
};

/*!
 * \brief Appends a stack trace to the message, echoes it to standard error and throws it.
 *  It is not the destructor of the message that throws: that would end the process if one of the
 *  values written into the message threw first.
 */
struct ThrowFatal {
  [[noreturn, gnu::cold]] void operator&(std::ostream& message) const;
};

/*! \brief Whether a comparison failed, and then both values as text. */
class LogCheckError {
 public:
  LogCheckError() = default;
  explicit LogCheckError(const std::string& text) : text_(new std::string(text)) {}
  explicit operator bool() const { return text_ != nullptr; }
  const std::string& text() const { return *text_; }

 private:
  std::unique_ptr<std::string> text_;
};

namespace logging {

/*! \brief A stream for text that does not depend on the locale of the program. */
std::unique_ptr<std::ostream> NewStream();
/*! \brief What was written to such a stream. */
std::string Text(const std::ostream& stream);

// Numbers go by value: by reference they would have to be in memory when the comparison holds, too.
template <typename T>
using Compared = std::conditional_t<std::is_scalar_v<T>, T, const T&>;

template <typename X, typename Y>
[[gnu::cold, gnu::noinline]] LogCheckError FailedComparison(Compared<X> x, Compared<Y> y) {
  const std::unique_ptr<std::ostream> stream = NewStream();
  *stream << " (" << x << " vs. " << y << ") ";
  return LogCheckError(Text(*stream));
}

}  // namespace logging

// Mixed signs are compared after the usual conversions, as in the expression that the caller wrote.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wsign-compare"
#define KESTRO_DEFINE_COMPARISON(name, op)                       \
  template <typename X, typename Y>                              \
  inline LogCheckError LogCheck_##name(const X& x, const Y& y) { \
    if (x op y) return LogCheckError();                          \
    return logging::FailedComparison<X, Y>(x, y);                \
  }
KESTRO_DEFINE_COMPARISON(EQ, ==)
KESTRO_DEFINE_COMPARISON(NE, !=)
KESTRO_DEFINE_COMPARISON(LT, <)
KESTRO_DEFINE_COMPARISON(LE, <=)
KESTRO_DEFINE_COMPARISON(GT, >)
KESTRO_DEFINE_COMPARISON(GE, >=)
#undef KESTRO_DEFINE_COMPARISON
#pragma GCC diagnostic pop

}  // namespace kestro
