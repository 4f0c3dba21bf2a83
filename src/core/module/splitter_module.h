// Makes the splitter that fits the source's format and keeps its settings.
#pragma once

#include <vector>

#include "core/media/splitter.h"
#include "core/module/stage_module.h"

namespace tessel {

class CSplitter final : public StageModule<ISplitter> {
 public:
  using StageModule::StageModule;

  void Close();  // drops the splitters and forgets every setting

  ResultCode SetSkipType(uint32_t type, bool on);
  ResultCode SetDecryptKey(uint32_t type, int32_t bits, const uint8_t* key, uint32_t channel);
  ResultCode SetPreRecordFlag(bool on, const _TQ_MEDIA_INFO_& info);
  ResultCode SetPlayMode(uint32_t mode, uint32_t stamp, uint32_t span);
  ResultCode SetVideoTrack(int32_t track);
  ResultCode SetAudioTrack(int32_t track);

  // What the pump asks of all splitters.
  ResultCode DeliverFrames();  // stops at the first that does not answer 0
  void ResetParsers();

 private:
  struct Settings {
    bool skip[6] = {};  // by SkipType
    uint32_t key_type = 0;
    int32_t key_bits = 0;
    std::vector<uint8_t> key;
    bool pre_record = false;
    _TQ_MEDIA_INFO_ pre_record_info;
    uint32_t play_mode = 0;
    int32_t video_track = -1;
    int32_t audio_track = -1;
  };

  ResultCode Receive(uint32_t channel, uint32_t system_format, const uint8_t* data, uint32_t length,
                     const UnitInfo& info) override;
  std::shared_ptr<ISplitter> Make(uint32_t channel, uint32_t system_format) override;
  void SetUp(ISplitter& splitter, uint32_t channel, uint32_t system_format) override;

  Settings settings_;
};

}  // namespace tessel
