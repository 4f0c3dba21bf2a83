#include "decoder/audio_decoder.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "decoder/audio/aac/aac_dec.h"
#include "decoder/audio/g711.h"

namespace tessel {

CZOADecoder::CZOADecoder(IStageOwner& owner, uint32_t channel, CodecId codec)
    : owner_(owner), channel_(channel), codec_(codec) {}

ResultCode CZOADecoder::SetDecodeType(uint32_t flags) {
  flags_ = flags;
  return TQ_OK;
}

ResultCode CZOADecoder::Reset() {
  held_ = false;
  waiting_.clear();
  return TQ_OK;
}

ResultCode CZOADecoder::Release() {
  Reset();
  created_ = false;
  library_ = nullptr;
  library_memory_.reset();
  handle_ = nullptr;
  connected_ = false;
  flags_ = kDefaultFlags;
  return TQ_OK;
}

ResultCode CZOADecoder::Decode(const uint8_t* data, uint32_t length, const UnitInfo& info) {
  ResultCode result = held_ ? DeliverBlock() : TQ_OK;
  while (!held_ && !waiting_.empty()) {
    const Waiting next = std::move(waiting_.front());
    waiting_.pop_front();
    result = DecodeUnit(next.unit, next.info);
  }
  const auto* audio = InfoAs<AudioFrameInfo>(info);
  if (!data || length == 0 || !audio) return result;
  if (!held_) return DecodeUnit({data, length}, *audio);
  try {
    waiting_.push_back({{data, data + length}, *audio});
  } catch (const std::bad_alloc&) {  // only this unit is lost
  }
  return TQ_ERR_AUDIO_OUT_FULL;
}

// A unit becomes one block for each frame in it: transport streams pack several frames of sound together.
ResultCode CZOADecoder::DecodeUnit(ByteSpan unit, AudioFrameInfo info) {
  if (!created_) {
    const ResultCode result = CreateAudioCodec();
    if (result != TQ_OK) return result;
    created_ = true;
  }
  while (!unit.empty()) {
    const uint32_t flags = flags_;
    if (!(flags & kDecodeAudio)) return TQ_OK;
    ResultCode result = DecodeBlock(&unit, info);
    if (result != TQ_OK) return result;
    if (format_.byte_count == 0) continue;

    if (!connected_) owner_.ConnectPin(channel_, kRendererAudio);
    connected_ = true;
    RunDecodeCallback(info);
    if (!(flags & kDecodeCallbackOnly)) result = DeliverBlock();
    info.stamp_ms += static_cast<uint32_t>(uint64_t{format_.byte_count} * 1000 / format_.bytes_per_second);
    if (!held_) continue;
    if (!unit.empty()) waiting_.push_front({{unit.begin(), unit.end()}, info});
    return result;
  }
  return TQ_OK;
}

ResultCode CZOADecoder::CreateAudioCodec() {
  static constexpr Library kG711 = {G711_GetMemSize, G711_Create, G711_Decode};
  static constexpr Library kAac = {AACDEC_GetMemSize, AACDEC_Create, AACDEC_Decode};
  switch (codec_) {
    case kCodecG711Mu:
    case kCodecG711A:
      library_ = &kG711;
      break;
    case kCodecAac:
      library_ = &kAac;
      break;
    case kCodecPcm:
    case kCodecPcm2:
    case kCodecSilent1:
    case kCodecSilent2:
    case kCodecSilent3:
      return TQ_OK;
    case kCodecMpegAudio:
    case kCodecG7221:
    case kCodecG7221Old1:
    case kCodecG7221Old2:
    case kCodecG7221Old3:
    case kCodecG726:
    case kCodecG726b:
    case kCodecG726At16k:
      return TQ_ERR_NOT_SUPPORTED;
    default:
      return TQ_ERR_ORDER;
  }
  const AudioDecParam param;
  AudioMemTab memory;
  if (library_->get_mem_size(&param, &memory) != AUDIO_DEC_OK) return TQ_ERR_DECODE;
  if (memory.size > 0) {
    library_memory_ = AllocAligned(memory.size, memory.alignment);
    if (!library_memory_) return TQ_ERR_ALLOC;
    memory.base = library_memory_.get();
  }
  return library_->create(&param, &memory, &handle_) == AUDIO_DEC_OK ? TQ_OK : TQ_ERR_DECODE;
}

// Decodes what stands first in the unit and moves behind it.
ResultCode CZOADecoder::DecodeBlock(ByteSpan* unit, const AudioFrameInfo& info) {
  // AAC frames say themselves how long they are; other codecs give as much as they get.
  const ByteSpan input = codec_ == kCodecAac ? *unit : unit->first(std::min<size_t>(unit->size(), kMostInput));
  AudioDecIo io;
  io.input = input.data();
  io.input_length = static_cast<uint32_t>(input.size());
  io.output = pcm_;
  io.law = codec_ == kCodecG711A;
  const bool linear = codec_ == kCodecPcm || codec_ == kCodecPcm2;
  if (linear) {
    std::memcpy(pcm_, input.data(), input.size());
    io.produced = io.input_length;
    io.channels = info.channels == 2 ? 2 : 1;
  } else if (library_ && library_->decode(handle_, &io) != AUDIO_DEC_OK) {
    return TQ_ERR_DECODE;
  }
  *unit = unit->subspan(library_ ? std::clamp<size_t>(io.consumed, 1, input.size()) : input.size());

  // What neither the library nor the stream tells is 8 kHz, 16 bits, mono.
  format_.channels = static_cast<uint16_t>(io.channels ? io.channels : 1);
  format_.sample_rate = io.sample_rate ? io.sample_rate : info.sample_rate ? info.sample_rate : 8000;
  format_.bits_per_sample = static_cast<uint16_t>(linear && info.bits_per_sample ? info.bits_per_sample : 16);
  format_.block_align = static_cast<uint16_t>(format_.channels * format_.bits_per_sample / 8);
  format_.bytes_per_second = format_.block_align * format_.sample_rate;
  format_.byte_count = static_cast<uint16_t>(io.produced);
  format_.stamp_ms = info.stamp_ms;
  return TQ_OK;
}

void CZOADecoder::RunDecodeCallback(const AudioFrameInfo& info) {
  _TQ_FRAME_INFO_ frame;
  frame.type = kKindAudio;
  frame.data_size = format_.byte_count;
  frame.frame_number = UINT32_MAX;
  frame.stamp_ms = info.stamp_ms;
  frame.second_stamp_ms = info.absolute_stamp_ms;
  frame.frame_interval_ms = info.frame_interval_ms;
  frame.width = format_.channels;
  frame.height = format_.sample_rate;
  frame.bits_per_sample = format_.bits_per_sample;
  frame.data = reinterpret_cast<const uint8_t*>(pcm_);
  const PlayerHandle player = owner_.Handle();
  owner_.Callbacks().decode[channel_].Call(
      player, [&](DecodeCB function, void* user) { function(player, &frame, user, static_cast<int32_t>(channel_)); });
}

ResultCode CZOADecoder::DeliverBlock() {
  const ResultCode result =
      owner_.Deliver(channel_, reinterpret_cast<const uint8_t*>(pcm_), format_.byte_count, &format_);
  held_ = result == TQ_ERR_NO_ROOM;
  return held_ ? TQ_ERR_AUDIO_OUT_FULL : result;
}

}  // namespace tessel
