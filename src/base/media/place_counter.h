// Turns the stamps or numbers that come with the pictures of a recording into places that rise through all of it.
//
// Places count from the newest value that is trusted. A value near it is trusted at once. Any other one has leapt, and
// the next value tells whether it is trusted or damaged:
//
//   the value is      | place at once     | the next value goes on from it       | it does not
//   ------------------|-------------------|--------------------------------------|--------------
//   near              | its own           | -                                    | -
//   up to 10 s ahead  | its own           | stays                                | stays
//   up to 60 s ahead  | its own           | stays                                | the one due
//   further ahead     | the one due (*)   | its own: there was a pause           | the one due
//   anywhere else     | the one due       | stays: the values have begun anew    | stays
//
//   its own: as far from the newest one as the values are; the one due: where it would follow as those before it did
//   (*) its own where pictures come that far apart anyway, such as one for each alarm
//
// With numbers it is 16 and 100 pictures in place of 10 and 60 s, and there are no pauses.
//
// Values begin anew where a camera was started again, its clock was put back or recordings were joined. A live view
// cannot wait for the next value: there the place at once holds.
//
// The index of a file and the splitter that plays it both count with this class and take its corrections, and so agree.
// The splitter is told the index's places where it jumps.
#pragma once

#include <cstdint>
#include <optional>

namespace tessel {

class PlaceCounter {
 public:
  static PlaceCounter OfStamps(uint32_t ticks_per_ms);  // places are milliseconds
  static PlaceCounter OfNumbers();                      // those of a few lost pictures stay free

  // For each picture in decoding order. `key`: none before it is shown after it. A picture without a value has the one
  // that is due. The first place is the first value.
  int64_t Count(std::optional<uint32_t> value, bool key);
  // The place of the picture before, when the last Count has shown that it is not the one that was answered.
  std::optional<int64_t> Correction() const { return correction_; }

  // While the next Count may still correct the last place: the one behind a pause.
  std::optional<int64_t> PlaceBehindPause() const {
    return IsDoubtful() ? std::optional(PlaceOf(leap_->ticks)) : std::nullopt;
  }

  // Whether the last value leapt, so that its place says nothing of the time between the pictures.
  bool HasLeapt() const { return leap_ && leap_->answered == leap_->due.ticks; }

  // In place of Count after a jump. `place` is the index's; without it the recording is taken to have run on.
  int64_t CountFrom(std::optional<int64_t> place, std::optional<uint32_t> value);

  // For what comes along with the pictures, such as sound. Nothing when it is near none of them. `behind_pause`: a
  // picture that leaps is taken to come after one.
  std::optional<int64_t> Find(uint32_t value, bool behind_pause = false) const;

 private:
  // All in the unit of the values.
  struct Rules {
    int64_t place;      // one place
    int64_t first;      // step, until two pictures have told theirs
    int64_t rounding;   // of the index, and less
    int64_t near;       // steps ahead
    int64_t longest;    // step within a recording
    int64_t reordered;  // so far may a picture be shown before one that was decoded ahead of it
    // Longer steps are pauses of the recording, and keep their length; 0: they are not. Only a pause up to this long is
    // told from a new beginning where the values wrap in it,
    int64_t pause;
    int64_t start;  // and only when they have counted so far again: a camera that was started counts from 0
  };
  struct Mark {
    uint32_t value = 0;
    int64_t ticks = 0;  // its place
  };
  struct Leap : Mark {     // its place if the next value goes on from it,
    Mark due;              // what it counts as otherwise,
    int64_t answered = 0;  // and the place that was answered
  };

  explicit PlaceCounter(const Rules& rules) : rules_(rules) {}

  int64_t Distance(uint32_t from, uint32_t to) const;
  bool IsNear(int64_t step, bool key) const;
  Mark Due(bool key) const;
  bool ComeSingly() const { return step_ == 0 || step_ > rules_.longest; }
  bool IsDoubtful() const { return leap_ && leap_->ticks - newest_->ticks > rules_.reordered; }
  void EndLeap(uint32_t next);
  void Trust(const Mark& picture, bool key);
  int64_t Begin(const Mark& mark);
  int64_t PlaceOf(int64_t ticks) const;

  Rules rules_;
  std::optional<Mark> newest_;  // the trusted picture that is shown last
  int64_t step_ = 0;            // to it from the one shown before; 0: not known yet
  int64_t lead_ = 0;            // to it from the newest one before: what is decoded next may be shown in between
  std::optional<Leap> leap_;    // the last picture, when it is not trusted yet
  std::optional<int64_t> correction_;
};

}  // namespace tessel
