// The stamps of a stream's pictures. A stream need not stamp them all: one every 0.7 s is enough (ISO/IEC 13818-1,
// 2.7.4). The others are reckoned from their neighbours by the places that the codec tells.
#pragma once

#include <cstdint>
#include <optional>

#include "format/mpeg2/picture_headers.h"

namespace tessel {

class PictureTimes {
 public:
  // Takes the next picture in decoding order. Gives its place, for StampOf, in the steps of the stream's own order.
  int64_t Count(const PicturePlace& place, std::optional<uint32_t> stamp);
  bool HaveStamp() const { return stamped_.has_value(); }  // At least one picture has had a stamp.
  bool KnowRate() const { return told_ticks_ > 0 || measured_ticks_ > 0 || settled_; }
  uint32_t StampOf(int64_t place) const;
  // Gives a stamp to a place, in streams without any.
  void Set(int64_t place, uint32_t stamp) { stamped_ = {place, stamp}; }
  // Uses the usual rate of 25, since no second stamp will come soon that would tell it.
  void SettleRate() { settled_ = true; }
  // The next picture does not follow the last one.
  void Forget() { latest_.reset(), stamped_.reset(), settled_ = false; }

 private:
  struct Stamped {
    int64_t place = 0;
    uint32_t stamp = 0;
  };

  void Measure(const Stamped& next);

  // Three places: where the stream last began to count from 0, that of the last picture, and that of the picture that
  // is shown last, of those since Forget.
  int64_t begin_ = 0;
  int64_t last_ = 0;
  std::optional<int64_t> latest_;
  std::optional<Stamped> stamped_;  // The last stamp, from which the others are reckoned.

  // A picture had no stamp. Nothing is measured before that, so the stamps on both sides of the first such picture tell
  // its time.
  bool reckons_ = false;
  // The length of a step, in ticks of 45 kHz.
  double told_ticks_ = 0;      // What the stream tells. 0: it tells nothing.
  double measured_ticks_ = 0;  // What was measured between stamps.
  double last_measure_ = 0;
  double usual_ticks_ = 0;  // Used where nothing is known.
  bool settled_ = false;
};

}  // namespace tessel
