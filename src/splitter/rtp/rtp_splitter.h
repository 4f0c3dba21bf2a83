// The splitter of live RTP streams: every packet comes behind its length in 4 bytes, little-endian, the first one being
// the media header.
#pragma once

#include "core/media/media_header.h"
#include "splitter/camera_splitter.h"
#include "splitter/rtp/private_pieces.h"
#include "splitter/rtp/rtp_track.h"
#include "splitter/rtp/sound_clock.h"

namespace tessel {

class CRTPSplitter final : public CameraSplitter {
 public:
  CRTPSplitter(IStageOwner& owner, uint32_t channel);

  ResultCode InputData(const uint8_t* data, uint32_t length, SourceChunk* chunk) override;
  // Live input is never searched.
  ResultCode ParseFrame(ParseRequest*, ParsedFrame*) override { return TQ_ERR_NOT_SUPPORTED; }
  ResultCode EndOfData() override;

  ResultCode ResetParser() override;
  ResultCode Close() override;

 private:
  ResultCode Parse(ByteSpan* bytes);
  bool ReadHeader(ByteSpan packet);
  // False: a frame that was complete before it comes first, then the same packet again.
  bool TakePacket(ByteSpan bytes, ResultCode* result);
  ResultCode TakeFrames();
  ResultCode TakePicture(RtpFrame* frame);
  ResultCode TakeSound(RtpFrame* frame);

  bool has_header_ = false;
  RtpTrack video_track_{RtpTrack::kPictures};
  RtpTrack audio_track_{RtpTrack::kSound};
  PrivatePieces private_pieces_;
  DescriptorGlobalInfo program_;

  StampClock clock_{90};  // of pictures and private data
  SoundClock sound_clock_;
};

}  // namespace tessel
