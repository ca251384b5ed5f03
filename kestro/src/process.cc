#include <fenv.h>
#include <kestro/process.h>
#include <omp.h>
#include <pthread.h>
#include <sched.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <utility>
#include <vector>

namespace kestro {
namespace {

/*!
 * \brief The cores that the process was given; none if they are not known.
 *
 * An OpenMP runtime that binds its threads has bound the one that loads this library before, to the
 * first of its places.
 */
cpu_set_t CoresOfProcess() {
  cpu_set_t cores;
  CPU_ZERO(&cores);
  for (int place = 0; place < omp_get_num_places(); ++place) {
    std::vector<int> ids(omp_get_place_num_procs(place));
    omp_get_place_proc_ids(place, ids.data());
    for (int id : ids) CPU_SET(id, &cores);
  }
  if (CPU_COUNT(&cores) == 0 && sched_getaffinity(getpid(), sizeof(cores), &cores) != 0) {
    CPU_ZERO(&cores);
  }
  return cores;
}

const cpu_set_t cores_of_process = CoresOfProcess();

/*!
 * \brief Held while the process forks, while a static variable is being made, and for the lists
 * below.
 *
 * Whoever makes a static variable may take locks, so fork waits for none while it holds this.
 */
pthread_mutex_t outermost = PTHREAD_RECURSIVE_MUTEX_INITIALIZER_NP;

struct Outermost {
  Outermost() { pthread_mutex_lock(&outermost); }
  ~Outermost() { pthread_mutex_unlock(&outermost); }
};

struct AtFork {
  AtFork() { pthread_atfork(Hold, LetGo, Begin); }

  // Never destroyed, since the process may fork while it exits.
  static AtFork& Get() {
    static auto* const at_fork = new AtFork;
    return *at_fork;
  }

  /*! \brief Takes all locks or none, whatever the order in which other threads nest them. */
  static void Hold() {
    const std::vector<AnyLock>& locks = Get().locks;
    for (;; std::this_thread::yield()) {
      pthread_mutex_lock(&outermost);
      const auto busy = std::find_if(locks.begin(), locks.end(),
                                     [](const AnyLock& lock) { return !lock.try_lock(lock.lock); });
      if (busy == locks.end()) return;
      std::for_each(locks.begin(), busy, Unlock);
      pthread_mutex_unlock(&outermost);
    }
  }
  static void LetGo() {
    std::for_each(Get().locks.begin(), Get().locks.end(), Unlock);
    pthread_mutex_unlock(&outermost);
  }
  static void Begin() {
    ++generation;
    std::for_each(Get().locks.begin(), Get().locks.end(), Unlock);
    // It remembers its owner by a number that the thread has only in the parent. So this fails, and
    // only tells the thread sanitizer.
    pthread_mutex_unlock(&outermost);
    outermost = PTHREAD_RECURSIVE_MUTEX_INITIALIZER_NP;
    for (void (*function)() : Get().functions) function();
  }
  static void Unlock(const AnyLock& lock) { lock.unlock(lock.lock); }

  std::vector<AnyLock> locks;
  std::vector<void (*)()> functions;
};

using Clock = std::chrono::steady_clock;

/*! \brief When the process should be gone. */
std::atomic<Clock::time_point> end_of_process{Clock::time_point()};
/*! \brief Whether this thread ends the process, or the end may have to wait for it. */
thread_local bool holds_up_exit = false;

}  // namespace

uint32_t generation = 1;

std::thread StartThread(std::function<void()> body) {
  return std::thread([body = std::move(body)] {
    holds_up_exit = true;
    fesetenv(FE_DFL_ENV);
    if (CPU_COUNT(&cores_of_process) != 0) {
      pthread_setaffinity_np(pthread_self(), sizeof(cores_of_process), &cores_of_process);
    }
    body();
  });
}

void HoldAtFork(const AnyLock& lock) {
  const Outermost held;
  AtFork::Get().locks.push_back(lock);
}

void DoNotHoldAtFork(void* lock) {
  const Outermost held;
  std::vector<AnyLock>& locks = AtFork::Get().locks;
  locks.erase(std::find_if(locks.begin(), locks.end(),
                           [lock](const AnyLock& other) { return other.lock == lock; }));
}

AfterFork::AfterFork(void (*function)()) {
  const Outermost held;
  AtFork::Get().functions.push_back(function);
}

void NoteExit() {
  holds_up_exit = true;
  // Whatever stops now waits for threads for up to two seconds.
  end_of_process = Clock::now() + std::chrono::seconds(3);
}

void AwaitExit() {
  // Something else may stop meanwhile, which takes as long again.
  while (!holds_up_exit && Clock::now() < end_of_process.load()) {
    std::this_thread::sleep_until(end_of_process.load());
  }
}

}  // namespace kestro

// A forked process could never use a static variable that another thread was making. So these stand
// in for the guards of those inside functions; kestro/CMakeLists.txt asks the linker for it.
extern "C" {

int __real___cxa_guard_acquire(uint64_t* guard);
void __real___cxa_guard_release(uint64_t* guard);
void __real___cxa_guard_abort(uint64_t* guard);

int __wrap___cxa_guard_acquire(uint64_t* guard) {
  pthread_mutex_lock(&kestro::outermost);
  const int makes = __real___cxa_guard_acquire(guard);
  if (!makes) pthread_mutex_unlock(&kestro::outermost);
  return makes;
}
void __wrap___cxa_guard_release(uint64_t* guard) {
  __real___cxa_guard_release(guard);
  pthread_mutex_unlock(&kestro::outermost);
}
void __wrap___cxa_guard_abort(uint64_t* guard) {
  __real___cxa_guard_abort(guard);
  pthread_mutex_unlock(&kestro::outermost);
}

}  // extern "C"
