#include "codec/avc/core/avc_picture.h"

#include <algorithm>
#include <cstring>

#include "codec/avc/core/avc_decoder.h"
#include "codec/avc/core/avc_ref_lists.h"
#include "codec/avc/core/avc_slice_data.h"

namespace tessel {
namespace {

constexpr size_t Align64(size_t size) { return (size + 63) & ~size_t{63}; }

// Rows of saved edges have room for the samples left of the first and right of the last macroblock.
constexpr int kEdgeMargin = 32;
size_t EdgeRowSize(int mb_width) { return Align64(16 * size_t(mb_width) + 2 * kEdgeMargin); }
size_t RecordRowSize(int mb_width) { return Align64(sizeof(AvcMbRecord) * (size_t(mb_width) + 2)); }

}  // namespace

size_t AvcPictureDecoder::MemorySize(int mb_width) { return 2 * RecordRowSize(mb_width) + 4 * EdgeRowSize(mb_width); }

void AvcPictureDecoder::Init(AvcDecoder& decoder, int mb_width, int mb_height, int ref_count, uint8_t* memory) {
  decoder_ = &decoder;
  frame_mb_height_ = mb_height;
  ref_count_ = ref_count;
  c_.mb_width = mb_width;
  c_.kernels = &AvcGetKernels();
  c_.stop = &decoder.stop;
  for (int i = 0; i < 2; ++i) {
    c_.mb_rows[i] = reinterpret_cast<AvcMbRecord*>(memory);
    memory += RecordRowSize(mb_width);
    c_.edge_luma[i] = memory + kEdgeMargin;
    memory += EdgeRowSize(mb_width);
    c_.edge_chroma[i] = memory + kEdgeMargin;
    memory += EdgeRowSize(mb_width);
  }
}

CodecResult AvcPictureDecoder::Decode(uint32_t job_number, uint8_t* stream, size_t size) {
  const AvcParseState& before = decoder_->parse_state;
  if (sets_.revision != before.sets.revision) sets_ = before.sets;
  sequence_ = next_sequence_ = before.sequence;
  held_ = sequence_.dpb.Stores();
  release_ = 0;
  job_number_ = job_number;
  current_ = {};
  handed_over_ = false;
  whole_ = true;
  order_restart_ = false;
  fields_seen_ = 0;

  // Parameter sets first: the next picture gets them with the turn, wherever they stand in this unit.
  for (size_t at = 0; at < size;) {
    const AvcNalUnit unit = AVCDEC_FindStartCode(stream, size, at);
    if (unit.nal_unit_type != 7 && unit.nal_unit_type != 8) continue;
    uint8_t* const data = stream + unit.offset;
    AvcBitReader bits(data + 1, AVCDEC_RemoveEmulationBytes(data, unit.size) - 1);
    unit.nal_unit_type == 7 ? AVCDEC_update_handle_sps(bits, sets_) : AVCDEC_update_handle_pps(bits, sets_);
  }

  CodecResult result = CODEC_OK;
  for (size_t at = 0; at < size;) {
    const AvcNalUnit unit = AVCDEC_FindStartCode(stream, size, at);
    if (unit.nal_unit_type != 1 && unit.nal_unit_type != 5) continue;
    const CodecResult slice_result = DecodeSliceUnit(stream, unit);
    if (slice_result == CODEC_OK) continue;
    result = slice_result;
    if (!decoder_->tolerate_errors) break;
  }
  if (current_.store >= 0) {
    FinishPlanes();
    // A field that never came must not be waited for either.
    for (AvcRowProgress& progress : decoder_->stores[current_.store].progress) progress.Publish(kAvcAllRows);
  }
  if (!handed_over_) AVCDEC_transfer_handle();
  if (result != CODEC_OK) return result;
  if (current_.store < 0) return kAvcNoPicture;
  return whole_ && fields_seen_ == kAvcFrame ? CODEC_OK : CODEC_ERR_BITSTREAM;
}

const AvcPicture* AvcPictureDecoder::picture() const {
  return current_.store >= 0 ? &decoder_->stores[current_.store] : nullptr;
}

int32_t AvcPictureDecoder::picture_order() const {
  if (fields_seen_ != kAvcFrame) return marked_.poc[fields_seen_ == kAvcBottom];
  return std::min(marked_.poc[0], marked_.poc[1]);
}

CodecResult AvcPictureDecoder::DecodeSliceUnit(uint8_t* stream, const AvcNalUnit& unit) {
  uint8_t* const data = stream + unit.offset;
  c_.bits = AvcBitReader(data + 1, AVCDEC_RemoveEmulationBytes(data, unit.size) - 1);
  AvcSlice& slice = c_.slice;
  const uint32_t frame_num = slice.frame_num;
  const CodecResult header = AVCDEC_read_slice_header(c_.bits, sets_, unit.nal_unit_type == 5, unit.nal_ref_idc, slice);
  if (header != CODEC_OK) return header;
  if (slice.redundant_pic_cnt > 0) return CODEC_OK;  // the primary picture is here as well

  const uint8_t structure = !slice.field_picture ? kAvcFrame : slice.bottom_field ? kAvcBottom : kAvcTop;
  if (current_.store < 0 || structure != current_.structure) {
    if (fields_seen_ & structure) return CODEC_ERR_BITSTREAM;  // a second picture in one unit
    if (current_.store >= 0) FinishPlanes();
    current_.structure = structure;
    const CodecResult started = StartPicture();
    if (started != CODEC_OK) return started;
  } else if (slice.frame_num != frame_num) {
    return CODEC_ERR_BITSTREAM;
  } else {
    if (!ActivateSets()) return CODEC_ERR_BITSTREAM;
    if (slice.slice_num == UINT16_MAX) return CODEC_ERR_BITSTREAM;
    ++slice.slice_num;
  }

  // Slices come in the order of their macroblocks and never twice: rows that are announced as final stay as they are.
  const int32_t first_mb = static_cast<int32_t>(slice.first_mb_in_slice);
  if (first_mb < c_.next_mb) return CODEC_ERR_BITSTREAM;
  if (first_mb > c_.next_mb) c_.complete_so_far = false;
  c_.next_mb = first_mb;

  if (!handed_over_ && fields_seen_ == kAvcFrame) AVCDEC_transfer_handle();
  if (!AVCDEC_BuildRefLists(c_, *c_.sps, sequence_.dpb, current_, decoder_->stores)) return CODEC_ERR_BITSTREAM;

  if (slice.type == kSliceB && c_.picture_lists == 1) {
    // Records written so far say nothing about list 1.
    c_.picture_lists = 2;
    for (AvcMbRecord* row : c_.mb_rows) {
      for (int i = 0; i < c_.mb_width + 2; ++i) AvcStoreNoList(row[i], 1);
    }
  }
  slice.deblock_on = slice.disable_deblocking_filter_idc != 1 &&
                     (slice.type != kSliceB || slice.nal_ref_idc != 0 || decoder_->bslice_deblocking);
  c_.qp = slice.qp;
  c_.last_qp_delta = 0;
  return c_.pps->entropy_coding_mode_flag ? AVCDEC_DecodeCabacSlice(c_) : AVCDEC_DecodeCavlcSlice(c_);
}

// The first slice of a frame or field.
CodecResult AvcPictureDecoder::StartPicture() {
  AvcSlice& slice = c_.slice;
  slice.slice_num = 0;
  if (!ActivateSets()) return CODEC_ERR_UNSUPPORTED;
  const AvcSps& sps = *c_.sps;
  const bool second_field = current_.store >= 0;
  sequence_ = next_sequence_;
  if (second_field) {
    std::copy_n(marked_.poc, 2, current_.poc);
  } else {
    // A stream may be joined at any I picture; from then on every frame_num must follow.
    const uint32_t next = (sequence_.prev_ref_frame_num + 1) & ((1u << sps.log2_max_frame_num) - 1);
    if (!slice.idr && sequence_.started && slice.frame_num != next &&
        slice.frame_num != static_cast<uint32_t>(sequence_.prev_ref_frame_num)) {
      if (!sps.gaps_in_frame_num_value_allowed_flag) return CODEC_ERR_BITSTREAM;
      AVCDEC_fill_frame_num_gap(sequence_, sps, slice);
    }
    current_.store = static_cast<int8_t>(decoder_->AVCDEC_ClaimFrameStore());
    if (current_.store < 0) return CODEC_ERR_MEMORY;
  }
  fields_seen_ |= current_.structure;
  AVCDEC_decode_poc(sequence_, sps, slice, current_);
  slice.poc = current_.structure == kAvcFrame ? std::min(current_.poc[0], current_.poc[1])
                                              : current_.poc[current_.structure == kAvcBottom];

  next_sequence_ = sequence_;
  marked_ = current_;
  order_restart_ |= AVCDEC_execute_mmco(next_sequence_, sps, slice, marked_) || (slice.idr && !second_field);

  AvcPicture& picture = decoder_->stores[current_.store];
  const bool bottom = current_.structure == kAvcBottom;
  const ptrdiff_t frame_step = 16 * c_.mb_width + 2 * kAvcBorderBytes;
  c_.luma = picture.luma + (bottom ? frame_step : 0);
  c_.chroma = picture.chroma + (bottom ? frame_step : 0);
  c_.row_step = slice.field_picture ? 2 * frame_step : frame_step;
  c_.mb_height = slice.field_picture ? frame_mb_height_ / 2 : frame_mb_height_;
  // Baseline has no B slices to ask for motion.
  const bool keep_motion = slice.nal_ref_idc != 0 && sps.profile_idc != 66;
  c_.col = keep_motion ? picture.col + (bottom ? c_.mb_width * c_.mb_height : 0) : nullptr;
  c_.progress = &picture.progress[bottom];
  c_.next_mb = 0;
  c_.complete_so_far = true;
  c_.picture_lists = 1;
  return CODEC_OK;
}

// Finds the slice's parameter sets and what follows from them. False when the decoder was not made for them.
bool AvcPictureDecoder::ActivateSets() {
  const int pps_id = c_.slice.pic_parameter_set_id;
  if (pps_id == active_pps_ && sets_.revision == active_revision_) return true;
  const AvcPps& pps = sets_.pps[pps_id];
  const AvcSps& sps = sets_.sps[pps.seq_parameter_set_id];
  if (static_cast<int>(sps.pic_width_in_mbs) != c_.mb_width ||
      static_cast<int>(sps.frame_height_in_mbs) != frame_mb_height_ || sps.max_num_ref_frames > ref_count_ ||
      sps.crop_left != 0) {
    return false;
  }
  c_.pps = &pps;
  c_.sps = &sps;
  c_.scaling_on = sps.seq_scaling_matrix_present_flag || pps.pic_scaling_matrix_present_flag;
  if (c_.scaling_on) AVCDEC_MakeLevelScale(sps, pps, c_.level_scale);
  for (int qp = 0; qp < 52; ++qp) {
    c_.chroma_qp[0][qp] = static_cast<uint8_t>(AvcChromaQp(qp + pps.chroma_qp_index_offset));
    c_.chroma_qp[1][qp] = static_cast<uint8_t>(AvcChromaQp(qp + pps.second_chroma_qp_index_offset));
  }
  active_pps_ = pps_id;
  active_revision_ = sets_.revision;
  return true;
}

// The frame or field gets no more slices. Whatever became of it, nobody may wait for its rows any longer.
void AvcPictureDecoder::FinishPlanes() {
  if (!c_.complete_so_far || c_.next_mb != c_.mb_width * c_.mb_height) whole_ = false;
  c_.progress->Publish(kAvcAllRows);
}

void AvcPictureDecoder::AVCDEC_transfer_handle() {
  AvcParseState& next = decoder_->parse_state;
  if (next.sets.revision != sets_.revision) next.sets = sets_;
  next.sequence = next_sequence_;
  const uint64_t own = current_.store >= 0 ? uint64_t{1} << current_.store : 0;
  release_ = (held_ | own) & ~next_sequence_.dpb.Stores();
  handed_over_ = true;
  decoder_->parse_turn.Pass(job_number_);
}

}  // namespace tessel
