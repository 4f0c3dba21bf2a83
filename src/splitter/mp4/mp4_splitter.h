// The splitter for MP4 files. It is given the open file instead of bytes, and reads one frame per call.
#pragma once

#include <memory>

#include "splitter/mp4/iso_demuxer.h"
#include "splitter/splitter_base.h"

namespace tessel {

class CMPEG4Splitter final : public SplitterBase {
 public:
  CMPEG4Splitter(IStageOwner& owner, uint32_t channel) : SplitterBase(owner, channel, kFormatMp4) {}

  // Returns TQ_ERR_END_OF_DATA after the last frame, and for a file that cannot be played.
  ResultCode InputData(const uint8_t* data, uint32_t length, SourceChunk* chunk) override;
  ResultCode ParseFrame(ParseRequest* request, ParsedFrame* frame) override;
  ResultCode EndOfData() override { return TQ_OK; }  // no data is held between calls
  ResultCode Close() override;

 private:
  // Reads the picture with this number, counted from 1, or the next frame if `number` is 0.
  ResultCode ReadFrame(uint32_t number, bool pictures_only);
  ResultCode TakeVideo(const IsoFrameInfo& info);
  void TakeAudio(const IsoFrameInfo& info);

  std::unique_ptr<IsoDemuxContext> demuxer_;
  FrameBuffer frame_;
};

}  // namespace tessel
