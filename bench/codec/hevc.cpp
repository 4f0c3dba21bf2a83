// Compares the CPU time of our H.265 decoder, which uses libavcodec, with that of libavcodec itself. Both take turns to
// decode ten seconds of a 1080p camera, at full speed and at 25 pictures a second like a live stream. The time shown is
// that of our decoder, over all its threads.
#include <benchmark/benchmark.h>

#include <chrono>
#include <ctime>
#include <thread>

#include "codec/hevc/hevc_session.h"
#include "libavcodec_decoder.h"

namespace {

using namespace tessel;

// Returns the same group of pictures several times, so that the first use of new memory hardly affects the result.
const std::vector<Bytes>& Units() {
  static const std::vector<Bytes> units = [] {
    const std::vector<Bytes> group =
        MakeHevcUnits({"", "bframes=0:keyint=50:ctu=32:bitrate=4000", 1920, 1080, "yuv420p", 50});
    std::vector<Bytes> groups;
    for (int i = 0; i < 5; ++i) groups.insert(groups.end(), group.begin(), group.end());
    return groups;
  }();
  return units;
}

class Pace {
 public:
  explicit Pace(bool live) : live_(live) {}
  void Next() {
    if (live_) std::this_thread::sleep_until(next_ += std::chrono::milliseconds(40));
  }

 private:
  bool live_;
  std::chrono::steady_clock::time_point next_ = std::chrono::steady_clock::now();
};

double ProcessorSeconds() {
  timespec time{};
  clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &time);
  return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) / 1e9;
}

// The result of decoding all pictures. The time does not include creating and destroying the decoder.
struct Run {
  size_t pictures = 0;
  double seconds = 0;
};

Run DecodeWithTessel(int threads, bool live) {
  HevcSession session(Units()[0], threads);
  session.keep_pictures = false;
  const double start = ProcessorSeconds();
  Pace pace(live);
  for (const Bytes& unit : Units()) {
    pace.Next();
    session.Decode(unit);
  }
  HEVCDEC_Flush(session.Handle());
  return {session.Count(), ProcessorSeconds() - start};
}

Run DecodeWithLibavcodecOnly(int threads, bool live) {
  LibavcodecDecoder decoder(AV_CODEC_ID_HEVC, threads);
  const double start = ProcessorSeconds();
  Pace pace(live);
  for (const Bytes& unit : Units()) {
    pace.Next();
    decoder.Decode(unit);
  }
  const size_t pictures = decoder.Finish();
  return {pictures, ProcessorSeconds() - start};
}

void Camera1080p(benchmark::State& state) {
  const int threads = static_cast<int>(state.range(0));
  const bool live = state.range(1) != 0;
  const size_t expected = Units().size();
  double our_seconds = 0, their_seconds = 0;
  for (auto _ : state) {
    const Run ours = DecodeWithTessel(threads, live), theirs = DecodeWithLibavcodecOnly(threads, live);
    if (ours.pictures != expected || theirs.pictures != expected) state.SkipWithError("pictures are missing");
    state.SetIterationTime(ours.seconds);
    our_seconds += ours.seconds;
    their_seconds += theirs.seconds;
  }
  state.counters["ratio"] = our_seconds / their_seconds;
}
BENCHMARK(Camera1080p)
    ->ArgNames({"threads", "live"})
    ->ArgsProduct({{1, 2, 4}, {0, 1}})
    ->UseManualTime()
    ->Iterations(3)
    ->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
