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
  bool HaveStamp() const { return stamped_.has_value(); }  // of any picture
  bool KnowRate() const { return told_ticks_ > 0 || measured_ticks_ > 0 || settled_; }
  uint32_t StampOf(int64_t place) const;
  void Set(int64_t place, uint32_t stamp) { stamped_ = {place, stamp}; }  // where no picture has one
  void SettleRate() { settled_ = true; }  // no second stamp comes soon that would tell it: the usual one has to do
  void Forget() { stamped_.reset(), settled_ = false; }  // other pictures follow than those expected

 private:
  struct Stamped {
    int64_t place = 0;
    uint32_t stamp = 0;
  };

  void Measure(const Stamped& next);

  // Places: where the stream last began to count from 0, of the last picture, and of the one that is shown last.
  int64_t begin_ = 0;
  int64_t last_ = 0;
  int64_t latest_ = 0;
  std::optional<Stamped> stamped_;  // the last one, from which others are reckoned

  // 45 kHz, of a step.
  double told_ticks_ = 0;      // by the stream; 0: it doesn't
  double measured_ticks_ = 0;  // between stamps
  double last_measure_ = 0;
  double usual_ticks_ = 0;  // where nothing is known
  bool settled_ = false;
};

}  // namespace tessel
