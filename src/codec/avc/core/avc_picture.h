// Decodes one access unit: a frame, or the two fields of one.
//
// Several jobs run at once. Only the one with the parse token looks at what the pictures before it have left, the
// parameter sets and the references. It takes a copy, works out from its first slice header what it will leave itself,
// and hands that on with the token. So the next picture starts while this one's macroblocks are still to be decoded.
#pragma once

#include "codec/avc/core/avc_dpb.h"
#include "codec/avc/core/avc_types.h"

namespace tessel {

struct AvcDecoder;

// What a picture takes over from the one before it in decoding order.
struct AvcParseState {
  AvcParamSets sets;
  AvcSequence sequence;
};

// What a job knows of its access unit.
struct AvcAccessUnit {
  VideoDecIo* io = nullptr;
  size_t at = 0;  // Where the next NAL unit is looked for in the input.
  bool watermark_flag = false;
  bool bslice_deblock = false;
  bool token_passed = false;
  bool is_reference = false;   // a slice says that other pictures may refer to this one
  bool whole = true;           // no macroblock is missing or damaged so far
  bool order_restart = false;  // as in AvcPictureReport
  uint8_t structure = 0;       // of the frame or field in work; 0 before the first slice
  AvcDpbFrame current;         // The frame as its own slices see it.
  AvcDpbFrame marked;          // The frame after its reference marking.
  AvcMarking marking;
  uint64_t held_stores = 0;      // bit i: store i was a reference when the job began, or is its own
  uint64_t released_stores = 0;  // Those of held_stores that become free once this picture has been output.
};

// All that one thread works with.
struct AvcPictureJob {
  AvcDecContext context;
  AvcAccessUnit unit;
  AvcWatermark watermark;
  AvcParamSets sets;
  AvcSequence sequence;       // as the slices of the frame or field see it
  AvcSequence next_sequence;  // After the reference marking of the frame or field.
  // What context.level_scale was made for.
  const AvcPps* scaled_pps = nullptr;
  uint32_t scaled_revision = 0;
};

// Call it with the parse token. It passes that on, unless the result is kAvcStopped. The results are those of the
// output callback with tolerate_errors; the picture is in the planes of `io`.
CodecResult AVCDEC_DecodeAccessUnit(AvcDecoder& decoder, AvcPictureJob& job, VideoDecIo& io);

}  // namespace tessel
