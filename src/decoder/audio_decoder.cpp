#include "decoder/audio_decoder.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

#include "decoder/audio/aac/aac_dec.h"
#include "decoder/audio/g711.h"
#include "decoder/audio/g7221/g7221_dec.h"
#include "decoder/audio/g726.h"

namespace tessel {
namespace {

// What neither the library nor the stream tells.
constexpr uint32_t kUsualSampleRate = 8000, kUsualBits = 16;

bool IsLinear(CodecId codec) { return codec == kCodecPcm || codec == kCodecPcm2; }
bool IsG711(CodecId codec) { return codec == kCodecG711Mu || codec == kCodecG711A; }
bool IsG7221(CodecId codec) { return codec == kCodecG7221 || (codec >= kCodecG7221Old1 && codec <= kCodecG7221Old3); }
bool FollowsBitRate(CodecId codec) { return codec == kCodecG726 || codec == kCodecG726b; }

void TakeMpegHeader(ByteSpan unit, AudioFrameInfo* info) {
  MpegAudioProbe header;
  if (!MPADEC_ProbeHeader(&header, unit.data(), static_cast<uint32_t>(unit.size()))) return;
  info->channels = header.channels;
  info->sample_rate = header.sample_rate;
  info->bit_rate = header.kbit_rate;
}

}  // namespace

CZOADecoder::CZOADecoder(IStageOwner& owner, uint32_t channel, CodecId codec)
    : owner_(owner), channel_(channel), codec_(codec) {}

WaitingUnits CZOADecoder::GetWaitingUnits() {
  WaitingUnits units{waiting_.size()};
  for (const Unit& unit : waiting_) units.bytes += unit.bytes.size();
  return units;
}

ResultCode CZOADecoder::Reset() {
  held_ = false;
  waiting_.clear();
  DropUnfinished();
  return TQ_OK;
}

ResultCode CZOADecoder::Decode(const uint8_t* data, uint32_t length, const UnitInfo& info) try {
  ResultCode result = held_ ? DeliverBlock() : TQ_OK;
  while (!held_ && !waiting_.empty()) {
    result = DecodeUnit(&waiting_.front());
    if (!IsUnfinished(waiting_.front())) waiting_.pop_front();
  }
  const auto* audio = InfoAs<AudioFrameInfo>(info);
  if (!data || length == 0 || !audio) return result;
  Unit unit{.bytes = {data, length}, .info = *audio};
  if (!held_) {
    result = DecodeUnit(&unit);
    if (!IsUnfinished(unit)) return result;
  }
  unit.memory.assign(unit.bytes.begin(), unit.bytes.end());
  unit.bytes = unit.memory;
  waiting_.push_back(std::move(unit));
  return TQ_ERR_AUDIO_OUT_FULL;
} catch (const std::bad_alloc&) {  // only the unit that was to wait is lost
  return held_ ? TQ_ERR_AUDIO_OUT_FULL : TQ_ERR_ALLOC;
}

// A unit becomes one block, or several with running stamps: transport streams pack up to seconds of sound into one.
// When the renderer has no room, the rest stays in `unit`.
ResultCode CZOADecoder::DecodeUnit(Unit* unit) {
  AudioFrameInfo& info = unit->info;
  if (codec_ == kCodecMpegAudio) TakeMpegHeader(unit->bytes, &info);
  if (FollowsBitRate(codec_) && info.bit_rate != created_bit_rate_) created_ = false;
  ResultCode result = created_ ? TQ_OK : CreateAudioCodec(info.bit_rate);
  created_ = result == TQ_OK;
  const uint32_t flags = owner_.Settings().Get(&PlayerSettings::decode_flags)[channel_];
  if (!created_ || !(flags & kDecodeAudio)) {
    DropUnfinished();
    return result;
  }
  unit->bytes = BehindCutFrame(unit->bytes);

  const AudioFrameInfo first = info;
  for (uint64_t later_ns = 0; !held_;) {
    AudioDecIo block;
    result = DecodeAudioFrame(unit, &block);
    if (result != TQ_OK || block.produced == 0) return later_ns > 0 ? TQ_OK : result;
    if (!connected_) connected_ = owner_.ConnectPin(channel_, kRendererAudio) == TQ_OK;
    DescribeBlock(block, info);
    RunDecodeCallback(info);
    if (!(flags & kDecodeCallbackOnly)) result = DeliverBlock();
    if (unit->bytes.empty() && ahead_.produced == 0) return result;

    // Rounded up, so that blocks which fill whole milliseconds together do not fall short of them.
    later_ns += uint64_t{block.produced} / format_.block_align * 1'000'000'000 / format_.sample_rate + 1;
    const auto later_ms = static_cast<uint32_t>(later_ns / 1'000'000);
    const uint32_t passed_ms = std::min(first.early_ms, later_ms);
    info.early_ms = first.early_ms - passed_ms;
    info.stamp_ms = first.stamp_ms + later_ms - passed_ms;
    if (first.absolute_stamp_ms != 0) info.absolute_stamp_ms = first.absolute_stamp_ms + later_ms;
  }
  return result;
}

// What follows does not go on from the last unit. The speech codecs keep their state: they find their way back.
void CZOADecoder::DropUnfinished() {
  cut_frame_.clear();
  ahead_ = {};
  restart_ = codec_ == kCodecMpegAudio;
}

ByteSpan CZOADecoder::BehindCutFrame(ByteSpan unit) {
  if (cut_frame_.empty()) return unit;
  joined_.swap(cut_frame_);
  cut_frame_.clear();
  if (codec_ == kCodecAac && adts_.BeginsFrame(unit)) return unit;
  joined_.insert(joined_.end(), unit.begin(), unit.end());
  return joined_;
}

// What the library gets at once: its length, and the unit moved to its beginning. 0: nothing that is whole.
size_t CZOADecoder::FindFrame(ByteSpan* unit) {
  if (codec_ == kCodecAac) return adts_.FindFrame(unit);
  if (IsG711(codec_)) return std::min<size_t>(unit->size(), kLargestBlock / 2);  // it doubles all that it gets
  return unit->size();
}

ResultCode CZOADecoder::CreateAudioCodec(uint32_t bit_rate) {
  static constexpr AudioLibrary kG711 = {G711_GetMemSize, G711_Create, G711_Decode};
  static constexpr AudioLibrary kAac = {AACDEC_GetMemSize, AACDEC_Create, AACDEC_Decode};
  static constexpr AudioLibrary kMpeg = {MPADEC_GetMemSize, MPADEC_Create, MPADEC_Decode};
  static constexpr AudioLibrary kG7221 = {G7221DEC_GetMemSize, G7221DEC_Create, G7221DEC_Decode};
  static constexpr AudioLibrary kG726 = {G726DEC_GetMemSize, G726DEC_Create, G726DEC_Decode};
  // The smallest steps that fill whole bytes, so that nothing of a short unit is left over.
  const AudioDecParam param{
      .bit_rate = FollowsBitRate(codec_) ? bit_rate : 16000, .samples_per_call = 8, .one_frame_a_call = true};
  created_bit_rate_ = bit_rate;
  adts_ = {};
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
      library_ = &kMpeg;
      break;
    case kCodecG7221:
    case kCodecG7221Old1:
    case kCodecG7221Old2:
    case kCodecG7221Old3:
      library_ = &kG7221;
      break;
    case kCodecG726:
    case kCodecG726b:
    case kCodecG726At16k:
      library_ = &kG726;
      break;
    default:
      return TQ_ERR_ORDER;
  }
  AudioMemTab memory;
  if (library_->get_mem_size(&param, &memory) != AUDIO_DEC_OK) return TQ_ERR_DECODE;
  if (memory.size > 0) {
    library_memory_ = AllocAligned(memory.size, memory.alignment);
    if (!library_memory_) return TQ_ERR_ALLOC;
    memory.base = library_memory_.get();
  }
  return library_->create(&param, &memory, &handle_) == AUDIO_DEC_OK ? TQ_OK : TQ_ERR_DECODE;
}

