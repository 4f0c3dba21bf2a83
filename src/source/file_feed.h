// Feeds a recorded file to the splitter, from any place on. One class for files that are read here and handed on as
// bytes, one for MP4, whose splitter reads the file itself.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "core/media/source.h"
#include "core/media/stage_owner.h"
#include "core/os/file.h"
#include "source/index/index_source.h"
#include "source/pump_step.h"

namespace tessel {

using SharedKeyFrames = std::shared_ptr<const CKeyFrameList>;

// Used by whoever holds the pump's turn; Progress by anybody.
class FileFeed {
 public:
  virtual ~FileFeed() = default;

  virtual ResultCode Step() = 0;  // see ISource::ReadData
  virtual ResultCode Fetch(SourceFetchRequest* request) = 0;
  virtual void Reset() {}  // drops what was read ahead

  virtual ResultCode MoveTo(const KeyFrameEntry& key_frame) = 0;
  virtual ResultCode MoveTo(float ratio) = 0;  // 0 is the start
  virtual float Progress() const { return 0; }

  // Backwards: the first `groups` groups of pictures, the last one first, each of them forwards. MP4 ends the first
  // that it feeds before frame `place`.
  virtual void TurnRound(SharedKeyFrames key_frames, size_t groups, uint32_t place) = 0;
  virtual ResultCode StepBackwards() = 0;
};

class ByteFeed final : public FileFeed {
 public:
  ByteFeed(IStageOwner& owner, FileHandle file, std::shared_ptr<CStreamBuffer> buffer, const MediaHeaderBytes& header,
           const _TQ_MEDIA_INFO_& info, std::vector<uint8_t> tables);

  ResultCode Step() override;
  ResultCode Fetch(SourceFetchRequest* request) override;
  void Reset() override;
  ResultCode MoveTo(const KeyFrameEntry& key_frame) override;
  ResultCode MoveTo(float ratio) override;
  float Progress() const override { return progress_; }
  void TurnRound(SharedKeyFrames key_frames, size_t groups, uint32_t place) override;
  ResultCode StepBackwards() override;

 private:
  void DeliverHeader();
  PumpStep HandOnWindow();
  ResultCode ReadMore(uint32_t taken);
  ResultCode Seek(uint64_t offset);
  uint64_t FileSize() const;

  IStageOwner& owner_;
  const FileHandle file_;
  const std::shared_ptr<CStreamBuffer> buffer_;
  const uint32_t usual_capacity_;
  const MediaHeaderBytes header_;
  const std::vector<uint8_t> tables_;  // of a transport stream: the data may begin behind them
  const SystemFormat format_;
  const uint64_t data_start_;
  bool header_delivered_ = false;
  uint64_t position_ = 0;  // in the file, of what is read next
  std::atomic<float> progress_{0};

  // A key frame that needs another one is read behind it: first the reference, then from resume_at_ on.
  uint64_t reference_left_ = 0;
  uint64_t resume_at_ = 0;

  SourceChunk jump_;            // for the next step that hands something on
  SharedKeyFrames key_frames_;  // of reverse play
  size_t groups_left_ = 0;
  uint64_t group_left_ = 0;  // bytes of the group that is being fed
};

class Mp4Feed final : public FileFeed {
 public:
  Mp4Feed(IStageOwner& owner, std::string path) : owner_(owner), path_(std::move(path)) {}

  ResultCode Step() override;
  ResultCode Fetch(SourceFetchRequest* request) override;
  ResultCode MoveTo(const KeyFrameEntry& key_frame) override;
  ResultCode MoveTo(float ratio) override;
  void TurnRound(SharedKeyFrames key_frames, size_t groups, uint32_t place) override;
  ResultCode StepBackwards() override;

 private:
  ResultCode HandOnFrame(uint32_t number);

  IStageOwner& owner_;
  const std::string path_;
  bool path_known_ = false;
  uint32_t jump_to_ = 0;  // frame, counted from 1; 0: the splitter reads on
  std::array<uint8_t, 4> fetched_{};

  SharedKeyFrames key_frames_;  // of reverse play
  size_t groups_left_ = 0;
  uint32_t group_start_ = 0;  // first frame of the group that is being fed
  uint32_t next_frame_ = 0;
  uint32_t end_frame_ = 0;
};

}  // namespace tessel
