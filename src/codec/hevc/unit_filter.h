// Looks through every access unit before libavcodec gets it: refuses what must not reach it, and changes the SPS so
// that each picture comes out with its own unit.
#pragma once

#include <cstdint>
#include <vector>

#include "codec/hevc/parameter_sets.h"

namespace tessel {

struct FilteredUnit {
  std::vector<uint8_t> bytes;  // for libavcodec; empty when it must not see the unit
  // A leading picture whose references precede the point where the stream was entered: nobody can decode it.
  bool undecodable_leading = false;
};

class UnitFilter {
 public:
  UnitFilter(int32_t width, int32_t height);

  // Reuses the memory of `out`.
  void Filter(ByteSpan unit, FilteredUnit& out);
  const HevcPpsStore& Ppss() const { return ppss_; }

 private:
  void FollowSequence(uint32_t nal_type, ByteSpan payload, FilteredUnit& out);
  void AppendSps(ByteSpan nal, std::vector<uint8_t>& out);

  uint32_t max_width_;
  uint32_t max_height_;
  bool sps_too_large_ = false;  // the last SPS; the pictures that follow depend on it
  bool sequence_start_ = true;  // no picture since the start or an end of sequence
  bool leading_lost_ = false;   // the last random access point came without the pictures before it
  HevcPpsStore ppss_;
};

}  // namespace tessel