// Fills the PCM buffer from the front of the unit and moves past what it took. A frame that cannot be decoded is left
// out, which is no failure when there is sound beside it.
ResultCode CZOADecoder::DecodeAudioFrame(Unit* unit, AudioDecIo* block) {
  ByteSpan& bytes = unit->bytes;
  if (!library_) {
    if (IsLinear(codec_)) block->produced = static_cast<uint32_t>(std::min<size_t>(bytes.size(), kLargestBlock));
    std::memcpy(pcm_, bytes.data(), block->produced);
    bytes = IsLinear(codec_) ? bytes.subspan(block->produced) : ByteSpan();
    return TQ_OK;
  }
  AudioDecIo io = *block = std::exchange(ahead_, {});
  if (io.produced > 0) std::memmove(pcm_, io.output, io.produced);
  io.law = codec_ == kCodecG711A;
  while (!bytes.empty() && block->produced + io.produced <= kLargestBlock) {
    if (unit->frame_left == 0) unit->frame_left = FindFrame(&bytes);
    if (unit->frame_left == 0) {
      cut_frame_.assign(bytes.begin(), bytes.end());
      bytes = {};
      break;
    }
    io.input = bytes.data();
    io.input_length = static_cast<uint32_t>(unit->frame_left);
    io.output = pcm_ + block->produced / sizeof(int16_t);
    io.reset = std::exchange(restart_, false);
    const AudioDecResult result = library_->decode(handle_, &io);
    if (result == AUDIO_DEC_MORE_DATA && codec_ == kCodecMpegAudio) {
      cut_frame_.assign(bytes.begin() + io.consumed, bytes.end());
    }
    if (result != AUDIO_DEC_OK) io.consumed = io.input_length, io.produced = 0;
    bytes = bytes.subspan(io.consumed);
    unit->frame_left -= io.consumed;
    if (io.produced == 0) continue;
    if (block->produced > 0 && (io.channels != block->channels || io.sample_rate != block->sample_rate ||
                                block->produced + io.produced > kLargestBlock)) {
      ahead_ = io;
      break;
    }
    block->produced += io.produced;
    block->channels = io.channels;
    block->sample_rate = io.sample_rate;
  }
  return block->produced > 0 || !cut_frame_.empty() ? TQ_OK : TQ_ERR_DECODE;
}

