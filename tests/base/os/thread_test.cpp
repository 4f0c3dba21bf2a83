#include "base/os/thread.h"

#include <gtest/gtest.h>
#include <pthread.h>

#include <algorithm>
#include <stdexcept>
#include <string>

#include "base/os/memory.h"

namespace tessel {
namespace {

TEST(Thread, RunsWithItsNameOnEveryLevel) {
  using enum ThreadLevel;
  for (const ThreadLevel level : {kLowest, kBelowNormal, kNormal, kAboveNormal, kHighest}) {
    char name[16] = "";
    std::thread thread = SYS_CreateThread(
        "a name that is too long", [&] { pthread_getname_np(pthread_self(), name, sizeof name); }, level);
    ASSERT_TRUE(thread.joinable());
    thread.join();
    EXPECT_STREQ("a name that is ", name);
  }
}

TEST(Thread, AnExceptionEndsTheThreadAlone) {
  SYS_CreateThread("thrower", [] { throw std::runtime_error("lost"); }).join();
}

TEST(Memory, BlocksAreAlignedAndImpossibleOnesRefused) {
  for (const size_t alignment : {0, 1, 2, 16, 64, 4096}) {
    AlignedBytes block(static_cast<uint8_t*>(SYS_AlignedAlloc(100, alignment)));
    ASSERT_TRUE(block) << alignment;
    EXPECT_EQ(0u, reinterpret_cast<uintptr_t>(block.get()) % std::max<size_t>(alignment, 1));
  }
  EXPECT_EQ(nullptr, SYS_AlignedAlloc(100, 3));
  EXPECT_EQ(nullptr, SYS_AlignedAlloc(SIZE_MAX - 8, 64));
  SYS_AlignedFree(nullptr);
}

}  // namespace
}  // namespace tessel
