// Decodes one access unit: a frame, or the two fields of one.
#pragma once

#include "codec/avc/core/avc_dpb.h"
#include "codec/avc/core/avc_types.h"

namespace tessel {

// What a picture takes over from the one before it in decoding order.
struct AvcParseState {
  AvcParamSets sets;
  AvcSequence sequence;
};

class AvcPictureDecoder {
 public:
  static size_t MemorySize(int mb_width);
  // Sizes in macroblocks, of a frame. `memory` has MemorySize cleared bytes, aligned to 64.
  void Init(AvcDecoder& decoder, int mb_width, int mb_height, int ref_count, uint8_t* memory);

  // The job must have the parse turn; it passes it on as soon as later pictures can start.
  CodecResult Decode(uint32_t job_number, uint8_t* stream, size_t size);

  void SetWatermark(AvcWatermark* watermark) { c_.watermark = watermark; }  // null: not asked for
  const AvcWatermark* watermark() const { return c_.watermark; }
  // Of the access unit that was decoded last.
  const AvcPicture* picture() const;  // null when it held no slice
  int32_t picture_order() const;
  bool field_picture() const { return c_.slice.field_picture; }
  uint8_t fields_seen() const { return fields_seen_; }  // kAvcTop, kAvcBottom; both for a frame
  bool order_restart() const { return order_restart_; }
  uint64_t released_stores() const { return release_; }  // bit i: store i is free once this picture has been output

 private:
  CodecResult DecodeSliceUnit(uint8_t* stream, const AvcNalUnit& unit);
  CodecResult StartPicture();
  bool ActivateSets();
  void FinishPlanes();
  void AVCDEC_transfer_handle();

  AvcDecContext c_;
  AvcParamSets sets_;
  AvcSequence sequence_;       // as the slices of the frame or field see it
  AvcSequence next_sequence_;  // after the marking of the frame or field
  AvcCurrent current_;
  AvcCurrent marked_;  // with the order counts that its marking leaves
  AvcDecoder* decoder_ = nullptr;
  int frame_mb_height_ = 0;
  int ref_count_ = 0;

  uint32_t job_number_ = 0;
  bool handed_over_ = false;
  bool whole_ = true;  // nothing is missing or damaged so far
  bool order_restart_ = false;
  uint8_t fields_seen_ = 0;
  uint64_t held_ = 0;  // stores that were references when this picture started
  uint64_t release_ = 0;

  // For what c_.level_scale and c_.chroma_qp stand.
  int active_pps_ = -1;
  uint32_t active_revision_ = 0;
};

}  // namespace tessel
