// Keeps the last seconds of a live stream and, once the application asks, hands them and all that follows to it as a
// program stream, piece by piece.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>
#include <variant>
#include <vector>

#include "core/media/frame_info.h"
#include "core/media/media_info.h"
#include "core/media/stage_owner.h"
#include "splitter/mpeg2/program_stream_packer.h"

namespace tessel {

class PreRecorder {
 public:
  struct Frame {
    CodecId codec = kCodecNone;
    ByteSpan data;          // elementary, without a header in front; codec 1: with its picture headers
    uint32_t stamp_ms = 0;  // as it will be written
    std::variant<ParsedFrameInfo, AudioFrameInfo, PrivateFrameInfo> info;
  };

  PreRecorder(IStageOwner& owner, uint32_t channel) : owner_(owner), channel_(static_cast<int32_t>(channel)) {}
  ~PreRecorder() { SetPreRecordFlag(false, {}); }

  // TQ_ERR_ORDER from inside the pre-record callback: turning off waits for its end. A callback that is registered
  // already gets everything from the next key frame on.
  ResultCode SetPreRecordFlag(bool on, const _TQ_MEDIA_INFO_& info);
  // A callback was registered. Output begins with the first key frame at or behind the stamp; output under way goes on.
  ResultCode StartPreRecord(uint32_t start_stamp_ms);

  bool IsOn() const;
  // Copies the frame. The oldest ones make room for it.
  ResultCode Store(const Frame& frame);

 private:
  struct Node {
    Frame frame;
    std::unique_ptr<uint8_t[]> bytes;  // of frame.data
  };

  Node TakeOldest();
  void Drop(Node node);
  bool StartsWith(const Frame& frame) const;

  // On the recorder's own thread.
  void Run();
  void Output(const Frame& frame);
  void OutputVideo(const Frame& frame, const ParsedFrameInfo& info);
  void OutputAudio(const Frame& frame, const AudioFrameInfo& info);
  void OutputPrivate(const Frame& frame, const PrivateFrameInfo& info);
  bool SetUp(const Frame& frame, const ParsedFrameInfo& info);
  void Call(const TQ_RECORD_DATA_INFO& info);

  IStageOwner& owner_;
  const int32_t channel_;
  std::thread thread_;

  mutable std::mutex mutex_;  // guards what follows; only the callback slot's own is taken under it
  std::condition_variable changed_;
  bool on_ = false;
  std::deque<Node> nodes_;
  size_t stored_bytes_ = 0;
  Node last_key_;  // of a stream that refreshes in steps: the pictures that start it refer to this one
  std::optional<uint32_t> start_stamp_ms_;  // empty: nobody has asked for output yet
  bool started_ = false;

  // Of the thread alone.
  _TQ_MEDIA_INFO_ media_info_;
  ProgramStreamPacker packer_;
  PsMuxParam param_;
  bool set_up_ = false;
  std::vector<uint8_t> out_;
};

}  // namespace tessel
