// Decodes the units of one sound channel to PCM, and passes the sound to the decode callback and the sound renderer.
#pragma once

#include <cstdint>
#include <deque>
#include <vector>

#include "base/media/decoder.h"
#include "base/media/stage_owner.h"
#include "base/os/memory.h"
#include "decoder/audio/aac/adts_stream.h"
#include "decoder/audio/audio_codecs.h"
#include "decoder/audio/mpeg_audio.h"

namespace tessel {

class CZOADecoder final : public IDecoder {
 public:
  CZOADecoder(IStageOwner& owner, uint32_t channel, CodecId codec);

  ResultCode Decode(const uint8_t* data, uint32_t length, const UnitInfo& info) override;
  WaitingUnits GetWaitingUnits() override;
  ResultCode Reset() override;

 private:
  struct Unit {
    ByteSpan bytes;  // still to be decoded
    AudioFrameInfo info;
    size_t frame_left = 0;             // what is left of the piece that FindFrame found, in bytes
    bool continues_frame = false;      // the unit begins inside a frame, and its stamp is that of the next frame
    std::vector<uint8_t> memory = {};  // holds the bytes while the unit waits
  };

  ResultCode DecodeUnit(Unit* unit);
  bool IsUnfinished(const Unit& unit) const { return held_ && (!unit.bytes.empty() || ahead_.produced > 0); }
  ResultCode CreateAudioCodec(uint32_t bit_rate);
  void DropUnfinished();
  void JoinCutFrame(Unit* unit);
  size_t FindFrame(ByteSpan* unit);
  ResultCode DecodeAudioFrame(Unit* unit, AudioDecIo* block);
  void DescribeBlock(const AudioDecIo& block, const AudioFrameInfo& info);
  void RunDecodeCallback(const AudioFrameInfo& info);
  ResultCode DeliverBlock();

  IStageOwner& owner_;
  const uint32_t channel_;
  const AudioCodec* const codec_;  // null if the codec is not supported

  // The members below are guarded by the pump's turn.
  bool created_ = false;
  AlignedBytes library_memory_;
  void* handle_ = nullptr;
  uint32_t created_bit_rate_ = 0;  // the bit rate for which the library was created
  bool restart_ = false;           // the library's state must be reset at the next call
  AdtsStream adts_;
  std::vector<uint8_t> cut_frame_;  // the beginning of a frame that continues in the next unit
  std::vector<uint8_t> joined_;     // the beginning of a cut frame and the unit that continues it
  AudioFrameInfo next_;             // describes the next block
  // A decoded frame that did not fit into the block or has a different format. It is stored after the block in `pcm_`,
  // and begins the next block.
  AudioDecIo ahead_;
  bool connected_ = false;
  bool held_ = false;  // the renderer had no room for the block
  std::deque<Unit> waiting_;
  AudioBlockFormat format_;
  uint16_t early_bytes_ = 0;  // how many bytes of the block were recorded before the first picture
  int16_t pcm_[(kLargestAudioBlock + kMpegAudioMaxOutput) / sizeof(int16_t)];
};

}  // namespace tessel
