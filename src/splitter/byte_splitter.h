// Base class of the splitters that are given a stream's bytes. The pump passes the bytes to InputData, and seeks pass
// them to ParseFrame.
#pragma once

#include "splitter/splitter_base.h"

namespace tessel {

class ByteSplitter : public SplitterBase {
 public:
  using SplitterBase::SplitterBase;

  ResultCode InputData(const uint8_t* data, uint32_t length, SourceChunk* chunk) final;
  ResultCode ParseFrame(ParseRequest* request, ParsedFrame* frame) override;
  ResultCode EndOfData() final;

 protected:
  // Parses input until a unit is ready, and leaves the unread rest in `bytes`. Returns TQ_ERR_NEED_DATA if no unit is
  // complete, and TQ_ERR_END_OF_DATA at the end of the segment that reverse play is reading. Any other error means that
  // data was dropped.
  virtual ResultCode Parse(ByteSpan* bytes) = 0;
  // Called at the end of the data. Completes a frame that would otherwise end only where the next one begins. Returns
  // the same results as Parse.
  virtual ResultCode Flush() { return TQ_ERR_NEED_DATA; }

  bool pulling() const { return pulling_; }                // true while ParseFrame reads; sound is then skipped
  bool private_only() const { return private_only_; }      // see ParseRequest
  bool pictures_only() const { return pictures_only_; }    // see ParseRequest
  bool stops_at_sound() const { return stops_at_sound_; }  // see ParseRequest
  bool is_stream() const { return timeline_.is_stream; }   // false for a file
  // Whether the frame comes after the segment that reverse play is reading.
  bool IsPastEnd(uint32_t frame_number) const { return end_frame_ != 0 && frame_number + 1 >= end_frame_; }

 private:
  ResultCode ReadNext(ByteSpan* bytes);  // `bytes` is null at the end of the data

  bool pulling_ = false;
  bool private_only_ = false;
  bool pictures_only_ = false;
  bool stops_at_sound_ = false;
  uint32_t end_frame_ = 0;  // see SourceChunk::end_frame
};

}  // namespace tessel
