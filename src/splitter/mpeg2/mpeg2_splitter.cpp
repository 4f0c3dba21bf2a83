#include "splitter/mpeg2/mpeg2_splitter.h"

#include "splitter/mpeg2/program_stream_demuxer.h"
#include "splitter/mpeg2/stream_types.h"
#include "splitter/mpeg2/transport_stream_demuxer.h"

namespace tessel {
namespace {

std::unique_ptr<Demuxer> MakeDemuxer(SystemFormat format) {
  if (format == kFormatProgramStream) return std::make_unique<ProgramStreamDemuxer>();
  return std::make_unique<TransportStreamDemuxer>();
}

ResultCode SetTrack(int32_t track, std::atomic<int32_t>* choice) {
  if (track < 0 || track > 16) return TQ_ERR_PARAM;
  *choice = track;
  return TQ_OK;
}

}  // namespace

CMPEG2Splitter::CMPEG2Splitter(IStageOwner& owner, uint32_t channel, SystemFormat format)
    : CameraSplitter(owner, channel, format), demuxer_(MakeDemuxer(format)) {}

CMPEG2Splitter::~CMPEG2Splitter() = default;

ResultCode CMPEG2Splitter::InputData(const uint8_t* data, uint32_t length, SourceChunk* chunk) {
  if (!data) return TQ_ERR_PARAM;
  DropReady();
  ByteSpan bytes(data, length);
  const ResultCode result = Parse(&bytes);
  chunk->left = static_cast<uint32_t>(bytes.size());
  return result;
}

ResultCode CMPEG2Splitter::ParseFrame(ParseRequest* request, ParsedFrame* frame) {
  if (!request || !frame || (!request->flush && (!request->data || request->length == 0))) return TQ_ERR_PARAM;
  DropReady();
  pulling_ = true;
  ResultCode result;
  if (request->flush) {
    result = Flush();
  } else {
    ByteSpan bytes(request->data, request->length);
    result = Parse(&bytes);
    request->consumed = request->length - static_cast<uint32_t>(bytes.size());
  }
  pulling_ = false;
  if (result == TQ_OK) TakeReady(frame);
  return result;
}

ResultCode CMPEG2Splitter::EndOfData() {
  DropReady();
  // Several streams may have a frame left. The decoders take them all, whatever they answer; the pump waits for sound.
  ResultCode result = TQ_OK;
  while (Flush() != TQ_ERR_NEED_DATA) {
    const ResultCode answer = DeliverFrame();
    if (result != TQ_ERR_AUDIO_OUT_FULL) result = answer;
  }
  return result;
}

ResultCode CMPEG2Splitter::ResetParser() {
  demuxer_->Reset();
  return CameraSplitter::ResetParser();
}

ResultCode CMPEG2Splitter::Close() {
  demuxer_ = MakeDemuxer(format_);
  clock_ = StampClock(45);
  video_track_ = audio_track_ = 0;
  return CameraSplitter::Close();
}

// Reads on until a unit is ready. An error has cost one unit; the bytes behind it are still there.
ResultCode CMPEG2Splitter::Parse(ByteSpan* bytes) {
  while (true) {
    const Demuxer::Step step = demuxer_->Parse(*bytes, {video_track_, audio_track_});
    *bytes = bytes->subspan(step.consumed);
    if (step.damaged && Skips(kSkipDamaged)) {
      LoseTrack();
      demuxer_->DropFrames();
    }
    if (!step.frame && !step.damaged) return TQ_ERR_NEED_DATA;
    if (!step.frame) continue;
    if (const ResultCode result = Take(step.frame); result != TQ_OK || HasReady()) return result;
  }
}

ResultCode CMPEG2Splitter::Flush() {
  while (AssembledFrame* frame = demuxer_->Flush()) {
    if (const ResultCode result = Take(frame); result != TQ_OK || HasReady()) return result;
  }
  return TQ_ERR_NEED_DATA;
}

ResultCode CMPEG2Splitter::Take(AssembledFrame* frame) {
  Payload payload;
  payload.codec = frame->codec;
  payload.stamp_ms = frame->stamp ? clock_.ToMs(*frame->stamp) : video_.absolute_stamp_ms;
  if (frame->program.maker) {
    payload.encryption = frame->scrambling;
    payload.program = &frame->program;
    payload.track = &frame->track;
    if (frame->program.has_time) payload.frame_number = frame->number;
  }
  if (IsVideo(payload.codec)) return TakeVideo(payload, &frame->bytes);
  if (payload.codec == kCodecPrivate) return TakePrivatePackets(payload.stamp_ms, frame);
  if (pulling_) return TQ_OK;
  if (demuxer_->IsSoundOnly()) StartWithoutVideo();
  return TakeAudio(payload, &frame->bytes);
}

ResultCode CMPEG2Splitter::TakePrivatePackets(uint32_t absolute_ms, AssembledFrame* frame) {
  PrivatePacket packet;
  packet.stamp_ms = absolute_ms - FirstStampMs().value_or(absolute_ms);
  if (frame->stream_id == kPrivateStream2) {
    // These have no stamp of their own. What comes within a picture's time belongs to it.
    constexpr uint32_t kPictureMs = 33;
    if (packet.stamp_ms - video_.stamp_ms <= kPictureMs ||
        static_cast<int32_t>(packet.stamp_ms - video_.stamp_ms) < 0) {
      packet.stamp_ms = video_.stamp_ms;
    }
  }

  std::span<uint8_t> left = frame->bytes.bytes();
  while (left.size() >= 4) {
    packet.sub_type = LoadBe16(&left[0]);
    const size_t size = 4 + size_t{4} * LoadBe16(&left[2]);
    // Only segments of long data come several in a packet.
    if (size > left.size() || (size != left.size() && packet.sub_type != kPrivateSegments)) return TQ_OK;
    packet.bytes = left.first(size);
    left = left.subspan(size);
    if (const ResultCode result = TakePrivate(packet); result != TQ_OK || HasReady()) return result;
  }
  return TQ_OK;
}

ResultCode CMPEG2Splitter::SetVideoTrackCnt(int32_t track) { return SetTrack(track, &video_track_); }
ResultCode CMPEG2Splitter::SetAudioTrackCnt(int32_t track) { return SetTrack(track, &audio_track_); }

ResultCode CMPEG2Splitter::SetVehDecodeLevel(uint32_t level) {
  if (level == 0) return TQ_ERR_PARAM;
  private_data_.SetVehicleLevel(level);
  return TQ_OK;
}

ResultCode CMPEG2Splitter::GetExtraInfo(uint8_t* twelve_bytes) {
  if (!twelve_bytes) return TQ_ERR_PARAM;
  private_data_.GetExtraInfo(twelve_bytes);
  return TQ_OK;
}

}  // namespace tessel
