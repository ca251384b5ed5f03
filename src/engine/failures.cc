#include "engine/failures.h"

#include <kestro/logging.h>

#include <algorithm>
#include <utility>

namespace quorvel::engine {
namespace {

constexpr char kAdvice[] =
    "An fatal error occurred in asynchronous engine operation. If you do not know what caused this "
    "error, you can try set environment variable QUORVEL_ENGINE_TYPE to NaiveEngine and run with "
    "debugger (i.e. gdb). This will force all operations to be synchronous and backtrace will give "
    "you the series of calls that lead to this error. Remember to set QUORVEL_ENGINE_TYPE back to "
    "empty after debugging.";

/*! \brief What waits throw, and what functions find in RunContext::failure. */
struct OperationError : kestro::Error {
  explicit OperationError(const FailureList& failures)
      : kestro::Error(Text(failures)), failures(failures) {}

  static std::string Text(const FailureList& failures) {
    std::string text = failures[0]->text;
    for (size_t i = 1; i < failures.size() && text.size() < 16384; ++i) {
      text += "\n" + failures[i]->text;
    }
    return text;
  }

  const FailureList failures;
};

bool Knows(uint64_t pushed, const Failure& failure) {
  return failure.thrown != 0 && failure.thrown <= pushed;
}

template <typename Condition>
void EraseIf(FailureList* list, const Condition& condition) {
  list->erase(std::remove_if(list->begin(), list->end(),
                             [&](const auto& failure) { return condition(*failure); }),
              list->end());
}

}  // namespace

void Merge(const FailureList& failures, FailureList* into) {
  for (const std::shared_ptr<Failure>& failure : failures) {
    if (std::find(into->begin(), into->end(), failure) == into->end()) into->push_back(failure);
  }
}

std::shared_ptr<Failure> Failures::New(const std::string& text) {
  unthrown_.push_back(std::make_shared<Failure>(text));
  return unthrown_.back();
}

FailureList Failures::Unknown(const FailureList& failures, uint64_t pushed) {
  FailureList unknown = failures;
  EraseIf(&unknown, [pushed](const Failure& failure) { return Knows(pushed, failure); });
  if (unknown.empty()) {
    // To whoever meets it later, this one is no ordinary failure either.
    if (failures.back() == left_out) return {left_out};
    Failure& known = *failures.back();
    if (known.again == nullptr || Knows(pushed, *known.again)) known.again = New(known.text);
    unknown.push_back(known.again);
  }
  return unknown;
}

FailureList Failures::Add(const std::exception_ptr& exception, bool shutting_down) {
  std::string text;
  try {
    std::rethrow_exception(exception);
  } catch (const OperationError& error) {
    const std::lock_guard<std::mutex> lock(mutex_);
    return Unknown(error.failures, now());
  } catch (const kestro::ExitError&) {
    return {left_out};
  } catch (const std::exception& error) {
    text = error.what();
  } catch (...) {
    text = "An exception of unknown type";
  }
  if (text.find("driver shutting down") != std::string::npos) return {};
  if (shutting_down) return {left_out};
  const std::lock_guard<std::mutex> lock(mutex_);
  return {New(text + "\n" + kAdvice)};
}

std::exception_ptr Failures::ToException(const FailureList& failures) {
  return std::make_exception_ptr(OperationError(failures));
}

FailureList Failures::Obstacles(const Spoiled& variable, uint64_t pushed) {
  const std::lock_guard<std::mutex> lock(mutex_);
  const bool knows_all =
      std::all_of(variable.failures.begin(), variable.failures.end(),
                  [pushed](const auto& failure) { return Knows(pushed, *failure); });
  // After a failed step of training, the next one starts from the weights as they were.
  if (knows_all && variable.old_value == OldValue::kSome) return {};
  return Unknown(variable.failures, pushed);
}

void Failures::Spoil(Spoiled* variable, const FailureList& failures) {
  const std::lock_guard<std::mutex> lock(mutex_);
  // All failures that nobody has been told of stay: knowing one of them, a caller could believe
  // that a later operation has put the variable in order.
  EraseIf(&variable->failures, [](const Failure& failure) { return failure.thrown != 0; });
  Merge(failures, &variable->failures);
}

void Failures::Restore(Spoiled* variable, uint64_t pushed) {
  const std::lock_guard<std::mutex> lock(mutex_);
  EraseIf(&variable->failures, [pushed](const Failure& f) { return Knows(pushed, f); });
}

void Failures::Throw(const FailureList& failures) {
  const std::lock_guard<std::mutex> lock(mutex_);
  const uint64_t now = now_ + 1;
  for (const std::shared_ptr<Failure>& failure : failures) {
    if (failure->thrown == 0) failure->thrown = now;
  }
  EraseIf(&unthrown_, [](const Failure& failure) { return failure.thrown != 0; });
  now_ = now;
  if (std::count(failures.begin(), failures.end(), left_out) != 0) {
    throw kestro::ExitError(OperationError::Text(failures));
  }
  throw OperationError(failures);
}

void Failures::ThrowOldest() {
  const std::lock_guard<std::mutex> lock(mutex_);
  if (unthrown_.empty()) return;
  const uint64_t now = now_ + 1;
  for (const std::shared_ptr<Failure>& failure : unthrown_) failure->thrown = now;
  now_ = now;
  throw OperationError({std::exchange(unthrown_, {}).front()});
}

}  // namespace quorvel::engine
