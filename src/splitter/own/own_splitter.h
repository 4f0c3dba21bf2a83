// The splitter of Tessel's own format.
#pragma once

#include <atomic>

#include "splitter/own/own_parser.h"
#include "splitter/picture_merger.h"
#include "splitter/splitter_base.h"

namespace tessel {

class CZorSplitter : public SplitterBase {
 public:
  CZorSplitter(IStageOwner& owner, uint32_t channel) : SplitterBase(owner, channel, kFormatOwn) {}

  ResultCode InputData(const uint8_t* data, uint32_t length, SourceChunk* chunk) override;
  ResultCode ParseFrame(ParseRequest* request, ParsedFrame* frame) override;

  ResultCode ResetParser() override;
  ResultCode Close() override;

  // Asked by the thread that brings the input, to compare what arrives with what plays.
  ResultCode GetStreamValues(uint32_t* first_stamp_ms, uint32_t* first_frame_number) override;
  ResultCode ClearStreamValues() override;

 private:
  ResultCode Parse(ByteSpan* bytes, bool pulling);
  ResultCode TakeVideo(const ZorPayload& payload);
  ResultCode TakeAudio(const ZorPayload& payload);

  static constexpr uint32_t kNoneYet = UINT32_MAX;

  ZorParser parser_;
  FrameBuffer frame_;
  PictureMerger merger_;
  ParsedFrameInfo merged_;  // of the first picture that the merger holds
  std::atomic<uint32_t> first_stamp_ms_{kNoneYet};
  std::atomic<uint32_t> first_frame_number_{kNoneYet};
};

}  // namespace tessel
