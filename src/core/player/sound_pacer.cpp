#include "core/player/sound_pacer.h"

#include <algorithm>

#include "core/player/step_loop.h"

namespace tessel {
namespace {

constexpr Ms kAtOnce{0};
constexpr Ms kDeviceFull{10};
constexpr Ms kLead{35};  // for a block's way through the device

// Sound may stand after its pictures in a file, so that after a seek it begins this much before the target. Stamps
// that lie still farther back count from somewhere else and tell nothing.
constexpr int32_t kLeastStaleMs = 100, kMostStaleMs = 1500;

constexpr Ms kLongestCatchUp{1000};  // sound that is late for longer comes late, and is better than none

}  // namespace

void SoundPacer::OnStall() {
  stalled_ = true;
  since_stall_.reset();
}

Ms SoundPacer::Play(Ms now) {
  if (!chain_.link.settings.Get(&PlayerSettings::sound_timed)) return kUntilRung;
  Ms wait = kAtOnce;
  for (Head head; wait == kAtOnce;) {
    if (!GetHead(&head)) return kUntilRung;
    if (!HasPictures()) {
      wait = Output();  // only the device paces it
    } else if (const std::optional<Ms> until_due = clock_.TimeUntilSound(head.stamp_ms, now)) {
      wait = TimedAudio(head, *until_due - kLead, now);
    } else {
      wait = AudioCatchUp(head);
    }
  }
  return wait;
}

bool SoundPacer::GetHead(Head* head) {
  if (chain_.renderer.GetNextFrameStamp(&head->stamp_ms, kPinAudio) != TQ_OK) return false;
  uint32_t used = 0, free = 0;
  chain_.renderer.GetQueueCounts(&used, &free, kPinAudio);
  head->full = free == 0;
  head->nearly_full = free <= std::max(1u, (used + free) / 5);
  return true;
}

bool SoundPacer::HasPictures() {
  return chain_.decoder.Get(kPinVideo) && chain_.DecodesPictures() && chain_.renderer.NeedsFrames();
}

Ms SoundPacer::TimedAudio(const Head& head, Ms until_due, Ms now) {
  const int32_t before_anchor_ms = -std::max(clock_.SinceAnchor(head.stamp_ms), -kMostStaleMs);
  if (before_anchor_ms > kLeastStaleMs && before_anchor_ms < kMostStaleMs) {
    chain_.renderer.PopFrame(kPinAudio);  // played now, it would keep all later sound behind
    return kAtOnce;
  }
  // A full queue holds up the pump, and with it the pictures.
  if (until_due > DisplayClock::kSoon && !head.nearly_full) return std::min(until_due, kUntilRung);

  // The device never plays faster, so late sound stays late unless some is left out. That would not help sound that
  // comes late, only sound that has waited: after a stall, or in a full queue.
  const bool live = status_.IsLive();
  const bool late = until_due + (stalled_ && !live ? Ms(0) : kLead) <= -DisplayClock::kLate;
  if (stalled_) since_stall_ = since_stall_.value_or(now);
  stalled_ = stalled_ && (late || !live) && now - *since_stall_ <= kLongestCatchUp;
  if (stalled_ && late && !live) {  // what the device took of it would keep the rest late
    chain_.renderer.PopFrame(kPinAudio);
    return kAtOnce;
  }
  const Ms wait = Output();
  const bool gone = wait == kAtOnce || (head.full && status_.IsLive());  // played, or dropped by the renderer
  if (gone || !late || !(stalled_ || head.full)) return wait;
  chain_.renderer.PopFrame(kPinAudio);
  return kAtOnce;
}

// Without a clock, sound follows the picture that is shown.
Ms SoundPacer::AudioCatchUp(const Head& head) {
  const std::optional<uint32_t> shown_ms = clock_.ShownStamp();
  const bool behind = shown_ms && static_cast<int32_t>(head.stamp_ms - *shown_ms) <= kLead.count();
  return behind || head.full ? Output() : kUntilRung;
}

Ms SoundPacer::Output() { return chain_.renderer.DisplayFrame(kPinAudio) == TQ_OK ? kAtOnce : kDeviceFull; }

}  // namespace tessel
