// The common part of the H.264 and H.265 libraries, which remembers parameter sets. A stream may send these at any
// time, perhaps only once, but every new instance of the codec needs them, and a key frame may choose among several.
#pragma once

#include <cstdint>
#include <map>
#include <utility>
#include <vector>

#include "base/bytes/byte_reader.h"
#include "decoder/libraries/video_library.h"

namespace tessel {

// What a NAL unit contains, and what it refers to.
struct NalRole {
  // A picture set refers to a sequence set, and a slice to a picture set.
  enum Kind : uint8_t { kVideoSet, kSequenceSet, kPictureSet, kSlice, kOther };
  Kind kind = kOther;
  uint32_t id = 0;            // the id of a parameter set, within the standard's range
  uint32_t parent_id = 0;     // the id of the set that a picture set or slice refers to
  bool closed = false;        // for slices: no later picture refers to pictures before this one
  bool unreferenced = false;  // no other picture needs the NAL unit, unless the stream has higher layers
  uint32_t layer = 0;         // the layer of a slice, or the highest one that a sequence set allows
};

// Estimates from the container's stamps how many pictures have been lost.
class LossMeter {
 public:
  // Must be called for every picture, in decoding order. Returns how many pictures may be missing before it, or
  // UINT32_MAX if the frame rate is not known yet or the stamps have jumped back.
  uint32_t Take(uint32_t stamp_ms, bool key);

 private:
  struct Group {
    uint32_t step_ms = UINT32_MAX;  // the shortest time between successive stamps
    bool reorders = false;          // some pictures are shown before ones that precede them in the stream
  };

  uint32_t last_ms_ = 0, newest_ms_ = 0;
  Group group_, previous_;
};

// A library whose units consist of NAL units.
class NalLibrary : public VideoLibrary {
 public:
  using VideoLibrary::VideoLibrary;
  ResultCode Summarise(ByteSpan unit, const ParsedFrameInfo& info, UnitSummary* summary) final;

 protected:
  // Returns the smallest number of pictures, but at least 1, for which a counter that wraps at `range` reads `count`.
  static uint32_t AtLeast(uint32_t count, uint32_t range) { return count == 0 ? range : count; }

 private:
  // The functions below get NAL units without their start code.

  virtual NalRole RoleOf(ByteSpan nal) const = 0;
  // Reads the parameter sets of a stream. Returns false if the library cannot decode the stream.
  virtual bool ReadStream(ByteSpan sequence_set, ByteSpan picture_set, VideoStream* stream) = 0;
  // Called for every NAL unit, in stream order. After a loss, the numbers in a picture's first slice show whether one
  // of its references is missing. But these numbers wrap, and they restart at an IDR picture. If a whole cycle or an
  // IDR picture was lost, they may match the wrong pictures. Returns how many pictures must have been lost for that to
  // happen, or 0 if a reference is missing or the numbers do not show whether one is.
  virtual uint32_t Follow(ByteSpan nal) = 0;

  struct Set {
    std::vector<uint8_t> nal;
    uint32_t parent_id = 0;
  };

  bool ChooseSets(const NalRole& slice, bool key_frame, UnitSummary* summary);
  const Set* Find(NalRole::Kind kind, uint32_t id) const;
  std::vector<uint8_t> SetsOfSequence(uint32_t sequence_id) const;

  std::map<std::pair<NalRole::Kind, uint32_t>, Set> sets_;
  uint32_t highest_layer_ = 0;
  LossMeter losses_;
  bool has_pending_sets_ = false;  // the codec has not received the last parameter sets, whose unit had no picture
};

}  // namespace tessel
