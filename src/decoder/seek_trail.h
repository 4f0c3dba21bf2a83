// What a seek can use of the work that was done before it. The source always goes back to a key frame, for the sake of
// sound and private data. But the decoder may have had the units that come then: it need not decode them again if it
// still has their pictures, or if the wanted one lies after all that have left it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>

#include "base/bytes/byte_reader.h"
#include "base/media/frame_info.h"
#include "base/media/seek_place.h"
#include "decoder/kept_pictures.h"

namespace tessel {

class SeekTrail {
 public:
  // Every unit that goes into the codec, and with which settings, and every picture that leaves, in display order.
  void OnUnit(const ParsedFrameInfo& info, size_t key_content, const CodecSettings& settings);
  void OnPicture(const Picture& picture, size_t kept) { pictures_.Add(picture, kept); }
  void Forget();                                 // what follows has nothing to do with what was
  bool Knows() const { return !keys_.empty(); }  // what the codec has had, without a gap since a key frame

  // Of the unit with which a seek begins. True: the decoder stays as it is, and units repeat themselves. `quick`: it
  // was made for seeks; one that was not is better replaced for a long way.
  bool LeadsTo(const SeekPlace& place, const ParsedFrameInfo& first, size_t content, const CodecSettings& settings,
               bool quick);
  // Whether this unit does. The first one that does not is the next for the codec.
  bool Repeats(const ParsedFrameInfo& info);
  bool IsRepeating() const { return repeating_; }
  void EndRepeating() { repeating_ = false; }  // no further unit comes
  // The picture that is due with a repeated unit. Null: it is no longer kept, or has not come out yet.
  const Picture* Find(uint32_t frame_number) const { return pictures_.Find(frame_number); }

  static size_t ContentOf(ByteSpan unit);  // tells key frames apart that have one number

 private:
  struct Key {
    uint32_t number;
    size_t content;
  };

  std::deque<Key> keys_;  // those of the pictures below, and the last one
  ParsedFrameInfo last_;
  CodecSettings settings_;
  bool repeating_ = false;
  KeptPictures pictures_;
};

}  // namespace tessel
