#include <kestro/process.h>
#include <kestro/threadediter.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <vector>

namespace kestro {
namespace {

struct RunningProducers {
  HeldAtFork<std::mutex> mutex;
  std::vector<ProducerThread*> producers;
  std::atomic<bool> stopped{false};
};

// Never destroyed, since iterators may be deleted after all static objects.
RunningProducers& Running() {
  static auto* running = new RunningProducers;
  return *running;
}

const AfterFork forget_producers([] { Running().producers.clear(); });

}  // namespace

void ProducerThread::Start(std::function<void()> loop) {
  static struct AtExit {
    ~AtExit() { StopAllAtExit(); }
  } at_exit;
  ended_ = false;
  {
    std::lock_guard<std::mutex> lock(Running().mutex);
    if (Running().stopped) {
      producer_sig_ = kDestroy;
      return;
    }
    Running().producers.push_back(this);
  }
  // Only after this does it end, and may be joined.
  std::lock_guard<std::mutex> lock(mutex_);
  producer_thread_ = StartThread([this, loop = std::move(loop)] {
    loop();
    std::lock_guard<std::mutex> lock(mutex_);
    ended_ = true;
    consumer_cond_.notify_all();
  });
}

void ProducerThread::Stop() {
  {
    std::lock_guard<std::mutex> lock(Running().mutex);
    auto& producers = Running().producers;
    producers.erase(std::remove(producers.begin(), producers.end(), this), producers.end());
  }
  if (!producer_thread_.joinable()) return;
  SignalDestroy();
  producer_thread_.join();
}

void ProducerThread::FailIfAllStopped() {
  if (!Running().stopped) return;
  AwaitExit();
  throw ExitError("The process exits");
}

void ProducerThread::SignalDestroy() {
  std::lock_guard<std::mutex> lock(mutex_);
  producer_sig_ = kDestroy;
  producer_cond_.notify_one();
  consumer_cond_.notify_all();
}

void ProducerThread::StopAllAtExit() {
  NoteExit();
  std::lock_guard<std::mutex> lock(Running().mutex);
  Running().stopped = true;
  auto& producers = Running().producers;
  // The last ones first, which use the others and so know why these fail.
  std::for_each(producers.rbegin(), producers.rend(), [](auto* last) { last->SignalDestroy(); });
  // A producer that reads an idle pipe may never end.
  const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(2);
  for (ProducerThread* producer : producers) {
    std::unique_lock<std::mutex> lock(producer->mutex_);
    if (producer->consumer_cond_.wait_until(lock, deadline, [&] { return producer->ended_; })) {
      lock.unlock();
      producer->producer_thread_.join();
    }
  }
}

}  // namespace kestro
