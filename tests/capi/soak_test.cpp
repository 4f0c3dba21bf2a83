// Everything at once: threads and callbacks that call random functions of a few ports, for a moment or, with
// TESSEL_SOAK_SECONDS, for as long as somebody wants to look for a hang.
#include <atomic>
#include <cstdlib>
#include <random>
#include <thread>

#include "capi/port.h"

namespace tessel::test {
namespace {

constexpr int32_t kPorts = 5;

struct Media {
  std::string files[3];
  std::vector<uint8_t> header;
  std::vector<uint8_t> stream;
};
const Media& TheMedia() {
  static const Media& media = *new Media{
      {Recording(75), Recording(75, true),
       MakeFile(VideoCommand({.frames = 75, .numbered = true, .more = "-bf 2"}) + "-f mp4 {out}", "mp4")},
      MediaHeader(3),
      ReadAll(Recording(75)),
  };
  return media;
}

uint32_t Random(uint32_t count) {
  thread_local std::minstd_rand random(static_cast<unsigned>(std::hash<std::thread::id>()(std::this_thread::get_id())));
  return static_cast<uint32_t>(random() / 16 % count);
}

std::atomic<uint64_t> calls;
void CallSomething();

void MaybeCallBack() {
  thread_local int depth = 0;
  if (depth > 1 || Random(8) != 0) return;
  ++depth;
  CallSomething();
  --depth;
}
void OnDecoded(int32_t, const uint8_t*, uint32_t, const _KAVRA_FRAME_INFO_*, void*, uint32_t) { MaybeCallBack(); }
void OnShown(const _KAVRA_DISPLAY_INFO_*) { MaybeCallBack(); }
void OnPort(int32_t, void*) { MaybeCallBack(); }
void OnLow(int32_t, uint32_t, void*, uint32_t) { MaybeCallBack(); }

using Call = void (*)(int32_t port);
const Call kCalls[] = {
    // Often: what keeps the ports busy.
    [](int32_t port) { Kavra_Play(port, 0); },
    [](int32_t port) { Kavra_Play(port, 0); },
    [](int32_t port) { Kavra_OpenFile(port, TheMedia().files[Random(3)].c_str()); },
    [](int32_t port) {
      Kavra_OpenStream(port, TheMedia().header.data(), 40, 60000);
      Kavra_Play(port, 0);
    },
    [](int32_t port) {
      const std::vector<uint8_t>& stream = TheMedia().stream;
      for (size_t at = 0; at + 5000 < stream.size() && Kavra_InputData(port, &stream[at], 5000);) at += 5000;
    },
    [](int32_t port) { Kavra_SetDecCallBack(port, Random(4) ? OnDecoded : nullptr); },
    [](int32_t port) { Kavra_SetDecCallBackExMend(port, OnDecoded, nullptr, 0, nullptr); },
    [](int32_t port) { Kavra_SetDisplayCallBackEx(port, Random(4) ? OnShown : nullptr, nullptr); },
    [](int32_t port) { Kavra_SetFileEndCallback(port, OnPort, nullptr); },
    [](int32_t port) { Kavra_SetFileRefCallBack(port, OnPort, nullptr); },
    [](int32_t port) { Kavra_SetEncTypeChangeCallBack(port, OnPort, nullptr); },
    [](int32_t port) { Kavra_SetSourceBufCallBack(port, 20000, OnLow, nullptr, 0); },
    [](int32_t port) { Kavra_ResetSourceBufFlag(port); },
    [](int32_t port) { Kavra_Pause(port, Random(2)); },
    [](int32_t port) { Random(2) ? Kavra_Fast(port) : Kavra_Slow(port); },
    [](int32_t port) { Kavra_SetPlayPos(port, static_cast<float>(Random(100)) / 99); },
    [](int32_t port) { Kavra_SetCurrentFrameNum(port, Random(75)); },
    [](int32_t port) { Kavra_OneByOne(port); },
    [](int32_t port) { Kavra_OneByOneBack(port); },
    [](int32_t port) { Kavra_ReversePlay(port); },
    [](int32_t port) { Kavra_ResetBuffer(port, 1 + Random(4)); },
    [](int32_t port) { Kavra_RefreshPlay(port); },
    [](int32_t port) { Random(2) ? Kavra_PlaySound(port) : Kavra_PlaySoundShare(port); },
    [](int32_t port) { Random(2) ? Kavra_StopSound() : Kavra_StopSoundShare(port); },
    [](int32_t port) { Kavra_GetPlayedTimeEx(port); },
    [](int32_t port) { Kavra_GetFileTime(port); },
    [](int32_t port) { Kavra_GetSourceBufferRemain(port); },
    [](int32_t port) {
      static thread_local std::vector<uint8_t> jpeg(352 * 288 * 3 / 2);
      uint32_t size = 0;
      Kavra_GetJPEG(port, jpeg.data(), jpeg.size(), &size);
    },
    [](int32_t port) { Kavra_InputData(port, MediaHeader(3, Random(2) ? 0x2001 : 0).data(), 40); },
    [](int32_t port) { Kavra_InputData(port, nullptr, KAVRA_END_OF_STREAM); },
    [](int32_t port) { Kavra_Stop(port); },
    [](int32_t port) { Kavra_CloseStream(port); },
    [](int32_t port) {
      if (Random(4) != 0 || !Kavra_FreePort(port)) return;
      Kavra_GetPort(&port);
    },
};

void CallSomething() {
  kCalls[Random(std::size(kCalls))](static_cast<int32_t>(Random(kPorts)));
  ++calls;
}

TEST(Soak, NobodyWaitsForEver) {
  TheMedia();
  const char* const seconds = std::getenv("TESSEL_SOAK_SECONDS");
  std::atomic<bool> stop = false;
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      while (!stop) CallSomething();
    });
  }
  // A hang ends the process, so that a debugger or the core shows who waits for whom.
  std::thread watch([&] {
    uint64_t seen = 0;
    for (int still = 0; !stop; seen = calls) {
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
      still = calls == seen ? still + 1 : 0;
      if (still > 600) std::abort();
    }
  });
  std::this_thread::sleep_for(std::chrono::seconds(seconds ? std::atoi(seconds) : 3));
  stop = true;
  for (std::thread& thread : threads) thread.join();
  watch.join();
  for (int32_t port = 0; port < 500; ++port) Kavra_FreePort(port);
  EXPECT_GT(calls, 100u);
}

}  // namespace
}  // namespace tessel::test
