// Decodes MPEG-4 Part 2 with this decoder and with libavcodec, on one thread and in turns: frames a second of processor
// time, and their ratio. This decoder also copies each picture out, which libavcodec does not.
// `bench_mpeg4 FOOTAGE...`: any videos, which are encoded anew into the build folder.
extern "C" {
#include <libavcodec/avcodec.h>
}

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <string>
#include <vector>

#include "codec/mpeg4/mpeg4dec.h"
#include "support/access_units.h"
#include "support/media_files.h"

namespace tessel {
namespace {

using Units = std::vector<ByteSpan>;

struct Size {
  int width, height;
};
constexpr Size kSizes[] = {{704, 576}, {1920, 1080}};
constexpr const char* kTools[] = {"", "-bf 2 -flags +qpel"};
constexpr int kTurns = 7;

// Each plays the stream once more and returns the number of pictures.
class Ours {
 public:
  explicit Ours(Size size) : luma_(size.width * size.height), picture_(luma_ * 3 / 2) {
    VideoDecParam param{.width = size.width, .height = size.height};
    MPEG4DEC_GetMemSize(&param);
    memory_.resize(param.memory_size);
    param.memory = memory_.data();
    MPEG4DEC_Create(&param, &decoder_);
  }

  size_t Play(const Units& units) {
    return std::ranges::count_if(units, [&](ByteSpan unit) {
      VideoDecIo io{.planes = {{&picture_[0], &picture_[luma_], &picture_[luma_ * 5 / 4]}},
                    .input = const_cast<uint8_t*>(unit.data()),
                    .input_length = static_cast<uint32_t>(unit.size())};
      return MPEG4DEC_Decode(decoder_, &io) == CODEC_OK;
    });
  }

 private:
  size_t luma_;
  std::vector<uint8_t> picture_, memory_;
  Mpeg4DecContext* decoder_ = nullptr;
};

class Theirs {
 public:
  Theirs() { avcodec_open2(decoder_, decoder_->codec, nullptr); }
  ~Theirs() { avcodec_free_context(&decoder_), av_frame_free(&frame_), av_packet_free(&packet_); }

  size_t Play(const Units& units) {
    size_t pictures = 0;
    const auto send = [&](const AVPacket* packet) {
      for (avcodec_send_packet(decoder_, packet); avcodec_receive_frame(decoder_, frame_) == 0;) ++pictures;
    };
    for (const ByteSpan unit : units) {
      packet_->data = const_cast<uint8_t*>(unit.data()), packet_->size = static_cast<int>(unit.size());
      send(packet_);
    }
    send(nullptr);
    avcodec_flush_buffers(decoder_);
    return pictures;
  }

 private:
  AVCodecContext* decoder_ = avcodec_alloc_context3(avcodec_find_decoder(AV_CODEC_ID_MPEG4));
  AVFrame* frame_ = av_frame_alloc();
  AVPacket* packet_ = av_packet_alloc();
};

template <class Decoder>
double FramesPerSecond(Decoder& decoder, const Units& units) {
  const std::clock_t start = std::clock();
  if (decoder.Play(units) != units.size()) std::puts("pictures are missing"), std::exit(1);
  return static_cast<double>(units.size()) * CLOCKS_PER_SEC / static_cast<double>(std::clock() - start);
}

void Run(const std::filesystem::path& footage, Size size, const std::string& tools) {
  const std::string name = std::to_string(size.width) + "x" + std::to_string(size.height);
  const std::vector<uint8_t> stream =
      test::ReadAll(test::MakeFile("ffmpeg -nostdin -y -v error -i " + test::Quoted(footage) + " -s " + name +
                                       " -threads 1 -c:v mpeg4 -q:v 4 -g 25 " + tools + " -f m4v {out}",
                                   "m4v"));
  const Units units = test::CutFrames(stream, kCodecMpeg4);
  Ours ours(size);
  Theirs theirs;
  double our_best = 0, their_best = 0;
  for (int turn = 0; turn < kTurns; ++turn) {
    our_best = std::max(our_best, FramesPerSecond(ours, units));
    their_best = std::max(their_best, FramesPerSecond(theirs, units));
  }
  std::printf("%-16s %-10s %-20s %6.1f | %10.0f %10.0f %6.2f\n", footage.stem().c_str(), name.c_str(), tools.c_str(),
              static_cast<double>(stream.size() * 8 * 25 / units.size()) / 1e6, our_best, their_best,
              our_best / their_best);
}

}  // namespace
}  // namespace tessel

int main(int argc, char** argv) {
  if (argc < 2) return std::puts("usage: bench_mpeg4 FOOTAGE..."), 1;
  av_log_set_level(AV_LOG_ERROR);
  std::printf("%-48s %6s | %10s %10s %6s\n", "stream", "Mbit/s", "tessel fps", "libav fps", "ratio");
  for (int i = 1; i < argc; ++i) {
    for (const tessel::Size size : tessel::kSizes) {
      for (const char* tools : tessel::kTools) tessel::Run(argv[i], size, tools);
    }
  }
}
