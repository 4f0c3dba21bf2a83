// Decodes AVS1 with libavcodec, as a reference for what SVAC has in common with it. A program that includes this header
// must link libavcodec.
#pragma once

extern "C" {
#include <libavcodec/avcodec.h>
}

#include <cstring>
#include <vector>

namespace tessel::test {

// Calls take(const AVFrame&) for each picture.
template <typename Take>
void DecodeAvs1(const std::vector<std::vector<uint8_t>>& units, Take take) {
  const AVCodec* const codec = avcodec_find_decoder(AV_CODEC_ID_CAVS);
  AVCodecContext* context = avcodec_alloc_context3(codec);
  avcodec_open2(context, codec, nullptr);
  AVFrame* frame = av_frame_alloc();
  AVPacket* packet = av_packet_alloc();
  for (const std::vector<uint8_t>& unit : units) {
    av_new_packet(packet, static_cast<int>(unit.size()));
    std::memcpy(packet->data, unit.data(), unit.size());
    avcodec_send_packet(context, packet);
    av_packet_unref(packet);
    while (avcodec_receive_frame(context, frame) == 0) take(*frame);
  }
  avcodec_send_packet(context, nullptr);
  while (avcodec_receive_frame(context, frame) == 0) take(*frame);
  av_packet_free(&packet);
  av_frame_free(&frame);
  avcodec_free_context(&context);
}

}  // namespace tessel::test
