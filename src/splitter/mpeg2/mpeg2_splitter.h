// The splitter of MPEG-2 program and transport streams, the form of most recordings.
#pragma once

#include <atomic>
#include <memory>

#include "splitter/camera_splitter.h"
#include "format/mpeg2/demuxer.h"

namespace tessel {

class CMPEG2Splitter final : public CameraSplitter {
 public:
  // `format` is kFormatProgramStream or kFormatTransportStream.
  CMPEG2Splitter(IStageOwner& owner, uint32_t channel, SystemFormat format)
      : CameraSplitter(owner, channel, format), demuxer_(PSTSDEMUX_Create({format})) {}

  ResultCode ResetParser() override;
  ResultCode Close() override;

  // 0 to 16. The choice takes effect with the next map of the stream.
  ResultCode SetVideoTrackCnt(int32_t track) override;
  ResultCode SetAudioTrackCnt(int32_t track) override;
  ResultCode SetVehDecodeLevel(uint32_t level) override;
  ResultCode GetExtraInfo(uint8_t* twelve_bytes) override;

 private:
  ResultCode Parse(ByteSpan* bytes) override { return Demultiplex(bytes, false); }
  ResultCode Flush() override;
  ResultCode Demultiplex(ByteSpan* bytes, bool flush);
  ResultCode Take(PsTsOutputRecord* frame);
  ResultCode TakePrivatePackets(const PsTsOutputRecord& frame);

  std::unique_ptr<PsTsDemuxContext> demuxer_;
  std::atomic<int32_t> video_track_{0};
  std::atomic<int32_t> audio_track_{0};
};

}  // namespace tessel
