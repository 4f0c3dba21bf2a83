// Runs a decoder in the same way as the video front end: creates it from the parameter sets of a unit, and offers each
// unit until it is accepted. Every callback is recorded.
#pragma once

#include <array>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <vector>

#include "codec/hevc/hevc_streams.h"
#include "codec/hevc/hevcdec.h"
#include "codec/hevc/nal.h"

namespace tessel {

inline ByteSpan FindUnit(const Bytes& access_unit, uint32_t type) {
  ByteSpan rest = access_unit;
  for (ByteSpan unit; !(unit = HEVCDEC_FindNalUnit(rest)).empty();) {
    if (HevcNalType(unit[0]) == type) return unit;
  }
  return {};
}

class HevcSession {
 public:
  struct Outcome {
    size_t unit = 0;
    CodecResult result = 0;
    bool repeated = false;
    Bytes picture;
  };

  // Creates a decoder for a stream. `key_unit` contains its parameter sets.
  HevcSession(const Bytes& key_unit, int threads) {
    HevcSpsParams params;
    HevcSpsInfo info{.params = &params};
    const ByteSpan sps = FindUnit(key_unit, kHevcSps);
    if (HEVCDEC_GetSpsInfo(sps.data(), static_cast<int32_t>(sps.size()), &info) != CODEC_OK) return;
    stream_info_ = {params.ref_count, params.high_bit_depth, params.log2_ctb_size};
    param_ = {info.width, info.height, &stream_info_, pointers_.data(), sizes_.data(), threads};
    if (HEVCDEC_GetMemSize(&param_) != CODEC_OK) return;
    for (size_t i = 0; i < sizes_.size(); ++i) {
      if (sizes_[i] == 0) continue;
      blocks_.emplace_back(sizes_[i], uint8_t{0xC9});
      pointers_[i] = blocks_.back().data();
    }
    slots_.resize(static_cast<size_t>(threads) + kHevcReadyUnits + 2);
    for (Slot& slot : slots_) slot.memory.resize(PictureBytes() + 64);
    if (HEVCDEC_Create(&param_, &handle_) != CODEC_OK) return;
    HEVCDEC_SetOutputCallback(handle_, OnPicture, this);
  }
  ~HevcSession() { HEVCDEC_Destroy(handle_); }

  HevcDecHandle* Handle() { return handle_; }
  size_t PictureBytes() const {
    return size_t{1} * param_.width * param_.height * (stream_info_.high_bit_depth ? 2 : 1) * 3 / 2;
  }

  // Offers the unit until it is accepted, its callback has run, or the decoder has been reset.
  void Decode(const Bytes& unit) {
    Slot& slot = slots_[offered_ % slots_.size()];
    slot.number = offered_++;
    slot.unit = unit;
    const size_t luma = PictureBytes() * 2 / 3;
    uint8_t* y = Align(slot.memory.data());
    slot.planes[0] = {y, Align(y + luma), Align(Align(y + luma) + luma / 4)};
    slot.input = slot.unit.data();
    slot.input_length = static_cast<uint32_t>(slot.unit.size());
    slot.frame_record = &slot.report;
    slot.output_format = output_format;
    for (size_t seen = Count(); HEVCDEC_Decode(handle_, &slot) == CODEC_BUSY && !stopped && Count() <= slot.number;) {
      WaitForCount(++seen);
    }
    slot.unit.assign(slot.unit.size(), 0xEE);  // the decoder must not need the bytes any more
  }

  std::vector<Outcome> Outcomes() {
    const std::lock_guard lock(mutex_);
    return outcomes_;
  }
  size_t Count() {
    const std::lock_guard lock(mutex_);
    return outcomes_.size();
  }
  // Waits up to a minute for `count` callbacks, or until the decoder has been reset, without calling HEVCDEC_Flush.
  // Returns whether there have been exactly `count`.
  bool WaitForCount(size_t count) {
    std::unique_lock lock(mutex_);
    changed_.wait_for(lock, std::chrono::minutes(1), [&] { return outcomes_.size() >= count || stopped; });
    return outcomes_.size() == count;
  }

  bool keep_pictures = true;
  uint32_t output_format = 0;
  size_t stop_at = SIZE_MAX;  // number of the unit in whose callback HEVCDEC_Reset is called
  std::atomic<bool> stopped = false;

 private:
  struct Slot : VideoDecIo {
    HevcPictureReport report;
    Bytes unit;
    Bytes memory;
    size_t number = 0;
  };
  static uint8_t* Align(uint8_t* at) { return at + (-reinterpret_cast<uintptr_t>(at) & 15); }

  static void OnPicture(CodecResult result, VideoDecIo* io, HevcDecHandle* handle, int32_t, void* user) {
    HevcSession& self = *static_cast<HevcSession*>(user);
    const Slot& slot = *static_cast<Slot*>(io);
    Outcome outcome{slot.number, result, slot.report.repeated, {}};
    if (result == CODEC_OK && self.keep_pictures) {
      const size_t luma = size_t{1} * io->out_width * io->out_height;
      const auto add = [&](const uint8_t* plane, size_t size) {
        outcome.picture.insert(outcome.picture.end(), plane, plane + size);
      };
      add(io->planes[0].y, luma);
      add(io->planes[0].cb, io->output_format ? luma / 2 : luma / 4);
      if (!io->output_format) add(io->planes[0].cr, luma / 4);
    }
    const std::lock_guard lock(self.mutex_);
    if (outcome.unit == self.stop_at) {
      HEVCDEC_Reset(handle);
      self.stopped = true;
    }
    self.outcomes_.push_back(std::move(outcome));
    self.changed_.notify_all();
  }

  HevcStreamInfo stream_info_;
  HevcDecParam param_;
  std::array<uint8_t*, kHevcBlockCount> pointers_{};
  std::array<uint32_t, kHevcBlockCount> sizes_{};
  std::deque<Bytes> blocks_;
  HevcDecHandle* handle_ = nullptr;
  std::vector<Slot> slots_;  // used in rotation
  size_t offered_ = 0;
  std::mutex mutex_;
  std::condition_variable changed_;
  std::vector<Outcome> outcomes_;
};

}  // namespace tessel
