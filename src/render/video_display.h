// The renderer for pictures: queues them, shows each one in up to four regions and tells the application about it.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>

#include "core/media/renderer.h"
#include "core/media/stage_owner.h"
#include "render/frame_pacing.h"
#include "render/picture_queue.h"
#include "render/region_display.h"
#include "render/region_settings.h"

namespace tessel {

class CVideoDisplay final : public IRenderer {
 public:
  CVideoDisplay(IStageOwner& owner, uint32_t channel);

  // Input and queues.
  ResultCode InputData(const uint8_t* data, uint32_t size, const UnitInfo& info) override;
  ResultCode InputPrivateData(const uint8_t* data, uint32_t size, const DecodedFrameRecord& record) override;
  ResultCode PutFrame(const uint8_t* data, uint32_t size, const uint8_t* private_data, uint32_t private_size,
                      const DecodedFrameRecord& record) override;
  ResultCode PumpOutput() override;
  ResultCode SetBufferValue(_TQ_BUFFER_ kind, uint32_t value) override;
  ResultCode GetBufferValue(_TQ_BUFFER_ kind, uint32_t* value) override;
  ResultCode ResetBuffer(_TQ_BUFFER_ kind) override;
  ResultCode Reset() override;
  ResultCode ClearShownFrame() override;
  ResultCode SetStopped(bool stopped) override;
  ResultCode GetQueueCounts(uint32_t* used, uint32_t* free) override;
  ResultCode EnableReverseCache(bool on) override;
  ResultCode SetStreamTimeMode(uint32_t mode) override;

  // With the display's turn (display_step.cpp).
  ResultCode DisplayFrame(uint32_t region) override;
  ResultCode RefreshPlay(uint32_t region) override;
  ResultCode ShowBlackFrame(uint32_t region) override;
  void PopFrame() override;
  bool HasFrame() override;
  bool NeedsFrames() override;
  int CheckFrameDue(uint32_t* ticks, uint32_t period_ms, int32_t speed) override;
  ResultCode RestartPacing(uint32_t flag) override;

  // Windows and effects; they hold from the next picture or refresh on.
  ResultCode SetRegionWindow(WindowHandle window, uint32_t region) override;
  ResultCode SetRegionActive(uint32_t region, bool active) override;
  ResultCode SetVideoDisplayRegion(const _TQ_RECT_* rect, uint32_t region) override;
  ResultCode SetVideoEffect(uint32_t effect, int32_t value, uint32_t region) override;
  ResultCode SetRotateAngle(uint32_t region, int32_t code) override;
  ResultCode SetDisplayType(uint32_t type) override;
  ResultCode SetDecodeEngine(uint32_t engine) override;
  ResultCode RenderPrivateData(uint32_t types, bool on) override;

  // Questions and snapshots.
  ResultCode GetNextFrameStamp(uint32_t* stamp_ms) override;
  ResultCode GetNextFrameRate(float* rate) override;
  ResultCode GetNextFrameTime(_TQ_SYSTEM_TIME_* time) override;
  ResultCode GetLastFlaggedStamp(uint32_t* stamp_ms) override;
  ResultCode GetCurrentFrameInfo(_TQ_FRAME_INFO_* info) override;
  ResultCode GetNextFrameInfo(_TQ_FRAME_INFO_* info) override;
  ResultCode GetStreamAdditionalInfo(uint32_t kind, uint8_t* buffer, uint32_t* length) override;
  ResultCode GetPictureData(const PictureRequest& request) override;
  ResultCode GetPictureFile(_TQ_PICTURE_ format, int32_t quality, const char* path) override;
  ResultCode GetCropPictureData(_TQ_PICTURE_ format, int32_t quality, TQ_CROP_PIC_INFO* info) override;

 private:
  // Drawn over the pictures. Comes from the stream, and is shown when the application wants it.
  struct Extras {
    bool texts_on = false;
    bool overlay_on = false;
    PrivateInfoRecord::Text text = {};
    std::shared_ptr<const OverlayPicture> overlay;
  };

  void Report(const FrameNode& frame, uint32_t region);  // to the callbacks
  void ReportTexts();
  void ReportInterval(uint32_t interval_ms);
  void Show(FrameNode& frame, uint32_t first_region, uint32_t end_region);
  void Pop();
  uint32_t StampOf(const PictureInfo& picture) const;

  IStageOwner& owner_;
  PictureQueue pictures_;
  RegionTable regions_;
  std::mutex extras_mutex_;  // a leaf; guards extras_
  Extras extras_;

  std::atomic<int32_t> stream_time_mode_{-1};         // not 0: running times pace the pictures that have them
  std::atomic<bool> drop_layered_{true};              // the next picture of a layered stream is left out
  std::atomic<uint32_t> group_stamp_ms_{0xFFFFFFFF};  // of the last key picture shown
  std::atomic<uint32_t> reported_interval_ms_{0};

  // Belongs to the display's turn.
  FramePacing pacing_;
  std::array<CD3DDisplay, kMaxRegions> displays_;
  uint64_t content_ = 0;  // counts what was to be shown
  uint32_t shown_width_ = 0;
  uint32_t shown_height_ = 0;
};

}  // namespace tessel
