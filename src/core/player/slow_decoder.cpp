#include "core/player/slow_decoder.h"

namespace tessel {
namespace {

constexpr Ms kLongestBusy{1000};  // a decoder that is fast enough is idle more often than that
constexpr Ms kProbation{2000};    // for how long it must then have been fast enough

}  // namespace

void SlowDecoder::OnDisplayStep(Ms now, bool busy, bool late) {
  if (!busy || !last_idle_) last_idle_ = now;
  if (now - *last_idle_ > kLongestBusy) {
    if (late || IsTooSlow()) last_too_slow_ = now;
  } else if (last_too_slow_ && now - *last_too_slow_ > kProbation) {
    last_too_slow_.reset();
  }
}

}  // namespace tessel
