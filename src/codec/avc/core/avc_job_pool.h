// The threads of one decoder. Jobs start in the order in which they were given; idle threads sleep.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <functional>
#include <mutex>
#include <thread>

#include "codec/common/video_dec.h"

namespace tessel {

struct JobNode {
  VideoDecIo* io = nullptr;
  uint32_t number = 0;  // jobs are numbered in the order in which they were given
};

class JobPool {
 public:
  // `run` gets the number of the thread, 0 to threads - 1, and the job.
  using Run = std::function<void(int thread, JobNode job)>;

  ~JobPool() { Destroy(); }

  // At most `capacity` jobs wait or run at once. False when a thread cannot be started.
  bool Init(int threads, int capacity, Run run);
  // False: full, or stopped.
  bool Submit(VideoDecIo* io);
  void WaitIdle();
  // Drops the jobs that wait; nothing is taken any more. A job may call it.
  void Stop();
  void Destroy();

 private:
  void Worker(int thread);

  static constexpr int kMaxThreads = 8;

  std::mutex lock_;  // guards all below but the threads; never held while a job runs
  std::condition_variable wake_;
  std::condition_variable idle_;
  JobNode waiting_[2 * kMaxThreads];  // a ring
  int first_ = 0;
  int waiting_count_ = 0;
  int running_ = 0;
  int capacity_ = 0;
  uint32_t next_number_ = 0;
  bool stop_ = false;
  Run run_;
  std::thread threads_[kMaxThreads];
};

}  // namespace tessel
