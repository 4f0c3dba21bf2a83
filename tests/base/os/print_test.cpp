#include "base/os/print.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdlib>
#include <string>

namespace tessel {
namespace {

// Exits with 0 if the first text arrives, neither a full nor a closed output blocks or kills the process, and SIGPIPE
// and the output's mode are unchanged afterwards.
void PrintInto(const int (&ends)[2]) {
  alarm(60);
  signal(SIGPIPE, SIG_DFL);
  dup2(ends[1], STDOUT_FILENO);
  PrintText("first");
  char arrived[5];
  if (read(ends[0], arrived, sizeof arrived) != 5 || std::string(arrived, 5) != "first") _exit(1);
  for (int i = 0; i < 4000; ++i) PrintText(std::string(500, 'x'));
  close(ends[0]);
  PrintText("to nobody");
  sigset_t blocked;
  pthread_sigmask(SIG_BLOCK, nullptr, &blocked);
  _exit(sigismember(&blocked, SIGPIPE) || (fcntl(STDOUT_FILENO, F_GETFL) & O_NONBLOCK) ? 2 : 0);
}

TEST(PrintTextDeathTest, NeitherBlocksNorKillsTheProcess) {
  int ends[2];
  EXPECT_EXIT(if (pipe(ends) == 0) PrintInto(ends), testing::ExitedWithCode(0), "");
  EXPECT_EXIT(if (socketpair(AF_UNIX, SOCK_STREAM, 0, ends) == 0) PrintInto(ends), testing::ExitedWithCode(0), "");
}

TEST(DebugTrace, AddsNoNewlineAndTruncatesLongText) {
  testing::internal::CaptureStderr();
  DebugTrace("port %d: ", 7);
  DebugTrace("%s", std::string(600, 'x').c_str());
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "port 7: " + std::string(511, 'x'));
}

}  // namespace
}  // namespace tessel
