#include "codec/hevc/picture_tracker.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace tessel {
namespace {

constexpr uint32_t RoundUp8(int32_t size) { return (static_cast<uint32_t>(size) + 7) & ~7u; }

// Returns the short-term reference picture set that a slice header contains or refers to (H.265 7.3.6.1), or nothing if
// the set doesn't exist.
std::optional<ShortTermSet> ReadReferences(BitReader& slice, const std::vector<ShortTermSet>& known) {
  if (!slice.Flag()) return ReadShortTermSet(slice, known, true);  // short_term_ref_pic_set_sps_flag
  if (known.empty()) return std::nullopt;
  const uint32_t index = slice.Bits(static_cast<int>(std::bit_width(known.size() - 1)));
  return index < known.size() ? std::optional(known[index]) : std::nullopt;
}

}  // namespace

PictureTracker::PictureTracker(int32_t width, int32_t height)
    : max_width_(RoundUp8(width)), max_height_(RoundUp8(height)) {}

bool PictureTracker::TakeSps(BitReader& rbsp) {
  HevcSps sps;
  const bool good = ReadSps(rbsp, &sps) && sps.width <= max_width_ && sps.height <= max_height_;
  if (sps.id >= spss_.size()) return false;
  std::optional<HevcSps>& kept = spss_[sps.id];
  kept = good ? std::optional(std::move(sps)) : std::nullopt;
  return good;
}

void PictureTracker::TakePps(BitReader& rbsp) {
  const PpsHead pps = ReadPpsHead(rbsp);
  if (rbsp.Ok() && pps.id < ppss_.size() && pps.sps_id < spss_.size()) ppss_[pps.id] = pps;
}

std::optional<TrackedPicture> PictureTracker::TakeSlice(const NalHeader& nal, BitReader& slice) {
  const SliceHead head = ReadSliceHead(slice, nal.type);
  if (!head.first_in_picture) return std::nullopt;
  TrackedPicture picture;
  const PpsHead* pps = HEVCDEC_FindPps(ppss_, head.pps_id);
  if (!pps || !spss_[pps->sps_id]) return picture;
  const HevcSps& sps = *spss_[pps->sps_id];

  slice.Skip(pps->extra_slice_header_bits);
  const bool intra = slice.Ue() == kSliceTypeI;
  const bool shown = !pps->output_flag_present || slice.Flag();
  const int low_bit_count = static_cast<int>(sps.log2_max_poc_lsb_minus4) + 4;
  const uint32_t low_bits = IsHevcIdr(nal.type) ? 0 : slice.Bits(low_bit_count);
  const std::optional<ShortTermSet> set =
      IsHevcIdr(nal.type) ? ShortTermSet() : ReadReferences(slice, sps.short_term_sets);
  if (!set || !slice.Ok()) return picture;

  if (IsHevcRandomAccess(nal.type)) {
    picture.order_restart = leading_lost_ = nal.type < kHevcCra || sequence_start_;  // NoRaslOutputFlag of H.265 8.1
    sequence_start_ = false;
  }
  if (picture.order_restart) {
    // An IDR picture makes libavcodec forget all earlier pictures except those that it synthesised.
    picture.forget_before = !IsHevcIdr(nal.type) || synthesised_;
    anchor_order_ = low_bits;
    references_.clear();
  }
  const uint32_t order = CountOrder(nal, low_bits, low_bit_count);
  picture.order = static_cast<int32_t>(order);
  if (!sps.has_long_term) picture.order_range = 1u << low_bit_count;
  // Only other leading pictures can refer to a leading one, so decoding can continue without it.
  const bool leading = nal.type == kHevcRaslN || nal.type == kHevcRaslR;
  if (leading) picture.fate = TrackedPicture::kHidden;
  if (!(leading && leading_lost_) && (KeepReferences(*set, order) || intra)) {
    picture.fate = shown ? TrackedPicture::kShown : TrackedPicture::kHidden;
    references_.push_back(order);
  }
  return picture;
}

// Sub-layer non-reference pictures have even types (H.265 table 7-1), and only pictures of a higher sub-layer may refer
// to them.
bool PictureTracker::IsReference(const NalHeader& slice) const {
  if (slice.type > kHevcLastNonReference || slice.type % 2 != 0) return true;
  return std::ranges::any_of(spss_, [&](const std::optional<HevcSps>& sps) {
    return sps && sps->max_sub_layers_minus1 >= slice.temporal_id_plus1;
  });
}

// Returns the picture order count that has these low bits and is nearest to that of prevTid0Pic (H.265 8.3.1). Updates
// anchor_order_ if this picture is the next prevTid0Pic.
uint32_t PictureTracker::CountOrder(const NalHeader& nal, uint32_t low_bits, int low_bit_count) {
  const uint32_t range = 1u << low_bit_count;
  const uint32_t ahead = (low_bits - anchor_order_) % range;
  const uint32_t order = anchor_order_ + ahead - (ahead > range / 2 ? range : 0);
  const bool trailing_reference = nal.type < kHevcRadlN && nal.type % 2 == 1;
  if (nal.temporal_id_plus1 == 1 && (trailing_reference || IsHevcRandomAccess(nal.type))) anchor_order_ = order;
  return order;
}

// Forgets the references that are not in the set. Returns false if the picture uses a reference that is missing.
bool PictureTracker::KeepReferences(const ShortTermSet& set, uint32_t order) {
  const std::vector<uint32_t> before = std::exchange(references_, {});
  bool complete = true;
  for (const ShortTermReference& reference : set) {
    const uint32_t named = order + static_cast<uint32_t>(reference.order_distance);
    if (std::ranges::find(before, named) != before.end()) {
      references_.push_back(named);
    } else if (reference.used) {
      complete = false;
    }
  }
  synthesised_ = references_.size() < set.size();
  return complete;
}

}  // namespace tessel
