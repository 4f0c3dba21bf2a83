// Minimal streams for tests of single features. Their pictures have 4 x 4 macroblocks, which are grey or skipped by
// default.
#pragma once

#include "codec/avc/avc_harness.h"
#include "codec/avc/writer/slice_data.h"

namespace tessel::test::avc {

inline constexpr int kMbs = 16, kSide = 64;

inline std::vector<Macroblock> Grey(uint8_t value, int count = kMbs) {
  Macroblock mb = {.kind = Macroblock::kIntra, .type = kPcm};
  mb.pcm.fill(value);
  return std::vector(count, mb);
}
inline std::vector<Macroblock> Skipped(int count = kMbs) { return std::vector<Macroblock>(count); }

// Returns a key frame with its parameter sets.
inline Bytes KeyFrame(const Sps& sps = {}, const Pps& pps = {},
                      const std::vector<Macroblock>& macroblocks = Grey(100)) {
  return Write(sps) + Write(pps) + Write(sps, pps, {.idr = true}, macroblocks);
}
inline Slice PSlice(int frame_num, int first_mb = 0) {
  return {.type = kP, .first_mb = first_mb, .frame_num = frame_num, .order = {2 * frame_num, 0}};
}
// Returns a P frame that repeats the latest reference.
inline Bytes PFrame(int frame_num) { return Write({}, {}, PSlice(frame_num), Skipped()); }

// Decodes the units with a decoder that was created for the default SPS.
inline std::vector<Picture> DecodeHandMade(const Units& units, const Options& options = {}) {
  Decoder decoder(kSide, kSide, Sps().ref_frames, options);
  for (const Bytes& unit : units) decoder.Decode(unit);
  return decoder.Flush();
}

inline std::vector<CodecResult> Results(const std::vector<Picture>& pictures) {
  std::vector<CodecResult> results;
  for (const Picture& picture : pictures) results.push_back(picture.result);
  return results;
}

}  // namespace tessel::test::avc
