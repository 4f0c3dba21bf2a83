#include "codec/avc/core/avc_sync.h"

#include <algorithm>

namespace tessel {

bool AvcToken::Await(uint64_t job_number) {
  std::unique_lock guard(lock_);
  passed_.wait(guard, [&] { return aborted_ || holder_ == job_number; });
  return !aborted_;
}

void AvcToken::Pass() {
  {
    const std::lock_guard guard(lock_);
    ++holder_;
  }
  passed_.notify_all();
}

void AvcToken::Abort() {
  {
    const std::lock_guard guard(lock_);
    aborted_ = true;
  }
  passed_.notify_all();
}

// Publish writes rows_ and then reads wanted_, while Await writes wanted_ and then reads rows_. All these accesses are
// sequentially consistent, so at least one of the two threads sees what the other has written.
void AvcRowProgress::Publish(int rows) {
  rows_ = rows;
  if (rows < wanted_) return;
  {
    const std::lock_guard guard(lock_);
    wanted_ = kNoWaiter;
  }
  published_.notify_all();
}

int AvcRowProgress::Await(int rows) {
  if (const int final_rows = rows_; final_rows >= rows) return final_rows;
  const int enough = rows + slack_;
  std::unique_lock guard(lock_);
  published_.wait(guard, [&] {
    if (rows_ < enough) wanted_ = std::min<int>(wanted_, enough);
    return rows_ >= enough;
  });
  return rows_;
}

}  // namespace tessel
