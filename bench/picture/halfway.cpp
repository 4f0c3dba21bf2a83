// Measures how long interpolating a picture takes on one core, and how similar the result is to the original picture,
// which was dropped. Both are compared with ffmpeg's minterpolate. The target is at most 10 ms per picture at 1080p.
#include "support/halfway.h"

#include <benchmark/benchmark.h>
#include <sys/resource.h>

#include <ctime>

#include "base/os/memory.h"
#include "picture/image_utils.h"
#include "picture/motion_flow/engine.h"

namespace tessel::test {
namespace {

constexpr int kPairs = 12;

double ChildrenMs() {
  rusage used;
  getrusage(RUSAGE_CHILDREN, &used);
  return 1e3 * static_cast<double>(used.ru_utime.tv_sec) + 1e-3 * static_cast<double>(used.ru_utime.tv_usec);
}

void Pair(benchmark::State& state, const char* source, int32_t width, int32_t height) {
  const Yv12Layout layout(width, height);
  // minterpolate needs further pictures at the end.
  const std::filesystem::path file = RawPictures(source, 2 * kPairs + 3);
  std::vector<uint8_t> clip = ReadAll(file), out(layout.size);
  const auto picture = [&](int number) { return &clip[number * layout.size]; };
  const auto planes = [&](uint8_t* at) { return MotionFlowPlanes{at, {at + layout.cr, at + layout.cb}}; };
  const auto score = [&](HalfwayScore& sum, int pair, const uint8_t* computed) {
    sum.Add(picture(2 * pair), computed, picture(2 * pair + 2), picture(2 * pair + 1), layout.luma_size);
  };

  const MotionFlowParam param{width, height};
  MotionFlowMemTab memory;
  MOTIONFLOW_GetMemSize(&memory, &param, 0);
  const AlignedBytes bytes = AllocAligned(memory.size);
  memory.base = bytes.get();
  MotionFlowContext* engine = nullptr;
  MOTIONFLOW_Create(&memory, &param, 0, &engine);

  HalfwayScore ours, theirs;
  double our_ms = 0;
  for (auto _ : state) {
    MOTIONFLOW_Destroy(engine);
    for (int pair = 0; pair < kPairs; ++pair) {
      const MotionFlowIo io{planes(picture(2 * pair)), planes(picture(2 * pair + 2)), planes(out.data())};
      const std::clock_t start = std::clock();
      MOTIONFLOW_Process(engine, &io);
      our_ms += 1e3 * static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
      score(ours, pair, out.data());
    }
  }
  our_ms /= static_cast<double>(state.iterations() * kPairs);

  const double before_ms = ChildrenMs();
  const std::string doubled =
      Output("ffmpeg -nostdin -v error -f rawvideo -r 50 -s " + std::to_string(width) + "x" + std::to_string(height) +
             " -i " + Quoted(file) + " -filter_threads 1 -vf framestep=2,minterpolate=fps=50 -f rawvideo -");
  const double their_ms = (ChildrenMs() - before_ms) / kPairs;
  if (doubled.size() < 2 * kPairs * layout.size) return state.SkipWithError("minterpolate returned too few pictures");
  for (int pair = 0; pair < kPairs; ++pair) {
    score(theirs, pair, reinterpret_cast<const uint8_t*>(&doubled[(2 * pair + 1) * layout.size]));
  }
  state.counters["pair_ms"] = our_ms;
  state.counters["ratio"] = our_ms / their_ms;
  state.counters["dB"] = ours.ComputedDb();
  state.counters["blend_dB"] = ours.BlendDb();
  state.counters["minterpolate_dB"] = theirs.ComputedDb();
}
BENCHMARK_CAPTURE(Pair, test_picture_576, kTestPicture576, 704, 576)->Iterations(10);
BENCHMARK_CAPTURE(Pair, pan_over_noise, kPanOverNoise, 704, 576)->Iterations(10);
BENCHMARK_CAPTURE(Pair, test_picture_1080, kTestPicture1080, 1920, 1080)->Iterations(10);

}  // namespace
}  // namespace tessel::test

BENCHMARK_MAIN();
