#include "render/audio_play.h"

namespace tessel {
namespace {

constexpr uint32_t kBlocks = 15;

}  // namespace

CAudioPlay::CAudioPlay(IStageOwner& owner, uint32_t) : owner_(owner), blocks_(kBlocks) {}

CAudioPlay::~CAudioPlay() {
  if (output_) DN_DestroyHandle(&output_);
}

ResultCode CAudioPlay::InputData(const uint8_t* data, uint32_t size, const UnitInfo& info) {
  const auto* const format = InfoAs<AudioBlockFormat>(info);
  if (!data || size == 0 || !format) return TQ_ERR_PARAM;
  std::lock_guard lock(mutex_);
  if (format_refused_) return TQ_ERR_AUDIO_DEVICE;
  // While blocks of an old format wait, a new one has to wait for its turn.
  if (blocks_.GetUsedCount() == 0 && !IsOpenFor(*format)) {
    if (const ResultCode result = OpenAudioDevice(*format); result != TQ_OK) return result;
  }
  if (!output_on_) return TQ_OK;
  const ResultCode result = blocks_.PutAudio(data, size, *format);
  if (playing_ && (feed_on_input_ || !synced_)) {
    while (blocks_.GetUsedCount() != 0 && HandOn() == TQ_OK) {
    }
  }
  // Nobody takes blocks during a pause: a full queue must not hold up the pictures.
  return result == TQ_ERR_NO_ROOM && !playing_ ? TQ_OK : result;
}

bool CAudioPlay::IsOpenFor(const AudioBlockFormat& format) const {
  return output_ && !reopen_ && format.channels == open_format_.channels &&
         format.sample_rate == open_format_.sample_rate && format.bytes_per_second == open_format_.bytes_per_second;
}

ResultCode CAudioPlay::OpenAudioDevice(const AudioBlockFormat& format) {
  if (output_) DN_DestroyHandle(&output_);
  output_ = nullptr;
  const ResultCode result = OpenOutput(format);
  if (result != TQ_OK && output_) {
    DN_DestroyHandle(&output_);
    output_ = nullptr;
  }
  open_format_ = format;
  reopen_ = false;
  return result;
}

ResultCode CAudioPlay::OpenOutput(const AudioBlockFormat& format) {
  if (engine_ < 1 || engine_ > 4) return TQ_ERR_PARAM;
  if (DN_CreateHandle(&output_, 0, static_cast<int>(engine_ - 1)) != 0 || !output_) return TQ_ERR_ALLOC;
  uint32_t first = 0, second = 0;
  if (DN_QueryDevice(&output_, &first, &second) != 0 || second == 0) return TQ_ERR_AUDIO_DEVICE;
  const WaveFormat wave = {.format_tag = format.format_tag,
                           .channels = format.channels,
                           .samples_per_second = format.sample_rate,
                           .bytes_per_second = format.bytes_per_second,
                           .block_align = format.block_align,
                           .bits_per_sample = format.bits_per_sample};
  const uint32_t refusal = DN_SetParam(output_, &wave, 0);
  format_refused_ = refusal == DN_ERR_FORMAT;
  const bool ready = refusal == 0 && (!playing_ || DN_Play(output_) == 0) && DN_SetVolume(output_, volume_) == 0 &&
                     DN_AdjustWaveAudio(output_, level_) == 0;
  return ready ? TQ_OK : TQ_ERR_AUDIO_DEVICE;
}

ResultCode CAudioPlay::DisplayFrame(uint32_t) {
  std::lock_guard lock(mutex_);
  return HandOn();
}

ResultCode CAudioPlay::HandOn() {
  const FrameNode* const block = blocks_.GetReadNode();
  if (!block) return TQ_OK;
  if (!IsOpenFor(block->audio)) OpenAudioDevice(block->audio);
  const bool refused = output_ && DN_InputData(output_, block->data(), block->size()) != 0;
  if (!refused || !keep_refused_) Pop();  // without an output, sound is lost but never in the way
  return refused ? TQ_ERR_AUDIO_DEVICE : TQ_OK;
}

void CAudioPlay::Pop() {
  blocks_.PopReadNode();
  owner_.PlayerBell().Ring();
}

ResultCode CAudioPlay::PumpOutput() {
  std::lock_guard lock(mutex_);
  if (blocks_.GetUsedCount() == 0) return TQ_OK;
  HandOn();
  return TQ_ERR_END_OF_DATA;
}

void CAudioPlay::PopFrame() {
  std::lock_guard lock(mutex_);
  if (blocks_.GetReadNode()) Pop();
}

ResultCode CAudioPlay::GetQueueCounts(uint32_t* used, uint32_t* free) {
  std::lock_guard lock(mutex_);
  if (!used || !free) return TQ_ERR_PARAM;
  *used = blocks_.GetUsedCount();
  *free = blocks_.GetFreeCount();
  return TQ_OK;
}

ResultCode CAudioPlay::GetNextFrameStamp(uint32_t* stamp_ms) {
  std::lock_guard lock(mutex_);
  const FrameNode* const block = blocks_.GetReadNode();
  if (!block) return TQ_ERR_NO_ROOM;
  *stamp_ms = block->audio.stamp_ms;
  return TQ_OK;
}

ResultCode CAudioPlay::SetBufferValue(_TQ_BUFFER_ kind, uint32_t) {
  return kind == kBufferAudio ? TQ_OK : TQ_ERR_PARAM;  // the queue has the length that the pacing counts on
}

ResultCode CAudioPlay::GetBufferValue(_TQ_BUFFER_ kind, uint32_t* value) {
  if (!value || (kind != kBufferAudio && kind != kBufferAudioRemain)) return TQ_ERR_PARAM;
  std::lock_guard lock(mutex_);
  *value = kind == kBufferAudio ? blocks_.GetCapacity() : blocks_.GetUsedCount();
  return TQ_OK;
}

ResultCode CAudioPlay::ResetBuffer(_TQ_BUFFER_ kind) {
  if (kind != kBufferAudio) return TQ_ERR_PARAM;
  std::lock_guard lock(mutex_);
  blocks_.Reset();
  reopen_ = reopen_ || !playing_;  // a paused output still holds some of the old sound
  return TQ_OK;
}

ResultCode CAudioPlay::Reset() {
  std::lock_guard lock(mutex_);
  blocks_.Reset();
  format_refused_ = false;
  return TQ_OK;
}

ResultCode CAudioPlay::SetStreamTimeMode(uint32_t mode) {
  if (static_cast<int32_t>(mode) > 1) return TQ_ERR_PARAM;
  std::lock_guard lock(mutex_);
  keep_refused_ = mode != 0;
  return TQ_OK;
}

ResultCode CAudioPlay::SetDisplayMode(uint32_t mode) {
  std::lock_guard lock(mutex_);
  feed_on_input_ = mode == 1;
  return TQ_OK;
}

ResultCode CAudioPlay::SetSyncGroup(uint32_t group) {
  std::lock_guard lock(mutex_);
  synced_ = group != 0;
  return TQ_OK;
}

ResultCode CAudioPlay::SetAudioEngine(uint32_t engine) {
  std::lock_guard lock(mutex_);
  if (output_) return TQ_ERR_ORDER;
  engine_ = engine;
  return TQ_OK;
}

ResultCode CAudioPlay::SetVolume(uint16_t volume) {
  std::lock_guard lock(mutex_);
  volume_ = volume;
  return output_ && DN_SetVolume(output_, volume) == 0 ? TQ_OK : TQ_ERR_ORDER;
}

ResultCode CAudioPlay::GetVolume(uint16_t* volume) {
  std::lock_guard lock(mutex_);
  return output_ && DN_GetVolume(output_, volume) == 0 ? TQ_OK : TQ_ERR_ORDER;
}

ResultCode CAudioPlay::AdjustWaveAudio(int32_t level) {
  std::lock_guard lock(mutex_);
  level_ = level;
  if (output_) DN_AdjustWaveAudio(output_, level);
  return TQ_OK;
}

ResultCode CAudioPlay::EnableSound(bool on) {
  std::lock_guard lock(mutex_);
  playing_ = on;
  if (!output_) return TQ_ERR_ORDER;
  return (on ? DN_Play(output_) : DN_Stop(output_)) == 0 ? TQ_OK : TQ_ERR_AUDIO_DEVICE;
}

ResultCode CAudioPlay::EnableAudioOutput(bool on) {
  std::lock_guard lock(mutex_);
  reopen_ = reopen_ || (on && !output_on_);
  output_on_ = on;
  return TQ_OK;
}

}  // namespace tessel
