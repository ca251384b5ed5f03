/*
 * Collects each log message in a string stream of its own. An ordinary message goes to standard
 * error when its object is destroyed; a fatal one gets a stack trace, is logged as an error and
 * then thrown as an Error with the same text.
 */
#include <execinfo.h>
#include <kestro/logging.h>

#include <cerrno>
#include <cstdlib>
#include <ctime>
#include <iomanip>
#include <iostream>
#include <locale>
#include <sstream>

namespace kestro {
namespace logging {

std::unique_ptr<std::ostream> NewStream() {
  auto stream = std::make_unique<std::ostringstream>();
  // Keeps a global locale from changing how numbers look, such as by grouping digits.
  stream->imbue(std::locale::classic());
  return stream;
}

std::string Text(const std::ostream& stream) {
  // Holds only for streams that come from NewStream.
  return static_cast<const std::ostringstream&>(stream).str();
}

}  // namespace logging

namespace {

constexpr int kMaxFrames = 10;

void WritePrefix(std::ostream& stream, const char* file, int line) {
  const std::time_t now = std::time(nullptr);
  std::tm local{};
  // Many messages end with the system's reason, which a search for the time zone may replace.
  const int reason = errno;
  localtime_r(&now, &local);
  errno = reason;
  stream << '[' << std::put_time(&local, "%H:%M:%S") << "] " << file << ':' << line << ": ";
}

void WriteStackTrace(std::ostream& stream) {
  void* frames[kMaxFrames];
  const int count = backtrace(frames, kMaxFrames);
  stream << "\n\nStack trace returned " << count << " entries:\n";
  // The names are in one block, so freeing the array frees them as well.
  const std::unique_ptr<char*, decltype(&std::free)> names(backtrace_symbols(frames, count),
                                                           &std::free);
  if (!names) return;
  for (int i = 0; i < count; ++i) {
    stream << "[bt] (" << i << ") " << names.get()[i] << '\n';
  }
}

}  // namespace

LogMessage::LogMessage(const char* file, int line) : stream_(logging::NewStream()) {
  WritePrefix(*stream_, file, line);
}

LogMessage::~LogMessage() {
  *stream_ << '\n';
  std::cerr << logging::Text(*stream_);
}

LogMessageFatal::LogMessageFatal(const char* file, int line) : stream_(logging::NewStream()) {
  WritePrefix(*stream_, file, line);
}

// The operator & binds weaker than <<, so this runs once the whole message has been streamed.
void ThrowFatal::operator&(std::ostream& message) const {
  WriteStackTrace(message);
  const std::string text = logging::Text(message);
  LOG(ERROR) << text;
  throw Error(text);
}

}  // namespace kestro
