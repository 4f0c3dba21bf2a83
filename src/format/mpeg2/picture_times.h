// Calculates the stamps of pictures that have none. A stream only has to contain a stamp every 0.7 s (ISO/IEC 13818-1,
// 2.7.4). The others are derived from the stamp of another picture, the picture rate and the display order in the
// codec's headers.
#pragma once

#include <cstdint>
#include <optional>

#include "format/mpeg2/picture_headers.h"

namespace tessel {

class PictureTimes {
 public:
  // Adds the next picture in decoding order. Returns its place in display order, which StampOf converts to a stamp.
  int64_t Count(const PicturePlace& place, std::optional<uint32_t> stamp);
  // Whether there is a stamp from which StampOf can calculate the others.
  bool HasStamp() const { return stamped_.has_value(); }
  bool KnowsRate() const { return declared_ticks_ > 0 || measured_ticks_ > 0 || settled_; }
  uint32_t StampOf(int64_t place) const;
  // Sets the stamp of a place, for streams that contain no stamps at all.
  void Set(int64_t place, uint32_t stamp) { stamped_ = {place, stamp}; }
  // Stops waiting for a second stamp by which to measure the picture rate. If the rate is unknown, 25 pictures per
  // second are assumed.
  void SettleRate() { settled_ = true; }
  // Must be called after a jump in the stream or a loss.
  void Forget() {
    latest_.reset();
    stamped_.reset();
    settled_ = false;
  }

 private:
  struct Stamped {
    int64_t place = 0;
    uint32_t stamp = 0;
  };

  void Measure(const Stamped& next);

  int64_t begin_ = 0;               // the place where the stream last restarted its count
  int64_t last_ = 0;                // the place of the last picture
  std::optional<int64_t> latest_;   // the last place in display order since Forget
  std::optional<Stamped> stamped_;  // the last picture that had a stamp

  // Whether a picture without a stamp has been seen. Only then is the rate measured, so the first such picture is timed
  // by the stamps before and after it.
  bool stamps_missing_ = false;
  // The duration of one step from place to place, in 45 kHz ticks.
  double declared_ticks_ = 0;  // from the stream's headers, 0 if unknown
  double measured_ticks_ = 0;  // measured between stamps
  double last_measure_ = 0;
  double default_ticks_ = 0;  // used if nothing else is known
  bool settled_ = false;
};

}  // namespace tessel
