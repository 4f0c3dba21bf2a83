#include "codec/avc/core/avc_job_pool.h"

#include <iterator>
#include <system_error>

namespace tessel {

bool JobPool::Init(int threads, int capacity, Run run) {
  capacity_ = capacity;
  run_ = std::move(run);
  try {
    for (int i = 0; i < threads; ++i) threads_[i] = std::thread(&JobPool::Worker, this, i);
  } catch (const std::system_error&) {
    Destroy();
    return false;
  }
  return true;
}

bool JobPool::Submit(VideoDecIo* io) {
  {
    const std::lock_guard guard(lock_);
    if (stop_ || waiting_count_ + running_ >= capacity_) return false;
    waiting_[(first_ + waiting_count_++) % std::size(waiting_)] = {io, next_number_++};
  }
  wake_.notify_one();
  return true;
}

void JobPool::WaitIdle() {
  std::unique_lock guard(lock_);
  idle_.wait(guard, [this] { return waiting_count_ + running_ == 0; });
}

void JobPool::Stop() {
  const std::lock_guard guard(lock_);
  stop_ = true;
  waiting_count_ = 0;
  wake_.notify_all();
  idle_.notify_all();
}

void JobPool::Destroy() {
  Stop();
  for (std::thread& thread : threads_) {
    if (thread.joinable()) thread.join();
  }
}

void JobPool::Worker(int thread) {
  std::unique_lock guard(lock_);
  for (;;) {
    wake_.wait(guard, [this] { return stop_ || waiting_count_ > 0; });
    if (stop_) return;
    const JobNode job = waiting_[first_];
    first_ = static_cast<int>((first_ + 1) % std::size(waiting_));
    --waiting_count_;
    ++running_;
    guard.unlock();
    run_(thread, job);
    guard.lock();
    --running_;
    if (waiting_count_ + running_ == 0) idle_.notify_all();
  }
}

}  // namespace tessel
