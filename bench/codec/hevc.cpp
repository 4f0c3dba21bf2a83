// Processor time of the H.265 decoder beside libavcodec alone, turn by turn, on 50 pictures of a 1080p camera: as fast
// as they decode, and at 25 pictures a second as a live stream. The time shown is this decoder's, of all its threads.
#include <benchmark/benchmark.h>

#include <chrono>
#include <ctime>
#include <thread>

#include "codec/hevc/hevc_session.h"

namespace {

using namespace tessel;

const std::vector<Bytes>& Units() {
  static const std::vector<Bytes> units =
      MakeHevcUnits({"", "bframes=0:keyint=50:ctu=32:bitrate=4000", 1920, 1080, "yuv420p", 50});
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

size_t DecodeWithFront(HevcSession& session, Pace pace) {
  for (const Bytes& unit : Units()) {
    pace.Next();
    session.Decode(unit);
  }
  HEVCDEC_Flush(session.Handle());
  return session.Count();
}

size_t DecodeWithLibavcodecAlone(int threads, Pace pace) {
  AVCodecContext* context = avcodec_alloc_context3(avcodec_find_decoder(AV_CODEC_ID_HEVC));
  context->thread_count = threads;
  context->thread_type = FF_THREAD_FRAME;
  avcodec_open2(context, nullptr, nullptr);
  AVPacket* packet = av_packet_alloc();
  AVFrame* frame = av_frame_alloc();
  size_t pictures = 0;
  const auto send = [&](const AVPacket* next) {
    avcodec_send_packet(context, next);
    while (avcodec_receive_frame(context, frame) == 0) ++pictures;
  };
  for (const Bytes& unit : Units()) {
    pace.Next();
    av_new_packet(packet, static_cast<int>(unit.size()));
    std::copy(unit.begin(), unit.end(), packet->data);
    send(packet);
    av_packet_unref(packet);
  }
  send(nullptr);
  av_frame_free(&frame);
  av_packet_free(&packet);
  avcodec_free_context(&context);
  return pictures;
}

double ProcessorSeconds() {
  timespec time{};
  clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &time);
  return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) / 1e9;
}

void Camera1080p(benchmark::State& state) {
  const int threads = static_cast<int>(state.range(0));
  const bool live = state.range(1) != 0;
  const size_t expected = Units().size();
  double front = 0, alone = 0;
  for (auto _ : state) {
    HevcSession session(Units()[0], threads);
    session.keep_pictures = false;
    const double start = ProcessorSeconds();
    const size_t ours = DecodeWithFront(session, Pace(live));
    const double middle = ProcessorSeconds();
    const size_t theirs = DecodeWithLibavcodecAlone(threads, Pace(live));
    const double end = ProcessorSeconds();
    if (ours != expected || theirs != expected) state.SkipWithError("pictures are missing");
    state.SetIterationTime(middle - start);
    front += middle - start;
    alone += end - middle;
  }
  state.counters["ratio"] = front / alone;
}
BENCHMARK(Camera1080p)
    ->ArgNames({"threads", "live"})
    ->ArgsProduct({{1, 2, 4}, {0, 1}})
    ->UseManualTime()
    ->Iterations(8)
    ->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
