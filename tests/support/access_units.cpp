#include "support/access_units.h"

#include "base/bytes/annex_b.h"

namespace tessel::test {

namespace {

struct Nal {
  bool slice;
  bool first_slice;  // the first slice of a picture
  bool key;
  bool before_slices;  // a unit that must precede the slices, such as a parameter set
};

Nal Describe(ByteSpan stream, size_t at, CodecId codec) {
  if (codec == kCodecH265) {
    const uint32_t type = HevcNalType(stream[at]);
    const bool slice = IsHevcSlice(type);
    return {slice, slice && (stream[at + 2] & 0x80) != 0, type >= 16 && type <= 21,
            (type >= 32 && type <= 35) || type == 39 || (type >= 41 && type <= 44) || (type >= 48 && type <= 55)};
  }
  const uint32_t type = AvcNalType(stream[at]);
  const bool slice = IsAvcSlice(type);
  return {slice, slice && (stream[at + 1] & 0x80) != 0, type == 5,
          (type >= 6 && type <= 9) || (type >= 14 && type <= 18)};
}

}  // namespace

std::vector<AccessUnit> CutAccessUnits(ByteSpan stream, CodecId codec) {
  std::vector<AccessUnit> units;
  size_t begin = 0;
  bool has_slice = false, key = false;
  const auto finish = [&](size_t end) {
    units.push_back({stream.subspan(begin, end - begin), key});
    begin = end;
    has_slice = key = false;
  };
  for (size_t at = FindNal(stream); at != kNoStartCode && at + 2 < stream.size(); at = FindNal(stream, at)) {
    const Nal nal = Describe(stream, at, codec);
    const size_t start_code = at >= 4 && stream[at - 4] == 0 ? at - 4 : at - 3;
    if (has_slice && (nal.first_slice || nal.before_slices)) finish(start_code);
    has_slice |= nal.slice;
    key |= nal.key;
  }
  if (has_slice) finish(stream.size());
  return units;
}

std::vector<ByteSpan> CutFrames(ByteSpan stream, CodecId codec) {
  // Whether a start code after a picture begins the next frame.
  const auto opens_frame = [codec](uint8_t code) {
    return codec == kCodecMpeg2 ? code == 0x00 || code == 0xB3 || code == 0xB8
                                : code == 0xB6 || code == 0xB0 || code == 0xB3 || code <= 0x2F;
  };
  const uint8_t picture = codec == kCodecMpeg2 ? 0x00 : 0xB6;
  std::vector<ByteSpan> frames;
  size_t begin = 0;
  if (codec == kCodecMjpeg) {
    for (size_t at = 2; at + 1 < stream.size(); ++at) {
      if (stream[at] != 0xFF || stream[at + 1] != 0xD8) continue;
      frames.push_back(stream.subspan(begin, at - begin));
      begin = at;
    }
  } else {
    bool has_picture = false;
    for (size_t at = FindNal(stream); at != kNoStartCode && at < stream.size(); at = FindNal(stream, at)) {
      if (has_picture && opens_frame(stream[at])) {
        frames.push_back(stream.subspan(begin, at - 3 - begin));
        begin = at - 3;
        has_picture = false;
      }
      has_picture |= stream[at] == picture;
    }
  }
  frames.push_back(stream.subspan(begin));
  return frames;
}

}  // namespace tessel::test
