// What one picture leaves to the next in decoding order: which frames are references, and where the order count and
// frame_num stand (clauses 8.2.1, 8.2.5). Plain values: the whole state is copied from picture to picture.
#pragma once

#include <cstdint>

#include "codec/avc/core/avc_slice_header.h"

namespace tessel {

// Fields of a frame, as a mask: a frame is both.
inline constexpr uint8_t kAvcTop = 1;
inline constexpr uint8_t kAvcBottom = 2;
inline constexpr uint8_t kAvcFrame = 3;

// A reference frame, or one with a reference field.
struct AvcDpbFrame {
  int8_t store = -1;       // frame store; -1: a frame that never was, filled into a gap of frame_num
  uint8_t short_term = 0;  // fields "used for short-term reference"
  uint8_t long_term = 0;   // fields "used for long-term reference"
  int32_t frame_num = 0;
  int32_t long_term_frame_idx = 0;
  int32_t poc[2] = {0, 0};  // top, bottom field
  int32_t Poc(uint8_t structure) const {
    return structure == kAvcFrame ? (poc[0] < poc[1] ? poc[0] : poc[1]) : poc[structure == kAvcBottom];
  }
};

struct AvcDpb {
  AvcDpbFrame frames[kAvcMaxRefFrames + 1];  // in decoding order
  int count = 0;

  AvcDpbFrame* FindStore(int store);
  uint64_t Stores() const;  // bit i: frame store i is in use
};

// The frame or field that is being decoded.
struct AvcCurrent {
  int8_t store = -1;
  uint8_t structure = kAvcFrame;
  int32_t poc[2] = {0, 0};
};

struct AvcSequence {
  AvcDpb dpb;
  bool started = false;            // a picture was decoded
  int32_t prev_ref_frame_num = 0;  // of the last reference picture
  // Order count type 0: of the last reference picture.
  int32_t prev_poc_msb = 0;
  int32_t prev_poc_lsb = 0;
  // Types 1 and 2: of the last picture.
  int32_t prev_frame_num = 0;
  int32_t prev_frame_num_offset = 0;
};

// Order counts of the picture; those of the fields that it does not have stay as they are.
void AVCDEC_decode_poc(AvcSequence& sequence, const AvcSps& sps, const AvcSliceHeader& header, AvcCurrent& current);
// Puts frames that never were into a gap of frame_num.
void AVCDEC_fill_frame_num_gap(AvcSequence& sequence, const AvcSps& sps, const AvcSliceHeader& header);
// Reference marking after a picture (clause 8.2.5.1). Returns whether the order counts started anew (operation 5).
bool AVCDEC_execute_mmco(AvcSequence& sequence, const AvcSps& sps, const AvcSliceHeader& header, AvcCurrent& current);

}  // namespace tessel
