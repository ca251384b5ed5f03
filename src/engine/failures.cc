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

// Merged failures tell all their texts, within reason.
constexpr size_t kMaxText = 16384;

/*! \brief What waits throw, and what functions find in RunContext::failure. */
struct OperationError : kestro::Error {
  explicit OperationError(std::shared_ptr<Failure> failure)
      : kestro::Error(failure->text), failure(std::move(failure)) {}

  std::shared_ptr<Failure> failure;
};

/*! \brief The failure that this one is part of by now. */
std::shared_ptr<Failure> Root(std::shared_ptr<Failure> failure) {
  while (failure->merged != nullptr) failure = failure->merged;
  return failure;
}

bool Knows(uint64_t pushed, const Failure& failure) {
  return failure.thrown != 0 && failure.thrown <= pushed;
}

}  // namespace

std::shared_ptr<Failure> Failures::New(std::string text) {
  unthrown_.push_back(std::make_shared<Failure>(std::move(text)));
  return unthrown_.back();
}

std::shared_ptr<Failure> Failures::Unknown(const std::shared_ptr<Failure>& failure,
                                           uint64_t pushed) {
  if (!Knows(pushed, *failure)) return failure;
  if (failure->again == nullptr || Knows(pushed, *Root(failure->again))) {
    failure->again = New(failure->text);
  }
  return Root(failure->again);
}

void Failures::Merge(std::shared_ptr<Failure> one, std::shared_ptr<Failure> other) {
  auto later = std::find(unthrown_.begin(), unthrown_.end(), other);
  if (std::find(later, unthrown_.end(), one) != unthrown_.end()) {
    std::swap(one, other);
    later = std::find(later, unthrown_.end(), other);
  }
  unthrown_.erase(later);
  if (one->text.size() < kMaxText) one->text += "\n" + other->text;
  other->merged = std::move(one);
}

std::shared_ptr<Failure> Failures::Add(const std::exception_ptr& exception) {
  std::string text;
  try {
    std::rethrow_exception(exception);
  } catch (const OperationError& error) {
    const std::lock_guard<std::mutex> lock(mutex_);
    return Unknown(Root(error.failure), now());
  } catch (const std::exception& error) {
    text = error.what();
  } catch (...) {
    text = "An exception of unknown type";
  }
  if (text.find("driver shutting down") != std::string::npos) return nullptr;
  const std::lock_guard<std::mutex> lock(mutex_);
  return New(text + "\n" + kAdvice);
}

std::exception_ptr Failures::ToException(const std::shared_ptr<Failure>& failure) {
  const std::lock_guard<std::mutex> lock(mutex_);
  return std::make_exception_ptr(OperationError(Root(failure)));
}

std::shared_ptr<Failure> Failures::Obstacle(const Spoiled& variable, uint64_t pushed) {
  const std::lock_guard<std::mutex> lock(mutex_);
  const std::shared_ptr<Failure> failure = Root(variable.failure);
  // After a failed step of training, the next one starts from the weights as they were.
  if (Knows(pushed, *failure) && variable.whole) return nullptr;
  return Unknown(failure, pushed);
}

void Failures::Spoil(Spoiled* variable, const std::shared_ptr<Failure>& failure, bool ran) {
  const std::lock_guard<std::mutex> lock(mutex_);
  const std::shared_ptr<Failure> now = Root(failure);
  const std::shared_ptr<Failure> earlier =
      variable->failure == nullptr ? nullptr : Root(variable->failure);
  variable->whole = variable->whole && !ran;
  if (earlier == nullptr || earlier->thrown != 0) {
    variable->failure = now;
  } else if (now != earlier && now->thrown == 0) {
    // A variable is in order again for those who know everything that spoiled it. Being told of one
    // of these failures must therefore mean being told of the other.
    Merge(earlier, now);
  }
}

void Failures::Restore(Spoiled* variable, uint64_t pushed) {
  const std::lock_guard<std::mutex> lock(mutex_);
  if (Knows(pushed, *Root(variable->failure))) *variable = Spoiled();
}

void Failures::Throw(const std::shared_ptr<Failure>& failure) {
  const std::lock_guard<std::mutex> lock(mutex_);
  const std::shared_ptr<Failure> root = Root(failure);
  if (root->thrown == 0) {
    root->thrown = now_.fetch_add(1) + 1;
    unthrown_.erase(std::find(unthrown_.begin(), unthrown_.end(), root));
  }
  throw OperationError(root);
}

void Failures::ThrowOldest() {
  const std::lock_guard<std::mutex> lock(mutex_);
  if (unthrown_.empty()) return;
  const std::shared_ptr<Failure> oldest = unthrown_.front();
  const uint64_t now = now_.fetch_add(1) + 1;
  for (const std::shared_ptr<Failure>& failure : unthrown_) failure->thrown = now;
  unthrown_.clear();
  throw OperationError(oldest);
}

}  // namespace quorvel::engine
