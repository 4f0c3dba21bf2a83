// The loop that shows queued pictures when they are due. It runs either on a thread, which follows the stamps and can
// also time the sound, or on a timer, which follows the frame rate.
#pragma once

#include <optional>

#include "base/os/turn.h"
#include "core/player/catch_up.h"
#include "core/player/display_clock.h"
#include "core/player/display_timer.h"
#include "core/player/module_chain.h"
#include "core/player/pump.h"
#include "core/player/sound_pacer.h"
#include "core/player/step_loop.h"
#include "core/player/sync_group_table.h"

namespace tessel {

enum DisplayMode : uint32_t { kDisplayByTimer = 0, kDisplayByThread = 1 };

enum _TQ_TIMER_ : uint32_t {
  kTimerMultimedia = 1,  // normally shows one picture on each tick
  kTimerWaitable = 2,    // in recordings, compares the time counted in ticks with the stamps
};

class Display : private CatchUp::Queues {
 public:
  Display(ModuleChain& chain, const PlayStatus& status, LatencyControl& latency, const Pump& pump);

  ResultCode StartDisplay(DisplayMode mode, uint32_t timer_type);
  // Starts a thread that turns the window black if the format of a stream is still unknown after five seconds.
  // StartDisplay or StopDisplay ends the thread. It calls no application code.
  bool AwaitFormat();
  void StopDisplay();
  Turn& GetTurn() { return turn_; }

  // Resync, OnSpeedChanged, JoinGroup and LeaveGroup may be called from any thread.

  // Must be called after time has passed that the stamps don't cover, such as a pause.
  void Resync();
  void OnSpeedChanged();
  bool JoinGroup(uint32_t group) { return groups_.Join(member_, group); }  // returns false if the group is full
  void LeaveGroup() { groups_.Leave(member_); }

  // The caller of the functions below must hold the turn, unless no loop is running.

  // Must be called instead of Resync after a jump, when the next picture does not follow the last one.
  void OnJump();
  // Makes the next picture due at once, however recently the last one was shown.
  void ForgetShown() { clock_.Reset(status_.IsLive()); }
  // Lets the next picture appear without waiting for the sync group, so that the user sees where this player is.
  void ShowFirstAtOnce() { first_at_once_ = true; }
  // Shows the next queued picture now.
  ResultCode ShowNext();
  // Whether the next picture should wait a moment for its analysis data.
  bool DataMayFollow();

 private:
  Ms DisplayLoop();
  Ms SyncDisplay(uint32_t stamp_ms, Ms now);
  Ms TimedDisplay(uint32_t stamp_ms, Ms now);
  Ms TimeUntilPicture(uint32_t stamp_ms, Ms now);
  bool HadOutage(Ms now);
  bool MayDropLatePicture();
  bool IsFollowingDue(uint32_t stamp_ms, Ms until_due);
  bool HasBacklog();  // whether more than one picture is queued
  void DisplayOneFrame();
  bool MustCatchUp();
  bool CheckDecoder();
  Ms CatchUpStep(Ms now);
  Ms OnNoPicture(Ms now);
  Ms RepaintShown(Ms now);
  Ms Repaint(Ms now, bool black);

  // These functions implement CatchUp::Queues.
  bool GetPictures(Pictures* pictures) override;
  bool SkipPicture() override;
  bool ShowPicture() override;
  bool HasUnreadInput() override;
  void DropSound() override { chain_.renderer.ResetBuffer(kPinAudio); }

  void TimerDisplay(_TQ_TIMER_ type);
  bool IsEarly();
  void TimerStepWaitable();

  ModuleChain& chain_;
  const PlayStatus& status_;
  LatencyControl& latency_;
  const Pump& pump_;
  SyncGroupTable& groups_ = SyncGroupTable::Get();
  SyncGroupTable::Member member_{status_, chain_.link.display_bell};
  Turn turn_;

  // The fields from here to first_at_once_ are guarded by the turn.
  DisplayClock clock_;
  SoundPacer sound_;
  CatchUp catch_up_{*this, status_, latency_, clock_};
  // The last time at which a picture was shown or none was expected. The window turns black kBlackAfter later.
  Ms no_picture_since_{0};
  Ms last_shown_{0};
  Ms last_step_{0};                         // the end of the last step that could show pictures
  std::optional<Ms> waits_for_data_since_;  // set while the next picture waits for its analysis data
  Ms last_repaint_{0};
  uint32_t skipped_ = 0;  // the decoder's count of skipped pictures when the display queue was last empty
  uint32_t ticks_ = 0;
  bool native_format_ = false;
  bool first_at_once_ = false;

  StepLoop loop_;
  DisplayTimer timer_;
};

}  // namespace tessel
