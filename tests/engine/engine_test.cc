/*
 * Runs the engines through ordering, waiting, shutdown, process exit and failures. The tests push
 * functions with lists of variables that they read and write, then wait for a variable or for
 * everything and look at plain locals that the functions changed. Those locals mostly have no
 * lock, since the declared variables are what keeps the functions apart, and they must outlive the
 * work that refers to them. Most tests are parameterised by engine kind; the exit tests run in a
 * child process, and the last test checks random programs against a model of which failures may be
 * thrown.
 */
#include <quorvel/engine.h>
#include <quorvel/ndarray.h>
#include <sys/resource.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <deque>
#include <functional>
#include <future>
#include <memory>
#include <random>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "engine/engine_impl.h"
#include "engine/threaded_engine.h"
#include "testing.h"

namespace quorvel::engine {
namespace {

using ::testing::ElementsAre;

struct EngineKind {
  const char* name;
  Engine* (*create)();
};

// GoogleTest finds this by argument lookup and prints the name instead of the bytes of the struct.
void PrintTo(const EngineKind& kind, std::ostream* out) { *out << kind.name; }

constexpr EngineKind kThreaded[] = {{"ThreadedEnginePerDevice", CreateThreadedEnginePerDevice},
                                    {"ThreadedEngine", CreateThreadedEnginePooled}};
// Adds the engine that runs work within the push. Tests that block a function until a later push
// or another thread acts can only use kThreaded.
constexpr EngineKind kAll[] = {kThreaded[0], kThreaded[1], {"NaiveEngine", CreateNaiveEngine}};

class EngineTest : public ::testing::TestWithParam<EngineKind> {
 protected:
  // The function runs with var as its only, mutable, variable.
  void Write(Var* var, Engine::SyncFunction fn) {
    engine_->PushSync(std::move(fn), Context(), {}, {var});
  }
  void Read(Var* from, Var* to, Engine::SyncFunction fn) {
    engine_->PushSync(std::move(fn), Context(), {from}, {to});
  }

  // Remembers the variable for TearDown. The list has no lock, so call this from the test's own
  // thread, and do not delete the variable in the test.
  Var* NewVariable(OldValue old_value = OldValue::kSome) {
    vars_.push_back(engine_->NewVariable(old_value));
    return vars_.back();
  }
  void TearDown() override {
    // Deletions are pushed like other work, so the wait after them lets them finish before engine_
    // is destroyed.
    for (Var* var : vars_) engine_->DeleteVariable([](RunContext) {}, Context(), var);
    engine_->WaitForAll();
  }

  std::unique_ptr<Engine> engine_{GetParam().create()};

