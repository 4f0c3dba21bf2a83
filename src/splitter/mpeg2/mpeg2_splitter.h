// The splitter of MPEG-2 program and transport streams, the form of most recordings.
#pragma once

#include <atomic>
#include <memory>

#include "splitter/camera_splitter.h"
#include "splitter/mpeg2/demuxer.h"
#include "splitter/stamp_clock.h"

namespace tessel {

class CMPEG2Splitter : public CameraSplitter {
 public:
  // `format` is kFormatProgramStream or kFormatTransportStream.
  CMPEG2Splitter(IStageOwner& owner, uint32_t channel, SystemFormat format);
  ~CMPEG2Splitter() override;

  ResultCode InputData(const uint8_t* data, uint32_t length, SourceChunk* chunk) override;
  ResultCode ParseFrame(ParseRequest* request, ParsedFrame* frame) override;
  ResultCode EndOfData() override;

  ResultCode ResetParser() override;
  ResultCode Close() override;

  // 0 to 16. The choice takes effect with the next map of the stream.
  ResultCode SetVideoTrackCnt(int32_t track) override;
  ResultCode SetAudioTrackCnt(int32_t track) override;
  ResultCode SetVehDecodeLevel(uint32_t level) override;
  ResultCode GetExtraInfo(uint8_t* twelve_bytes) override;

 private:
  ResultCode Parse(ByteSpan* bytes);
  ResultCode Flush();
  ResultCode Take(AssembledFrame* frame);
  ResultCode TakePrivatePackets(uint32_t absolute_ms, AssembledFrame* frame);

  std::unique_ptr<Demuxer> demuxer_;
  StampClock clock_{45};
  std::atomic<int32_t> video_track_{0};
  std::atomic<int32_t> audio_track_{0};
};

}  // namespace tessel