void CZOADecoder::DescribeBlock(const AudioDecIo& block, const AudioFrameInfo& info) {
  const bool linear = IsLinear(codec_);
  const uint32_t told_rate = IsG7221(codec_) ? kG7221SampleRate : info.sample_rate;
  const uint32_t rate = block.sample_rate != 0 ? block.sample_rate : told_rate;
  const auto bits = static_cast<uint16_t>(linear ? info.bits_per_sample : 0);
  format_.channels = (linear || IsG711(codec_) ? info.channels : block.channels) == 2 ? 2 : 1;
  format_.sample_rate = rate != 0 ? rate : kUsualSampleRate;
  format_.bits_per_sample = bits >= 8 ? bits : kUsualBits;
  format_.block_align = static_cast<uint16_t>(format_.channels * format_.bits_per_sample / 8);
  format_.bytes_per_second = format_.block_align * format_.sample_rate;
  format_.byte_count = static_cast<uint16_t>(block.produced);
  format_.stamp_ms = info.stamp_ms;
  const uint64_t early_samples = uint64_t{info.early_ms} * format_.sample_rate / 1000;
  early_bytes_ = static_cast<uint16_t>(std::min<uint64_t>(early_samples * format_.block_align, format_.byte_count));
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

// Without what lies before the first picture: the device never catches up, so all later sound would be that much late.
ResultCode CZOADecoder::DeliverBlock() {
  AudioBlockFormat heard = format_;
  heard.byte_count -= early_bytes_;
  if (heard.byte_count == 0) return TQ_OK;
  const ResultCode result =
      owner_.Deliver(channel_, reinterpret_cast<const uint8_t*>(pcm_) + early_bytes_, heard.byte_count, &heard);
  held_ = result == TQ_ERR_NO_ROOM;
  return held_ ? TQ_ERR_AUDIO_OUT_FULL : result;
}

}  // namespace tessel
