// Reads motion vectors (ISO/IEC 13818-2 6.2.5.2 and 7.6.3.1). These functions are inline because most macroblocks
// consist of little else.
#pragma once

#include "codec/mpeg2/mpeg2_macroblock.h"
#include "codec/mpeg2/mpeg2_start_codes.h"
#include "codec/mpeg2/mpeg2_tables.h"

namespace tessel::mpeg2 {

inline constexpr CodeTable<10> kMotionCodes(kMotionWords, 0);

// Reads motion_code and motion_residual, and returns the updated predictor, which wraps around within the range that
// f_code (1 to 15) allows.
[[gnu::always_inline]] inline int Mpeg2UpdateVector(Mpeg2BitReader& bits, int predictor, int f_code) {
  const int r_size = f_code - 1;
  bits.Refill();
  const auto code = kMotionCodes.Find(bits.Window());
  bits.Drop(code.length);
  if (code.value == 0) return predictor;
  const int negative = static_cast<int>(static_cast<int64_t>(bits.Window()) >> 63);
  const int residual = static_cast<int>(bits.Window() >> (63 - r_size)) & ((1 << r_size) - 1);
  bits.Drop(1 + r_size);
  const int delta = ((code.value - 1) << r_size) + residual + 1;
  const int spare_bits = 32 - 5 - r_size;
  return (predictor + ((delta ^ negative) - negative)) << spare_bits >> spare_bits;
}

inline int Mpeg2ReadDmvector(Mpeg2BitReader& bits) { return !bits.Flag() ? 0 : bits.Flag() ? -1 : 1; }

// Reads one vector. `dmvector` is null, except with dual prime prediction.
[[gnu::always_inline]] inline void Mpeg2ReadMotionVector(Mpeg2BitReader& bits, const int (&f_code)[2],
                                                         bool field_in_frame, Mpeg2Vector* vector,
                                                         Mpeg2Vector* dmvector) {
  vector->x = Mpeg2UpdateVector(bits, vector->x, f_code[0]);
  if (dmvector) dmvector->x = Mpeg2ReadDmvector(bits);
  vector->y = Mpeg2UpdateVector(bits, vector->y >> field_in_frame, f_code[1]) << field_in_frame;
  if (dmvector) dmvector->y = Mpeg2ReadDmvector(bits);
}

// Reads the vectors of one direction. Returns false if an f_code has the forbidden value 0.
[[gnu::always_inline]] inline bool Mpeg2ReadMotionVectors(Mpeg2BitReader& bits, const int (&f_code)[2],
                                                          bool frame_picture, int motion_type, Mpeg2Motion* motion,
                                                          Mpeg2Vector* dmvector) {
  if (f_code[0] == 0 || f_code[1] == 0) return false;
  if (frame_picture && motion_type == Mpeg2Macroblock::kFrameMotion) {
    Mpeg2ReadMotionVector(bits, f_code, false, &motion->vector[0], nullptr);
  } else if (motion_type == (frame_picture ? Mpeg2Macroblock::kFieldMotion : Mpeg2Macroblock::k16x8)) {
    for (int r = 0; r < 2; ++r) {
      motion->field_select[r] = bits.Flag();
      Mpeg2ReadMotionVector(bits, f_code, frame_picture, &motion->vector[r], nullptr);
    }
    return true;
  } else {
    if (motion_type != Mpeg2Macroblock::kDualPrime) dmvector = nullptr;
    if (!dmvector) motion->field_select[0] = motion->field_select[1] = bits.Flag();
    Mpeg2ReadMotionVector(bits, f_code, frame_picture, &motion->vector[0], dmvector);
  }
  motion->vector[1] = motion->vector[0];
  return true;
}

}  // namespace tessel::mpeg2
