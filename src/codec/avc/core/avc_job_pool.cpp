#include "codec/avc/core/avc_job_pool.h"

#include <exception>
#include <iterator>

namespace tessel {
namespace {

bool Idle(const JobPool& pool) { return pool.finished == (pool.stop ? pool.started : pool.submitted); }

void JobPool_Worker(JobPool& pool, int thread) {
  std::unique_lock guard(pool.lock);
  for (;;) {
    pool.wake_event.wait(guard, [&pool] { return pool.stop || pool.started < pool.submitted; });
    if (pool.stop) return;
    const JobNode job = {pool.queue[pool.started % std::size(pool.queue)], pool.started};
    ++pool.started;
    guard.unlock();
    pool.proc(thread, job);
    guard.lock();
    ++pool.finished;
    if (Idle(pool)) pool.idle_event.notify_all();
  }
}

bool JobPool_StartThread(JobPool& pool, int thread) {
  try {
    pool.threads[thread] = std::thread(JobPool_Worker, std::ref(pool), thread);
  } catch (const std::exception&) {  // out of threads or memory
    return false;
  }
  return true;
}

}  // namespace

bool JobPool_Init(JobPool& pool, int thread_count, std::function<void(int thread, JobNode job)> proc) {
  pool.proc = std::move(proc);
  pool.thread_count = thread_count;
  for (int i = 0; i < thread_count; ++i) {
    if (!JobPool_StartThread(pool, i)) return false;
  }
  return true;
}

bool JobPool_Submit(JobPool& pool, VideoDecIo* io) {
  {
    const std::lock_guard guard(pool.lock);
    const int unretired = static_cast<int>(pool.submitted - pool.retired);
    if (pool.stop || unretired == JobPool::kJobsPerThread * pool.thread_count) return false;
    pool.queue[pool.submitted++ % std::size(pool.queue)] = io;
  }
  pool.wake_event.notify_one();
  return true;
}

void JobPool_Retire(JobPool& pool) {
  const std::lock_guard guard(pool.lock);
  ++pool.retired;
}

void JobPool_WaitIdle(JobPool& pool) {
  std::unique_lock guard(pool.lock);
  pool.idle_event.wait(guard, [&pool] { return Idle(pool); });
}

void JobPool_Stop(JobPool& pool) {
  const std::lock_guard guard(pool.lock);
  pool.stop = true;
  pool.wake_event.notify_all();
}

void JobPool_Destroy(JobPool& pool) {
  JobPool_Stop(pool);
  for (std::thread& thread : pool.threads) {
    if (thread.joinable()) thread.join();
  }
}

}  // namespace tessel
