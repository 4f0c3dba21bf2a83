// One player plays one recorded file or one live stream. It owns the chain of modules and two loops: the pump moves
// units from the source to the renderers' queues, the display shows them at their time.
//
// Each loop runs one step at a time inside its turn. Operations that need a loop to stand still hold its turn (display
// before pump) and have the chain to themselves; those that only set values take none. Operations of one player are
// called one at a time, except from inside its callbacks; questions may come from any thread.
#pragma once

#include <atomic>
#include <chrono>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "core/media/media_info.h"
#include "core/module/decoder_module.h"
#include "core/module/renderer_module.h"
#include "core/module/source_module.h"
#include "core/module/splitter_module.h"
#include "core/os/timer.h"
#include "core/os/turn.h"
#include "core/player/latency_control.h"

namespace tessel {

enum PlayState : uint32_t {
  kOpened = 0,
  kClosed = 1,
  kPlaying = 2,
  kPaused = 3,
  kStopped = 4,
  kSteppingForward = 5,
  kSteppingBackward = 6,
  kReverse = 7,
};

class CPlayer {
 public:
  explicit CPlayer(uint32_t id);
  ~CPlayer();
  CPlayer(const CPlayer&) = delete;
  CPlayer& operator=(const CPlayer&) = delete;

  uint32_t Id() const { return id_; }
  PlayState State() const { return state_; }
  PlayerCallbacks& Callbacks() { return link_.callbacks; }

  // Opening and input (open.cpp).
  ResultCode OpenFile(const char* path);
  // A header without a known magic opens too: the bytes that follow are probed, and playing starts by itself.
  ResultCode OpenStream(const uint8_t* header, uint32_t length);
  ResultCode OpenStreamAdvanced(int32_t kind, const char* session, uint32_t length);  // kind 1: an SDP text
  ResultCode InputData(const uint8_t* data, uint32_t length);                         // (null, 0xFFFFFFFF): the end
  ResultCode CompareMediaHeader(const uint8_t* header, uint32_t length, bool* same);
  ResultCode Close();

  // Play control (play_control.cpp).
  ResultCode Play();
  ResultCode Pause();
  ResultCode Resume();
  ResultCode Stop();

  // Speeds are 1, 2, 4, 8, 16 and -2 to -16 for the inverse (display.cpp).
  ResultCode SetPlaySpeed(int32_t speed);
  int32_t GetPlaySpeed() const { return speed_; }
  ResultCode SyncToAudio(bool on);
  ResultCode RefreshPlay(uint32_t region);

  // Positions and steps (seek.cpp, reverse.cpp).
  ResultCode SetPlayPosition(_TQ_POS_TYPE_ kind, const _TQ_POS_INFO_& place);
  ResultCode GetPlayPosition(_TQ_POS_TYPE_ kind, _TQ_POS_INFO_* place);
  ResultCode FrameForward();
  ResultCode FrameBackward();
  ResultCode BackPlay();
  ResultCode GetKeyFramePos(_TQ_POS_TYPE_ kind, uint32_t value, TQ_FRAME_POS* found);
  ResultCode GetNextKeyFramePos(_TQ_POS_TYPE_ kind, uint32_t value, TQ_FRAME_POS* found);
  ResultCode GetCurrentFrameInfo(_TQ_FRAME_INFO_* info);

  // Settings and services (services.cpp).
  ResultCode SetTimerType(uint32_t type);  // 1 or 2, read when the display starts in timer mode
  uint32_t GetTimerType() const { return timer_type_; }
  ResultCode SetDisplayMode(uint32_t mode);  // 1 a display thread, 0 a timer
  ResultCode SetStreamMode(uint32_t streams, uint32_t mode);
  void GetStreamMode(uint32_t* streams, uint32_t* mode) const;
  ResultCode SetBufferValue(_TQ_BUFFER_ kind, uint32_t value);
  ResultCode GetBufferValue(_TQ_BUFFER_ kind, uint32_t* value);
  ResultCode ResetBuffer(_TQ_BUFFER_ kind);
  ResultCode ResetSourceBufFlag();
  uint32_t GetPreBufSize() const { return source_buffer_size_; }
  ResultCode GetMediaInfo(_TQ_MEDIA_INFO_* info);

  ResultCode SetVideoWindow(WindowHandle window, uint32_t region);
  ResultCode SetVideoDisplayRegion(const _TQ_RECT_* rect, uint32_t region);
  ResultCode SetVideoEffect(uint32_t effect, int32_t value, uint32_t region);
  ResultCode GetVideoEffect(uint32_t effect, int32_t* value, uint32_t region);
  ResultCode SetDisplayType(uint32_t bits);
  ResultCode GetDisplayType(uint32_t* bits);
  ResultCode SetRotateAngle(uint32_t region, int32_t code);
  ResultCode SetSkipType(uint32_t type, bool on);  // type 2 switches sound: on = silent
  ResultCode SetDecodeType(uint32_t type, uint32_t channel);
  ResultCode SetDecodeEngine(uint32_t engine);
  ResultCode SetDecryptKey(uint32_t type, int32_t bits, const uint8_t* key);
  ResultCode GetDecryptKey(uint32_t* type, int32_t* bits, std::vector<uint8_t>* key);
  ResultCode SetVideoTrack(int32_t track);
  ResultCode SetAudioTrack(int32_t track);
  uint32_t VideoTracks() const { return video_tracks_; }
  uint32_t AudioTracks() const { return audio_tracks_; }
  ResultCode SetPreRecordFlag(uint32_t on);
  ResultCode RegisterPreRecordCB(PreRecordCB function, void* user);

