// The end of the chain: makes the renderers for pictures (channel 0) and sound (channel 1) and keeps all that the
// application sets for windows, effects and volume, so that it can be set at any time.
#pragma once

#include <optional>

#include "core/media/renderer.h"
#include "core/module/stage_module.h"

namespace tessel {

inline constexpr uint32_t kVideoEffects = 8;  // 0 to 3 colours, 4 sharpness, 5 to 7 display type

class CRenderer final : public StageModule<IRenderer> {
 public:
  using StageModule::StageModule;

  void Close();  // drops the renderers and forgets every setting

  // Pictures are accepted once a window was set on some region; none (0) counts, they are then decoded for callbacks
  // and snapshots. Makes the video renderer.
  ResultCode SetVideoWindow(WindowHandle window, uint32_t region);
  ResultCode NeedVideoRenderer();  // as SetVideoWindow(0, 0) when there is none yet
  ResultCode SetRegionActive(uint32_t region, bool active);
  ResultCode SetVideoDisplayRegion(const _TQ_RECT_* rect, uint32_t region);  // null: the whole picture
  ResultCode SetVideoEffect(uint32_t effect, int32_t value, uint32_t region);
  ResultCode GetVideoEffect(uint32_t effect, int32_t* value, uint32_t region);

  ResultCode SetBufferValue(_TQ_BUFFER_ kind, uint32_t value, uint32_t channel);
  ResultCode GetBufferValue(_TQ_BUFFER_ kind, uint32_t* value, uint32_t channel);

  ResultCode SetVolume(uint16_t volume);
  ResultCode GetVolume(uint16_t* volume);
  ResultCode AdjustWaveAudio(int32_t level);  // -100 to 100

  // Engines are chosen before the first unit.
  ResultCode SetVideoEngine(uint32_t engine);
  ResultCode SetAudioEngine(uint32_t engine);
  uint32_t GetVideoEngine();
  uint32_t GetAudioEngine();
  ResultCode SetStreamTimeMode(uint32_t mode);
  ResultCode SetDecodeEngine(uint32_t engine);
  ResultCode SetSyncGroup(uint32_t group);

  // A picture with the analysis data that belongs to it.
  ResultCode PutFrameWithPrivateData(const uint8_t* data, uint32_t length, const uint8_t* private_data,
                                     uint32_t private_length, const DecodedFrameRecord& record);

 private:
  struct Region {
    std::optional<WindowHandle> window;
    bool active = false;
    std::optional<_TQ_RECT_> rect;
    int32_t effects[kVideoEffects] = {64, 64, 64, 64, 64, 1, 0, 0};
  };
  struct BufferValue {
    _TQ_BUFFER_ kind;
    uint32_t value;
  };
  struct Settings {
    Region regions[kMaxRegions];
    std::optional<BufferValue> buffers[2];  // pictures, sound
    uint16_t volume = 0x7FFF;
    int32_t wave_level = 0;
    uint32_t video_engine = 2;
    uint32_t audio_engine = 1;
    std::optional<uint32_t> stream_time_mode;
    uint32_t decode_engine = 0;
    uint32_t sync_group = 1;
  };

  ResultCode Receive(uint32_t channel, uint32_t kind, const uint8_t* data, uint32_t length,
                     const UnitInfo& info) override;
  std::shared_ptr<IRenderer> Make(uint32_t channel, uint32_t kind) override;
  void SetUp(IRenderer& renderer, uint32_t channel, uint32_t kind) override;
  ResultCode SetUpRegion(IRenderer& renderer, uint32_t region);

  Settings settings_;
};

}  // namespace tessel
