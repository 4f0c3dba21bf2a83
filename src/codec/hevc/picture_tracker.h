// Tracks the pictures of a stream by their headers to find out what libavcodec doesn't report: a picture's place in
// display order, and whether all its references are available. libavcodec replaces each missing reference with a grey
// picture.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "codec/hevc/parameter_sets.h"

namespace tessel {

struct TrackedPicture {
  enum Fate : uint8_t {
    kLost,    // its parameter sets or references are missing, or its header is damaged
    kHidden,  // hidden by the stream, or a leading picture whose references are missing
    kShown,
  };
  Fate fate = kLost;
  int32_t order = 0;           // PicOrderCntVal
  bool order_restart = false;  // the order count restarts with this picture
  // Whether libavcodec must forget all earlier pictures first. Since version 61 it refuses a picture whose order count
  // is already in use.
  bool forget_before = false;
  // Slice headers contain `order` modulo this value. 0 if the stream may use long-term references.
  uint32_t order_range = 0;
};

// Every reader passed to the tracker is positioned after the NAL unit header.
class PictureTracker {
 public:
  PictureTracker(int32_t width, int32_t height);

  // Returns false if the decoder can't use the SPS. Pictures that refer to it are then treated as lost.
  bool TakeSps(BitReader& rbsp);
  void TakePps(BitReader& rbsp);
  void EndSequence() { sequence_start_ = true; }
  // Returns nothing unless the slice is the first of its picture.
  std::optional<TrackedPicture> TakeSlice(const NalHeader& nal, BitReader& slice);
  // Whether other pictures may refer to the picture that contains this slice.
  bool IsReference(const NalHeader& slice) const;

  const HevcPpsStore& Ppss() const { return ppss_; }

 private:
  uint32_t CountOrder(const NalHeader& nal, uint32_t low_bits, int low_bit_count);
  bool KeepReferences(const ShortTermSet& set, uint32_t order);

  const uint32_t max_width_;
  const uint32_t max_height_;
  std::array<std::optional<HevcSps>, kHevcSpsIds> spss_;
  HevcPpsStore ppss_;

  bool sequence_start_ = true;        // true until the first random access picture of a sequence
  bool leading_lost_ = false;         // the RASL pictures of the last random access picture can't be decoded
  uint32_t anchor_order_ = 0;         // order count of prevTid0Pic; may wrap around
  std::vector<uint32_t> references_;  // order counts of the short-term references
  bool synthesised_ = false;          // libavcodec has synthesised references for the last picture
};

}  // namespace tessel
