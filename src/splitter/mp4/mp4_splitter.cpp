#include "splitter/mp4/mp4_splitter.h"

#include "core/media/frame_probe.h"

namespace tessel {

ResultCode CMPEG4Splitter::InputData(const uint8_t* data, uint32_t length, SourceChunk* chunk) {
  if (!data) return TQ_ERR_PARAM;
  if (length == 0) return TQ_ERR_NEED_DATA;
  if (!demuxer_.IsOpen()) {
    const ResultCode result = Open(std::string(reinterpret_cast<const char*>(data), length));
    if (result != TQ_OK) return result;
  }
  if (chunk->frame_number != 0) demuxer_.MoveTo(chunk->frame_number - 1);
  return ReadFrame(false);
}

ResultCode CMPEG4Splitter::ParseFrame(ParseRequest* request, ParsedFrame* frame) {
  if (!request || !frame) return TQ_ERR_PARAM;
  if (!demuxer_.IsOpen() || Skips(kSkipVideo)) return TQ_ERR_ORDER;
  if (request->reposition && request->frame_number != 0) demuxer_.MoveTo(request->frame_number - 1);
  ResultCode result;
  do {
    result = ReadFrame(true);
  } while (!HasReady() && result != TQ_ERR_END_OF_DATA);
  if (!HasReady()) return result;
  TakeReady(frame);
  return TQ_OK;
}

ResultCode CMPEG4Splitter::Close() {
  demuxer_ = {};
  return SplitterBase::Close();
}

ResultCode CMPEG4Splitter::Open(const std::string& path) {
  const ResultCode result = demuxer_.Open(path);
  if (result != TQ_OK) return result;
  // Stamps and numbers count from the first picture of the file, wherever playing begins.
  AcceptVideo(kFrameI, 0, 0);
  return ResetParser();
}

ResultCode CMPEG4Splitter::ReadFrame(bool pulling) {
  DropReady();
  IsoFrameInfo info;
  const ResultCode result = demuxer_.GetFrame(pulling, &frame_, &info);
  if (result == TQ_ERR_DECODE && info.picture) LoseTrack();
  if (result != TQ_OK || frame_.empty()) return result;
  return info.picture ? TakeVideo(info) : TakeAudio(info);
}

ResultCode CMPEG4Splitter::TakeVideo(const IsoFrameInfo& info) {
  if (Skips(kSkipVideo)) return TQ_OK;
  const Mp4Format& format = *demuxer_.Pictures();
  FrameProbeInfo probe{.width = format.width, .height = format.height};
  if (const ResultCode result = GetFrameInfo(format.codec, frame_.bytes(), &probe); result != TQ_OK) return result;
  const auto type = static_cast<FrameType>(probe.frame_type);
  if (!AcceptVideo(type, info.stamp_ms, info.number)) return TQ_OK;
  video_.second_stamp_ms = video_.absolute_stamp_ms = info.container_stamp_ms;
  if (type == kFrameI) {
    const float rate = demuxer_.FrameRate();
    video_.width = probe.width;
    video_.height = probe.height;
    video_.interlaced = probe.interlaced;
    video_.frame_rate = rate > 0 ? rate : FrameRateOrDefault(probe.frame_rate);
    video_.frame_interval_ms = FrameIntervalMs(video_.frame_rate);
  }
  SetVideoReady(format.codec, frame_.unit(), frame_.unit_size());
  return TQ_OK;
}

ResultCode CMPEG4Splitter::TakeAudio(const IsoFrameInfo& info) {
  if (!demuxer_.Pictures()) StartWithoutVideo();
  if (!AcceptAudio(info.stamp_ms)) return TQ_OK;
  const Mp4Format& format = *demuxer_.Sound();
  audio_.absolute_stamp_ms = info.container_stamp_ms;
  audio_.channels = format.channels;
  audio_.bits_per_sample = 16;
  audio_.sample_rate = format.sample_rate;
  SetAudioReady(format.codec, frame_.payload(), frame_.size());
  return TQ_OK;
}

}  // namespace tessel
