#include "splitter/own/own_splitter.h"

#include "core/media/frame_probe.h"

namespace tessel {

ResultCode CZorSplitter::InputData(const uint8_t* data, uint32_t length, SourceChunk* chunk) {
  if (!data) return TQ_ERR_PARAM;
  DropReady();
  ByteSpan bytes(data, length);
  const ResultCode result = Parse(&bytes, false);
  chunk->left = static_cast<uint32_t>(bytes.size());
  return result;
}

ResultCode CZorSplitter::ParseFrame(ParseRequest* request, ParsedFrame* frame) {
  if (!request || !frame) return TQ_ERR_PARAM;
  if (request->flush) return TQ_ERR_NEED_DATA;  // blocks are whole or not there
  if (!request->data || request->length == 0) return TQ_ERR_PARAM;
  DropReady();
  ByteSpan bytes(request->data, request->length);
  const ResultCode result = Parse(&bytes, true);
  request->consumed = request->length - static_cast<uint32_t>(bytes.size());
  if (result != TQ_OK) return result;
  TakeReady(frame);
  return TQ_OK;
}

ResultCode CZorSplitter::ResetParser() {
  parser_.DropGroup();
  merger_.Reset();
  return SplitterBase::ResetParser();
}

ResultCode CZorSplitter::Close() {
  parser_ = {};
  return SplitterBase::Close();
}

ResultCode CZorSplitter::GetStreamValues(uint32_t* first_stamp_ms, uint32_t* first_frame_number) {
  *first_stamp_ms = first_stamp_ms_;
  *first_frame_number = first_frame_number_;
  return TQ_OK;
}

ResultCode CZorSplitter::ClearStreamValues() {
  first_stamp_ms_ = first_frame_number_ = kNoneYet;
  return SplitterBase::ClearStreamValues();
}

// Reads on until a unit is ready. An error has cost one unit; the bytes behind it are still there.
ResultCode CZorSplitter::Parse(ByteSpan* bytes, bool pulling) {
  if (!parser_.HasHeader()) {
    if (bytes->size() < kMediaHeaderSize) return TQ_ERR_NEED_DATA;
    if (!parser_.ParseHeader(*bytes)) {
      *bytes = {};  // nothing can be made of such a stream
      return TQ_ERR_NOT_SUPPORTED;
    }
  }
  while (true) {
    const ZorParser::Step step = parser_.Parse(*bytes);
    *bytes = bytes->subspan(step.consumed);
    if (!step.payload) return TQ_ERR_NEED_DATA;
    ResultCode result = TQ_OK;
    switch (step.payload->codec) {
      case kCodecOwnH264:
      case kCodecMpeg2:
      case kCodecMpeg4:
      case kCodecMjpeg:
      case kCodecH264:
        result = TakeVideo(*step.payload);
        break;
      case kCodecG7221Old1:
      case kCodecG7221Old2:
      case kCodecG7221Old3:
      case kCodecMpegAudio:
      case kCodecG711Mu:
      case kCodecG711A:
      case kCodecG7221:
        if (!pulling) result = TakeAudio(*step.payload);
        break;
      default:
        break;  // nothing else is played from this format
    }
    if (result != TQ_OK || HasReady()) return result;
  }
}

ResultCode CZorSplitter::TakeVideo(const ZorPayload& payload) {
  if (payload.after_gap) {
    merger_.Reset();
    LoseTrack();
  }
  if (Skips(kSkipVideo)) return TQ_OK;
  if (payload.data().empty()) return TQ_ERR_PARAM;
  const bool own_codec = payload.codec == kCodecOwnH264;
  frame_.Clear();
  if (!frame_.Append(own_codec ? payload.block : payload.data())) return TQ_ERR_ALLOC;

  FrameProbeInfo probe;
  if (const ResultCode result = GetFrameInfo(payload.codec, frame_.bytes(), &probe); result != TQ_OK) return result;
  const auto type = static_cast<FrameType>(probe.frame_type);
  if (!AcceptVideo(type, payload.stamp_ms, payload.frame_number)) return TQ_OK;
  first_stamp_ms_ = FirstStampMs().value_or(kNoneYet);
  first_frame_number_ = FirstFrameNumber().value_or(kNoneYet);

  const bool sized = payload.width != 0 && payload.height != 0;
  if (sized || probe.width != 0) {
    video_.width = sized ? payload.width : probe.width;
    video_.height = sized ? payload.height : probe.height;
  }
  const auto rate = static_cast<float>(payload.frame_rate);
  video_.frame_rate = FrameRateOrDefault(rate);
  video_.frame_interval_ms = FrameIntervalMs(rate);
  video_.interlaced = payload.interlaced;
  video_.post_flags = payload.deflicker;
  if (type == kFrameI) video_.time = payload.time;
  if (!own_codec) {
    SetVideoReady(payload.codec, frame_.unit(), frame_.unit_size());
    return TQ_OK;
  }

  const uint32_t pictures = merger_.Add(type, payload.further_pictures, frame_.payload(), frame_.size());
  if (type == kFrameP) merged_ = video_;
  if (pictures == 0) return TQ_OK;
  if (pictures > 1) video_ = merged_;  // the unit counts from its first picture
  video_.frame_type = PictureMerger::TypeOf(pictures, type);
  SetVideoReady(kCodecOwnH264, merger_.unit(), merger_.length());
  return TQ_OK;
}

ResultCode CZorSplitter::TakeAudio(const ZorPayload& payload) {
  const MediaHeader& header = parser_.header();
  if (header.video_codec == kCodecNone) StartWithoutVideo();
  if (payload.data().empty() || !AcceptAudio(payload.stamp_ms)) return TQ_OK;
  frame_.Clear();
  if (!frame_.Append(payload.data())) return TQ_ERR_ALLOC;
  audio_.channels = header.channels;
  audio_.bits_per_sample = header.bits_per_sample;
  audio_.sample_rate = header.sample_rate;
  audio_.bit_rate = header.bit_rate;
  SetAudioReady(payload.codec, frame_.payload(), frame_.size());
  return TQ_OK;
}

}  // namespace tessel
