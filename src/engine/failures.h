/*!
 * \file failures.h
 * \brief What becomes of an operation that failed: who is spoiled by it, and who gets told.
 */
#pragma once

#include <kestro/process.h>
#include <quorvel/engine.h>

#include <atomic>
#include <cstdint>
#include <exception>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

namespace quorvel::engine {

/*! \brief One failure, shared by all that it spoils. Its members belong to the class Failures. */
struct Failure {
  explicit Failure(std::string text) : text(std::move(text)) {}

  const std::string text;
  /*! \brief When a wait first threw it; 0 if none has. */
  uint64_t thrown = 0;
  /*! \brief What those get who read a spoiled result although the failure had been thrown. */
  std::shared_ptr<Failure> again;
};

using FailureList = std::vector<std::shared_ptr<Failure>>;
/*! \brief Adds those failures that the other list lacks. */
void Merge(const FailureList& failures, FailureList* into);

/*! \brief The state that failures leave at a variable. Changed only by operations that write it. */
struct Spoiled {
  /*! \brief Empty for a variable in order. */
  FailureList failures;
  OldValue old_value = OldValue::kSome;
};

/*!
 * \brief The failures of an engine.
 *
 * Time is the number of waits that have thrown. An operation notes it when it is pushed: it
 * "knows" the failures that had been thrown by then. Whoever pushed it had been told of these, so
 * it may write over what they spoiled.
 */
class Failures {
 public:
  /*! \brief The failure of whatever fails only because the process exits. */
  const std::shared_ptr<Failure> left_out =
      std::make_shared<Failure>("This was still to be computed when the process exited");

  uint64_t now() const { return now_.load(std::memory_order_acquire); }

  /*!
   * \brief The failures of an operation whose function threw or reported this exception.
   *  None if all it says is that a driver has gone already, as happens while the process exits.
   *  After the notice of shutdown, new ones count as left out.
   */
  FailureList Add(const std::exception_ptr& exception, bool shutting_down);
  /*! \brief Failures as an exception, which Add knows again. */
  static std::exception_ptr ToException(const FailureList& failures);
  /*! \brief What keeps an operation from reading a variable; empty if nothing does. */
  FailureList Obstacles(const Spoiled& variable, uint64_t pushed);

  /*! \brief An operation that writes the variable failed. */
  void Spoil(Spoiled* variable, const FailureList& failures);
  /*! \brief An operation that writes the variable succeeded. */
  void Restore(Spoiled* variable, uint64_t pushed);

  /*! \brief Throws the failures of a variable to whoever waits for it. */
  [[noreturn]] void Throw(const FailureList& failures);
  /*! \brief Throws the oldest failure that no wait has thrown, and counts all as thrown. */
  void ThrowOldest();

 private:
  // These expect the mutex to be held.
  std::shared_ptr<Failure> New(const std::string& text);
  /*! \brief Those failures that an operation pushed at that time does not know. If it knows all, a
   *  new one with the same text. */
  FailureList Unknown(const FailureList& failures, uint64_t pushed);

  std::atomic<uint64_t> now_{0};
  kestro::HeldAtFork<std::mutex> mutex_;
  /*! \brief Failures that no wait has thrown yet, oldest first. */
  FailureList unthrown_;
};

}  // namespace quorvel::engine
