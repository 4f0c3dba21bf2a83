// Turns the stamps or numbers that come with the pictures of a recording into places that rise through all of it.
//
// Stamps wrap, and both begin anew where a camera was started again or recordings were joined: the places count on
// there. A value that leaps and that the next one does not continue is damage. A live view cannot wait for the next
// one: there the picture that leaps is placed right after those before it.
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

  // While the next Count may still do so: the place if the next picture shows that there was a pause.
  std::optional<int64_t> PlaceBehindPause() const {
    const bool uncertain = last_ && last_->if_continued != last_->if_not;
    if (!uncertain || last_->if_continued - newest_->ticks <= rules_.reordered) return {};
    return PlaceOf(last_->if_continued);
  }

  // Whether the last value leapt, so that its place says nothing of the time between the pictures.
  bool HasLeapt() const { return last_ && last_->ticks == last_->if_not; }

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
    int64_t usual;      // a longer step waits for the next value to confirm it
    int64_t longest;    // a longer one is a leap
    int64_t reordered;  // so far may a picture be shown before one that was decoded ahead of it
    // Leaps forwards are pauses of the recording, and keep their length; 0: they are not. Only a pause up to this long
    // is told from a new beginning where the values wrap in it,
    int64_t pause;
    int64_t start;  // and only when they have counted so far again: a camera that was started counts from 0
  };
  struct Mark {
    uint32_t value = 0;
    int64_t ticks = 0;  // its place
  };
  struct Unconfirmed : Mark {
    int64_t if_continued = 0;  // its place then,
    int64_t if_not = 0;        // and otherwise
  };

  explicit PlaceCounter(const Rules& rules) : rules_(rules) {}

  int64_t Distance(uint32_t from, uint32_t to) const;
  bool IsContinuedBy(uint32_t value) const;
  int64_t Begin(const Mark& mark);
  int64_t PlaceOf(int64_t ticks) const;

  Rules rules_;
  std::optional<Mark> newest_;  // the confirmed picture that is shown last
  int64_t before_ = 0;          // ticks of the one shown before it
  std::optional<Unconfirmed> last_;
  std::optional<int64_t> correction_;
};

}  // namespace tessel
