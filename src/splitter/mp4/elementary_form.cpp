#include "splitter/mp4/elementary_form.h"

#include <algorithm>

#include "core/bytes/annex_b.h"

namespace tessel {
namespace {

constexpr uint32_t kDelimiter = 9;

bool AppendNal(ByteSpan nal, FrameBuffer* frame) {
  static constexpr uint8_t kStartCode[] = {0, 0, 0, 1};
  return frame->Append(kStartCode) && frame->Append(nal);
}

}  // namespace

ElementaryForm::ElementaryForm(const Mp4Format& format) : codec_(format.codec), config_(format.config) {
  if (codec_ == kCodecH264) ReadAvcConfig();
}

// AVCDecoderConfigurationRecord, ISO/IEC 14496-15 5.2.4.1.
void ElementaryForm::ReadAvcConfig() {
  ByteReader config(config_);
  config.Skip(4);
  length_size_ = 1 + (config.U8() & 3);
  for (const uint8_t count_bits : {0x1F, 0xFF}) {  // first the sequence sets, then the picture sets
    for (uint32_t count = config.U8() & count_bits; count > 0; --count) {
      const ByteSpan set = config.Take(config.U16());
      if (!set.empty()) sets_.push_back(set);
    }
  }
}

bool ElementaryForm::Append(ByteSpan sample, bool key, FrameBuffer* frame) const {
  switch (codec_) {
    case kCodecH264:
      return AppendAvc(sample, key, frame);
    case kCodecAac:
      return AppendAac(sample, frame);
    case kCodecMpeg4:
    case kCodecMpeg2:
      return (!key || frame->Append(config_)) && frame->Append(sample);
    default:
      return frame->Append(sample);
  }
}

bool ElementaryForm::AppendAvc(ByteSpan sample, bool key, FrameBuffer* frame) const {
  const uint32_t begin = frame->size();
  bool sets_missing = key;
  ByteReader reader(sample);
  while (reader.Left() > length_size_) {
    uint32_t length = 0;
    for (uint32_t i = 0; i < length_size_; ++i) length = length << 8 | reader.U8();
    const ByteSpan nal = reader.Take(length);
    if (!reader.Ok()) return false;
    if (nal.empty()) continue;
    if (AvcNalType(nal[0]) == kDelimiter) {  // stands first or not at all
      if (frame->size() == begin && !AppendNal(nal, frame)) return false;
      continue;
    }
    if (sets_missing) {
      for (const ByteSpan set : sets_) {
        if (!AppendNal(set, frame)) return false;
      }
      sets_missing = false;
    }
    // In a key sample the same sets say nothing new; elsewhere they take the place of others with their number.
    const bool known = key && std::ranges::any_of(sets_, [&](ByteSpan set) { return std::ranges::equal(set, nal); });
    if (!known && !AppendNal(nal, frame)) return false;
  }
  return true;
}

// ADTS, ISO/IEC 13818-7 6.2: rate and channels from the AudioSpecificConfig, the profile always low complexity.
bool ElementaryForm::AppendAac(ByteSpan sample, FrameBuffer* frame) const {
  constexpr uint32_t kMostBytes = 0x1FFF, kRates = 13;
  if (config_.size() < 2) return false;
  const uint32_t rate_index = (config_[0] & 7) << 1 | config_[1] >> 7;
  const uint32_t channels = config_[1] >> 3 & 7;
  const size_t size = sample.size() + 7;
  if (rate_index >= kRates || size > kMostBytes) return false;
  const uint64_t header = uint64_t{0xFFF9} << 40 | uint64_t{1} << 38 | uint64_t{rate_index} << 34 |
                          uint64_t{channels} << 30 | uint64_t{size} << 13 | 0x7FF << 2;
  uint8_t bytes[7];
  for (int i = 0; i < 7; ++i) bytes[i] = static_cast<uint8_t>(header >> (48 - 8 * i));
  return frame->Append(bytes) && frame->Append(sample);
}

}  // namespace tessel
