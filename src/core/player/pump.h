// The loop that moves units from the source to the renderers' queues, and finds the end of the data.
#pragma once

#include <atomic>
#include <optional>

#include "base/os/turn.h"
#include "core/player/module_chain.h"
#include "core/player/play_status.h"
#include "core/player/step_loop.h"

namespace tessel {

class Pump {
 public:
  Pump(ModuleChain& chain, const PlayStatus& status) : chain_(chain), status_(status), loop_(chain.link.pump_bell) {}

  bool StartPumpThreads();  // a single thread: more would only share its turn
  void StopPumpThreads() { loop_.Stop(); }
  Turn& GetTurn() { return turn_; }
  bool EndReported() const { return end_reported_; }

  // These expect the turn, or that the thread does not run.
  void Restart();  // the chain was flushed: reading begins anew, and the end will be reported again
  void TurnRound(uint32_t last_stamp_ms) { reverse_from_ms_ = last_stamp_ms; }  // of a file; until the next Restart

 private:
  enum class Phase {
    kReading,
    kEndingSegment,  // reverse play: all pictures of one segment leave the decoder before the next one begins
    kDraining,       // the source is exhausted
  };

  Ms PumpLoop();
  bool MayRun();
  Ms Step();
  bool IsFarEnough();
  bool ReadsOnForPictures();  // although the sound is held
  bool ReadsOnForSound();     // although the pictures are
  uint32_t Queued(_TQ_BUFFER_ kind);
  bool IsHeard();
  void KeepTime();
  bool HandOnUntimedSound();  // false when none was waiting
  Ms ReadStep();
  ResultCode ReadSegment(bool* done);
  void EndOfData(Phase next);
  Ms EndSegment();
  Ms Drain();
  bool IsPlaybackFinished();
  bool HavePassedLeftOut();

  ModuleChain& chain_;
  const PlayStatus& status_;
  Turn turn_;
  std::atomic<bool> end_reported_{false};

  // These belong to the turn.
  Phase phase_ = Phase::kReading;
  bool sound_held_ = false;  // the sound decoder has a block for which the queue had no room
  uint32_t failed_reads_ = 0;
  Ms next_read_{0};  // see KeepTime
  std::optional<Ms> stands_since_;
  std::optional<uint32_t> read_stamp_ms_;
  Ms last_drain_{0};       // when the pump last looked whether the recording has ended
  Ms left_out_passed_{0};  // of the stream's time after the last picture, see HavePassedLeftOut
  std::optional<uint32_t> reverse_from_ms_;

  StepLoop loop_;
};

}  // namespace tessel
