// Records which players' callbacks the current thread is running, so that it never waits for itself.
#pragma once

namespace tessel {

class InCallback {
 public:
  explicit InCallback(const void* player) : player_(player), outer_(innermost_) { innermost_ = this; }
  ~InCallback() { innermost_ = outer_; }
  InCallback(const InCallback&) = delete;
  InCallback& operator=(const InCallback&) = delete;

  static bool Any() { return innermost_ != nullptr; }
  static bool Of(const void* player) {  // callbacks can nest: a seek in one runs others on the same thread
    for (const InCallback* mark = innermost_; mark; mark = mark->outer_) {
      if (mark->player_ == player) return true;
    }
    return false;
  }

 private:
  static inline constinit thread_local InCallback* innermost_ = nullptr;

  const void* player_;
  InCallback* outer_;
};

}  // namespace tessel
