#include "splitter/rtp/rtp_splitter.h"

namespace tessel {

CRTPSplitter::CRTPSplitter(IStageOwner& owner, uint32_t channel) : CameraSplitter(owner, channel, kFormatRtp) {}

ResultCode CRTPSplitter::InputData(const uint8_t* data, uint32_t length, SourceChunk* chunk) {
  if (!data) return TQ_ERR_PARAM;
  DropReady();
  ByteSpan bytes(data, length);
  const ResultCode result = Parse(&bytes);
  chunk->left = static_cast<uint32_t>(bytes.size());
  return result;
}

// Reads on until a unit is ready. An error has cost one unit; the bytes behind it are still there.
ResultCode CRTPSplitter::Parse(ByteSpan* bytes) {
  for (;;) {
    ResultCode result = TQ_OK;
    if (!video_track_.TakeKept() && !audio_track_.TakeKept()) {
      ByteReader input(*bytes);
      const ByteSpan packet = input.Take(input.L32());
      if (!input.Ok()) return TQ_ERR_NEED_DATA;
      if (TakePacket(packet, &result)) *bytes = input.Rest();
    }
    if (result == TQ_OK) result = TakeFrames();
    if (result != TQ_OK || HasReady()) return result;
  }
}

ResultCode CRTPSplitter::EndOfData() {
  DropReady();
  // The decoders take all that is left, whatever they answer; the pump waits for sound.
  ResultCode result = TQ_OK;
  while (video_track_.Flush() || audio_track_.Flush()) {
    TakeFrames();
    const ResultCode answer = DeliverFrame();
    if (result != TQ_ERR_AUDIO_OUT_FULL) result = answer;
  }
  return result;
}

ResultCode CRTPSplitter::ResetParser() {
  video_track_.Reset();
  audio_track_.Reset();
  private_pieces_.Reset();
  return CameraSplitter::ResetParser();
}

ResultCode CRTPSplitter::Close() {
  has_header_ = false;
  program_ = {};
  clock_ = StampClock(90);
  sound_clock_ = {};
  return CameraSplitter::Close();
}

bool CRTPSplitter::ReadHeader(ByteSpan packet) {
  MediaHeader header;
  if (!ReadMediaHeader(packet, &header) || header.older || (header.video_codec == 0 && header.audio_codec == 0)) {
    return false;
  }
  video_track_.Open(header);
  audio_track_.Open(header);
  return true;
}

bool CRTPSplitter::TakePacket(ByteSpan bytes, ResultCode* result) {
  if (!has_header_) {
    has_header_ = ReadHeader(bytes);
    if (!has_header_) *result = TQ_ERR_PARAM;
    return true;
  }
  RtpPacket packet;
  if (!ParseRtpPacket(bytes, &packet)) return true;  // the header comes twice
  if (PrivatePieces::Takes(packet)) {
    const PrivatePiece piece = private_pieces_.Take(packet, &program_, &video_track_.info, &audio_track_.info);
    if (piece.bytes.empty()) return true;
    // A copy of the clock: what private data is stamped with must not move that of the pictures.
    const uint32_t stamp_ms = StampClock(clock_).ToMs(packet.stamp);
    *result = TakePrivate({piece.sub_type, piece.bytes, stamp_ms - FirstStampMs().value_or(stamp_ms)});
    return true;
  }
  if (video_track_.Takes(packet.payload_type)) return video_track_.Take(packet, bytes);
  if (audio_track_.Takes(packet.payload_type)) return audio_track_.Take(packet, bytes);
  return true;  // reports of the sender, or a stream that nobody asked for
}

// What the last packet completed.
ResultCode CRTPSplitter::TakeFrames() {
  if (video_track_.TakeLoss()) LoseTrack();
  if (RtpFrame* frame = video_track_.TakeFrame()) return TakePicture(frame);
  if (RtpFrame* frame = audio_track_.TakeFrame()) return TakeSound(frame);
  return TQ_OK;
}

ResultCode CRTPSplitter::TakePicture(RtpFrame* frame) {
  if (frame->damaged && Skips(kSkipDamaged)) return TQ_OK;
  Payload payload;
  payload.codec = video_track_.codec();
  payload.stamp_ms = clock_.ToMs(frame->stamp);
  payload.encryption = frame->encryption;
  if (program_.maker) {
    payload.program = &program_;
    payload.track = &video_track_.info;
  }
  return TakeVideo(payload, &frame->bytes);
}

ResultCode CRTPSplitter::TakeSound(RtpFrame* frame) {
  if (frame->damaged && Skips(kSkipDamaged)) return TQ_OK;
  if (video_track_.codec() == kCodecNone) StartWithoutVideo();
  const DescriptorTrackInfo& info = audio_track_.info;
  audio_.channels = info.channels;
  audio_.bits_per_sample = info.bits_per_sample;
  audio_.sample_rate = info.sample_rate;
  audio_.bit_rate = info.bit_rate;
  Payload payload;
  payload.codec = audio_track_.codec();
  payload.stamp_ms = sound_clock_.ToMs(frame->stamp, audio_track_.TicksPerSecond(), video_.absolute_stamp_ms);
  payload.encryption = frame->encryption;
  return TakeAudio(payload, &frame->bytes);
}

}  // namespace tessel
