#include "splitter/mpeg2/mpeg2_splitter.h"

#include "format/stream_types.h"

namespace tessel {

ResultCode CMPEG2Splitter::ResetParser() {
  demuxer_->Reset();
  return CameraSplitter::ResetParser();
}

ResultCode CMPEG2Splitter::Close() {
  demuxer_ = PSTSDEMUX_Create({format_});
  video_clock_ = audio_clock_ = StampClock(kTicksPerMs);
  return CameraSplitter::Close();
}

// The stamps of a recording may wrap between the two places.
void CMPEG2Splitter::SetNextFrameNumber(uint32_t number, uint32_t stamp_ms) {
  if (timeline_.first_stamp_ms()) {
    video_clock_.Expect(timeline_.AbsoluteVideoMs(stamp_ms));
    audio_clock_.Expect(timeline_.AbsoluteAudioMs(stamp_ms));
  }
  CameraSplitter::SetNextFrameNumber(number, stamp_ms);
}

ResultCode CMPEG2Splitter::GetExtraInfo(uint8_t* twelve_bytes) {
  if (!twelve_bytes) return TQ_ERR_PARAM;
  private_data_.GetExtraInfo(twelve_bytes);
  return TQ_OK;
}

// --- frames

ResultCode CMPEG2Splitter::Flush() {
  ByteSpan none;
  return Demultiplex(&none, true);
}

ResultCode CMPEG2Splitter::Demultiplex(ByteSpan* bytes, bool flush) {
  const SharedSettings& settings = owner_.Settings();
  const TrackChoice tracks{settings.Get(&PlayerSettings::video_track), settings.Get(&PlayerSettings::audio_track)};
  PsTsDemuxIo io{.data = *bytes, .flush = flush, .tracks = tracks};
  ResultCode result = TQ_OK;
  while (result == TQ_OK && !HasUnit()) {
    PSTSDEMUX_Parse(&io, demuxer_.get());
    if (io.record) {
      result = Take(io.record);
    } else if (!io.damaged) {
      result = TQ_ERR_NEED_DATA;
    } else if (Skips(kSkipDamaged)) {
      LoseTrack();
      demuxer_->program.DropFrames();
    }
  }
  *bytes = io.data;
  return result;
}

ResultCode CMPEG2Splitter::Take(PsTsOutputRecord* frame) {
  if (frame->codec == kCodecPrivate) return TakePrivatePackets(*frame);
  const bool is_video = IsVideo(frame->codec);
  Payload payload;
  payload.codec = frame->codec;
  payload.frame = &frame->bytes;
  payload.stamp_ms = video_.absolute_stamp_ms;
  if (frame->stamp) payload.stamp_ms = (is_video ? video_clock_ : audio_clock_).ToMs(*frame->stamp);
  if (const std::optional<PsTsExtraInfo>& extra = frame->extra) {
    payload.encryption = static_cast<EncryptionType>(extra->scrambling);
    payload.frame_number = extra->frame_number;
    payload.program = &extra->program;
    payload.track = &extra->track;
  }
  if (!is_video) {
    TakeAudio(payload, !demuxer_->program.HasVideo());
    return TQ_OK;
  }
  video_.reordered = frame->reordered;
  return TakeVideo(payload);
}

ResultCode CMPEG2Splitter::TakePrivatePackets(const PsTsOutputRecord& frame) {
  PrivatePacket packet;
  packet.stamp_ms = frame.stamp ? timeline_.PlacePrivate(video_clock_.PeekMs(*frame.stamp)) : video_.stamp_ms;
  // Private stream 2 has the stamp of whatever came before it. Within a picture's time it belongs to the picture.
  constexpr int32_t kPictureMs = 33;
  if (frame.stream_id == kPrivateStream2 && static_cast<int32_t>(packet.stamp_ms - video_.stamp_ms) <= kPictureMs) {
    packet.stamp_ms = video_.stamp_ms;
  }

  for (std::span<uint8_t> left = frame.bytes.bytes(); left.size() >= kPrivateLengthEnd;) {
    packet.sub_type = LoadBe16(left.data());
    const size_t size = PrivatePacketSize(left);
    // Only segments of long data come several in a packet.
    if (size > left.size() || (size != left.size() && packet.sub_type != kPrivateSegments)) return TQ_OK;
    packet.bytes = left.first(size);
    left = left.subspan(size);
    if (const ResultCode result = TakePrivate(packet); result != TQ_OK || HasReady()) return result;
  }
  return TQ_OK;
}

}  // namespace tessel
