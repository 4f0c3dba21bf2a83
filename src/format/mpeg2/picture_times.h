// The stamps of a stream's pictures. A stream need not stamp them all: one every 0.7 s is enough (ISO/IEC 13818-1,
// 2.7.4). The others are reckoned from their neighbours by the places that the codec tells.
#pragma once

#include <cstdint>
#include <optional>

#include "format/mpeg2/picture_headers.h"

namespace tessel {

class PictureTimes {
 public:
  // Takes the next picture in decoding order. Gives its time by a clock of the stream's own, for StampOf.
  int64_t Count(const PicturePlace& place, std::optional<uint32_t> stamp);
  bool IsSet() const { return distance_.has_value(); }  // once a picture has had a stamp
  uint32_t StampOf(int64_t time) const { return static_cast<uint32_t>(time) + distance_.value_or(0); }
  // For pictures that have waited for a stamp long enough: the picture of this time has it.
  void Set(int64_t time, uint32_t stamp) { distance_ = stamp - static_cast<uint32_t>(time); }
  void Forget() { distance_.reset(), stamp_.reset(); }  // other pictures follow than those expected

 private:
  struct Place {
    int64_t order = 0;
    int64_t time = 0;
  };

  int64_t OrderOf(const PicturePlace& place) const;
  double StepTicks(const PicturePlace& place) const;

  Place base_;                        // that others are reckoned from
  int64_t order_ = 0;                 // of the last picture
  int64_t latest_ = 0;                // time of the picture that is shown last
  double measured_step_ = 0;          // between stamps, for streams that don't tell their rate
  std::optional<uint32_t> stamp_;     // of base_
  std::optional<uint32_t> distance_;  // from the stream's own clock to the stamps
};

}  // namespace tessel
