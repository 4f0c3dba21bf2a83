// A renderer queues decoded units and shows or plays them at their time. Operations that a kind does not have answer
// TQ_ERR_NOT_SUPPORTED and change nothing.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

#include "base/media/callbacks.h"
#include "base/media/effects.h"
#include "base/media/media_info.h"
#include "base/media/region_settings.h"
#include "base/media/units.h"
#include "base/os/result_code.h"
#include "tessel/tessel.h"  // _TQ_RECT_ and TQ_CROP_PIC_INFO come from the application unchanged

namespace tessel {

struct PictureRequest {
  _TQ_PICTURE_ format = kPictureBmp;
  int32_t jpeg_quality = 80;
  uint8_t* buffer = nullptr;
  uint32_t* length = nullptr;  // in: room, out: bytes written
};

// The oldest picture of the motion-flow queue. Its bytes stay until it is passed on or the queue is emptied.
struct DivertedPicture {
  const uint8_t* data = nullptr;  // null: an empty frame
  DecodedFrameRecord record;      // without its watermark
  bool first = false;             // since the queue was emptied
};

class IRenderer {
 public:
  virtual ~IRenderer() = default;

  // Data. TQ_ERR_NO_ROOM: full, nothing taken, try again.
  virtual ResultCode InputData(const uint8_t* data, uint32_t size, const UnitInfo& info) = 0;
  virtual ResultCode InputPrivateData(const uint8_t*, uint32_t, const DecodedFrameRecord&) { return kNo; }
  // Straight into the display queue, for seeks, with what counts for it of the private data that has come.
  virtual ResultCode PutFrame(const uint8_t*, uint32_t, const DecodedFrameRecord&) { return kNo; }
  // Reverse play: the group that gathers is complete, and its last picture comes next. False outside of it.
  virtual bool TurnGroup() { return false; }
  virtual ResultCode GetBufferValue(_TQ_BUFFER_ kind, uint32_t* value) = 0;
  virtual ResultCode ResetBuffer(_TQ_BUFFER_ kind) = 0;
  virtual ResultCode Reset() = 0;                         // as after construction
  virtual ResultCode ClearShownFrame() { return TQ_OK; }  // forgets the frame shown last
  virtual ResultCode SetStopped(bool) { return kNo; }

  // Display. Called with the player's display turn.
  virtual ResultCode DisplayFrame(uint32_t region) = 0;  // shows or plays the next unit
  virtual ResultCode Repaint() { return kNo; }           // the last picture, in every window that may have lost it
  virtual ResultCode Invalidate(uint32_t /*region*/) { return kNo; }  // the next Repaint shows it there in any case
  virtual ResultCode ShowBlackFrame() { return kNo; }                 // turns it black, and repaints
  virtual void PopFrame() {}
  virtual bool HasFrame() { return false; }
  virtual bool NeedsFrames() { return true; }
  // Timer mode: 1 show the next frame now, 0 not yet, -1 it is late.
  virtual int CheckFrameDue(uint32_t* /*ticks*/, uint32_t /*period_ms*/, int32_t /*speed*/) { return 0; }
  virtual ResultCode RestartPacing(uint32_t /*flag*/) { return kNo; }
  virtual ResultCode GetQueueCounts(uint32_t* /*used*/, uint32_t* /*free*/) { return kNo; }
  virtual ResultCode GetNextFrameStamp(uint32_t* /*stamp_ms*/) { return kNo; }
  virtual ResultCode GetNextFrameSpeed(float* /*rate*/) { return kNo; }
  virtual ResultCode GetNextFrameUnits(uint32_t* /*units_ms*/) { return kNo; }  // see PictureInfo
  virtual ResultCode GetNextFrameTime(_TQ_SYSTEM_TIME_*) { return kNo; }
  virtual ResultCode GetLastFlaggedStamp(uint32_t* /*stamp_ms*/) { return kNo; }
  virtual bool EnableReverseCache(bool) { return false; }  // false: this kind has none

  // Motion flow: pictures wait in a queue of their own, from which the player's thread sends them on.
  virtual void ReleaseDiverted() {}                              // it was switched off: what still waits goes on
  virtual bool PeekDiverted(DivertedPicture*) { return false; }  // true: there is room for one of these two
  virtual void PutComputed(const DecodedFrameRecord&) {}         // the picture in its storage
  virtual void PassDiverted(float /*frame_rate*/) {}
  virtual bool SkipComputed() { return false; }  // the next picture, if it is one; with the display's turn

  // Windows and effects.
  // With the hardware's engine, unless its stream is decoded in software.
  virtual bool ShowsSurfaces() { return false; }
  virtual ResultCode RenderPrivateData(uint32_t /*types*/, bool) { return kNo; }
  virtual ResultCode RenderPrivateDataEx(uint32_t /*types*/, uint32_t /*parts*/, bool) { return kNo; }
  virtual ResultCode SetOverlayPriInfoFlag(uint32_t /*flags*/, bool) { return kNo; }

  // Questions and pictures: answered from the frame shown last, on any thread.
  virtual ResultCode GetCurrentFrameInfo(_TQ_FRAME_INFO_*) { return kNo; }
  virtual ResultCode GetNextFrameInfo(_TQ_FRAME_INFO_*) { return kNo; }
  virtual ResultCode GetStreamAdditionalInfo(uint32_t /*kind*/, uint8_t* /*buffer*/, uint32_t* /*length*/) {
    return kNo;
  }
  virtual ResultCode GetPictureData(const PictureRequest&) { return kNo; }
  virtual ResultCode GetPictureFile(_TQ_PICTURE_, int32_t /*quality*/, const char* /*path*/) { return kNo; }
  virtual ResultCode GetCropPictureData(_TQ_PICTURE_, int32_t /*quality*/, TQ_CROP_PIC_INFO*) { return kNo; }

  // What the kind does not have is null. These live as long as the renderer.
  virtual IFisheye* GetFisheye() { return nullptr; }
  virtual IEnhancement* GetEnhancement() { return nullptr; }

  // Sound.
  // The next block. Without a time it is heard as it comes, of a recording right after what the output has, which
  // refuses it when it is full.
  virtual ResultCode PlaySound(std::optional<std::chrono::steady_clock::time_point> /*due*/) { return kNo; }
  virtual bool HandOnSound() { return false; }  // the same without a time; false: none waits
  virtual void ApplyVolume() {}                 // and level, to what plays already
  virtual ResultCode EnableSound(bool /*play*/) { return kNo; }
  virtual ResultCode EnableAudioOutput() { return kNo; }
  virtual ResultCode DisableAudioOutput() { return kNo; }

 protected:
  static constexpr ResultCode kNo = TQ_ERR_NOT_SUPPORTED;
};

}  // namespace tessel
