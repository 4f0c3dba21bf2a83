// Processor time of the MPEG-2 decoder beside libavcodec on one thread, turn by turn; a speed above 1 is faster than
// it. This decoder also copies each picture out, which libavcodec does not.
//
// `bench_mpeg2 FILE...`: each file, natural footage in any format, is encoded anew at 720x576 and 1080p, with and
// without B pictures.
extern "C" {
#include <libavcodec/avcodec.h>
}

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <string>
#include <vector>

#include "codec/mpeg2/mpeg2dec.h"
#include "support/access_units.h"
#include "support/media_files.h"

namespace tessel {
namespace {

using Units = std::vector<ByteSpan>;
constexpr int kTurns = 15;

struct Format {
  int width, height;
  const char* encoding;
};
constexpr Format kFormats[] = {{720, 576, "-b:v 4M -flags +ildct+ilme"}, {1920, 1080, "-b:v 15M"}};

// Only the best turn of each side counts, so neither fresh memory nor a busy moment does.
template <class Decode>
void TimeTurn(const Units& units, double* best, Decode decode) {
  const std::clock_t start = std::clock();
  for (const ByteSpan unit : units) {
    if (!decode(unit)) std::abort();
  }
  *best = std::min(*best, static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC);
}

void Compare(const Units& units, const Format& format) {
  VideoDecParam param{.width = format.width, .height = format.height};
  MPEG2DEC_GetMemSize(&param);
  const size_t luma = static_cast<size_t>(format.width) * format.height;
  std::vector<uint8_t> memory(param.memory_size), picture(luma * 3 / 2);
  param.memory = memory.data();
  Mpeg2DecContext* decoder = nullptr;
  MPEG2DEC_Create(&param, &decoder);

  AVCodecContext* context = avcodec_alloc_context3(avcodec_find_decoder(AV_CODEC_ID_MPEG2VIDEO));
  context->thread_count = 1;
  avcodec_open2(context, nullptr, nullptr);
  AVPacket* packet = av_packet_alloc();
  AVFrame* frame = av_frame_alloc();

  double ours = 1e9, theirs = 1e9;
  for (int turn = 0; turn < kTurns; ++turn) {
    TimeTurn(units, &ours, [&](ByteSpan unit) {
      VideoDecIo io{.planes = {{picture.data(), &picture[luma], &picture[luma + luma / 4]}},
                    .input = const_cast<uint8_t*>(unit.data()),
                    .input_length = static_cast<uint32_t>(unit.size())};
      return MPEG2DEC_Decode(decoder, &io) == CODEC_OK;
    });
    TimeTurn(units, &theirs, [&](ByteSpan unit) {
      packet->data = const_cast<uint8_t*>(unit.data());
      packet->size = static_cast<int>(unit.size());
      const bool taken = avcodec_send_packet(context, packet) == 0;
      while (avcodec_receive_frame(context, frame) == 0) {
      }
      return taken;
    });
  }
  const auto count = static_cast<double>(units.size());
  std::printf("%6.0f pictures a second, libavcodec %6.0f, speed %.2f\n", count / ours, count / theirs, theirs / ours);
  av_frame_free(&frame);
  av_packet_free(&packet);
  avcodec_free_context(&context);
}

void Run(const std::filesystem::path& footage, const Format& format, int b_pictures) {
  const std::string size = std::to_string(format.width) + "x" + std::to_string(format.height);
  const std::vector<uint8_t> stream = test::ReadAll(test::MakeFile(
      "ffmpeg -nostdin -y -v error -i '" + footage.string() + "' -frames:v 50 -r 25 -s " + size + " -c:v mpeg2video " +
          format.encoding + " -g 12 -bf " + std::to_string(b_pictures) + " -threads 1 -f mpeg2video {out}",
      "m2v"));
  std::printf("%-16s %9s, %d B: ", footage.stem().c_str(), size.c_str(), b_pictures);
  Compare(test::CutFrames(stream, kCodecMpeg2), format);
}

}  // namespace
}  // namespace tessel

int main(int count, char** files) {
  if (count < 2) return std::puts("usage: bench_mpeg2 FILE..."), 1;
  for (int i = 1; i < count; ++i) {
    for (const tessel::Format& format : tessel::kFormats) {
      for (const int b_pictures : {0, 2}) tessel::Run(files[i], format, b_pictures);
    }
  }
}
