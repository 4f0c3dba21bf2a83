// Makes the decoder that fits each elementary stream and keeps its settings.
#pragma once

#include "core/media/decoder.h"
#include "core/module/stage_module.h"

namespace tessel {

class CDecoder final : public StageModule<IDecoder> {
 public:
  using StageModule::StageModule;

  void Close();  // drops the decoders and forgets every setting

  // `type` is one of the player's decode types 0 to 14; each changes some DecodeFlags of the channel.
  ResultCode SetDecodeType(uint32_t type, uint32_t channel);
  ResultCode SetVideoPostProcess(uint32_t which, uint32_t value, uint32_t channel);  // 0 de-flicker, 1 quality
  ResultCode GetVideoPostProcess(uint32_t which, uint32_t* value, uint32_t channel);
  void SetHardwareDecode(bool on);  // for H.264 decoders made from now on
  ResultCode Release(uint32_t channel);

  // An empty call: the decoder hands out what it holds.
  ResultCode Flush(uint32_t channel);

 private:
  struct PostProcess {
    bool set = false;
    uint32_t value = 0;
  };
  struct Settings {
    uint32_t flags = kDecodeVideo | kDecodeAudio | kDecodeWaitForKey;
    PostProcess post_process[2];
  };

  ResultCode Receive(uint32_t channel, uint32_t codec, const uint8_t* data, uint32_t length,
                     const UnitInfo& info) override;
  std::shared_ptr<IDecoder> Make(uint32_t channel, uint32_t codec) override;
  void SetUp(IDecoder& decoder, uint32_t channel, uint32_t codec) override;

  std::array<Settings, kMaxChannels> settings_;
  bool hardware_decode_ = false;
};

}  // namespace tessel
