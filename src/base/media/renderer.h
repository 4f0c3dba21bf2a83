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

// The oldest picture of the motion-flow queue.
struct DivertedPicture {
  DecodedFrameRecord record;  // Without the picture's watermark. An empty frame has no storage.
  bool first = false;         // The first picture since the queue was emptied.
};

class IRenderer {
 public:
  virtual ~IRenderer() = default;

  // Data. TQ_ERR_NO_ROOM: full, nothing taken, try again.
  virtual ResultCode InputData(const uint8_t* data, uint32_t size, const UnitInfo& info) = 0;
  virtual ResultCode InputPrivateData(const uint8_t*, uint32_t, const DecodedFrameRecord&) { return kNo; }
  // For seeks: puts the picture straight into the display queue, with the private data that belongs to it.
  virtual ResultCode PutFrame(const uint8_t*, uint32_t, const DecodedFrameRecord&) { return kNo; }
  // Reverse play: the group that gathers is complete, so its last picture comes next. False while play goes forwards.
  virtual bool TurnGroup() { return false; }
  virtual ResultCode GetBufferValue(_TQ_BUFFER_ kind, uint32_t* value) = 0;
  virtual ResultCode ResetBuffer(_TQ_BUFFER_ kind) = 0;
  virtual ResultCode Reset() = 0;  // Brings the renderer back to the state after its construction.
  virtual void ForgetInput() {}    // Forgets what came beside the pictures of the last input. Settings stay.
  virtual ResultCode ClearShownFrame() { return TQ_OK; }  // forgets the frame shown last
  virtual ResultCode SetStopped(bool) { return kNo; }

  // Display. Called with the player's display turn.
  virtual ResultCode DisplayFrame(uint32_t region) = 0;  // shows or plays the next unit
  virtual ResultCode Repaint() { return kNo; }  // Draws the last picture again, in every window that may have lost it.
  // The next Repaint draws in this region even if its window has lost nothing.
  virtual ResultCode Invalidate(uint32_t /*region*/) { return kNo; }
  virtual ResultCode ShowBlackFrame() { return kNo; }  // Paints the last picture black, and shows that.
  virtual void PopFrame() {}
  virtual bool HasFrame() { return false; }
  virtual bool NeedsFrames() { return true; }
  // Timer mode: 1 show the next frame now, 0 not yet, -1 it is late.
  virtual int CheckFrameDue(uint32_t* /*ticks*/, uint32_t /*period_ms*/, int32_t /*speed*/) { return 0; }
  virtual ResultCode RestartPacing(uint32_t /*flag*/) { return kNo; }
  virtual ResultCode GetQueueCounts(uint32_t* /*used*/, uint32_t* /*free*/) { return kNo; }
  virtual ResultCode GetNextFrameStamp(uint32_t* /*stamp_ms*/) { return kNo; }
  virtual ResultCode GetNextFrameDistance(FrameDistance*) { return kNo; }
  virtual ResultCode GetNextFrameTime(_TQ_SYSTEM_TIME_*) { return kNo; }
  virtual ResultCode GetLastFlaggedStamp(uint32_t* /*stamp_ms*/) { return kNo; }
  virtual bool EnableReverseCache(bool) { return false; }  // False: this renderer has no such cache.

  // Motion flow: pictures wait in a queue of their own, from which the player's thread sends them on.
  // Motion flow was switched off: pictures that still wait for it go to the display queue.
  virtual void ReleaseDiverted() {}
  // True: the display queue has room for one of the next two.
  virtual bool PeekDiverted(DivertedPicture*) { return false; }
  // Queues a computed picture, which the record's storage holds.
  virtual void PutComputed(const DecodedFrameRecord&) {}
  virtual void PassDiverted(float /*frame_rate*/) {}
  // Drops the next picture if motion flow has computed it. Expects the display's turn.
  virtual bool SkipComputed() { return false; }

  // Windows and effects.

  // True with the hardware decoder, unless the stream is decoded on the processor.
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

  // Null: this renderer has no such effect. They live as long as the renderer.
  virtual IFisheye* GetFisheye() { return nullptr; }
  virtual IEnhancement* GetEnhancement() { return nullptr; }

  // Sound.
  // The next block. Without a time it is heard as it comes, of a recording right after what the output has, which
  // refuses it when it is full.
  virtual ResultCode PlaySound(std::optional<std::chrono::steady_clock::time_point> /*due*/) { return kNo; }
  virtual bool HandOnSound() { return false; }  // the same without a time; false: none waits
  virtual void ApplyVolume() {}                 // Applies volume and level also to the sound that is playing.
  virtual ResultCode EnableSound(bool /*play*/) { return kNo; }
  virtual ResultCode EnableAudioOutput() { return kNo; }
  virtual ResultCode DisableAudioOutput() { return kNo; }

 protected:
  static constexpr ResultCode kNo = TQ_ERR_NOT_SUPPORTED;
};

}  // namespace tessel
