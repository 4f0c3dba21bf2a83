// The head of the chain: owns the source and the buffer between input and splitter.
#pragma once

#include <memory>

#include "core/media/source.h"
#include "core/module/base_module.h"

namespace tessel {

class CSource final : public CBaseModule {
 public:
  using CBaseModule::CBaseModule;

  // Make the source on first use; `opened` becomes true when the input was taken.
  ResultCode OpenFile(const char* path, bool* opened);
  ResultCode OpenStream(const uint8_t* header, uint32_t length, bool* opened);
  void Close();  // drops source and buffer and forgets every setting

  std::shared_ptr<ISource> Get();  // null until something was opened
  std::shared_ptr<CStreamBuffer> StreamBuffer(uint32_t channel) override;

  // Kept for the next source and passed on to the one there is.
  ResultCode SetBufferSize(uint32_t bytes);
  ResultCode SetVideoTrack(int32_t track);
  ResultCode SetAudioTrack(int32_t track);

 private:
  struct Settings {
    uint32_t buffer_size = 0x200000;
    int32_t video_track = -1;
    int32_t audio_track = -1;
  };

  ResultCode Receive(uint32_t, uint32_t, const uint8_t*, uint32_t, const UnitInfo&) override { return TQ_ERR_ORDER; }

  std::shared_ptr<ISource> source_;
  std::shared_ptr<CStreamBuffer> buffer_;
  Settings settings_;
};

}  // namespace tessel