  ResultCode GetPictureData(const PictureRequest& request);
  ResultCode GetPictureFile(_TQ_PICTURE_ format, int32_t quality, const char* path);
  ResultCode GetCropPictureData(_TQ_PICTURE_ format, int32_t quality, TQ_CROP_PIC_INFO* info);

  // Forwarded as they are by the internal interface.
  CSource& Source() { return source_; }
  CSplitter& Splitter() { return splitter_; }
  CDecoder& Decoder() { return decoder_; }
  CRenderer& Renderer() { return renderer_; }

 private:
  using Ms = std::chrono::duration<double, std::milli>;
  class Control;  // the right to a control operation, see control.h

  // What the pump keeps from step to step. Belongs to the pump's turn.
  struct Pump {
    bool exhausted = false;  // the source has ended, the stages are being drained
  };
  // The display's clock. Belongs to the display's turn.
  struct Pacing {
    SysClock clock;
    uint32_t anchor_stamp_ms = 0;  // shown when the clock stood at 0
    uint32_t last_stamp_ms = 0;    // of the picture on the screen
    bool shown = false;            // there is one
    float frame_speed = 1.0f;      // at which the head picture was decoded
    SysClock since_head;           // since the queue last held a picture
    bool black = false;            // the window was blackened
    uint32_t ticks = 0;            // timer mode
  };

  bool IsFile() const { return is_file_; }
  bool IsIdle() const { return state_ == kOpened || state_ == kClosed || state_ == kStopped; }
  bool IsReverse() const { return state_ == kReverse || (resume_state_ == kReverse && state_ != kPlaying); }
  bool SoundOn() const { return sound_on_; }
  SystemFormat Format();

  // Expect the turns, or that no thread runs.
  void ResetStages();
  void ResetSettings();
  void RestartClock() { resync_ = true, link_.bell.Ring(); }

  ResultCode StartThreads();
  void EndThreads();
  void EndLoop(std::thread& loop);

  void PumpLoop();
  bool PumpMayRun() const;
  Ms PumpStep(bool* ended);
  Ms Drain(bool* ended);

  void DisplayLoop();
  Ms DisplayStep();
  Ms DisplayPicture(uint32_t stamp_ms);
  Ms PlaySound();
  Ms PlaySoundAlone();
  void DisplayTick();
  void SetTimerPeriod();
  ResultCode ShowNext();
  float SpeedFactor() const;

  ResultCode OpenKnownStream(const uint8_t* header, uint32_t length);
  ResultCode ProbeInput(const uint8_t* data, uint32_t length);
  void SampleArrival(const uint8_t* data, uint32_t length);

  // A place in the file as the decoder can find it.
  struct Target {
    _TQ_POS_TYPE_ kind = kPosFrame;
    uint32_t value = 0;
  };
  ResultCode ToTarget(_TQ_POS_TYPE_ kind, const _TQ_POS_INFO_& place, Target* target);
  ResultCode MoveTo(_TQ_POS_TYPE_ kind, const _TQ_POS_INFO_& place, const Target& target);
  ResultCode DecodeTo(const Target& target);
  bool FileRange(uint32_t* first_frame, uint32_t* frames, uint32_t* duration_ms);
  ResultCode StartReverse();
  ResultCode ReverseToForward();

  void SilenceForNow(bool silent);  // without forgetting what the application chose

  const uint32_t id_;
  PlayerLink link_;
  CSource source_{link_};
  CSplitter splitter_{link_};
  CDecoder decoder_{link_};
  CRenderer renderer_{link_};

  std::atomic<PlayState> state_{kClosed};
  std::atomic<PlayState> resume_state_{kClosed};  // what a pause or step interrupted
  std::atomic<bool> is_file_{true};
  std::atomic<int32_t> stream_mode_{-1};  // 0 late pictures are dropped, 1 the display paces the input, -1 a file
  std::atomic<bool> display_active_{true};
  std::atomic<bool> resync_{true};  // the next picture gives the clock a new anchor
  std::atomic<bool> end_reported_{false};
  std::atomic<bool> end_of_input_{false};
  std::atomic<bool> sound_held_{false};  // the sound queue is full and holds up the pump
  std::atomic<bool> sound_on_{false};
  std::atomic<bool> sync_to_audio_{true};
  std::atomic<int32_t> speed_{1};
  std::atomic<uint32_t> decode_type_{0};
  LatencyControl latency_;

  Turn display_turn_;
  Turn pump_turn_;
  Pump pump_;
  Pacing pacing_;
  std::thread pump_loop_;
  std::thread display_loop_;
  std::unique_ptr<SysTimer> display_timer_;
  std::atomic<SysTimer*> running_timer_{nullptr};  // as its own callback may see it

  // Settings. Written by control operations only.
  std::atomic<uint32_t> timer_type_{1};
  std::atomic<uint32_t> display_mode_{1};
  std::atomic<uint32_t> base_period_ms_{40};
  std::atomic<uint32_t> stream_count_{0};
  std::atomic<uint32_t> stream_mode_setting_{0};
  std::atomic<uint32_t> source_buffer_size_{0x387000};
  std::atomic<uint32_t> display_nodes_{6};
  std::atomic<uint32_t> decode_engine_{0};
  std::atomic<uint32_t> display_type_bits_{1};
  std::atomic<uint32_t> video_tracks_{0};
  std::atomic<uint32_t> audio_tracks_{0};

  std::mutex key_mutex_;  // a leaf
  struct {
    uint32_t type = 0;
    int32_t bits = 0;
    std::vector<uint8_t> bytes;
  } key_;

  // Input whose format is not known yet. Used by the thread that feeds.
  std::atomic<bool> stream_known_{false};
  std::vector<uint8_t> unknown_input_;
  SysClock arrival_clock_;
};

}  // namespace tessel
