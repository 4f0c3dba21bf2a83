// Times the frame queue, through which every picture passes, and the container readers, which read every byte. Each is
// compared with a plain copy of the same bytes.
#include <benchmark/benchmark.h>

#include <cstring>
#include <vector>

#include "base/bytes/annex_b.h"
#include "base/media/frame_queue.h"
#include "format/mpeg2/tables.h"
#include "support/media_files.h"
#include "support/side_by_side.h"

namespace tessel {
namespace {

using Bytes = std::vector<uint8_t>;

void Copy(const Bytes& from, Bytes& to) {
  memcpy(to.data(), from.data(), from.size());
  benchmark::DoNotOptimize(to.data());
}

void QueueAPicture1080p(benchmark::State& state) {
  const Bytes picture(PictureBytes(1920, 1088), 0x55);
  std::vector<Bytes> copies(8, picture);  // used in turns, so that the target of the plain copy is not in the cache
  CDataQueue queue(6);
  size_t turn = 0;
  test::SideBySide(
      state,
      [&] {
        queue.PutFrame(picture.data(), static_cast<uint32_t>(picture.size()), {});
        queue.PopReadNode();
      },
      [&] { Copy(picture, copies[turn++ % copies.size()]); });
}
BENCHMARK(QueueAPicture1080p)->UseManualTime()->Unit(benchmark::kMicrosecond);

void ReadATransportStream(benchmark::State& state) {
  const Bytes stream = test::ReadAll(test::MakeFile(
      test::VideoCommand({.width = 1280, .height = 720, .frames = 250, .more = "-b:v 8M"}) + "-f mpegts {out}", "ts"));
  Bytes copy(stream.size());
  size_t payload = 0;
  test::SideBySide(
      state,
      [&] {
        for (size_t at = 0; at + kTsPacketSize <= stream.size(); at += kTsPacketSize) {
          TsPacket packet;
          PesHeader header;
          ReadTsPacket(ByteSpan(stream).subspan(at), &packet);
          if (packet.unit_start) ReadPesHeader(packet.payload, &header);
          payload += packet.payload.size();
        }
        benchmark::DoNotOptimize(payload);
      },
      [&] { Copy(stream, copy); });
  state.SetBytesProcessed(static_cast<int64_t>(stream.size() * state.iterations()));
}
BENCHMARK(ReadATransportStream)->UseManualTime()->Unit(benchmark::kMicrosecond);

void FindEveryUnit(benchmark::State& state) {
  const Bytes stream = test::ElementaryStream({.width = 1280, .height = 720, .frames = 250, .more = "-b:v 8M"});
  Bytes copy(stream.size());
  test::SideBySide(
      state,
      [&] {
        size_t units = 0;
        for (size_t at = FindNal(stream); at != kNoStartCode; at = FindNal(stream, at)) ++units;
        benchmark::DoNotOptimize(units);
      },
      [&] { Copy(stream, copy); });
  state.SetBytesProcessed(static_cast<int64_t>(stream.size() * state.iterations()));
}
BENCHMARK(FindEveryUnit)->UseManualTime()->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace tessel

BENCHMARK_MAIN();
