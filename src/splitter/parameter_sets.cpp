#include "splitter/parameter_sets.h"

#include <utility>

#include "base/bytes/annex_b.h"
#include "codec/common/mpeg4_start_codes.h"
#include "codec/common/svac_sequence.h"

namespace tessel {
namespace {

constexpr size_t kMaxBytes = 0x10000;  // of the sets of one kind; real ones are much smaller

// The sets of a later kind refer to those of an earlier one.
enum Kind : size_t { kVideoSet, kSequenceSet, kPictureSet, kDelimiter, kPicture, kOther };

// `header` is the first byte of a unit after its start code.
Kind KindOf(CodecId codec, uint8_t header) {
  if (codec == kCodecH264) {
    const uint32_t type = AvcNalType(header);
    if (type == kAvcDelimiter) return kDelimiter;
    return type == kAvcSps ? kSequenceSet : type == kAvcPps ? kPictureSet : type <= kAvcIdrSlice ? kPicture : kOther;
  }
  if (codec == kCodecH265) {
    const uint32_t type = HevcNalType(header);
    if (type >= kHevcVps && type <= kHevcPps) return static_cast<Kind>(type - kHevcVps);
    return type == kHevcDelimiter ? kDelimiter : type < kHevcVps ? kPicture : kOther;
  }
  if (codec == kCodecSvac) {
    const SvacNalHeader nal{header};
    return nal.type() == kSvacSps   ? kSequenceSet
           : nal.type() == kSvacPps ? kPictureSet
           : nal.slice()            ? kPicture
                                    : kOther;
  }
  if (codec == kCodecMpeg4) {
    constexpr uint8_t kSequence = 0xB0, kLastObject = 0x1F, kLastLayer = 0x2F;
    if (header <= kLastObject || header == kSequence || header == kMpeg4VisualObjectCode) return kVideoSet;
    return header <= kLastLayer ? kSequenceSet : header == kMpeg4VopCode ? kPicture : kOther;
  }
  if (codec == kCodecMpeg2) {
    constexpr uint8_t kPictureHeader = 0x00, kSequence = 0xB3, kExtension = 0xB5;
    return header == kSequence || header == kExtension ? kSequenceSet : header == kPictureHeader ? kPicture : kOther;
  }
  return kPicture;  // other codecs have no parameter sets
}

// Returns where the start code begins that ends before `nal`. It may have an extra zero byte, but in MPEG-2, that byte
// may also belong to the unit before it.
size_t StartCodeOf(CodecId codec, ByteSpan frame, size_t nal) {
  if (nal >= frame.size()) return frame.size();
  return codec != kCodecMpeg2 && nal >= 4 && frame[nal - 4] == 0 ? nal - 4 : nal - 3;
}

}  // namespace

ParameterSets::Missing ParameterSets::Take(CodecId codec, ByteSpan key_frame) {
  if (std::exchange(codec_, codec) != codec) sets_ = {};
  Missing missing;
  decltype(sets_) found;
  for (size_t nal = FindNal(key_frame), next; nal < key_frame.size(); nal = next) {
    const Kind kind = KindOf(codec, key_frame[nal]);
    if (kind == kPicture) break;
    next = FindNal(key_frame, nal);
    const size_t begin = StartCodeOf(codec, key_frame, nal), end = StartCodeOf(codec, key_frame, next);
    if (kind == kDelimiter) missing.place = end;
    if (kind >= found.size() || found[kind].size() + (end - begin) > kMaxBytes) continue;
    found[kind].insert(found[kind].end(), &key_frame[begin], &key_frame[begin] + (end - begin));
  }
  bool complete = true;
  for (size_t kind = 0; kind < found.size(); ++kind) {
    if (!found[kind].empty()) {
      sets_[kind] = std::move(found[kind]);
    } else if (!sets_[kind].empty()) {
      complete = false;
    }
  }
  if (complete) return {};
  for (const std::vector<uint8_t>& sets : sets_) missing.bytes.insert(missing.bytes.end(), sets.begin(), sets.end());
  return missing;
}

}  // namespace tessel
