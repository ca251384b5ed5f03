/*!
 * \file failures.h
 * \brief What becomes of an operation that failed: who is spoiled by it, and who gets told.
 */
#pragma once

#include <atomic>
#include <cstdint>
#include <exception>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace quorvel::engine {

/*! \brief One failure, shared by all that it spoils. Its members belong to the class Failures. */
struct Failure {
  explicit Failure(std::string text) : text(std::move(text)) {}

  std::string text;
  /*! \brief When a wait first threw it; 0 if none has. */
  uint64_t thrown = 0;
  /*! \brief The failure with which it has become one. */
  std::shared_ptr<Failure> merged;
  /*! \brief What those get who read a spoiled result although the failure had been thrown. */
  std::shared_ptr<Failure> again;
};

/*! \brief The state that a failure leaves at a variable. Changed only by operations that write it.
 */
struct Spoiled {
  /*! \brief Null for a variable in order. */
  std::shared_ptr<Failure> failure;
  /*! \brief The variable still holds its result from before the failure. */
  bool whole = true;
};

/*!
 * \brief The failures of an engine.
 *
 * Time is the number of waits that threw something new. An operation notes it when it is pushed: it
 * "knows" the failures that had been thrown by then. Whoever pushed it had been told of these, so
 * it may write over what they spoiled.
 */
class Failures {
 public:
  uint64_t now() const { return now_.load(std::memory_order_acquire); }

  /*!
   * \brief The failure of an operation whose function threw or reported this exception.
   *  Null if all it says is that a driver has gone already, as happens while the process exits.
   */
  std::shared_ptr<Failure> Add(const std::exception_ptr& exception);
  /*! \brief The failure as an exception, which Add knows again. */
  std::exception_ptr ToException(const std::shared_ptr<Failure>& failure);
  /*! \brief What keeps an operation from reading a variable; null if nothing does. */
  std::shared_ptr<Failure> Obstacle(const Spoiled& variable, uint64_t pushed);

  /*!
   * \brief An operation that writes the variable failed.
   * \param ran whether its function ran, and may have left the variable half written.
   */
  void Spoil(Spoiled* variable, const std::shared_ptr<Failure>& failure, bool ran);
  /*! \brief An operation that writes the variable succeeded. */
  void Restore(Spoiled* variable, uint64_t pushed);

  /*! \brief Throws a failure to whoever waits for what it spoiled. */
  [[noreturn]] void Throw(const std::shared_ptr<Failure>& failure);
  /*! \brief Throws the oldest failure that no wait has thrown, and counts all as thrown. */
  void ThrowOldest();

 private:
  // These expect the mutex to be held.
  std::shared_ptr<Failure> New(std::string text);
  /*! \brief A failure with this one's text that an operation pushed at that time does not know. */
  std::shared_ptr<Failure> Unknown(const std::shared_ptr<Failure>& failure, uint64_t pushed);
  void Merge(std::shared_ptr<Failure> one, std::shared_ptr<Failure> other);

  std::atomic<uint64_t> now_{0};
  std::mutex mutex_;
  /*! \brief Failures that no wait has thrown yet, oldest first. */
  std::vector<std::shared_ptr<Failure>> unthrown_;
};

}  // namespace quorvel::engine
