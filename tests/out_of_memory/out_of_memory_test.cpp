// Memory runs out at each place in turn. That may fail a call, but the port works afterwards.
#include <gtest/gtest.h>

#include <cstdlib>
#include <new>

#include "capi/port.h"

namespace {

thread_local int allocations_left = -1;  // on this thread before one fails; negative: none will

}  // namespace

// Never inlined: the compiler would take `free` on what came from `new` for a mistake.
[[gnu::noinline]] void* operator new(size_t size, const std::nothrow_t&) noexcept {
  return allocations_left >= 0 && allocations_left-- == 0 ? nullptr : std::malloc(size);
}
[[gnu::noinline]] void* operator new(size_t size) {
  void* const memory = operator new(size, std::nothrow);
  return memory ? memory : throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* memory) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, size_t) noexcept { std::free(memory); }

namespace tessel::test {
namespace {

TEST(OutOfMemory, ACallThatFailedCanBeMadeAgain) {
  const std::string file = Recording(3);
  bool failed = true;
  for (int place = 0; failed; ++place) {
    SCOPED_TRACE(place);
    Calls ends;
    const Port port;
    allocations_left = place;
    const bool plays = (Kavra_OpenFile(port, file.c_str()) || Kavra_OpenFile(port, file.c_str())) &&
                       Kavra_SetFileEndCallback(port, Calls::Count, &ends) &&
                       (Kavra_Play(port, 0) || Kavra_Play(port, 0));
    failed = allocations_left < 0;
    allocations_left = -1;
    ASSERT_TRUE(plays);
    ASSERT_TRUE(ends.Reach());
  }
}

}  // namespace
}  // namespace tessel::test
