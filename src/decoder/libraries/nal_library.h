// What H.264 and H.265 have in common: parameter sets. They may come at any time and only once, but every new instance
// of the codec needs them, and a key frame may choose among several.
#pragma once

#include <cstdint>
#include <map>
#include <utility>
#include <vector>

#include "base/bytes/byte_reader.h"
#include "decoder/libraries/video_library.h"

namespace tessel {

struct NalRole {
  enum Kind : uint8_t { kVideoSet, kSequenceSet, kPictureSet, kSlice, kOther };  // sets as they build on each other
  Kind kind = kOther;
  uint32_t id = 0;            // of a set; within the standard's range
  uint32_t names = 0;         // the sequence set of a picture set, the picture set of a slice
  bool closed = false;        // slices: no later picture refers to what came before it
  bool unreferenced = false;  // no other picture needs it, in streams without layers above this one
  uint32_t layer = 0;         // of a slice, or the highest one that a sequence set allows
};

// A library whose units are runs of NAL units.
class NalLibrary : public VideoLibrary {
 public:
  using VideoLibrary::VideoLibrary;
  ResultCode Summarise(ByteSpan unit, const ParsedFrameInfo& info, UnitSummary* summary) final;

 private:
  // NAL units stand without start code.
  virtual NalRole RoleOf(ByteSpan nal) const = 0;
  // False: the library cannot decode the stream.
  virtual bool ReadStream(ByteSpan sequence_set, ByteSpan picture_set, VideoStream* stream) const = 0;

  struct Set {
    std::vector<uint8_t> nal;
    uint32_t names = 0;
  };

  bool ChooseSets(const NalRole& slice, bool key_frame, UnitSummary* summary) const;
  const Set* Find(NalRole::Kind kind, uint32_t id) const;
  std::vector<uint8_t> SetsOfSequence(uint32_t sequence_id) const;

  std::map<std::pair<NalRole::Kind, uint32_t>, Set> sets_;
  uint32_t highest_layer_ = 0;
  bool loose_sets_ = false;  // some came in a unit without a picture, which no codec sees
};

}  // namespace tessel
