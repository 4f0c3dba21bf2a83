// The splitter of MP4 files. It gets the file's path in place of bytes and reads the file itself, a frame a call.
#pragma once

#include "splitter/mp4/iso_demuxer.h"
#include "splitter/splitter_base.h"

namespace tessel {

class CMPEG4Splitter : public SplitterBase {
 public:
  CMPEG4Splitter(IStageOwner& owner, uint32_t channel) : SplitterBase(owner, channel, kFormatMp4) {}

  // `data` is the path. TQ_ERR_END_OF_DATA behind the last frame, and for a file that cannot be played.
  ResultCode InputData(const uint8_t* data, uint32_t length, SourceChunk* chunk) override;
  ResultCode ParseFrame(ParseRequest* request, ParsedFrame* frame) override;
  ResultCode Close() override;
  void SetNextFrame(uint32_t /*number*/, uint32_t /*stamp_ms*/) override {}  // the file tells

 private:
  ResultCode Open(const std::string& path);
  ResultCode ReadFrame(bool pulling);
  ResultCode TakeVideo(const IsoFrameInfo& info);
  ResultCode TakeAudio(const IsoFrameInfo& info);

  IsoDemuxer demuxer_;
  FrameBuffer frame_;
};

}  // namespace tessel
