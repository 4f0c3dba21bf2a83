#include "capi/port.h"
#include "support/xvfb.h"

extern "C" const char* RunUserProgram(const char* path, uintptr_t window);

namespace tessel::test {
namespace {

TEST(UserProgram, InPlainCDoesWhatAPlayerCan) {
  Xvfb screen;
  EXPECT_STREQ(RunUserProgram(Recording(100, true).c_str(), screen.OpenWindow(400, 300)), nullptr);
}

}  // namespace
}  // namespace tessel::test
