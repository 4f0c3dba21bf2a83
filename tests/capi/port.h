// A port for one test, and recordings to play on it.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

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

// Grey pictures of 352 x 288 at 25 a second: picture n has a luma of GreyOf(n), and a key frame comes every second.
inline std::string Recording(int frames = 75, bool sound = false) {
  const TestVideo video{.frames = frames, .numbered = true, .more = sound ? "-shortest -c:a aac" : "-bf 0"};
  std::string command = VideoCommand(video);
  if (sound) command.replace(command.find(" -f lavfi"), 0, " -f lavfi -i sine=frequency=440:sample_rate=48000");
  return MakeFile(command + "-f mpegts {out}", "ts");
}

// What a device sends before its stream. `format` is 2 for a program stream, 3 for a transport stream.
inline std::vector<uint8_t> MediaHeader(uint32_t format, uint32_t audio_codec = 0) {
  const bool sound = audio_codec != 0;
  return ByteWriter()
      .Text("IMOZ")
      .L32(0)
      .L16(format)
      .L16(0x100)  // H.264
      .L16(audio_codec)
      .U8(sound)
      .U8(sound ? 16 : 0)
      .L32(sound ? 48000 : 0)
      .L32(sound ? 64000 : 0)
      .Fill(16, 0)
      .bytes;
}

}  // namespace tessel::test
