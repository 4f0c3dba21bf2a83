// Ten seconds of stereo sound, beside the fixed-point decoder of libavcodec.
#include <benchmark/benchmark.h>

#include <cstddef>
#include <cstdint>
#include <vector>

#include "decoder/audio/aac/aac_dec.h"
#include "support/media_files.h"
#include "support/side_by_side.h"

extern "C" {
#include <libavcodec/avcodec.h>
}

namespace {

const std::vector<uint8_t>& Stream() {
  static const std::vector<uint8_t> stream = tessel::test::ReadAll(tessel::test::MakeFile(
      "ffmpeg -nostdin -v error -f lavfi -i \"aevalsrc=0.4*sin(2*PI*(200+300*t)*t)+0.3*(random(0)-0.5)"
      "*gt(mod(t\\,0.3)\\,0.25)|0.3*sin(2*PI*700*t)+0.1*random(1):s=48000:d=10\" -c:a aac -b:a 128k -f adts {out}",
      "aac"));
  return stream;
}

bool Decode(const std::vector<uint8_t>& stream) {
  const tessel::AudioDecParam param;
  tessel::AudioMemTab table;
  tessel::AACDEC_GetMemSize(&param, &table);
  std::vector<std::max_align_t> memory(table.size / sizeof(std::max_align_t) + 1);
  table.base = reinterpret_cast<uint8_t*>(memory.data());
  void* decoder = nullptr;
  tessel::AACDEC_Create(&param, &table, &decoder);
  int16_t pcm[tessel::kAacMaxOutput / 2];
  tessel::AudioDecIo io;
  io.output = pcm;
  for (size_t at = 0; at < stream.size(); at += io.consumed) {
    io.input = stream.data() + at;
    io.input_length = static_cast<uint32_t>(stream.size() - at);
    if (tessel::AACDEC_Decode(decoder, &io) != tessel::AUDIO_DEC_OK) return false;
  }
  return true;
}

// `stream` has the padding that the library wants behind it.
bool DecodeReference(std::vector<uint8_t>& stream) {
  AVCodecContext* context = avcodec_alloc_context3(avcodec_find_decoder_by_name("aac_fixed"));
  AVPacket* packet = av_packet_alloc();
  AVFrame* frame = av_frame_alloc();
  bool decoded = avcodec_open2(context, nullptr, nullptr) == 0;
  const size_t size = stream.size() - AV_INPUT_BUFFER_PADDING_SIZE;
  for (size_t at = 0; decoded && at < size; at += static_cast<size_t>(packet->size)) {
    packet->data = stream.data() + at;
    packet->size = (packet->data[3] & 3) << 11 | packet->data[4] << 3 | packet->data[5] >> 5;
    decoded = avcodec_send_packet(context, packet) == 0 && avcodec_receive_frame(context, frame) == 0;
  }
  av_frame_free(&frame);
  av_packet_free(&packet);
  avcodec_free_context(&context);
  return decoded;
}

void Aac(benchmark::State& state) {
  const std::vector<uint8_t>& stream = Stream();
  std::vector<uint8_t> padded = stream;
  padded.resize(stream.size() + AV_INPUT_BUFFER_PADDING_SIZE);
  if (!Decode(stream) || !DecodeReference(padded)) return state.SkipWithError("not decoded");
  tessel::test::SideBySide(
      state, [&] { Decode(stream); }, [&] { DecodeReference(padded); });
}
BENCHMARK(Aac)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
