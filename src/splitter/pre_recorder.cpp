#include "splitter/pre_recorder.h"

#include <algorithm>
#include <new>

#include "core/bytes/annex_b.h"
#include "core/media/media_header.h"
#include "core/media/ts_tables.h"
#include "core/os/port_lock.h"
#include "core/os/thread.h"
#include "splitter/mpeg2/stream_types.h"
#include "splitter/private_data.h"

namespace tessel {
namespace {

constexpr size_t kMaxNodes = 200;
constexpr size_t kMaxBytes = 64u << 20;  // two of the largest frames

// The number stands in front of a start code. Players that don't skip it by its length take a small one for a part of
// that; readers of the maker's streams count from the first number that they see.
constexpr uint32_t kFirstNumber = 0x10000;

enum RecordKind : uint32_t { kRecordHeader = 1, kRecordVideo = 2, kRecordAudio = 3, kRecordPrivate = 4 };

bool IsLayered(const ParsedFrameInfo& info) { return (info.stream_flags & kFlagLayered) != 0; }

// Where the next packet of its own begins: the start code of the next NAL unit that gets one.
size_t NextPiece(CodecId codec, ByteSpan picture, size_t from) {
  if (codec != kCodecH264 && codec != kCodecH265 && codec != kCodecSvac) return picture.size();
  for (size_t nal = FindNal(picture, from); nal < picture.size(); nal = FindNal(picture, nal)) {
    const uint32_t type = AvcNalType(picture[nal]);
    if (codec == kCodecH264 && type != 1 && (type < 5 || type > 9)) continue;
    const size_t start = nal - 3;
    return start > from && picture[start - 1] == 0 ? start - 1 : start;
  }
  return picture.size();
}

// The pictures of a codec-1 unit follow each other, each behind a header that tells its length.
ByteSpan NextPicture(ByteSpan* unit, uint32_t pictures_left) {
  size_t size = unit->size();
  if (pictures_left > 1 && size > kVideoFrameHeaderSize) {
    size = std::min<uint64_t>(size, uint64_t{LoadLe32(unit->data() + 16)} + kVideoFrameHeaderSize);
  }
  const ByteSpan picture = unit->first(size);
  *unit = unit->subspan(size);
  return picture;
}

}  // namespace

ResultCode PreRecorder::SetPreRecordFlag(bool on, const _TQ_MEDIA_INFO_& info) {
  std::unique_lock lock(mutex_);
  if (on == on_) return TQ_OK;
  if (on) {
    media_info_ = info;
    thread_ = SYS_CreateThread("pre-record", [this] { Run(); });
    if (!thread_.joinable()) return TQ_ERR_ALLOC;
    if (owner_.Callbacks().pre_record.IsSet()) start_stamp_ms_ = 0;
    on_ = true;
    return TQ_OK;
  }
  if (thread_.get_id() == std::this_thread::get_id()) return TQ_ERR_ORDER;
  on_ = false;
  lock.unlock();
  changed_.notify_all();
  {
    PortLock::Waits lends;  // the callback may be waiting for a port
    thread_.join();
  }
  nodes_.clear();
  stored_bytes_ = 0;
  last_key_ = {};
  start_stamp_ms_.reset();
  started_ = false;
  packer_ = {};
  param_ = {};
  set_up_ = false;
  out_ = {};
  return TQ_OK;
}

ResultCode PreRecorder::StartPreRecord(uint32_t start_stamp_ms) {
  {
    std::lock_guard lock(mutex_);
    if (!on_) return TQ_ERR_ORDER;
    if (!started_) start_stamp_ms_ = start_stamp_ms;
  }
  changed_.notify_all();
  return TQ_OK;
}

bool PreRecorder::IsOn() const {
  std::lock_guard lock(mutex_);
  return on_;
}

ResultCode PreRecorder::Store(const Frame& frame) {
  Node node{frame, std::unique_ptr<uint8_t[]>(new (std::nothrow) uint8_t[frame.data.size()])};
  if (!node.bytes) return TQ_ERR_ALLOC;
  std::copy(frame.data.begin(), frame.data.end(), node.bytes.get());
  node.frame.data = {node.bytes.get(), frame.data.size()};
  {
    std::lock_guard lock(mutex_);
    if (!on_) return TQ_OK;
    if (!owner_.Callbacks().pre_record.IsSet()) {
      started_ = false;
      start_stamp_ms_.reset();
    }
    while (nodes_.size() >= kMaxNodes || (!nodes_.empty() && stored_bytes_ + frame.data.size() > kMaxBytes)) {
      Drop(TakeOldest());
    }
    try {
      nodes_.push_back(std::move(node));
    } catch (const std::bad_alloc&) {
      return TQ_ERR_ALLOC;
    }
    stored_bytes_ += frame.data.size();
  }
  changed_.notify_all();
  return TQ_OK;
}

PreRecorder::Node PreRecorder::TakeOldest() {
  Node node = std::move(nodes_.front());
  nodes_.pop_front();
  stored_bytes_ -= node.frame.data.size();
  return node;
}

void PreRecorder::Drop(Node node) {
  const auto* info = std::get_if<ParsedFrameInfo>(&node.frame.info);
  if (info && info->frame_type == kFrameI && IsLayered(*info)) last_key_ = std::move(node);
}

bool PreRecorder::StartsWith(const Frame& frame) const {
  const auto* info = std::get_if<ParsedFrameInfo>(&frame.info);
  if (!info || static_cast<int32_t>(info->stamp_ms - *start_stamp_ms_) < 0) return false;
  constexpr uint32_t kRefresh = 3;  // a picture that refers to the last key frame alone
  return info->frame_type == kFrameI || (IsLayered(*info) && info->picture_kind == kRefresh && last_key_.bytes);
}

void PreRecorder::Run() {
  while (true) {
    Node node, reference;
    {
      std::unique_lock lock(mutex_);
      changed_.wait(
          lock, [&] { return !on_ || (!nodes_.empty() && start_stamp_ms_ && owner_.Callbacks().pre_record.IsSet()); });
      if (!on_) return;
      node = TakeOldest();
      if (!started_ && !StartsWith(node.frame)) {
        Drop(std::move(node));
        continue;
      }
      if (!started_ && std::get<ParsedFrameInfo>(node.frame.info).frame_type != kFrameI)
        reference = std::move(last_key_);
      started_ = true;
    }
    try {
      if (reference.bytes) Output(reference.frame);
      Output(node.frame);
    } catch (const std::bad_alloc&) {  // costs this frame
    }
  }
}

void PreRecorder::Output(const Frame& frame) {
  out_.clear();
  if (const auto* video = std::get_if<ParsedFrameInfo>(&frame.info)) return OutputVideo(frame, *video);
  if (!set_up_) return;
  if (const auto* audio = std::get_if<AudioFrameInfo>(&frame.info)) return OutputAudio(frame, *audio);
  OutputPrivate(frame, std::get<PrivateFrameInfo>(frame.info));
}

// The first picture tells what the stream map says of the video; the map is written again with every key frame.
bool PreRecorder::SetUp(const Frame& frame, const ParsedFrameInfo& info) {
  param_.video_type = CodecIdToStreamType(frame.codec);
  if (param_.video_type == 0) return false;
  const AudioTrackInfo& audio = media_info_.audio[0];
  param_.audio_type = CodecIdToStreamType(audio.codec);
  param_.private_type = CodecIdToStreamType(kCodecPrivate);
  param_.descriptors = kWriteTime | kWriteVideo | kWriteAudio | kWriteRegion;
  param_.video.mark = 0x5451;  // "TQ"
  param_.video.date = {.year = 2013, .month = 11, .day = 21};
  param_.video.frame_period_90k = info.frame_rate < 0.0625f ? 3600 : static_cast<uint32_t>(90000 / info.frame_rate);
  param_.audio.channels = audio.channels;
  param_.audio.sample_rate = audio.sample_rate;
  param_.audio.bit_rate = audio.bit_rate;

  MediaHeader header{.system_format = kFormatProgramStream, .video_codec = frame.codec, .audio_codec = audio.codec};
  if (audio.codec >= kCodecG7221Old1 && audio.codec <= kCodecG7221Old3) header.audio_codec = kCodecG7221;
  header.channels = audio.channels;
  header.bits_per_sample = audio.bits_per_sample;
  header.sample_rate = audio.sample_rate;
  header.bit_rate = audio.bit_rate;
  const auto bytes = WriteMediaHeader(header);
  Call({.kind = kRecordHeader, .data_size = static_cast<uint32_t>(bytes.size()), .data = bytes.data(), .time = {}});
  return true;
}

void PreRecorder::OutputVideo(const Frame& frame, const ParsedFrameInfo& info) {
  if (!set_up_) set_up_ = SetUp(frame, info);
  if (!set_up_) return;

  const uint32_t pictures = 1 + info.further_pictures;
  ByteSpan unit = frame.data;
  for (uint32_t i = 0; i < pictures && !unit.empty(); ++i) {
    const ByteSpan picture = NextPicture(&unit, pictures - i);
    PsMuxFrame piece;
    piece.kind = i > 0 || info.frame_type == kFrameB ? PsMuxKind::kVideoB
                 : info.frame_type == kFrameI        ? PsMuxKind::kVideoKey
                                                     : PsMuxKind::kVideoP;
    piece.system_header = piece.kind == PsMuxKind::kVideoKey;
    if (piece.system_header) {
      param_.video.width = param_.region.width = info.width;
      param_.video.height = param_.region.height = info.height;
      param_.video.interlaced = info.interlaced;
      param_.video.b_pictures = info.further_pictures;
      packer_.SetParam(param_);
    }
    // The P picture of a unit comes first and is shown last.
    const uint32_t place = i == 0 ? info.further_pictures : i - 1;
    piece.clock_45k = piece.stamp_45k = (frame.stamp_ms + place * info.frame_interval_ms) * 45;
    piece.frame_number = kFirstNumber + info.frame_number + i;
    piece.mark = kMakerMark;
    piece.time = info.time;

    out_.clear();
    for (size_t start = 0; start < picture.size();) {
      const size_t end = NextPiece(frame.codec, picture, start + 4);
      piece.data = picture.subspan(start, end - start);
      piece.first_piece = start == 0;
      piece.last_piece = end == picture.size();
      packer_.PackFrame(piece, &out_);
      start = end;
    }
    Call({kRecordVideo, piece.stamp_45k, info.frame_number + i, static_cast<uint32_t>(out_.size()), out_.data(),
          info.time});
  }
}

void PreRecorder::OutputAudio(const Frame& frame, const AudioFrameInfo& info) {
  // The media information may not have known the sound yet; the next map says it.
  const uint8_t type = CodecIdToStreamType(frame.codec);
  if (type == 0) return;
  if (type != param_.audio_type) {
    param_.audio_type = type;
    param_.audio.channels = info.channels;
    param_.audio.sample_rate = info.sample_rate;
    param_.audio.bit_rate = info.bit_rate;
  }
  PsMuxFrame piece;
  piece.kind = PsMuxKind::kAudio;
  piece.clock_45k = piece.stamp_45k = frame.stamp_ms * 45;
  piece.data = frame.data;
  packer_.PackFrame(piece, &out_);
  Call({kRecordAudio, piece.stamp_45k, 0, static_cast<uint32_t>(out_.size()), out_.data(), {}});
}

void PreRecorder::OutputPrivate(const Frame& frame, const PrivateFrameInfo& info) {
  std::vector<uint8_t> packet;
  const auto add16 = [&packet](uint32_t value) {
    packet.push_back(static_cast<uint8_t>(value >> 8));
    packet.push_back(static_cast<uint8_t>(value));
  };
  const uint32_t size = static_cast<uint32_t>(frame.data.size());
  add16(info.sub_type);
  switch (info.sub_type) {
    case kPrivateAnalysis3:
    case kPrivateAnalysis4:
    case kPrivateAnalysis5:
      add16((size + 8) / 4);
      add16(info.qualifier);
      packet.push_back(0x80);
      add16(info.value >> 16);
      packet.push_back(0xFF);
      add16(info.value);
      break;
    case kPrivateOemText:
      add16((size + 8) / 4);
      add16(0);  // its text is clear now
      packet.push_back(0x80);
      packet.insert(packet.end(), 5, 0xFF);
      break;
    case kPrivateBitmap:
      add16(size / 4);
      break;
    default:
      return;  // other kinds are not recorded
  }
  packet.insert(packet.end(), frame.data.begin(), frame.data.end());

  PsMuxFrame piece;
  piece.kind = PsMuxKind::kPrivate;
  piece.clock_45k = piece.stamp_45k = frame.stamp_ms * 45;
  piece.data = packet;
  packer_.PackFrame(piece, &out_);
  Call({kRecordPrivate, piece.stamp_45k, 0, static_cast<uint32_t>(out_.size()), out_.data(), {}});
}

void PreRecorder::Call(const TQ_RECORD_DATA_INFO& info) {
  owner_.Callbacks().pre_record.Call(
      owner_.Handle(), [&](PreRecordCB function, void* user) { function(owner_.Handle(), &info, user, channel_); });
}

}  // namespace tessel
