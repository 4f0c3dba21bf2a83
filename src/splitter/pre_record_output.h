// Passes the frames of one recording to the application's pre-record callback as a program stream: first the media
// header, then one block for each picture, sound frame and private unit.
#pragma once

#include <atomic>
#include <cstdint>
#include <optional>
#include <variant>
#include <vector>

#include "base/media/frame_info.h"
#include "base/media/media_info.h"
#include "base/media/stage_owner.h"
#include "splitter/mpeg2/program_stream_packer.h"

namespace tessel {

struct PreRecordFrame {
  CodecId codec = kCodecNone;
  ByteSpan data;                       // elementary stream data, which includes the picture headers of legacy H.264
  uint32_t stamp_ms = 0;               // the stamp that is written into the recording
  std::optional<uint32_t> number;      // written into the recording; if empty, the pictures are counted
  std::optional<uint32_t> b_pictures;  // how many follow each P picture of legacy H.264; empty if not yet known
  AudioTrackInfo sound;                // describes the stream's sound, even if this frame is a picture
  std::variant<ParsedFrameInfo, AudioFrameInfo, PrivateFrameInfo> info;
};

class PreRecordOutput {
 public:
  // `number` identifies this recording, and `current` the one that the application's callback now belongs to. Once they
  // differ, nothing more is passed on.
  PreRecordOutput(IStageOwner& owner, uint32_t channel, uint32_t number, const std::atomic<uint32_t>& current)
      : owner_(owner), channel_(static_cast<int32_t>(channel)), number_(number), current_(current) {}

  uint32_t number() const { return number_; }

  // Passes on one frame. The first one must be a key frame.
  void Put(const PreRecordFrame& frame);

 private:
  enum RecordKind : uint32_t { kRecordHeader = 1, kRecordVideo = 2, kRecordAudio = 3, kRecordPrivate = 4 };

  void PutHeader(CodecId video_codec);
  void PutVideo(const PreRecordFrame& frame, const ParsedFrameInfo& info);
  void PutPicture(CodecId codec, PsMuxFrame picture, uint32_t number);
  void PutWhole(RecordKind kind, ByteSpan data, uint32_t stamp_ms);
  void Describe(const PreRecordFrame& frame, const ParsedFrameInfo& key);
  void Call(TQ_RECORD_DATA_INFO info, ByteSpan bytes);

  IStageOwner& owner_;
  const int32_t channel_;
  const uint32_t number_;
  const std::atomic<uint32_t>& current_;

  AudioTrackInfo sound_;  // the last known description of the sound
  bool header_sent_ = false;
  uint32_t pictures_ = 0;
  PsMuxContext packer_;
  std::vector<uint8_t> out_;
};

}  // namespace tessel
