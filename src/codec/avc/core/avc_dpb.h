// What one picture leaves to the next in decoding order: which frames are references, and where the order count and
// frame_num stand (clauses 8.2.1, 8.2.5). Plain values: the whole state is copied from picture to picture.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

#include "codec/avc/core/avc_slice_header.h"

namespace tessel {

inline constexpr int8_t kAvcNoStore = -1;

// A frame, or the fields of one so far.
struct AvcDpbFrame {
  int8_t store = kAvcNoStore;  // none: a frame that never was, filled into a gap of frame_num
  uint8_t fields = 0;          // The fields that have an order count.
  uint8_t short_term = 0;      // fields "used for short-term reference"
  uint8_t long_term = 0;       // fields "used for long-term reference"
  uint8_t long_term_frame_idx = 0;
  int32_t frame_num = 0;
  int32_t poc[2] = {0, 0};  // top, bottom field

  // PicOrderCnt of the frame or of one field.
  int32_t Poc(uint8_t structure = kAvcFrame) const {
    const uint8_t which = structure & fields;
    return which == kAvcFrame ? std::min(poc[0], poc[1]) : poc[which == kAvcBottom];
  }
};

struct AvcDpb {
  AvcDpbFrame frames[kAvcMaxRefFrames];  // the references, in decoding order
  int count = 0;

  std::span<AvcDpbFrame> All() { return {frames, frames + count}; }
  std::span<const AvcDpbFrame> All() const { return {frames, frames + count}; }
  uint64_t Stores() const;  // bit i: frame store i holds a reference
};

struct AvcSequence {
  AvcDpb dpb;
  bool started = false;  // At least one picture was decoded.
  // The stream began with an IDR picture. One that was joined later refers to pictures that never came.
  bool whole = false;
  // How the references lie in their stores.
  bool interlaced = false;
  bool direct_8x8_inference_flag = false;

  int32_t prev_ref_frame_num = 0;
  bool counts_references = false;  // frame_num has been seen to count references alone.
  bool counts_all = false;         // Since the last I picture it has been seen to count every picture.
  // Order count type 0: of the last reference picture.
  int32_t prev_poc_msb = 0;
  int32_t prev_poc_lsb = 0;
  // Types 1 and 2: of the last picture.
  int32_t prev_frame_num = 0;
  int32_t prev_frame_num_offset = 0;
};

// Only an IDR picture may bring another SPS. Where a stream does so anyway, the references must still be readable.
inline bool AvcSameLayout(const AvcSequence& sequence, const AvcSps& sps) {
  return sps.interlaced == sequence.interlaced && sps.direct_8x8_inference_flag == sequence.direct_8x8_inference_flag;
}

// What a picture number or long-term picture number means to the picture of a slice (clause 8.2.4.1).
struct AvcPicName {
  int32_t frame;   // frame_num or LongTermFrameIdx
  uint8_t fields;  // both, or for a field picture one
};
AvcPicName AVCDEC_PicNumToFrame(const AvcSliceHeader& header, int32_t number);
// Both answer the index in dpb.frames, or -1.
int AVCDEC_FindShortTerm(const AvcDpb& dpb, AvcPicName name);
int AVCDEC_FindLongTerm(const AvcDpb& dpb, AvcPicName name);

// Before the first slice of a frame: checks that it may follow the pictures so far, and fills a gap in frame_num with
// frames that never were. False when pictures were lost.
bool AVCDEC_StartFrame(AvcSequence& sequence, const AvcSliceHeader& header);
// Gives `current` the order counts of the frame or field.
void AVCDEC_decode_poc(AvcSequence& sequence, const AvcSliceHeader& header, AvcDpbFrame& current);
// Reference marking after a frame or field (clause 8.2.5.1). Returns whether operation 5 made frame_num and the order
// counts start anew, those of `current` included.
bool AVCDEC_execute_mmco(AvcSequence& sequence, const AvcSliceHeader& header, AvcDpbFrame& current);

}  // namespace tessel
