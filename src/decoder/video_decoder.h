// Decodes the units of one video channel and hands the pictures to the video renderer and the decode callback.
#pragma once

#include <atomic>
#include <cstdint>
#include <optional>
#include <vector>

#include "core/media/decoder.h"
#include "core/media/stage_owner.h"
#include "decoder/decode_queue.h"
#include "decoder/picture_cache.h"
#include "decoder/picture_output.h"
#include "decoder/video_library.h"

namespace tessel {

// Units wait in the queue, finished pictures in the cache, and what the renderer has no room for stays there.
class CZOVDecoder final : public IDecoder {
 public:
  // Without a library for the codec every unit is answered with TQ_ERR_NOT_SUPPORTED.
  CZOVDecoder(IStageOwner& owner, uint32_t channel, CodecId codec);
  CZOVDecoder(IStageOwner& owner, uint32_t channel, const VideoLibrary* library);

  ResultCode Decode(const uint8_t* data, uint32_t length, const UnitInfo& info) override;
  ResultCode HasPendingFrames() override;
  ResultCode DecodeDirect(const uint8_t* data, uint32_t length, const ParsedFrameInfo& info, DecodedUnit* out) override;
  ResultCode GetOutput(DecodedUnit* out, bool at_end) override;
  ResultCode Reset() override;
  ResultCode Release() override;

  ResultCode SetDecodeType(uint32_t flags) override;
  ResultCode SetPlayMode(uint32_t mode, uint32_t limit_base, uint32_t limit_offset) override;
  ResultCode SetVideoPostProcess(uint32_t which, uint32_t value) override;
  ResultCode EnableHardwareDecode(bool on) override;
  ResultCode SetPlaySpeed(int32_t speed) override;
  ResultCode IsQueueEmpty(bool* empty) override;

 private:
  static constexpr uint32_t kDefaultFlags = kDecodeVideo | kDecodeAudio;

  ResultCode Accept(ByteSpan unit, const ParsedFrameInfo& info, bool direct);
  bool IsSkipped(const ParsedFrameInfo& info, bool direct) const;
  CodecSettings Settings() const;
  ResultCode Advance();
  bool DeliverReady(bool at_end, ResultCode* result);
  void DecodeWaiting();
  void NoteIfEmpty() { empty_ = !queue_ || (queue_->IsEmpty() && cache_.IsEmpty()); }

  const VideoLibrary* const library_;
  std::atomic<uint32_t> flags_{kDefaultFlags};
  std::atomic<bool> quality_{false};
  std::atomic<float> speed_{1};
  std::atomic<bool> empty_{true};

  // The rest belongs to whoever decodes: the pump's step, or a seek.
  VideoStream stream_;                   // of the last key frame
  std::vector<uint8_t> parameter_sets_;  // of the last one that had some
  bool layer_lost_ = false;              // layered streams: skippable pictures have lost their references
  std::optional<DecodeQueue> queue_;
  CPictureCache cache_;
  PictureOutput output_;
  Picture handed_out_;
};

}  // namespace tessel
