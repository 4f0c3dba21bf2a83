#include "splitter/splitter_base.h"

#include <algorithm>

namespace tessel {

SplitterBase::SplitterBase(IStageOwner& owner, uint32_t channel, SystemFormat format)
    : owner_(owner), channel_(channel), format_(format) {}

ResultCode SplitterBase::ResetParser() {
  DropReady();
  started_ = false;
  return TQ_OK;
}

ResultCode SplitterBase::Close() {
  ResetParser();
  ClearStreamValues();
  SetDecryptKey(0, 0, nullptr);
  skip_flags_ = kInitialSkipFlags;
  std::fill(std::begin(connected_), std::end(connected_), kCodecNone);
  std::fill(std::begin(encryption_), std::end(encryption_), 0);
  video_ = {};
  audio_ = {};
  private_ = {};
  return SetPreRecordFlag(false, {});
}

ResultCode SplitterBase::ClearStreamValues() {
  video_zero_ms_.reset();
  second_zero_ms_.reset();
  audio_zero_ms_.reset();
  first_frame_number_.reset();
  next_frame_number_ = 0;
  jump_.reset();
  return TQ_OK;
}

ResultCode SplitterBase::SetSkipType(uint32_t type, bool on) {
  if (type > kSkipDamaged || type == 4) return TQ_ERR_NOT_SUPPORTED;
  if (type == kSkipNothing) {
    if (on) skip_flags_ = 0;
    return TQ_OK;
  }
  if (on) {
    skip_flags_ |= 1u << type;
  } else {
    skip_flags_ &= ~(1u << type);
  }
  return TQ_OK;
}

ResultCode SplitterBase::SetDecryptKey(uint32_t type, int32_t bits, const uint8_t* key) {
  if (type > 1 || (type == 1 && bits != 128)) return TQ_ERR_NOT_SUPPORTED;
  if (type == 1 && !key) return TQ_ERR_PARAM;
  std::lock_guard lock(key_mutex_);
  if (type == 0) {
    key_.reset();
  } else {
    std::copy_n(key, key_.emplace().size(), key_->begin());
  }
  return TQ_OK;
}

std::optional<DecryptKey> SplitterBase::Key() const {
  std::lock_guard lock(key_mutex_);
  return key_;
}

void SplitterBase::ReportEncryption(Pin pin, uint32_t type) {
  if (type == encryption_[pin]) return;
  PlayerCallbacks& callbacks = owner_.Callbacks();
  if (callbacks.encrypt_type_kind != 0 && (encryption_[pin] != 0 || type == 0)) return;
  // Without a function the change stays news for one that is registered later.
  if (!callbacks.encrypt_type.IsSet()) return;
  encryption_[pin] = type;
  const _TQ_ENCRYPT_INFO_ info{encryption_[kPinVideo], encryption_[kPinAudio], Key() ? 1u : 0u};
  callbacks.encrypt_type.Call(owner_.Handle(), [&](EncryptTypeCB function, void* user) {
    function(owner_.Handle(), &info, user, static_cast<int32_t>(channel_));
  });
}

bool SplitterBase::AcceptVideo(FrameType type, uint32_t absolute_ms, std::optional<uint32_t> own_number,
                               bool start_here) {
  if (!second_zero_ms_) second_zero_ms_ = absolute_ms;
  if (type == kFrameI || start_here) started_ = true;
  if (!started_) return false;

  if (!video_zero_ms_) video_zero_ms_ = absolute_ms - (jump_ ? jump_->stamp_ms : 0);
  video_.frame_type = type;
  video_.stamp_ms = absolute_ms - *video_zero_ms_;
  video_.second_stamp_ms = absolute_ms - *second_zero_ms_;
  video_.absolute_stamp_ms = absolute_ms;
  constexpr uint32_t kNear = 10;  // the index rounds otherwise
  if (jump_ && type == kFrameI && video_.stamp_ms - jump_->stamp_ms + kNear <= 2 * kNear) {
    next_frame_number_ = jump_->frame_number;
    jump_.reset();
  }
  if (own_number) {
    // After a jump into a stream of which nothing was seen yet, the player knows where this is.
    if (!first_frame_number_) first_frame_number_ = *own_number - next_frame_number_;
    video_.frame_number = *own_number - *first_frame_number_;
    video_.absolute_frame_number = *own_number;
  } else {
    video_.frame_number = video_.absolute_frame_number = next_frame_number_++;
  }
  return true;
}

bool SplitterBase::Plays(Pin pin) const {
  static constexpr SkipType kSkipOfPin[] = {kSkipVideo, kSkipAudio, kSkipPrivate};
  return !Skips(kSkipOfPin[pin]) && (started_ || (pin != kPinVideo && Skips(kSkipVideo)));
}

bool SplitterBase::AcceptAudio(uint32_t absolute_ms) {
  if (!Plays(kPinAudio)) return false;
  if (!audio_zero_ms_) {
    // Sound and pictures are compared with each other, so they count from one moment. Where their clocks have nothing
    // to do with each other, as in RTP, the first sound belongs to the picture it arrives with.
    constexpr int32_t kFarthest = 10000;
    const uint32_t picture_ms = video_zero_ms_.value_or(absolute_ms) + video_.stamp_ms;
    const int32_t distance = static_cast<int32_t>(absolute_ms - picture_ms);
    if (!video_zero_ms_) {
      audio_zero_ms_ = absolute_ms;
    } else if (format_ == kFormatRtp || distance < -kFarthest || distance > kFarthest) {
      audio_zero_ms_ = absolute_ms - video_.stamp_ms;
    } else if (static_cast<int32_t>(absolute_ms - *video_zero_ms_) >= 0) {
      audio_zero_ms_ = video_zero_ms_;
    } else {
      return false;
    }
  }
  audio_.stamp_ms = absolute_ms - *audio_zero_ms_;
  audio_.absolute_stamp_ms = absolute_ms;
  return true;
}

void SplitterBase::LoseTrack() {
  if (!Skips(kSkipDamaged)) return;
  started_ = false;
  DropReady();
}

void SplitterBase::SetVideoReady(CodecId codec, uint8_t* unit, uint32_t length) {
  if (codec != kCodecOwnH264) {
    WriteVideoFrameHeader(unit, video_.frame_type, codec, length - kVideoFrameHeaderSize);
  }
  if (video_.frame_type != kFrameI && video_.time.year != 0) {
    AdvanceSystemTime(static_cast<int32_t>(video_.stamp_ms - last_stamp_ms_), &video_.time);
  }
  last_stamp_ms_ = video_.stamp_ms;
  video_.further_pictures = video_.frame_type == kFramePB ? 1 : video_.frame_type == kFramePBB ? 2 : 0;
  ready_ = {kPinVideo, codec, unit, length};
}

UnitInfo SplitterBase::InfoOf(const Unit& unit) const {
  if (unit.pin == kPinVideo) return &video_;
  if (unit.pin == kPinAudio) return &audio_;
  return &private_;
}

void SplitterBase::TakeReady(ParsedFrame* frame) {
  Connect(ready_.pin, ready_.codec);  // a seek may come before the first delivery
  *frame = {ready_.data, ready_.length, InfoOf(ready_)};
  DropReady();
}

ResultCode SplitterBase::Connect(Pin pin, CodecId codec) {
  if (connected_[pin] == codec) return TQ_OK;
  const ResultCode result = owner_.ConnectPin(pin, codec);
  connected_[pin] = result == TQ_OK ? codec : kCodecNone;
  return result;
}

ResultCode SplitterBase::DeliverFrame() {
  const Unit unit = ready_;
  DropReady();
  if (unit.codec == kCodecNone || !Plays(unit.pin)) return TQ_OK;
  if (const ResultCode result = Connect(unit.pin, unit.codec); result != TQ_OK) return result;

  const ResultCode result = unit.pin == kPinVideo ? DeliverVideo(unit.data, unit.length)
                                                  : owner_.Deliver(unit.pin, unit.data, unit.length, InfoOf(unit));
  // Ends the frame for the private-data decoder, which then puts out its record. MP4 files have no private data.
  if (unit.pin == kPinVideo && format_ != kFormatMp4) owner_.Deliver(kPinPrivate, unit.data, 0, {});
  return result;
}

ResultCode SplitterBase::StorePreRecordFrame() {
  if (!HasReady() || !Plays(ready_.pin) || !pre_recorder_.IsOn()) return TQ_OK;
  const bool has_header = ready_.pin == kPinVideo && ready_.codec != kCodecOwnH264;
  PreRecorder::Frame frame;
  frame.codec = ready_.codec;
  frame.data = ByteSpan(ready_.data, ready_.length).subspan(has_header ? kVideoFrameHeaderSize : 0);
  if (ready_.pin == kPinVideo) {
    frame.info = video_;
    frame.stamp_ms = video_.stamp_ms;
  } else if (ready_.pin == kPinAudio) {
    frame.info = audio_;
    frame.stamp_ms = audio_.stamp_ms;
  } else {
    frame.info = private_;
    frame.stamp_ms = private_.stamp_ms;
  }
  // What was recorded elsewhere as MPEG-2 systems or RTP keeps the stamps of the device.
  if (format_ != kFormatOwn && format_ != kFormatMp4) frame.stamp_ms += video_zero_ms_.value_or(0);
  return pre_recorder_.Store(frame);
}

}  // namespace tessel
