#include "splitter/rtp/rtp_splitter.h"

#include "format/media_header.h"
#include "format/stream_types.h"

namespace tessel {
namespace {

// The payload types that cameras and applications agree on; a session's own numbers do not get here.
constexpr struct {
  CodecId header_codec;
  RtpTrackSpec spec;
} kTracks[] = {
    {kCodecOwnH264, {kCodecH264, 96, 90000}},
    {kCodecH264, {kCodecH264, 96, 90000}},
    {kCodecH265, {kCodecH265, 96, 90000}},
    {kCodecMpeg4, {kCodecMpeg4, 96, 90000}},
    {kCodecSvac, {kCodecSvac, 99, 90000}},
    {kCodecMpeg2, {kCodecMpeg2, 32, 90000}},
    {kCodecMjpeg, {kCodecMjpeg, 26, 90000}},
    {kCodecMpegAudio, {kCodecMpegAudio, 14, 90000}},
    {kCodecAac, {kCodecAac, 104, 0}},
    {kCodecPcm, {kCodecPcm2, 11, 0}},
    {kCodecPcm2, {kCodecPcm2, 11, 0}},
    {kCodecG711Mu, {kCodecG711Mu, 0, 8000}},
    {kCodecG711A, {kCodecG711A, 8, 8000}},
    {kCodecG7221, {kCodecG7221, 98, 16000}},
    {kCodecG7221Old1, {kCodecG7221, 98, 16000}},
    {kCodecG7221Old2, {kCodecG7221, 98, 16000}},
    {kCodecG7221Old3, {kCodecG7221, 98, 16000}},
    {kCodecG726, {kCodecG726, 102, 8000}},
    {kCodecG726b, {kCodecG726, 102, 8000}},
    {kCodecG726At16k, {kCodecG726At16k, 102, 8000}},
};

// A header may name sound in the place of the pictures, or the other way round: that is no track.
RtpTrackSpec SpecOf(uint32_t header_codec, bool video) {
  for (const auto& track : kTracks) {
    if (track.header_codec == header_codec && IsVideo(track.spec.codec) == video) return track.spec;
  }
  return {};
}

}  // namespace

ResultCode CRTPSplitter::ResetParser() {
  if (unpacker_) unpacker_->Reset();
  return CameraSplitter::ResetParser();
}

ResultCode CRTPSplitter::Close() {
  unpacker_.reset();
  clock_ = StampClock(kTicksPerMs);
  sound_clock_ = {};
  return CameraSplitter::Close();
}

ResultCode CRTPSplitter::Parse(ByteSpan* bytes) {
  if (!unpacker_) {
    if (const ResultCode result = ReadHeader(bytes); result != TQ_OK) return result;
  }
  RtpUnpackIo io;
  io.data = *bytes;
  const ResultCode result = Unpack(&io);
  *bytes = io.data;
  return result;
}

ResultCode CRTPSplitter::Flush() {
  RtpUnpackIo io;
  io.flush = true;
  return unpacker_ ? Unpack(&io) : TQ_ERR_NEED_DATA;
}

// A block that is no header is dropped.
ResultCode CRTPSplitter::ReadHeader(ByteSpan* bytes) {
  ByteReader input(*bytes);
  const ByteSpan block = input.Take(input.L32());
  if (!input.Ok()) return TQ_ERR_NEED_DATA;
  *bytes = input.Rest();
  MediaHeader header;
  if (!ReadMediaHeader(block, &header) || header.older || (header.video_codec == 0 && header.audio_codec == 0)) {
    return TQ_ERR_PARAM;
  }
  RtpUnpackParam param{SpecOf(header.video_codec, true), SpecOf(header.audio_codec, false), {}};
  param.sound.channels = header.channels;
  param.sound.bits_per_sample = header.bits_per_sample;
  param.sound.sample_rate = header.sample_rate;
  param.sound.bit_rate = header.bit_rate;
  unpacker_ = RTPUNPACK_Create(param);
  return TQ_OK;
}

ResultCode CRTPSplitter::Unpack(RtpUnpackIo* io) {
  ResultCode result;
  do {
    RTPUNPACK_Input(io, &*unpacker_);
    if (io->lost) LoseTrack();
    result = io->record ? Take(*io->record) : TQ_ERR_NEED_DATA;
  } while (result == TQ_OK && !HasReady());
  return result;
}

ResultCode CRTPSplitter::Take(const RtpUnitRecord& record) {
  if (record.damaged && Skips(kSkipDamaged)) return TQ_OK;
  if (record.codec == kCodecPrivate) {
    const uint32_t stamp_ms = clock_.PeekMs(record.stamp);
    return TakePrivate({record.private_type, record.bytes->bytes(), timeline_.PlacePrivate(stamp_ms)}, stamp_ms);
  }
  Payload payload;
  payload.codec = record.codec;
  payload.frame = record.bytes;
  payload.encryption = record.encryption;
  if (IsVideo(record.codec)) {
    payload.stamp_ms = clock_.ToMs(record.stamp);
    payload.program = unpacker_->program.our_device ? &unpacker_->program : nullptr;
    payload.track = &unpacker_->video.info;
    return TakeVideo(payload);
  }
  payload.stamp_ms = sound_clock_.ToMs(record.stamp, unpacker_->audio.TicksPerSecond(), video_.absolute_stamp_ms);
  payload.track = &unpacker_->audio.info;
  TakeAudio(payload, unpacker_->video.codec() == kCodecNone);
  return TQ_OK;
}

}  // namespace tessel
