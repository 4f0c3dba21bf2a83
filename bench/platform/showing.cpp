// What showing a 1080p picture in a 960x540 window costs this process, beside scaling and colour conversion in one go.
// At 25 pictures a second, 2 ms of processor time each are a twentieth of a core.
#include <benchmark/benchmark.h>

#include <cstdint>
#include <random>
#include <vector>

#include "platform/video_output.h"
#include "platform/window.h"
#include "support/xvfb.h"

extern "C" {
#include <libswscale/swscale.h>
}

namespace {

constexpr int kWidth = 1920, kHeight = 1080;

std::vector<uint8_t> Noise() {
  std::vector<uint8_t> picture(size_t{kWidth} * kHeight * 3 / 2 + 64);
  std::mt19937 random(1);
  for (uint8_t& sample : picture) sample = static_cast<uint8_t>(random());
  return picture;
}

void Show(benchmark::State& state) {
  tessel::test::Xvfb display;
  const uintptr_t window = display.OpenWindow(static_cast<int>(state.range(0)), static_cast<int>(state.range(1)));
  const std::vector<uint8_t> picture = Noise();
  tessel::VideoOutput* output = tessel::OV_CreateHandle();
  for (auto _ : state) {
    tessel::ClientRect rect;
    if (!tessel::IsWindow(window) || !tessel::IsWindowVisible(window) || !tessel::GetClientRect(window, &rect)) {
      state.SkipWithError("no window");
      break;
    }
    tessel::OV_UpdateFrameDataEx(output, picture.data(), kWidth, kHeight, nullptr, 0);
    tessel::OV_Display(output, 0, window);
  }
  tessel::OV_DestroyHandle(output);
}
BENCHMARK(Show)->Args({960, 540})->Args({951, 533})->MeasureProcessCPUTime()->Unit(benchmark::kMillisecond);

void ScaleInOneGo(benchmark::State& state) {
  const int width = static_cast<int>(state.range(0)), height = static_cast<int>(state.range(1));
  const std::vector<uint8_t> picture = Noise();
  std::vector<uint8_t> pixels(size_t{4} * (width + 16) * (height + 1));
  SwsContext* scaler = sws_getContext(kWidth, kHeight, AV_PIX_FMT_YUV420P, width, height, AV_PIX_FMT_BGR0, SWS_AREA,
                                      nullptr, nullptr, nullptr);
  const uint8_t* const planes[] = {picture.data(), picture.data() + kWidth * kHeight,
                                   picture.data() + kWidth * kHeight * 5 / 4};
  const int steps[] = {kWidth, kWidth / 2, kWidth / 2};
  uint8_t* const out[] = {pixels.data()};
  const int out_steps[] = {width * 4};
  for (auto _ : state) sws_scale(scaler, planes, steps, 0, kHeight, out, out_steps);
  sws_freeContext(scaler);
}
BENCHMARK(ScaleInOneGo)->Args({960, 540})->Args({951, 533})->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
