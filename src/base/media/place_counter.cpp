#include "base/media/place_counter.h"

#include <algorithm>
#include <cstdlib>

namespace tessel {

PlaceCounter PlaceCounter::OfStamps(uint32_t ticks_per_ms) {
  const int64_t ms = ticks_per_ms;
  return PlaceCounter({.place = ms,
                       .first = 40 * ms,
                       .rounding = 10 * ms,
                       .usual = 1000 * ms,
                       .longest = 60'000 * ms,
                       .reordered = 10'000 * ms,
                       .pause = 5 * 3'600'000 * ms,
                       .start = 600'000 * ms});
}

// B pictures may have numbers in the order of showing.
PlaceCounter PlaceCounter::OfNumbers() {
  return PlaceCounter(
      {.place = 1, .first = 1, .rounding = 0, .usual = 1, .longest = 100, .reordered = 16, .pause = 0, .start = 0});
}

int64_t PlaceCounter::Count(std::optional<uint32_t> value, bool key) {
  correction_.reset();
  if (!newest_) return Begin({value.value_or(0), int64_t{value.value_or(0)}});
  const int64_t last_step = newest_->ticks - before_;
  const int64_t usual_step = last_step > 0 && last_step <= rules_.usual ? last_step : rules_.first;
  const Mark& previous = last_ ? *last_ : *newest_;
  const uint32_t picture = value.value_or(previous.value + static_cast<uint32_t>(usual_step));

  int64_t taken = newest_->ticks;
  if (last_ && IsContinuedBy(picture)) {
    if (last_->if_continued != last_->ticks) correction_ = PlaceOf(last_->if_continued);
    before_ = newest_->ticks;
    newest_ = {last_->value, taken = last_->if_continued};
  } else if (last_) {
    const bool damaged = last_->if_not != last_->ticks && Distance(last_->value, picture) < -rules_.reordered;
    if (damaged) correction_ = PlaceOf(last_->if_not);
    taken = last_->if_not;
  }
  last_.reset();

  const int64_t longest_usual = std::max(rules_.usual, 2 * (newest_->ticks - before_));  // time-lapse is steady too
  const int64_t step = Distance(newest_->value, picture);
  const int64_t ticks = newest_->ticks + step;
  // A key frame with a single picture after it shows that one to be damaged.
  const int64_t earliest = key ? std::min(before_ + 1, newest_->ticks) : newest_->ticks - rules_.reordered;
  if (step <= longest_usual && ticks >= earliest) {
    if (key || step > 0) {
      if (step > 0) before_ = newest_->ticks;
      newest_ = {picture, ticks};
    } else if (step < 0) {
      before_ = std::max(before_, ticks);
    }
    return PlaceOf(ticks);
  }
  // Recordings go on at a whole place, so that the index can name it.
  const int64_t next = (taken + usual_step + rules_.place - 1) / rules_.place * rules_.place;
  const bool on_time = step > 0 && step <= rules_.longest;
  const bool pause = step > 0 && rules_.pause > 0;
  last_ = {{picture, on_time ? ticks : next}, on_time || pause ? ticks : next, next};
  return PlaceOf(last_->ticks);
}

int64_t PlaceCounter::CountFrom(std::optional<int64_t> place, std::optional<uint32_t> value) {
  if (!place && !value) return Count({}, true);
  correction_.reset();
  last_.reset();
  const Mark last = newest_.value_or(Mark{value.value_or(0), value.value_or(0)});
  const int64_t there = place ? *place * rules_.place : last.ticks;
  const auto expected = static_cast<uint32_t>(last.value + (there - last.ticks));
  const int64_t step = static_cast<int32_t>(value.value_or(expected) - expected);
  if (!place || std::abs(step) <= rules_.rounding) return Begin({value.value_or(expected), there + step});
  Begin({expected, there});
  last_ = {{*value, there}, there, there};
  return *place;
}

std::optional<int64_t> PlaceCounter::Find(uint32_t value, bool behind_pause) const {
  if (!newest_) return {};
  const auto distance = [&](const Mark& mark) { return std::abs(Distance(mark.value, value)); };
  Mark nearest = *newest_;
  if (last_ && distance(*last_) < distance(nearest)) {
    nearest = {last_->value, behind_pause ? last_->if_continued : last_->ticks};
  }
  if (distance(nearest) > rules_.reordered) return {};
  return PlaceOf(nearest.ticks + Distance(nearest.value, value));
}

// Values wrap, but one that is much lower has mostly begun anew.
int64_t PlaceCounter::Distance(uint32_t from, uint32_t to) const {
  const int64_t wrapped = static_cast<int32_t>(to - from);
  const bool pause = wrapped > 0 && wrapped <= rules_.pause && to >= rules_.start;
  return pause || std::abs(wrapped) <= rules_.longest ? wrapped : int64_t{to} - int64_t{from};
}

bool PlaceCounter::IsContinuedBy(uint32_t value) const {
  const int64_t step = Distance(last_->value, value);
  if (std::abs(step) >= std::abs(Distance(newest_->value, value))) return false;
  const int64_t before = Distance(newest_->value, last_->value);
  const bool time_lapse = before > 0 && step > before / 2 && step < 2 * before;
  return std::abs(step) <= rules_.longest || time_lapse;
}

int64_t PlaceCounter::Begin(const Mark& mark) {
  before_ = mark.ticks - (newest_ ? newest_->ticks - before_ : rules_.first);
  newest_ = mark;
  return PlaceOf(mark.ticks);
}

int64_t PlaceCounter::PlaceOf(int64_t ticks) const {
  return ticks >= 0 ? ticks / rules_.place : -((rules_.place - 1 - ticks) / rules_.place);
}

}  // namespace tessel
