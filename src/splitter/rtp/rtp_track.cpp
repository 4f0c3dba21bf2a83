#include "splitter/rtp/rtp_track.h"

#include <utility>

namespace tessel {
namespace {

// The payload types that cameras and applications agree on; a session's own numbers do not get here.
struct Format {
  uint32_t header_codec;
  CodecId codec;
  uint8_t payload_type;
  uint32_t ticks_per_second;  // 0: the sample rate
};
constexpr Format kFormats[] = {
    {kCodecOwnH264, kCodecH264, 96, 90000},
    {kCodecH264, kCodecH264, 96, 90000},
    {kCodecH265, kCodecH265, 96, 90000},
    {kCodecMpeg4, kCodecMpeg4, 96, 90000},
    {kCodecSvac, kCodecSvac, 99, 90000},
    {kCodecMpeg2, kCodecMpeg2, 32, 90000},
    {kCodecMjpeg, kCodecMjpeg, 26, 90000},
    {kCodecMpegAudio, kCodecMpegAudio, 14, 90000},
    {kCodecAac, kCodecAac, 104, 0},
    {kCodecPcm, kCodecPcm2, 11, 0},
    {kCodecPcm2, kCodecPcm2, 11, 0},
    {kCodecG711Mu, kCodecG711Mu, 0, 8000},
    {kCodecG711A, kCodecG711A, 8, 8000},
    {kCodecG7221, kCodecG7221, 98, 16000},
    {kCodecG7221Old1, kCodecG7221, 98, 16000},
    {kCodecG7221Old2, kCodecG7221, 98, 16000},
    {kCodecG7221Old3, kCodecG7221, 98, 16000},
    {kCodecG726, kCodecG726, 102, 8000},
    {kCodecG726b, kCodecG726, 102, 8000},
    {kCodecG726At16k, kCodecG726At16k, 102, 8000},
};

constexpr uint32_t kMostHeaders = 64u << 10;  // in front of a picture

}  // namespace

void RtpTrack::Open(const MediaHeader& header) {
  Reset();
  codec_ = kCodecNone;
  info = {};
  const uint32_t codec = kind_ == kPictures ? header.video_codec : header.audio_codec;
  for (const Format& format : kFormats) {
    if (format.header_codec != codec) continue;
    codec_ = format.codec;
    payload_type_ = format.payload_type;
    ticks_per_second_ = format.ticks_per_second;
  }
  if (kind_ == kSound) {
    info.channels = header.channels;
    info.bits_per_sample = header.bits_per_sample;
    info.sample_rate = header.sample_rate;
    info.bit_rate = header.bit_rate;
  }
  marks_frames_ = false;
}

void RtpTrack::Reset() {
  order_.Reset();
  frame_.Clear();
  state_ = kGathering;
  lost_ = false;
}

bool RtpTrack::Takes(uint8_t payload_type) const {
  constexpr uint8_t kG726 = 102, kOtherG726 = 103;  // two numbers for one codec
  return codec_ != kCodecNone && payload_type_ == (payload_type == kOtherG726 ? kG726 : payload_type);
}

uint32_t RtpTrack::TicksPerSecond() const {
  if (ticks_per_second_ != 0) return ticks_per_second_;
  return info.sample_rate != 0 ? info.sample_rate : 8000;
}

bool RtpTrack::Take(const RtpPacket& packet, ByteSpan bytes) {
  Release();
  // Longer than a few packets of sound or two pictures nobody should wait.
  constexpr uint32_t kLongestWaitMs = 60;
  switch (order_.PlaceOf(packet, TicksPerSecond() / 1000 * kLongestWaitMs)) {
    case PacketOrder::kNext:
      return TakeNext(packet);
    case PacketOrder::kEarly:
      order_.Keep(packet, bytes);
      return true;
    case PacketOrder::kLate:
      return true;
    case PacketOrder::kLost:
      SkipLost(packet.sequence);
  }
  return false;
}

bool RtpTrack::TakeKept() {
  Release();
  RtpPacket packet;
  if (!ParseRtpPacket(order_.NextKept(), &packet)) return false;
  TakeNext(packet);
  return true;
}

bool RtpTrack::TakeNext(const RtpPacket& packet) {
  if (packet.stamp != frame_.stamp && EndsAtNewStamp()) {
    EndFrame();
    return false;
  }
  frame_.stamp = packet.stamp;
  frame_.encryption = packet.encryption;
  if (!AppendPayload(codec_, packet, info, &frame_)) frame_.damaged = lost_ = true;
  if (packet.marker) {
    marks_frames_ = true;
    // Cameras may send parameter sets as a frame of their own: they belong to the picture that follows.
    if (frame_.has_picture || frame_.damaged || frame_.bytes.size() > kMostHeaders) EndFrame();
  }
  order_.Advance();
  return true;
}

// Senders of sound mark frames as they like, some of pictures never do. Where marks are the custom only a loss takes
// one away.
bool RtpTrack::EndsAtNewStamp() const {
  return frame_.damaged || (frame_.has_picture && (kind_ == kSound || !marks_frames_));
}

void RtpTrack::EndFrame() {
  if (frame_.missing != 0) frame_.damaged = true;
  if (frame_.bytes.empty()) {
    frame_.Clear();
  } else {
    state_ = kComplete;
  }
}

void RtpTrack::Release() {
  if (state_ != kTaken) return;
  frame_.Clear();
  state_ = kGathering;
}

void RtpTrack::SkipLost(uint16_t sequence) {
  order_.SkipLost(sequence);
  lost_ = true;
  // Every packet of sound is whole, unless it is a part of a long frame.
  if (kind_ == kPictures ? !frame_.bytes.empty() : frame_.missing != 0) frame_.damaged = true;
}

bool RtpTrack::Flush() {
  if (TakeKept()) return true;
  if (order_.HasKept()) {
    SkipLost(0);
    return true;
  }
  if (!EndsAtNewStamp()) return false;
  EndFrame();
  return true;
}

RtpFrame* RtpTrack::TakeFrame() {
  if (state_ != kComplete) return nullptr;
  state_ = kTaken;
  return &frame_;
}

bool RtpTrack::TakeLoss() { return std::exchange(lost_, false); }

}  // namespace tessel
