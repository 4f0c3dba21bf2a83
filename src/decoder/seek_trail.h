// Leads the decoder to the place of a seek. Decides which units on the way need not be decoded again, which pictures
// before the place are wanted, and when the place is reached. The decoder tells it of every seek and each of its units,
// of everything that goes through the codec in play too, and when the pump goes on.
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <optional>

#include "base/bytes/byte_reader.h"
#include "base/media/frame_info.h"
#include "base/media/seek_place.h"
#include "decoder/kept_pictures.h"

namespace tessel {

// The source always goes back to a key frame, for the sake of sound and private data. But the decoder may have had the
// units that come then: it need not decode them again if it still has their pictures, or if the wanted one lies after
// all that have left it.
class SeekTrail {
 public:
  // ---- in play and in seeks
  // Every unit that goes into the codec, and with which settings, and every picture that leaves, in display order.
  void OnUnit(const ParsedFrameInfo& info, size_t key_content, const CodecSettings& settings);
  void OnPicture(const Picture& picture, size_t kept) { pictures_.Add(picture, kept); }
  void Forget();                                 // what follows has nothing to do with what was
  bool Knows() const { return !keys_.empty(); }  // what the codec has had, without a gap since a key frame
  void Reset();                                  // the same, and there is no seek any more

  // ---- the way to the place
  void Expect(const SeekPlace& place) { next_place_ = place; }  // a seek comes, with the next unit
  bool IsExpected() const { return next_place_.has_value(); }
  // Of its first unit. True: the decoder stays as it is, and units repeat themselves. False: it must forget its units.
  // `quick`: the codec was made for seeks; one that was not is better replaced for a long way.
  bool Begin(const ParsedFrameInfo& first, size_t content, const CodecSettings& settings, bool quick);
  void OnUnitOfSeek(const PictureInfo& unit) { units_beyond_ += place_.Beyond(unit) >= 0; }
  void End() { place_ = {}; }  // the pump goes on
  // Without a place the caller waits for the picture of each unit.
  bool HasPlace() const { return place_.kind != SeekPlace::kUnknown; }
  bool HasArrived() const { return units_beyond_ != 0; }
  // Whether the wanted picture can come out without further units.
  bool HasAllFor(const ReorderLimit& reorder) const { return units_beyond_ > reorder.told.value_or(0); }
  size_t WantedBefore(const VideoStream& stream) const;  // how many pictures before the place shall come out

  // ---- units that repeat themselves
  // Whether this unit does. The first one that does not is the next for the codec.
  bool Repeats(const ParsedFrameInfo& info);
  bool IsRepeating() const { return repeating_; }
  void EndRepeating() { repeating_ = false; }  // no further unit comes
  // The picture that is due with a repeated unit. Null: it is no longer kept, or has not come out yet.
  const Picture* Find(uint32_t frame_number) const { return pictures_.Find(frame_number); }
  bool IsFarBefore(const Picture& picture) const;
  // Play goes through them too, after a seek: their pictures wait here for room in the renderer.
  void ShowAgain(uint32_t frame_number);
  bool ShowsAgain() const { return !again_.empty(); }
  Picture* GetAgain() { return again_.empty() ? nullptr : &again_.front(); }
  void PopAgain() { again_.pop_front(); }

  static size_t ContentOf(ByteSpan unit);  // tells key frames apart that have one number

 private:
  struct Key {
    uint32_t number;
    size_t content;
  };

  bool LeadsTo(const SeekPlace& place, const ParsedFrameInfo& first, size_t content, const CodecSettings& settings,
               bool quick) const;

  std::deque<Key> keys_;  // those of the pictures below, and the last one
  ParsedFrameInfo last_;  // of the unit that went into the codec last, with these settings
  CodecSettings settings_;
  bool repeating_ = false;
  KeptPictures pictures_;
  std::deque<Picture> again_;  // the pictures of repeated units that the renderer has not taken yet

  std::optional<SeekPlace> next_place_;  // of a seek whose first unit is still to come
  SeekPlace place_;                      // to which the units lead that come now
  uint32_t units_beyond_ = 0;            // how many units have come of those at the place or after it
};

}  // namespace tessel
