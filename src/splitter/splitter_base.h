// What all splitters share. A container's class parses: it finds a payload, fills video_, audio_ or private_ and makes
// the unit ready. Settings, the start at a key frame, stamps, frame numbers, delivery and pre-record happen here.
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <optional>

#include "core/media/splitter.h"
#include "core/media/stage_owner.h"
#include "splitter/payload_decryption.h"
#include "splitter/pre_recorder.h"

namespace tessel {

class SplitterBase : public ISplitter {
 public:
  SplitterBase(IStageOwner& owner, uint32_t channel, SystemFormat format);

  // Whoever overrides one of the first three calls the base's too.
  ResultCode ResetParser() override;
  ResultCode Close() override;
  ResultCode ClearStreamValues() override;
  ResultCode DeliverFrame() override;
  ResultCode EndOfData() override { return TQ_OK; }
  void SetNextFrame(uint32_t number, uint32_t stamp_ms) override { jump_ = {number, stamp_ms}; }

  // Settings come from any thread and take effect at the next unit.
  ResultCode SetSkipType(uint32_t type, bool on) override;
  ResultCode SetDecryptKey(uint32_t type, int32_t bits, const uint8_t* key) override;

  ResultCode StorePreRecordFrame() override;
  ResultCode SetPreRecordFlag(bool on, const _TQ_MEDIA_INFO_& info) override {
    return pre_recorder_.SetPreRecordFlag(on, info);
  }
  ResultCode StartPreRecord(uint32_t start_stamp_ms) override { return pre_recorder_.StartPreRecord(start_stamp_ms); }

 protected:
  bool Skips(SkipType type) const { return (skip_flags_ & 1u << type) != 0; }
  std::optional<DecryptKey> Key() const;

  // Tells the application when the encryption of the pin's units changes. Call it for every unit, before decrypting.
  void ReportEncryption(Pin pin, uint32_t type);

  // Counts a video frame in and fills the stamps, number and type of video_. False until the stream's first key frame:
  // the frame is then dropped. `start_here` starts without one, for streams that refresh in steps. `own_number` is
  // the container's number of the frame; without one the frames are counted.
  bool AcceptVideo(FrameType type, uint32_t absolute_ms, std::optional<uint32_t> own_number = {},
                   bool start_here = false);
  // Fills the stamps of audio_. False when sound doesn't play, and for what belongs before the first picture.
  bool AcceptAudio(uint32_t absolute_ms);
  // Stamp and own number of the first video frame since the start or the last ClearStreamValues.
  std::optional<uint32_t> FirstStampMs() const { return video_zero_ms_; }
  std::optional<uint32_t> FirstFrameNumber() const { return first_frame_number_; }

  // Whether units of the pin are delivered now: the kind is not skipped, and the stream has started. What comes beside
  // skipped pictures waits for none.
  bool Plays(Pin pin) const;
  bool started() const { return started_; }
  // For streams that have no video at all: their sound needs no key frame to wait for.
  void StartWithoutVideo() { started_ = true; }
  // After damage: unless the application wants damaged data, the stream waits for its next key frame.
  void LoseTrack();

  // Make the unit ready, in place of one that nobody took. Its bytes must stay until the next input.
  // A video unit begins with kVideoFrameHeaderSize free bytes, which are filled here; with codec 1 it begins with its
  // own picture header. Set video_.time for key frames only: other frames go on from the frame before.
  void SetVideoReady(CodecId codec, uint8_t* unit, uint32_t length);
  void SetAudioReady(CodecId codec, const uint8_t* data, uint32_t length) { ready_ = {kPinAudio, codec, data, length}; }
  void SetPrivateReady(const uint8_t* data, uint32_t length) { ready_ = {kPinPrivate, kCodecPrivate, data, length}; }

  void DropReady() { ready_ = {}; }
  bool HasReady() const { return ready_.codec != kCodecNone; }
  bool HasReady(Pin pin) const { return HasReady() && ready_.pin == pin; }
  // Hands the ready unit, video or private data, to the caller of ParseFrame.
  void TakeReady(ParsedFrame* frame);

  // The last step of a video frame's delivery, for containers that put something in front of it.
  virtual ResultCode DeliverVideo(const uint8_t* data, uint32_t length) {
    return owner_.Deliver(kPinVideo, data, length, &video_);
  }

  IStageOwner& owner_;
  const uint32_t channel_;
  const SystemFormat format_;

  // The records of the units. Fields that a container does not fill keep their values from unit to unit.
  ParsedFrameInfo video_;
  AudioFrameInfo audio_;
  PrivateFrameInfo private_;

 private:
  struct Unit {
    Pin pin = kPinVideo;
    CodecId codec = kCodecNone;  // none: nothing is ready
    const uint8_t* data = nullptr;
    uint32_t length = 0;
  };
  static constexpr uint32_t kInitialSkipFlags = 1u << kSkipDamaged;

  UnitInfo InfoOf(const Unit& unit) const;
  ResultCode Connect(Pin pin, CodecId codec);

  std::atomic<uint32_t> skip_flags_{kInitialSkipFlags};  // bit n: skip type n
  mutable std::mutex key_mutex_;                         // a leaf; guards key_
  std::optional<DecryptKey> key_;

  Unit ready_;
  bool started_ = false;
  CodecId connected_[3] = {};    // by pin; none: not connected by this splitter
  uint32_t encryption_[2] = {};  // last reported, by pin

  std::optional<uint32_t> video_zero_ms_;   // first frame after the start
  std::optional<uint32_t> second_zero_ms_;  // first frame seen at all
  std::optional<uint32_t> audio_zero_ms_;
  std::optional<uint32_t> first_frame_number_;
  uint32_t next_frame_number_ = 0;
  struct Jump {
    uint32_t frame_number = 0;
    uint32_t stamp_ms = 0;
  };
  std::optional<Jump> jump_;  // until its key frame comes; a frame from before it may still be under assembly
  uint32_t last_stamp_ms_ = 0;

  PreRecorder pre_recorder_{owner_, channel_};
};

}  // namespace tessel
