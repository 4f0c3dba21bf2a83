// A port that is freed at the end of a test, and recordings to play on it.
#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <string>
#include <thread>
#include <vector>

#include "base/media/ids.h"
#include "support/byte_writer.h"
#include "support/media_files.h"
#include "tessel/tessel.h"

namespace tessel::test {

class Port {
 public:
  Port() { EXPECT_TRUE(Kavra_GetPort(&port_)); }
  ~Port() { Kavra_FreePort(port_); }
  Port(const Port&) = delete;
  Port& operator=(const Port&) = delete;
  operator int32_t() const { return port_; }

 private:
  int32_t port_ = -1;
};

// Waits until a condition is true, for 30 s at most. Returns whether it is.
template <class Condition>
bool Eventually(Condition condition) {
  for (int i = 0; i < 3000 && !condition(); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(10));
  return condition();
}

// Counts the calls of a KAVRA_PORT_CB. It is passed as the callback's user value.
struct Calls {
  std::atomic<int> count = 0;

  static void Count(int32_t, void* user) { ++static_cast<Calls*>(user)->count; }
  bool Reach(int wanted = 1) const {
    return Eventually([&] { return count >= wanted; });
  }
};

// Waits until the port has a picture.
inline bool ShowsAPicture(int32_t port) {
  uint8_t no_room = 0;
  uint32_t size = 0;
  return Eventually(
      [&] { return !Kavra_GetBMP(port, &no_room, 1, &size) && Kavra_GetLastError(port) == KAVRA_ERR_BUFFER_SMALL; });
}

// Returns a recording of grey pictures, 352 x 288 at 25 pictures a second, with a key frame every second. Picture n has
// a luma of GreyOf(n).
inline std::string Recording(int frames = 75, bool sound = false) {
  const TestVideo video{
      .frames = frames, .numbered = true, .more = sound ? "-shortest -c:a aac" : "-bf 0 -sc_threshold 0"};
  std::string command = VideoCommand(video);
  if (sound) command.replace(command.find(" -f lavfi"), 0, " -f lavfi -i sine=frequency=440:sample_rate=48000");
  return MakeFile(command + "-f mpegts {out}", "ts");
}

// Returns the media header that a device sends before its stream.
inline std::vector<uint8_t> MediaHeader(SystemFormat format, CodecId audio_codec = kCodecNone) {
  const bool sound = audio_codec != 0;
  return ByteWriter()
      .Text("IMOZ")
      .L32(0)
      .L16(format)
      .L16(kCodecH264)
      .L16(audio_codec)
      .U8(sound)
      .U8(sound ? 16 : 0)
      .L32(sound ? 48000 : 0)
      .L32(sound ? 64000 : 0)
      .Fill(16, 0)
      .bytes;
}

inline bool Open(int32_t port, const std::vector<uint8_t>& header, uint32_t buffer_size = 1 << 20) {
  return Kavra_OpenStream(port, header.data(), header.size(), buffer_size);
}

// Passes in all bytes as a program should: if a block is refused, it is passed in again.
inline void Feed(int32_t port, const std::vector<uint8_t>& bytes) {
  for (size_t at = 0; at < bytes.size();) {
    const size_t block = std::min<size_t>(3001, bytes.size() - at);
    if (Kavra_InputData(port, &bytes[at], block)) {
      at += block;
    } else {
      ASSERT_EQ(Kavra_GetLastError(port), KAVRA_ERR_FULL);
      std::this_thread::sleep_for(std::chrono::milliseconds(2));
    }
  }
}

}  // namespace tessel::test
