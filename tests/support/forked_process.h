// Tests that the library works in a forked process, whose parent may have other threads that hold locks.
#pragma once

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

namespace tessel::test {

// Calls `works`, which must return true, in many forked processes, because a lock is rarely held at the moment of a
// fork.
template <class Works>
void ExpectInForkedProcesses(Works works) {
  for (int i = 0; i < 50 && !testing::Test::HasFailure(); ++i) {
    const pid_t child = fork();
    if (child == 0) {
      alarm(10);  // in case a lock is never released
      _exit(works() ? 0 : 1);
    }
    int status = -1;
    EXPECT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(status, 0);
  }
}

}  // namespace tessel::test
