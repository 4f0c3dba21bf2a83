// Reads pictures anywhere in a file without an index. The caller must hold the turns of display and pump.
//
// Times and numbers are counted from the first picture by the container's own values. What the splitter has counted
// depends on the pictures that it has read so far.
#pragma once

#include <cstdint>
#include <limits>
#include <optional>

#include "core/player/frame_reader.h"
#include "core/player/place_search.h"

namespace tessel {

class PlaceReader final : public IPlaceReader {
 public:
  explicit PlaceReader(ModuleChain& chain, bool by_time = true);  // otherwise, the values are frame numbers

  std::optional<double> ReadValueAt(double place, const KnownPlace& previous, const KnownPlace& next) override;
  Found ReadOn(double limit) override;
  std::optional<double> ReadPastPause() override;
  bool ReachesFrom(double place, double value) override;

  static constexpr int32_t kMostReordered = 16;  // the numbers of pictures may step back by this much
  // Returns the frame number of the next picture after a place. Returns nothing if there is only sound for a while.
  std::optional<int32_t> ReadNumberAt(double place);
  // Checks whether the frame numbers of a few pictures rise from the beginning to the end of the file. `last` is that
  // of the last picture.
  VideoTrackInfo::Numbers CheckNumbers(uint32_t last);
  float FrameRate() const { return FrameRateOrDefault(frame_.frame_rate); }  // that of the last picture
  ParsedFrameInfo KeyFrame() const { return key_frame_; }                    // the last one that ReadOn has found
  // Replaces the time and number that the splitter has counted by those of the container.
  ParsedFrameInfo Recount(ParsedFrameInfo frame) const;
  // Returns the time of the first picture from a date on. Reads from the next key frame after `place`, which must be
  // before that date.
  uint32_t FindDate(double place, const _TQ_SYSTEM_TIME_& date);

 private:
  bool Move(double place);
  bool LearnClock();
  // Reads the next picture. Returns false if there is none, or if sound has gone on without one until after
  // `latest_ms`.
  bool ReadFrame(double latest_ms = std::numeric_limits<double>::infinity());
  int64_t TimeNear(double place, const KnownPlace& previous, const KnownPlace& next);
  bool IgnoresLeap() const;
  bool UsesAllBits();
  int64_t TimeClosestTo(int64_t near_ms, uint32_t stamp_ms) const;
  int64_t TimeOf(uint32_t stamp_ms) const;
  int64_t TimeOf(const ParsedFrameInfo& frame) const;
  int32_t NumberOf(const ParsedFrameInfo& frame) const;
  double Value() const;  // that of the last frame

  ModuleChain& chain_;
  const bool by_time_;
  _TQ_SYSTEM_TIME_ first_date_;
  int64_t duration_ms_ = 0;
  int64_t wrap_ms_ = 0;           // the time after which stamps start at 0 again
  bool counts_by_dates_ = false;  // see VideoTrackInfo
  // A time near that of the next picture, which tells how often the stamps have wrapped around.
  std::optional<int64_t> near_ms_;
  uint32_t first_ms_ = 0, first_number_ = 0;
  std::optional<FrameReader> reader_;
  ParsedFrameInfo frame_;            // the last one that was read
  bool has_frame_ = false;           // whether one was read since the last move
  std::optional<int64_t> sound_ms_;  // the time of the first sound since the last picture or move
  bool hears_ = false;               // whether any sound has told its time
  bool pauses_ = false;              // whether ReadFrame has stopped because sound goes on without a picture
  uint32_t lead_ = 0;                // how far the container's values are ahead of what the splitter has counted
  int since_leap_ = 0;               // for how many pictures they have been ahead by another amount
  ParsedFrameInfo key_frame_;
};

}  // namespace tessel
