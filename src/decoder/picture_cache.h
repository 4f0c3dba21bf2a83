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
  bool called_back_as_decoded = false;  // although it is deinterlaced for the display

  uint32_t sequence = 0;  // all pictures of an earlier one are shown earlier
  int32_t order = 0;      // within the sequence, as the codec counts
  ReorderLimit reorder;
  bool shows_reordering = false;  // a B picture, or the container tells of some
  bool left_out = false;          // the codec has not had it, so that only its stamp tells where it would be shown
  bool after_gap = false;         // pictures before it were lost
};

// As many pictures wait as the stream tells. Of the streams that tell nothing most come from cameras and must not be
// delayed, and a few reorder as deeply as the standard allows: their pictures wait only after a gap.
class CPictureCache {
 public:
  void Put(Picture picture);
  // The picture to be shown next, once no earlier one can come or `at_end`. It stays until Pop. Null: none yet.
  Picture* Get(bool at_end);
  Picture Pop();
  void Clear();  // what the stream has shown of its habits is kept
  bool IsEmpty() const { return held_.empty(); }

 private:
  struct Place {
    uint32_t sequence;
    int32_t order;
    uint32_t stamp_ms;
  };

  int32_t OrderByStamp(const Picture& picture) const;
  bool MustWait(const Picture& next) const;

  std::vector<Picture> held_;  // in display order
  std::optional<Place> last_;  // of the picture that left last
  std::optional<uint32_t> incomplete_;  // the last sequence that has lost pictures
  bool reorders_ = false;
  uint32_t step_ms_ = 0;    // between the last neighbours; 0: none yet
  int32_t order_step_ = 2;  // between neighbours: most streams count fields, even in frames
};

}  // namespace tessel
