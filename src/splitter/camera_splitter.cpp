#include "splitter/camera_splitter.h"

#include "core/bytes/annex_b.h"
#include "core/media/frame_probe.h"

namespace tessel {
namespace {

constexpr uint32_t kRefreshOnKeyFrame = 3;  // the picture refers to the last key frame alone

// Streams that refresh in steps mark their pictures by reference priority (H.264) or temporal layer (H.265).
uint32_t RefreshLevel(ByteSpan frame) {
  for (size_t nal = FindNal4(frame); nal < frame.size(); nal = FindNal4(frame, nal)) {
    if (frame[nal] == 0x21) return 2;
    if (frame[nal] == 0x41) return kRefreshOnKeyFrame;
    if (frame[nal] != 0x02 || nal + 1 == frame.size()) continue;
    if (frame[nal + 1] == 3) return 2;
    if (frame[nal + 1] == 2) return kRefreshOnKeyFrame;
  }
  return 0;
}

}  // namespace

ResultCode CameraSplitter::ResetParser() {
  merger_.Reset();
  private_data_.watermark().Forget();
  return SplitterBase::ResetParser();
}

ResultCode CameraSplitter::ClearStreamValues() {
  running_time_ms_.reset();
  private_data_.watermark().Forget();
  return SplitterBase::ClearStreamValues();
}

ResultCode CameraSplitter::Close() {
  coded_width_ = coded_height_ = 0;
  backwards_ = recording_seen_ = key_sent_ = false;
  key_frame_.Clear();
  return SplitterBase::Close();
}

ResultCode CameraSplitter::SetPlayMode(uint32_t mode, uint32_t /*stamp*/, uint32_t /*span*/) {
  if (mode != 2 && mode != 4) return TQ_ERR_NOT_SUPPORTED;
  backwards_ = mode == 4;
  key_sent_ = false;
  return TQ_OK;
}

ResultCode CameraSplitter::StorePreRecordFrame() {
  recording_seen_ = recording_seen_ || HasReady();
  return SplitterBase::StorePreRecordFrame();
}

ResultCode CameraSplitter::TakeVideo(const Payload& payload, FrameBuffer* frame) {
  if (Skips(kSkipVideo)) return TQ_OK;
  ReportEncryption(kPinVideo, payload.encryption);
  if (payload.encryption != 0) {
    if (const std::optional<DecryptKey> key = Key()) {
      // RTP packets carry two more bytes in front of encrypted MPEG-4 video.
      if (format_ == kFormatRtp && payload.codec == kCodecMpeg4) frame->DropFront(2);
      DecryptVideo(payload.codec, frame->bytes(), payload.encryption, *key);
    }
  }

  FrameProbeInfo probe;
  if (const ResultCode result = GetFrameInfo(payload.codec, frame->bytes(), &probe); result != TQ_OK) return result;
  if (probe.frame_type == 0) return TQ_ERR_NOT_SUPPORTED;  // parameter sets without a picture
  const auto type = static_cast<FrameType>(probe.frame_type);

  const bool layered = payload.program && payload.program->stream_flags & kFlagLayered;
  video_.picture_kind = layered ? RefreshLevel(frame->bytes()) : 0;
  if (!AcceptVideo(type, payload.stamp_ms, payload.frame_number, video_.picture_kind == kRefreshOnKeyFrame)) {
    return TQ_OK;
  }
  Describe(payload, probe.width, probe.height, probe.interlaced);
  if (payload.codec == kCodecOwnH264) return TakeOwnPicture(payload, frame);

  if (owner_.Callbacks().watermark.IsSet() && payload.program &&
      !private_data_.watermark().Capture(payload.codec, frame->bytes(), video_.stamp_ms)) {
    return TQ_ERR_PARAM;
  }
  SetVideoReady(payload.codec, frame->unit(), frame->unit_size());
  return TQ_OK;
}

void CameraSplitter::Describe(const Payload& payload, uint32_t coded_width, uint32_t coded_height, bool interlaced) {
  const bool sized = video_.frame_type == kFrameI && coded_width != 0 && coded_height != 0;
  if (sized) {
    coded_width_ = coded_width;
    coded_height_ = coded_height;
  }
  if (!payload.program) {
    video_.width = coded_width_;
    video_.height = coded_height_;
    if (sized) video_.interlaced = interlaced;
    video_.frame_rate = FrameRateOrDefault(0);
    video_.frame_interval_ms = FrameIntervalMs(0);
    return;
  }

  const DescriptorGlobalInfo& program = *payload.program;
  const DescriptorTrackInfo& track = *payload.track;
  video_.width = track.width;
  video_.height = track.height;
  if (track.width == 0 || track.height == 0 || (track.height == 1080 && coded_height_ == 1088)) {
    video_.width = coded_width_;
    video_.height = coded_height_;
  }
  video_.interlaced = track.interlaced;
  video_.frame_rate = FrameRateOrDefault(track.frame_rate);
  video_.frame_interval_ms = FrameIntervalMs(track.frame_rate);
  video_.stream_flags = program.stream_flags;
  video_.post_flags = track.flags;
  std::copy(std::begin(track.region), std::end(track.region), video_.stream_id);
  video_.container_value = program.time_zone_minutes;
  if (video_.frame_type == kFrameI) video_.time = program.time;

  video_.running_time_ms = 0;
  if (program.stream_flags & kFlagRunningTime) {
    constexpr uint32_t kLead = 60000;
    video_.running_time_ms = running_time_ms_.value_or(video_.stamp_ms - kLead);
    running_time_ms_ = video_.running_time_ms + video_.frame_interval_ms;
  } else {
    running_time_ms_.reset();
  }
}

ResultCode CameraSplitter::TakeOwnPicture(const Payload& payload, FrameBuffer* frame) {
  const ByteSpan picture = frame->bytes();
  if (picture.size() < kVideoFrameHeaderSize) return TQ_ERR_NOT_SUPPORTED;
  if (LoadLe32(&picture[16]) > picture.size() - kVideoFrameHeaderSize) return TQ_ERR_NOT_SUPPORTED;
  constexpr uint32_t kInterlaced = 0x20;
  if (LoadLe32(&picture[8]) & kInterlaced) video_.interlaced = true;

  const uint32_t b_pictures = payload.track ? payload.track->b_frames : 0;
  const uint32_t pictures = merger_.Add(video_.frame_type, b_pictures, frame->payload(), frame->size());
  if (pictures == 0) return TQ_OK;
  video_.frame_type = PictureMerger::TypeOf(pictures, video_.frame_type);
  if (video_.frame_type == kFramePBB) video_.stamp_ms -= video_.frame_interval_ms;
  SetVideoReady(kCodecOwnH264, merger_.unit(), merger_.length());
  return TQ_OK;
}

ResultCode CameraSplitter::TakeAudio(const Payload& payload, FrameBuffer* frame) {
  // Pictures that carry the time of the stream itself have no sound that fits them.
  if ((video_.stream_flags & kFlagRunningTime) || !AcceptAudio(payload.stamp_ms)) return TQ_OK;
  if (payload.program) {
    audio_.channels = payload.track->channels;
    audio_.bits_per_sample = payload.track->bits_per_sample;
    audio_.sample_rate = payload.track->sample_rate;
    audio_.bit_rate = payload.track->bit_rate;
  }
  if (audio_.bits_per_sample == 0) audio_.bits_per_sample = 16;
  ReportEncryption(kPinAudio, payload.encryption);
  if (payload.encryption != 0) {
    if (const std::optional<DecryptKey> key = Key()) {
      DecryptAudio(payload.codec, frame->bytes(), payload.encryption, *key, format_ == kFormatRtp);
    }
  }
  SetAudioReady(payload.codec, frame->payload(), frame->size());
  return TQ_OK;
}

ResultCode CameraSplitter::TakePrivate(const PrivatePacket& packet) {
  if (!Plays(kPinPrivate) && (!pulling_ || Skips(kSkipPrivate))) return TQ_OK;
  ByteSpan unit;
  const ResultCode result = private_data_.Take(packet, &unit, &private_);
  if (!unit.empty()) SetPrivateReady(unit.data(), static_cast<uint32_t>(unit.size()));
  return result;
}

ResultCode CameraSplitter::DeliverVideo(const uint8_t* data, uint32_t length) {
  if (backwards_ && recording_seen_ && video_.stream_flags & kFlagLayered) {
    const bool key = video_.frame_type == kFrameI;
    if (key) {
      key_frame_.Clear();
      key_frame_.Append({data, length});
      key_info_ = video_;
    }
    if (!key_frame_.empty() && (!key_sent_ || video_.picture_kind == kRefreshOnKeyFrame)) {
      key_sent_ = true;
      const ResultCode result = owner_.Deliver(kPinVideo, key_frame_.payload(), key_frame_.size(), &key_info_);
      if (key) return result;
    }
  }
  return SplitterBase::DeliverVideo(data, length);
}

}  // namespace tessel
