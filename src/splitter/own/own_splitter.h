// The splitter of Tessel's own format.
#pragma once

#include <atomic>

#include "format/own_parser.h"
#include "splitter/byte_splitter.h"
#include "splitter/picture_merger.h"

namespace tessel {

class CZorSplitter final : public ByteSplitter {
 public:
  CZorSplitter(IStageOwner& owner, uint32_t channel) : ByteSplitter(owner, channel, kFormatOwn) {}

  ResultCode ResetParser() override;
  ResultCode Close() override;

  // The thread that brings the input asks this, to compare what arrives with what is shown.
  ResultCode GetStreamValues(uint32_t* first_stamp_ms, uint32_t* first_frame_number) override;
  ResultCode ClearStreamValues() override;

 private:
  ResultCode Parse(ByteSpan* bytes) override;
  AudioTrackInfo Sound() const override { return SoundOf(parser_.header); }
  ResultCode Take(const ZorPayload& payload);
  ResultCode TakeVideo(const ZorPayload& payload);
  ResultCode TakeAudio(const ZorPayload& payload);
  void Describe(const ZorPayload& payload);
  bool Keep(ByteSpan bytes);

  static constexpr uint32_t kNoneYet = UINT32_MAX;

  ZorParseContext parser_;
  FrameBuffer frame_;
  PictureMerger merger_;
  ParsedFrameInfo merged_;  // Describes the first picture that the merger holds.
  std::atomic<uint32_t> first_stamp_ms_{kNoneYet};
  std::atomic<uint32_t> first_frame_number_{kNoneYet};
};

}  // namespace tessel
