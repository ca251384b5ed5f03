/*!
 * \file process.h
 * \brief What the library owes to the process it lives in: threads on all its cores, a life after a
 *  fork, and a quiet end.
 *
 * A forked process has one thread, the one that forked. What the others were doing has stopped
 * halfway. So locks that guard something which lasts are held while the process forks; threads, and
 * whatever waits for them, are made anew when the child first needs them.
 *
 * For the same reason one lock, held at a fork, surrounds the making of every static variable of a
 * function. So what makes one must not wait for other threads, which may need one, too. This can
 * hang: `static const bool ready = [] { ParallelFor(...); return true; }();`
 *
 * Threads compute until the process is gone, so whatever they use is never destroyed. Only what
 * belongs to others stops when the process exits: callbacks and OpenCV.
 */
#pragma once

#include <kestro/error.h>

#include <cstdint>
#include <functional>
#include <thread>

namespace kestro {

/*! \brief Starts a thread on the cores of the process and with the default arithmetic, whatever the
 *  calling thread has. */
std::thread StartThread(std::function<void()> body);

/*!
 * \brief The number of this process in its line of ancestors, which a fork raises by one. What was
 *  noted under a lower number belongs to threads that this process does not have.
 */
extern uint32_t generation;

struct AnyLock {
  void* lock;
  bool (*try_lock)(void* lock);
  void (*unlock)(void* lock);
};
void HoldAtFork(const AnyLock& lock);
void DoNotHoldAtFork(void* lock);

/*! \brief Has a function called in every forked process, before fork returns there. */
struct AfterFork {
  explicit AfterFork(void (*function)());
};

/*! \brief Comes before anything stops because the process exits. */
void NoteExit();

/*! \brief What fails for no other reason than that the process exits. */
struct ExitError : Error {
  using Error::Error;
};

/*!
 * \brief Comes before a caller gets such a failure.
 *
 * Programs would take it for a real one, report it and end with a failure. So whoever is not ending
 * the process gets it no sooner than that should be done.
 */
void AwaitExit();

/*!
 * \brief A lock that is free in a forked process, with what it guards in order: fork waits for it.
 *  It must never be held while somebody else's code runs, which may fork.
 */
template <typename Lock>
class HeldAtFork : public Lock {
 public:
  HeldAtFork() {
    HoldAtFork({this, [](void* lock) { return static_cast<HeldAtFork*>(lock)->try_lock(); },
                [](void* lock) { static_cast<HeldAtFork*>(lock)->unlock(); }});
  }
  ~HeldAtFork() { DoNotHoldAtFork(this); }
};

}  // namespace kestro
