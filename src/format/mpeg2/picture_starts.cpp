#include "format/mpeg2/picture_starts.h"

#include <algorithm>

#include "base/bytes/annex_b.h"

namespace tessel {

static constexpr size_t kCodeSize = 3;

std::optional<size_t> PictureStarts::FindNext(ByteSpan bytes, bool begun, const Packet& packet, bool at_end) {
  is_rest_ = false;
  for (size_t unit; (unit = FindNal(bytes, scanned_)) != kNoStartCode; scanned_ = unit) {
    const size_t code = unit - kCodeSize;
    if (bytes.size() - unit < headers_.LookAhead() && !at_end) {
      scanned_ = code;
      return std::nullopt;
    }
    const PictureUnit kind = headers_.KindOf(bytes.subspan(unit));
    if (kind == PictureUnit::kOtherLayer && begun && picture_ == kNone) {
      is_rest_ = true;
      return unit;
    }
    if (kind == PictureUnit::kOther || kind == PictureUnit::kOtherLayer) continue;
    // A zero byte before the start code may belong to the unit, unless a packet begins between them: many writers of
    // H.265 begin packets after that byte.
    const bool has_zero = headers_.MayHaveLeadingZero() && code > 0 && code != packet.begin && bytes[code - 1] == 0;
    const size_t begin = has_zero ? code - 1 : code;
    if (!begun) return begin;
    if (picture_ == kNone) {
      has_parameters_ |= kind == PictureUnit::kParameters;
      if (kind != PictureUnit::kPicture) continue;
      picture_ = unit;
      if (has_parameters_) ReadParameters(bytes, code);
      continue;
    }
    if (kind != PictureUnit::kPicture && headers_.MayHaveHeadersBetweenFields()) {
      header_ = std::min(header_, begin);
      continue;
    }
    const bool begins_packet = begin == packet.begin;
    if (packed_ != kNone) return begins_packet ? begin : packed_;
    if (kind == PictureUnit::kPicture && packet.may_be_packed && !begins_packet &&
        headers_.MayBePacked(bytes.subspan(picture_), bytes.subspan(unit))) {
      packed_ = begin;
      continue;
    }
    const bool has_own_stamp = packet.new_stamp && begins_packet;
    const bool same_frame = kind == PictureUnit::kPicture &&
                            headers_.AreOneFrame(bytes.subspan(picture_), bytes.subspan(unit), has_own_stamp);
    if (!same_frame) return std::min(header_, begin);
    header_ = kNone;
  }
  scanned_ = std::max(scanned_, bytes.size() - std::min(bytes.size(), kCodeSize - 1));
  return std::nullopt;
}

PictureStarts::Head PictureStarts::ClassifyStart(ByteSpan bytes, ByteSpan head, bool new_stamp) const {
  if (headers_.MayHaveHeadersBetweenFields()) return kUnknown;
  const size_t unit = FindNal(head.first(std::min(head.size(), kCodeSize + 1)));
  // A packet has a new stamp only if a picture begins in it.
  if (unit == kNoStartCode) return new_stamp ? kUnknown : kContinues;
  const ByteSpan first = head.subspan(unit);
  const PictureUnit kind = headers_.KindOf(first);
  if (kind == PictureUnit::kOther || kind == PictureUnit::kOtherLayer || !HasPicture()) return kContinues;
  const bool same_frame =
      kind == PictureUnit::kPicture && headers_.AreOneFrame(bytes.subspan(picture_), first, new_stamp);
  return same_frame ? kContinues : kBegins;
}

void PictureStarts::ReadParameters(ByteSpan bytes, size_t end) {
  for (size_t unit = FindNal(bytes); unit < end;) {
    const size_t next = std::min(FindNal(bytes, unit), end + kCodeSize);
    if (headers_.KindOf(bytes.subspan(unit)) == PictureUnit::kParameters) {
      headers_.Read(bytes.subspan(unit, next - kCodeSize - unit));
    }
    unit = next;
  }
}

PicturePlace PictureStarts::Place(ByteSpan bytes) {
  constexpr size_t kLongestHeader = 64;
  if (picture_ >= bytes.size()) return {};
  return headers_.PlaceOf(bytes.subspan(picture_, std::min(kLongestHeader, bytes.size() - picture_)));
}

}  // namespace tessel
