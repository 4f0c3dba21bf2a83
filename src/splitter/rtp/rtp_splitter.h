// The splitter for live RTP streams. Every packet is preceded by its length in 4 little-endian bytes. The first packet
// is the media header.
#pragma once

#include <optional>

#include "splitter/camera_splitter.h"
#include "splitter/rtp/rtp_unpacker.h"
#include "splitter/rtp/sound_clock.h"

namespace tessel {

class CRTPSplitter final : public CameraSplitter {
 public:
  CRTPSplitter(IStageOwner& owner, uint32_t channel) : CameraSplitter(owner, channel, kFormatRtp) {}

  // Always fails, because seeks are impossible in live input.
  ResultCode ParseFrame(ParseRequest*, ParsedFrame*) override { return TQ_ERR_NOT_SUPPORTED; }

  ResultCode ResetParser() override;
  ResultCode Close() override;

 private:
  ResultCode Parse(ByteSpan* bytes) override;
  ResultCode Flush() override;
  AudioTrackInfo Sound() const override { return AudioTrackOf(unpacker_->audio.codec(), unpacker_->audio.info); }
  ResultCode ReadHeader(ByteSpan* bytes);
  ResultCode Unpack(RtpUnpackIo* io);
  ResultCode Take(const RtpUnitRecord& record);

  std::optional<RtpUnpackContext> unpacker_;  // empty until the media header has arrived
  SoundClock sound_clock_;
};

}  // namespace tessel