 private:
  std::vector<Var*> vars_;
};
// A suite of its own, so that it can be instantiated with the threaded kinds alone.
class ThreadedEngineTest : public EngineTest {};

std::string NameOf(const ::testing::TestParamInfo<EngineKind>& info) { return info.param.name; }
INSTANTIATE_TEST_SUITE_P(All, EngineTest, ::testing::ValuesIn(kAll), NameOf);
INSTANTIATE_TEST_SUITE_P(All, ThreadedEngineTest, ::testing::ValuesIn(kThreaded), NameOf);

[[noreturn]] void Fail(const std::string& text) { throw std::runtime_error(text); }

// Each operation mixes what it reads into what it writes, so that any other order than that of the
// pushes gives other numbers.
TEST_P(EngineTest, ResultsAreThoseOfRunningInTheOrderOfThePushes) {
  constexpr int kVars = 6;
  std::vector<Var*> vars(kVars);
  for (Var*& var : vars) var = NewVariable();
  uint64_t actual[kVars] = {};
  uint64_t expected[kVars] = {};
  std::mt19937 random(1);
  for (int i = 0; i < 20000; ++i) {
    int order[kVars] = {0, 1, 2, 3, 4, 5};
    std::shuffle(order, order + kVars, random);
    // Reads are the first 0 to 3 entries of the permutation and writes are 1 to 3 entries from
    // index 3 on, so no variable is listed twice.
    const std::vector<int> reads(order, order + random() % 4);
    const std::vector<int> writes(order + 3, order + 4 + random() % 3);
    // Copies its lists, since it runs after this round is over. With i = 2, a read value of 5 and
    // a written value of 3, the sum is 2 * 31 + 5 = 67 and the new value 3 * 17 + 67 = 118.
    const auto mix = [reads, writes, i](uint64_t* values) {
      uint64_t sum = i;
      for (int read : reads) sum = sum * 31 + values[read];
      for (int write : writes) values[write] = values[write] * 17 + sum;
    };
    std::vector<Var*> const_vars, mutable_vars;
    for (int read : reads) const_vars.push_back(vars[read]);
    for (int write : writes) mutable_vars.push_back(vars[write]);
    const FnProperty props[] = {FnProperty::kNormal, FnProperty::kCPUPrioritized,
                                FnProperty::kAsync, FnProperty::kCopyToGPU};
    // Device, property and priority vary, so the operations go to different queues and only the
    // variables can keep them in order.
    engine_->PushSync([mix, &actual](RunContext) { mix(actual); },
                      Context{Context::kCPU, i % 3 == 0 ? i % 20 : 0}, const_vars, mutable_vars,
                      props[random() % 4], i % 7);
    // The same step runs here at once, in the order of the pushes, and gives the reference.
    mix(expected);
    if (i % 1000 == 0) {
      const int var = random() % kVars;
      // Only this one element may be read afterwards, as operations on the other variables may
      // still be running.
      engine_->WaitForVar(vars[var]);
      EXPECT_EQ(actual[var], expected[var]);
    }
  }
  engine_->WaitForAll();
  EXPECT_THAT(actual, ::testing::ElementsAreArray(expected));
}

TEST_P(EngineTest, AnOperationRunsAsOftenAsItIsPushedAndIsThenFreed) {
  Var* var = NewVariable();
  // A plain int is enough, because every run writes var and so the runs exclude each other.
  int runs = 0;
  // The function holds a copy, so a use count of 1 shows that the engine has destroyed the
  // function. That may happen shortly after WaitForAll returns, which is why the test spins at the
  // end.
  const auto alive = std::make_shared<int>();
  Opr* op = engine_->NewOperator(
      [&runs, alive](RunContext, CallbackOnComplete on_complete) {
        ++runs;
        on_complete();
      },
      {}, {var});
  for (int i = 0; i < 100; ++i) engine_->Push(op, Context());
  // Deleted while runs may still be queued; all 100 must happen nevertheless.
  engine_->DeleteOperator(op);
  engine_->WaitForAll();
  EXPECT_EQ(runs, 100);
  while (alive.use_count() != 1) std::this_thread::yield();
}

TEST_P(EngineTest, RefusesToComputeOnOtherDevicesButFreesTheirVariables) {
  const Context gpu{Context::kGPU, 0};
  // Not made by the fixture's helper, since the test deletes it itself and TearDown would do so
  // again.
  Var* var = engine_->NewVariable();
  EXPECT_ERROR(engine_->PushSync([](RunContext) {}, gpu, {}, {var}), "enabled");
  EXPECT_ERROR(engine_->PushSync([](RunContext) {}, Context{Context::DeviceType(5), 0}, {}, {var}),
               "Unknown device");
  std::atomic<bool> deleted{false};
  engine_->DeleteVariable([&deleted](RunContext) { deleted = true; }, gpu, var);
  // Checked without a wait: the function has to have run by the time DeleteVariable returns.
  EXPECT_TRUE(deleted);
  engine_->WaitForAll();
}

TEST_P(ThreadedEngineTest, ReadersOfAVariableRunTogetherAndWritersAlone) {
  // The second reader is on a device of its own, since each device runs one operation at a time.
  Var* var = NewVariable();
  // Each reader announces itself and then waits for the other, so neither can end unless both run
  // at the same time. An engine that ran them in turn would hang here.
  std::promise<void> met[2];
  int written = 0;
  for (int i : {0, 1}) {
    engine_->PushSync(
        [&met, i](RunContext) {
          met[i].set_value();
          met[1 - i].get_future().wait();
        },
        Context{Context::kCPU, i}, {var}, {});
  }
  Write(var, [&written](RunContext) { written = 1; });
  engine_->WaitForVar(var);
  EXPECT_EQ(written, 1);
}

TEST_P(ThreadedEngineTest, AnAsynchronousFunctionHoldsItsVariablesUntilItReports) {
  Var* var = NewVariable();
  // Carries the callback out of the function, which returns without reporting.
  std::promise<CallbackOnComplete> started;
  std::thread::id runner;
  engine_->PushAsync(
      [&](RunContext, CallbackOnComplete on_complete) {
        runner = std::this_thread::get_id();
        started.set_value(on_complete);
      },
      Context(), {}, {var}, FnProperty::kAsync);
  // runner can be read without a wait because a ready kAsync function runs within the push.
  EXPECT_EQ(runner, std::this_thread::get_id()) << "it was ready when it was pushed";
  std::atomic<bool> reported{false};
  bool in_order = false;
  // Queued behind the unreported function. Were it to start when that function returned, it could
  // see reported as false.
  Write(var, [&](RunContext) { in_order = reported; });
  std::thread([&] {
    reported = true;
    // The report comes from a thread that the engine does not know, and the flag is set before it.
    started.get_future().get()();
  }).join();
  engine_->WaitForVar(var);
  EXPECT_TRUE(in_order);
}

TEST_P(ThreadedEngineTest, ThreadsThatPushOnTheSameVariablesDoNotHoldEachOtherUp) {
  constexpr int kPushes = 5000;
  using Vars = std::vector<Var*>;
  Vars vars(8);
  for (Var*& var : vars) var = NewVariable();
  // Two threads list the same variables in opposite orders, which would deadlock if a push held
  // one variable while it waited for the next. The other two read vars[0] eight times over and
  // write it alone.
  const Vars reversed(vars.rbegin(), vars.rend());
  // What each thread reads and writes.
  const std::pair<Vars, Vars> lists[] = {
      {{}, vars}, {{}, reversed}, {Vars(8, vars[0]), {}}, {{}, {vars[0]}}};
  std::atomic<int> runs{0};
  std::vector<std::thread> threads;
  for (const auto& list : lists) {
    threads.emplace_back([&] {
      for (int i = 0; i < kPushes; ++i) {
        engine_->PushSync([&runs](RunContext) { ++runs; }, Context(), list.first, list.second);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  std::future<void> done = std::async([this] { engine_->WaitForAll(); });
  // Stop ends a wait that would otherwise block for good, so a deadlock shows as a failed test and
  // not as a hang.
  if (done.wait_for(std::chrono::seconds(30)) == std::future_status::timeout) engine_->Stop();
  done.get();
  // Four lists of 5000 pushes each make 20000 runs.
  EXPECT_EQ(runs, std::size(lists) * kPushes);
}

TEST_P(ThreadedEngineTest, AWaitForAllEndsWhileOthersPushWithoutAPause) {
  const auto push = [this](std::function<void()> fn) {
    engine_->PushSync([fn](RunContext) { fn(); }, Context(), {}, {});
  };
  std::atomic<bool> stop{false}, done{false};
  // Pushes itself again from inside the engine, so there is always newer work until stop is set.
  // It is a named std::function because it has to refer to itself.
  const std::function<void()> go_on = [&] {
    if (!stop) push(go_on);
  };
  push(go_on);
  // What is pushed by work that was there before belongs to it.
  const std::function<void(int)> push_in_turn = [&](int more) {
    push([&, more] {
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
      if (more == 0) {
        done = true;
      } else {
        push_in_turn(more - 1);
      }
    });
  };
  // Runs with more = 3, 2, 1 and 0, each sleeping 20 ms and pushing the next, so done is set after
  // about 80 ms.
  push_in_turn(3);
  const auto waited = std::async(std::launch::async, [this] { engine_->WaitForAll(); });
  EXPECT_EQ(waited.wait_for(std::chrono::seconds(20)), std::future_status::ready);
  // The wait has to cover the whole chain, though most of it was pushed after the wait began.
  EXPECT_TRUE(done);
  stop = true;
  // The queued functions refer to go_on and stop, so they must be over before these locals go.
  engine_->WaitForAll();
}

TEST_P(ThreadedEngineTest, AResultWakesOnlyThoseThatWaitForIt) {
  constexpr int kWaiters = 100;
  std::vector<CallbackOnComplete> done;
  std::vector<std::thread> waiters;
  for (int i = 0; i < kWaiters; ++i) {
    Var* var = NewVariable();
    // A ready kAsync function runs within the push, so done needs no lock and done[i] belongs to
    // the variable of waiters[i].
    engine_->PushAsync([&](RunContext, CallbackOnComplete report) { done.push_back(report); },
                       Context(), {}, {var}, FnProperty::kAsync);
    waiters.emplace_back([this, var] { engine_->WaitForVar(var); });
  }
  std::this_thread::sleep_for(std::chrono::milliseconds(50));  // until most of them sleep
  // A thread that is woken in vain falls asleep once more.
  const auto sleeps = [] {
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    // Counts the voluntary context switches of the whole process, which grow when a thread goes to
    // sleep.
    return usage.ru_nvcsw;
  };
  const auto before = sleeps();
  for (int i = 0; i < kWaiters; ++i) {
    done[i]();
    waiters[i].join();
  }
  // If each report woke every remaining waiter, there would be about 100 + 99 + ... + 1 = 5050
  // sleeps, well above the limit of 2000.
  EXPECT_LT(sleeps() - before, 20 * kWaiters);
}

TEST(ThreadedEnginePerDevice, RunsUrgentWorkByPriorityAndOtherWorkInTurn) {
  setenv("QUORVEL_CPU_PRIORITY_NTHREADS", "0", 1);  // counts as 1
  setenv("QUORVEL_CPU_WORKER_NTHREADS", "-3", 1);
  const std::unique_ptr<Engine> engine(CreateThreadedEnginePerDevice());
  // The settings have to be in place only while the engine is created, and must not reach later
  // tests.
  unsetenv("QUORVEL_CPU_PRIORITY_NTHREADS");
  unsetenv("QUORVEL_CPU_WORKER_NTHREADS");
  for (const FnProperty prop : {FnProperty::kCPUPrioritized, FnProperty::kNormal}) {
    std::promise<void> go;
    std::vector<int> order;
    // Occupies the only worker until all four others are queued. Its priority of 100 puts it first
    // even if the worker has not started on it yet.
    engine->PushSync([&go](RunContext) { go.get_future().wait(); }, Context(), {}, {}, prop, 100);
    // By priority these run as 5, 3, 1, -1, and in turn as 1, 5, -1, 3. One worker runs them, so
    // order needs no lock.
    for (int priority : {1, 5, -1, 3}) {
      engine->PushSync([&order, priority](RunContext) { order.push_back(priority); }, Context(), {},
                       {}, prop, priority);
    }
    go.set_value();
    engine->WaitForAll();
    if (prop == FnProperty::kNormal) {
      EXPECT_THAT(order, ElementsAre(1, 5, -1, 3));
    } else {
      EXPECT_THAT(order, ElementsAre(5, 3, 1, -1));
    }
  }
}

TEST_P(ThreadedEngineTest, AfterTheNoticeOfShutdownWorkIsLeftOutAndMissed) {
  // var comes straight from the engine because this test deletes it itself.
  Var *const finished = NewVariable(), *const var = engine_->NewVariable();
  std::promise<void> go;
  std::atomic<bool> ran{false}, copied{false}, deleted{false};
  Write(finished, [&go](RunContext) { go.get_future().wait(); });
  // Cannot begin before the notice, since finished is held back until go is set after it.
  Read(finished, var, [&ran](RunContext) { ran = true; });
  engine_->NotifyShutdown();
  go.set_value();
  EXPECT_ERROR(engine_->WaitForVar(var), "to be computed when the process exited");
  EXPECT_FALSE(ran);
  // Runs within the push even after the notice, because its input is complete.
  engine_->PushSync([&copied](RunContext) { copied = true; }, Context(), {finished},
                    {NewVariable()}, FnProperty::kAsync);
  EXPECT_TRUE(copied) << "what is finished can still be saved";
  engine_->DeleteVariable([&deleted](RunContext) { deleted = true; }, Context(), var);
  engine_->WaitForAll();
  EXPECT_TRUE(deleted);
}

TEST_P(ThreadedEngineTest, StoppingEndsWaitsForWorkThatNeverRuns) {
  Var* var = NewVariable();
  std::promise<CallbackOnComplete> never;
  engine_->PushAsync([&](RunContext, CallbackOnComplete done) { never.set_value(done); }, Context(),
                     {}, {var});
  std::thread waiter(
      [&] { EXPECT_ERROR(engine_->WaitForVar(var), "to be computed when the process exited"); });
  // Waits until the function has begun, so that Stop meets work that has started and not reported.
  const CallbackOnComplete done = never.get_future().get();
  engine_->Stop();
  waiter.join();
  // A report that arrives after Stop must still be accepted.
  done();
}

TEST_P(EngineTest, TheProcessExitsCleanlyWithWorkInTheQueue) {
  // The child starts the test binary anew instead of forking beside this process's engine threads.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto exit_early = [] {
    setenv("QUORVEL_ENGINE_TYPE", GetParam().name, 1);
    Engine* engine = Engine::Get();
    std::vector<Var*> vars(10);
    for (Var*& var : vars) var = engine->NewVariable();
    for (int i = 0; i < 1000; ++i) {
      // Each pushes further work, some of it to devices that have had none yet.
      const auto push_more = [engine, i](RunContext) {
        engine->PushSync([](RunContext) {}, Context{Context::kCPU, i}, {}, {});
        std::this_thread::yield();
      };
      // Reads one of variables 0 to 2 and writes one of 3 to 9, so the two lists never overlap
      // while many operations queue on the same variables.
      engine->PushSync(push_more, Context(), {vars[i % 3]}, {vars[3 + i % 7]});
    }
    // The code 7 tells an orderly exit from a crash or an abort, which would end with another
    // status.
    std::exit(7);
  };
  EXPECT_EXIT(exit_early(), ::testing::ExitedWithCode(7), "");
}

TEST_P(EngineTest, OtherThreadsComputeUntilTheProcessIsGone) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto exit_beside_a_thread = [](bool joins) {
    setenv("QUORVEL_ENGINE_TYPE", GetParam().name, 1);
    // Static, so its destructor runs inside std::exit. The 20 ms there let the thread go on
    // computing while the process is being taken down.
    static struct Global {
      std::thread thread;
      std::atomic<int> steps{0};
      std::atomic<bool> stop{false};
      ~Global() {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        stop = true;
        if (thread.joinable()) thread.join();
      }
    } global;
    global.thread = std::thread([] {
      NDArray array({100}, Context());
      for (; !global.stop; ++global.steps) {
        array = 1;
        array.WaitToRead();
      }
    });
    while (global.steps < 10) std::this_thread::yield();
    // A detached thread is no longer joinable, so the destructor skips the join and the thread
    // computes until the process ends.
    if (!joins) global.thread.detach();
    std::exit(7);
  };
  for (const bool joins : {false, true}) {
    EXPECT_EXIT(exit_beside_a_thread(joins), ::testing::ExitedWithCode(7), "");
  }
}

TEST_P(EngineTest, ArraysAreFreedWhileTheProcessExits) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto exit_early = [] {
    setenv("QUORVEL_ENGINE_TYPE", GetParam().name, 1);
    // This is older than the engine and the storage, and would end after them.
    static struct Global {
      std::vector<NDArray> arrays;
      std::weak_ptr<Storage> storage;
      // A use of freed memory would not show without a sanitizer.
      ~Global() {
        // The arrays are destroyed only after this body, so storage that has expired by now would
        // be gone before the arrays that use it.
        if (storage.expired()) std::abort();
      }
    } global;
    global.storage = Storage::_GetSharedRef();
    const TShape large = {1 << 16};
    for (int i = 0; i < 100; ++i) {
      global.arrays.emplace_back(large, Context());
      // The array is dropped right after the assignment is pushed, so its memory is released
      // behind work that may still be queued.
      NDArray(large, Context()) = 1;
    }
    std::exit(7);
  };
  EXPECT_EXIT(exit_early(), ::testing::ExitedWithCode(7), "");
}

TEST(Engine, IsOfTheKindThatTheEnvironmentNames) {
  setenv("QUORVEL_ENGINE_TYPE", "threadedengine", 1);
  // The name is matched with its case, so the lower-case spelling is refused.
  EXPECT_ERROR(CreateEngine(), "Cannot find Engine threadedengine (QUORVEL_ENGINE_TYPE)");
  setenv("QUORVEL_ENGINE_TYPE", "NaiveEngine", 1);
  const std::unique_ptr<Engine> engine(CreateEngine());
  unsetenv("QUORVEL_ENGINE_TYPE");
  std::thread::id runner;
  // Ordinary work on the pushing thread, done before PushSync returns, is what marks the naive
  // engine.
  engine->PushSync([&runner](RunContext) { runner = std::this_thread::get_id(); }, Context(), {},
                   {});
  EXPECT_EQ(runner, std::this_thread::get_id());
}

TEST(ThreadedEngine, FindsVariablesThatAreListedTwice) {
  // Stand-alone variables will do, since the check is a static function and needs no engine.
  Var a, b, c;
  EXPECT_NO_THROW(ThreadedEngine::CheckDuplicate({&a, &b}, {&c}));
  EXPECT_ERROR(ThreadedEngine::CheckDuplicate({&a, &b, &a}, {}), "found in `const_vars`");
  EXPECT_ERROR(ThreadedEngine::CheckDuplicate({&a}, {&b, &c, &b}), "found in `mutable_vars`");
  EXPECT_ERROR(ThreadedEngine::CheckDuplicate({&a}, {&b, &a}), "found between");
}

TEST(NaiveEngine, ThePushThrowsWhatGoesWrong) {
  const std::unique_ptr<Engine> engine(CreateNaiveEngine());
  const auto push = [&engine](Engine::AsyncFunction fn) {
    engine->PushAsync(std::move(fn), Context(), {}, {});
  };
  // The exception leaves the push with its own type and is not wrapped in an engine error.
  EXPECT_THROW(push([](RunContext, CallbackOnComplete) { throw 5; }), int);
  EXPECT_THROW(push(Engine::AsyncFunction()), std::bad_function_call);
  EXPECT_THROW(push([](RunContext, CallbackOnComplete done) { done(std::make_exception_ptr(5)); }),
               int);
  // Keeps the callback beyond its push, which fails because nothing was reported by the time the
  // function returned.
  CallbackOnComplete kept;
  const auto keep = [&kept](RunContext, CallbackOnComplete done) { kept = done; };
  EXPECT_ERROR(push(keep), "NaiveEngine only support synchronize Push so far");
  // The late report belongs to the push that has failed, not to the one that is running.
  EXPECT_ERROR(push([&kept](RunContext, CallbackOnComplete) { kept(); }),
               "NaiveEngine only support synchronize Push so far");
}

TEST(NaiveEngine, OperationsOfSeveralThreadsTakeTurns) {
  const std::unique_ptr<Engine> engine(CreateNaiveEngine());
  int count = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      for (int k = 0; k < 1000; ++k) {
        engine->PushSync(
            [&](RunContext) {
              // The nested push yields between the read and the write of count. If another
              // thread's operation could slip in there, updates would be lost and the sum would
              // stay below 4000. The nested push must not block on its own operation either.
              const int before = count;
              engine->PushSync([](RunContext) { std::this_thread::yield(); }, Context(), {}, {});
              count = before + 1;
            },
            Context(), {}, {});
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(count, 4000);
}

// Failures.

TEST_P(ThreadedEngineTest, AFailureReachesWhoeverWaitsForSomethingComputedFromIt) {
  Var* bad = NewVariable();
  Var* from_bad = NewVariable();
  Var* good = NewVariable();
  int value = 0;
  Write(bad, [](RunContext) { Fail("first"); });
  Write(bad, [](RunContext) {});  // an update in place, which must not hide the failure
  // Must not run, since its input is spoiled; value stays 0 and from_bad takes over the failure.
  Read(bad, from_bad, [&value](RunContext) { value = 1; });
  Write(from_bad, [](RunContext) {});
  Write(good, [](RunContext) {});
  EXPECT_NO_THROW(engine_->WaitForVar(good));
  EXPECT_ERROR(engine_->WaitForVar(from_bad), "first\nAn fatal error occurred in asynchronous");
  EXPECT_ERROR(engine_->WaitForVar(bad), "first");
  // A wait tells of the failure but does not clear it, so the same wait throws again.
  EXPECT_ERROR(engine_->WaitForVar(bad), "first");
  EXPECT_EQ(value, 0);
  EXPECT_NO_THROW(engine_->WaitForAll()) << "a wait has thrown it";

  // Reading what it spoiled fails again, until it has been written.
  Read(bad, from_bad, [&value](RunContext) { value = 1; });
  EXPECT_ERROR(engine_->WaitForAll(), "first");
  EXPECT_NO_THROW(engine_->WaitForAll());
  // Unlike the write at the start of the test, this one comes after the failure was thrown, so it
  // makes the variable good again.
  Write(bad, [](RunContext) {});
  Read(bad, from_bad, [&value](RunContext) { value = 2; });
  EXPECT_NO_THROW(engine_->WaitForVar(from_bad));
  EXPECT_EQ(value, 2);
}

TEST_P(ThreadedEngineTest, WaitingForAllThrowsTheOldestFailureOnce) {
  Var* vars[] = {NewVariable(), NewVariable()};
  Write(vars[0], [](RunContext) { Fail("older"); });
  // Waiting for an unrelated variable neither throws the failure nor uses it up.
  engine_->WaitForVar(NewVariable());
  Read(vars[0], vars[1], [](RunContext) {});
  // A second failure, and not of a standard exception type.
  Write(vars[1], [](RunContext) { throw 5; });
  EXPECT_ERROR(engine_->WaitForAll(), "older");
  EXPECT_NO_THROW(engine_->WaitForAll());
  // WaitForAll has thrown the older failure only; the newer one is still attached to its variable.
  EXPECT_ERROR(engine_->WaitForVar(vars[1]), "exception of unknown type");
  Write(vars[1], [](RunContext) {});
  EXPECT_NO_THROW(engine_->WaitForVar(vars[1]));
}

TEST_P(ThreadedEngineTest, WaitingForAllIsNotMisledByWhatOthersPush) {
  std::atomic<bool> ended{false};
  // The variable is made in the capture, hence on the test's thread, as NewVariable is not locked.
  // From then on this thread keeps counts of pending work changing.
  std::thread other([&, var = NewVariable()] {
    while (!ended) {
      Write(var, [](RunContext) {});
      engine_->WaitForVar(var);
    }
  });
  for (int i = 0; i < 100000; ++i) EXPECT_NO_THROW(engine_->WaitForAll());
  ended = true;
  other.join();
}

TEST_P(ThreadedEngineTest, TrainingGoesOnWithTheWeightsFromBeforeAFailedBatch) {
  Var* weights = NewVariable();
  Var* gradient = NewVariable();
  Var* scratch = NewVariable();
  int weight = 1, step = 0;
  for (int batch = 0; batch < 6; ++batch) {
    engine_->PushSync(
        [&, batch](RunContext) {
          if (batch == 2 || batch == 3) Fail("batch " + std::to_string(batch));
          step = weight;
        },
        Context(), {weights}, {gradient, scratch});
    // Left out when the gradient has failed, so weight keeps its value from before the batch.
    Read(gradient, weights, [&](RunContext) { weight += step; });
    if (batch == 2 || batch == 3) {
      // Being told here is what lets later batches use the weights and refill the gradient.
      EXPECT_ERROR(engine_->WaitForVar(gradient), "batch " + std::to_string(batch));
    }
  }
  EXPECT_NO_THROW(engine_->WaitForVar(weights));
  // Batches 0 and 1 take the weight from 1 to 2 and 4, batches 2 and 3 leave it, and batches 4 and
  // 5 double it to 8 and 16.
  EXPECT_EQ(weight, 16);
}

TEST_P(ThreadedEngineTest, ASumOfNetworksGoesOnFromWhatWasComputedAfterAFailure) {
  // Starts without an old value that an operation could build on.
  Var* gradient = NewVariable(OldValue::kNone);
  bool fails = false;
  const auto node = [&](VarList reads) {
    // The function reads fails by reference, so one operator can first fail and then succeed.
    return engine_->NewOperator(
        [&fails](RunContext, CallbackOnComplete on_complete) {
          if (fails) Fail("batch");
          on_complete();
        },
        reads, {gradient});
  };
  // store only writes the gradient, while add also reads it. Both have to work again once the
  // failure has been thrown, even though add reads what it failed to write.
  Opr *store = node({}), *add = node({gradient});
  for (Opr* op : {store, add}) {
    fails = true;
    engine_->Push(op, Context());
    EXPECT_ERROR(engine_->WaitForVar(gradient), "batch");
    fails = false;
    engine_->Push(op, Context());
    EXPECT_NO_THROW(engine_->WaitForVar(gradient));
    engine_->DeleteOperator(op);
  }
}

TEST_P(ThreadedEngineTest, AnUpdateFailsWithTheValueThatItStartsFrom) {
  Var *weights = NewVariable(), *momentum = NewVariable();
  int updates = 0;
  const auto update = [&] {
    // weights is listed as read and as written, which marks the update as needing its old value.
    engine_->PushSync([&](RunContext) { ++updates; }, Context(), {weights}, {momentum, weights});
  };
  Write(weights, [](RunContext) { Fail("half written"); });
  update();
  EXPECT_ERROR(engine_->WaitForVar(momentum), "half written");
  Write(weights, [](RunContext) {});
  update();
  EXPECT_NO_THROW(engine_->WaitForVar(momentum));
  // Only the second update ran: the first was left out and passed the failure on to momentum.
  EXPECT_EQ(updates, 1);
}

TEST_P(ThreadedEngineTest, OneFailureDoesNotCoverUpAnother) {
  Var* a = NewVariable();
  Var* b = NewVariable();
  engine_->PushSync([](RunContext) { Fail("first"); }, Context(), {}, {a, b});
  Write(b, [](RunContext) { Fail("second"); });  // was to fill b again
  std::promise<void> over;
  // Writes nothing, so it runs although b is spoiled. It shows that the second failure has
  // happened without any wait having thrown the first.
  engine_->PushSync([&over](RunContext) { over.set_value(); }, Context(), {b}, {});
  over.get_future().wait();
  // Whoever is told of the first failure alone believes that the second operation has filled b.
  EXPECT_ERROR(engine_->WaitForVar(a), "first");
  // Only the first failure has been thrown so far, so this write must not clear the second.
  Write(b, [](RunContext) {});
  EXPECT_ERROR(engine_->WaitForVar(b), "second");
  Write(b, [](RunContext) {});
  EXPECT_NO_THROW(engine_->WaitForVar(b));
}

TEST_P(ThreadedEngineTest, AMissingResultTellsOfAllFailuresBehindIt) {
  Var *a = NewVariable(), *b = NewVariable(), *sum = NewVariable();
  Write(a, [](RunContext) { Fail("first"); });
  Write(b, [](RunContext) { Fail("second"); });
  engine_->PushSync([](RunContext) {}, Context(), {a, b}, {sum});
  // Both inputs failed, and the message has to name the second failure too, not just the one met
  // first.
  EXPECT_ERROR(engine_->WaitForVar(sum), "second");
  Write(b, [](RunContext) {});
  // The second failure was told through sum, so the write to b could clear it without a wait on b
  // itself.
  EXPECT_NO_THROW(engine_->WaitForVar(b));
}

TEST_P(ThreadedEngineTest, AReportOfSomebodyElsesWorkPassesItsFailureOn) {
  Var* inner = NewVariable();
  Var* outer = NewVariable();
  engine_->PushAsync(
      [&](RunContext, CallbackOnComplete on_complete) {
        Write(inner, [](RunContext) { Fail("inner"); });
        // Has no output, so it runs even though inner failed and finds that failure in its run
        // context. Handing it to on_complete makes outer fail with it.
        engine_->PushSync([on_complete](RunContext run_ctx) { on_complete(run_ctx.failure); },
                          Context(), {inner}, {});
      },
      Context(), {}, {outer});
  EXPECT_ERROR(engine_->WaitForVar(outer), "inner");
  EXPECT_NO_THROW(engine_->WaitForAll()) << "it is one failure";
}

/*!
 * \brief Pushes and waits at random, and checks every wait.
 *
 * When one succeeds, everything from which the variable was made has succeeded, unless the caller
 * has been told otherwise since pushing it.
 */
class RandomProgram {
 public:
  // All random numbers are drawn on the calling thread, so a seed gives the same pushes and waits
  // each time, whatever the timing of the workers.
  RandomProgram(Engine* engine, int seed) : engine_(engine), random_(seed) {
    for (Variable& variable : variables_) variable.var = engine->NewVariable();
  }

  void Run() {
    // About one step in four is a wait.
    for (int i = 0; i < 60; ++i) random_() % 4 == 0 ? Wait() : Push();

    // Once all has been told, everything can be filled again.
    ErrorOf([this] { engine_->WaitForAll(); });
    EXPECT_NO_THROW(engine_->WaitForAll());
    for (const Variable& variable : variables_) {
      // Writes without reading, which must succeed now whatever the variable went through.
      engine_->PushSync([](RunContext) {}, Context(), {}, {variable.var});
      EXPECT_NO_THROW(engine_->WaitForVar(variable.var));
      engine_->DeleteVariable([](RunContext) {}, Context(), variable.var);
    }
  }

 private:
  struct Operation;
  using Operations = std::set<const Operation*>;
  // An operation left out because of its inputs stays at kNeverBegan; one that threw stays at
  // kBrokeOff.
  enum Outcome { kNeverBegan, kBrokeOff, kSucceeded };

  struct Operation {
    std::string name;
    // Atomic because a worker sets it while the test's thread may read it.
    std::atomic<Outcome> outcome{kNeverBegan};
    /*! \brief Those whose failures may keep it from beginning. */
    Operations obstacles;
    /*! \brief Those whose failures waits have thrown since it was pushed. */
    Operations told;
  };

  /*! \brief What an operation leaves in a variable. */
  struct Result {
    const Operation* operation;
    std::vector<const Result*> read;
    /*! \brief What the variable held before; null at first. */
    const Result* previous;
    // Only the model knows this. The engine is not told, so it has to reckon with a use of the old
    // value on every write.
    bool made_from_previous;
  };

  struct Variable {
    Var* var;
    const Result* result = nullptr;
    /*! \brief Those whose failures may have reached it, however often it was written since. */
    Operations failures;
  };

  // Returns an empty string on success. Exceptions of other types pass through and end the test.
  template <typename F>
  static std::string ErrorOf(const F& function) {
    try {
      function();
    } catch (const kestro::Error& error) {
      return error.what();
    }
    return "";
  }

  static bool Meet(const Operations& a, const Operations& b) {
    return std::any_of(a.begin(), a.end(), [&b](const Operation* x) { return b.count(x) != 0; });
  }

  void Push() {
    Operation& operation = operations_.emplace_back();
    // The semicolon keeps "operation 1;" from being found in a message about "operation 12;".
    operation.name = "operation " + std::to_string(operations_.size()) + ";";
    const bool from_previous = random_() % 2 == 0, fails = random_() % 6 == 0;
    // At most 2 reads and 2 writes out of 5 variables, taken one after the other from the shuffled
    // array, so none is listed twice.
    const int reads = random_() % 3, writes = 1 + random_() % 2;
    std::shuffle(std::begin(variables_), std::end(variables_), random_);
    std::vector<const Result*> read;
    std::vector<Var*> const_vars, mutable_vars;
    for (int i = 0; i < reads; ++i) {
      read.push_back(variables_[i].result);
      const_vars.push_back(variables_[i].var);
      operation.obstacles.insert(variables_[i].failures.begin(), variables_[i].failures.end());
    }
    for (int i = reads; i < reads + writes; ++i) {
      Variable& written = variables_[i];
      // The old result is read for the new entry before the pointer is replaced, which links the
      // results of a variable into a chain.
      written.result =
          &results_.emplace_back(Result{&operation, read, written.result, from_previous});
      // Failures are only ever added. The set is what may be thrown, so it can be larger than what
      // the engine still holds.
      written.failures.insert(operation.obstacles.begin(), operation.obstacles.end());
      if (fails) written.failures.insert(&operation);
      mutable_vars.push_back(written.var);
    }
    const auto run = [&operation, fails](RunContext) {
      // Set before anything can throw, so a failure leaves kBrokeOff behind. The reference to the
      // operation stays valid because a deque does not move its elements when it grows.
      operation.outcome = kBrokeOff;
      if (fails) Fail(operation.name);
      operation.outcome = kSucceeded;
    };
    engine_->PushSync(run, Context(), const_vars, mutable_vars);
  }

  void Wait() {
    const Variable& variable = variables_[random_() % std::size(variables_)];
    const std::string error = ErrorOf([&] { engine_->WaitForVar(variable.var); });
    if (error.empty()) {
      CheckAllBehind(variable.result);
      return;
    }
    Operations thrown;
    for (const Operation& operation : operations_) {
      if (error.find(operation.name) != std::string::npos) thrown.insert(&operation);
    }
    // An error is right if at least one operation that it names could have reached this variable.
    EXPECT_TRUE(Meet(thrown, variable.failures)) << error;
    // Goes to all operations pushed so far. Later ones start with an empty set, since what was
    // told before them does not excuse a result missing from them.
    for (Operation& operation : operations_) operation.told.insert(thrown.begin(), thrown.end());
  }

  // Follows a result back through its inputs, after a wait on it has succeeded. A null result is a
  // variable that was never written.
  void CheckAllBehind(const Result* result) {
    if (result == nullptr) return;
    const Operation& operation = *result->operation;
    if (operation.outcome != kSucceeded) {
      const bool began = operation.outcome == kBrokeOff;
      // An operation that broke off is excused only if its own failure was told; one that never
      // began, if any of its obstacles was. Nothing further back is checked then, as the caller
      // already knows of the gap.
      EXPECT_TRUE(Meet(operation.told, began ? Operations{&operation} : operation.obstacles))
          << "the failure of " << operation.name << " was not told";
      return;
    }
    if (result->made_from_previous) CheckAllBehind(result->previous);
    // An operation that never began left the variable as it was, so the value really read is found
    // by stepping back past such results. That value must come from an operation that ran to its
    // end, or from before the first write.
    for (const Result* read : result->read) {
      CheckAllBehind(read);
      while (read != nullptr && read->operation->outcome == kNeverBegan) read = read->previous;
      EXPECT_TRUE(read == nullptr || read->operation->outcome == kSucceeded)
          << operation.name << " read half of a result";
    }
  }

  Engine* const engine_;
  std::mt19937 random_;
  Variable variables_[5];
  // Their members stay where they are.
  std::deque<Operation> operations_;
  std::deque<Result> results_;
};

TEST_P(ThreadedEngineTest, AFailureNeverComesBackAsSuccess) {
  // Stops at the first seed that fails, and the trace names it so that the program can be
  // repeated.
  for (int seed = 0; seed < 500 && !HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    // The temporary holds the operations that the pushed functions refer to; Run waits for all of
    // them before it returns.
    RandomProgram(engine_.get(), seed).Run();
  }
}

}  // namespace
}  // namespace quorvel::engine
