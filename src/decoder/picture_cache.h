// Brings pictures from decoding order into display order, and alone turns the numbers of the units into those of their
// pictures. So it must also be told of units that give none, where they would be shown before others.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "base/media/decoded_frame.h"
#include "decoder/libraries/video_library.h"

namespace tessel {

// A decoded picture on its way out.
struct Picture {
  DecodedFrameRecord record;  // its storage is packed YV12 or a surface; null: no picture, but the unit was counted
  uint32_t interval_ms = 0;
  std::vector<uint8_t> watermark;
  // The decode callback gets the picture as it was decoded, the display a deinterlaced one.
  bool called_back_as_decoded = false;

  uint32_t sequence = 0;  // All pictures of an earlier sequence are shown earlier.
  int32_t order = 0;      // The place in the sequence, as the codec counts.
  ReorderLimit reorder;
  bool shows_reordering = false;  // It is a B picture, or the container tells that pictures are reordered.
  bool left_out = false;          // The unit was not decoded. Only its stamp tells where its picture would be shown.
  bool after_gap = false;         // Pictures before it were lost.
  bool unseen = false;            // It was passed over on the way of a seek, and has no storage.
};

// As many pictures wait as the stream tells. Of the streams that tell nothing most come from cameras and must not be
// delayed, and a few reorder as deeply as the standard allows: their pictures wait only after a gap.
class CPictureCache {
 public:
  void Put(Picture picture);
  // The picture to be shown next, once no earlier one can come or `at_end`. It stays here until Pop. Null: there is
  // none yet.
  Picture* Get(bool at_end);
  Picture Pop();
  void Clear();  // Drops the pictures, and keeps what is known of how the stream reorders.
  bool IsEmpty() const { return held_.empty(); }

 private:
  struct Place {
    uint32_t sequence;
    int32_t order;
    uint32_t stamp_ms;
  };

  int32_t OrderByStamp(const Picture& picture) const;
  bool MustWait(const Picture& next) const;

  std::vector<Picture> held_;           // in display order
  std::optional<Place> last_;           // Where the picture stood that has left last.
  std::optional<uint32_t> incomplete_;  // The last sequence in which pictures were lost.
  bool reorders_ = false;
  uint32_t step_ms_ = 0;  // The time between the last two neighbours. 0: not known yet.
  // How far the order counts of neighbours lie apart. Most streams count fields, even in frames.
  int32_t order_step_ = 2;
};

}  // namespace tessel
