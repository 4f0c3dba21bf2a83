// A camera-like stream at 1080p, on one thread: this decoder on the SVAC form of its decisions, libavcodec on their
// AVS1 form. `ratio` is our processor time over theirs. This decoder also copies each picture out, which libavcodec
// does not.
#include <benchmark/benchmark.h>

#include <ctime>

#include "support/svac/avs1_decoder.h"
#include "support/svac/session.h"
#include "support/svac/writer.h"

namespace tessel::test {
namespace {

constexpr int kPictures = 50;

void Camera(benchmark::State& state, bool arithmetic) {
  const SvacFormat format{.width_in_mbs = 120, .height_in_mbs = 68, .arithmetic = arithmetic, .fixed_qp = true};
  const SvacScript script = MakeSvacScript({.format = format, .style = SvacRecipe::kCamera, .pictures = kPictures});
  const auto svac = WriteSvac(script), avs1 = WriteAvs1(script);
  double ours = 0, theirs = 0;
  for (auto _ : state) {
    int pictures = 0;
    const std::clock_t start = std::clock();
    SvacSession session(format);
    for (const auto& unit : svac) pictures += session.Decode(unit) == CODEC_OK;
    const std::clock_t middle = std::clock();
    DecodeAvs1(avs1, [&pictures](const AVFrame&) { ++pictures; });
    ours += static_cast<double>(middle - start) / CLOCKS_PER_SEC;
    theirs += static_cast<double>(std::clock() - middle) / CLOCKS_PER_SEC;
    if (pictures != 2 * kPictures) return state.SkipWithError("pictures are missing");
  }
  state.counters["ratio"] = ours / theirs;
  state.counters["fps"] = static_cast<double>(state.iterations()) * kPictures / ours;
  for (const auto& unit : svac) state.counters["Mbit/s"] += static_cast<double>(unit.size()) * 8 * 25 / kPictures / 1e6;
}

BENCHMARK_CAPTURE(Camera, VariableLengthCodes, false)->Iterations(10)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Camera, ArithmeticCode, true)->Iterations(10)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace tessel::test

BENCHMARK_MAIN();
