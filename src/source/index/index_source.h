// Describes a recorded file and lists its key frames. The base of the four index sources, one a container: a derived
// class parses and nothing else. It knows no threads; CFileManager gives the scan one.
#pragma once

#include <algorithm>
#include <array>
#include <atomic>
#include <functional>
#include <memory>
#include <vector>

#include "core/media/media_header.h"
#include "core/os/result_code.h"
#include "source/index/file_window.h"
#include "source/key_frame_list.h"

namespace tessel {

using MediaHeaderBytes = std::array<uint8_t, kMediaHeaderSize>;

class IIndexSource {
 public:
  virtual ~IIndexSource() = default;

  // Fills Info(). `header` is the file's own or one made from what the probe found. TQ_ERR_NOT_SUPPORTED: such a file
  // is not played at all. After any other failure it may be played from what its header says, without an index.
  ResultCode Open(const char* path, const MediaHeaderBytes& header);
  // Lists the key frames of the whole file and completes Info(). `on_revised` hears of frames that go backwards. False
  // when it was stopped.
  bool Scan(std::function<void()> on_revised);
  void Stop() { stop_ = true; }  // from any thread; Scan returns soon

  const _TQ_MEDIA_INFO_& Info() const { return info_; }
  CKeyFrameList& KeyFrames() { return key_frames_; }
  // What a splitter must have read before it can start in the middle of the file.
  const std::vector<uint8_t>& Tables() const { return tables_; }

 protected:
  // Called once, with file_ open at its start. Completes info_, which holds what the header says.
  virtual ResultCode Describe() = 0;
  // Adds the key frames. Looks at Stopped() at least once for each megabyte. A container that knows them when it is
  // described adds them there, and does nothing here.
  virtual void ListKeyFrames() = 0;

  void Add(const KeyFrameEntry& key_frame);
  bool Stopped() const { return stop_; }

  static constexpr uint64_t kSmallestFile = 1024;  // of those that are scanned
  static constexpr uint64_t kBegin = 64u << 20;    // the first key frame is looked for in so much of a file,
  static constexpr uint64_t kEnd = 8u << 20;       // the last picture in so much

  FileWindow file_;
  MediaHeaderBytes header_bytes_{};  // older headers say more than header_ holds
  MediaHeader header_;
  _TQ_MEDIA_INFO_ info_;
  std::vector<uint8_t> tables_;

 private:
  CKeyFrameList key_frames_;
  std::atomic<bool> stop_{false};
  std::function<void()> on_revised_;
};

// Null: files of this format cannot be played.
std::unique_ptr<IIndexSource> MakeIndexSource(SystemFormat format);

}  // namespace tessel
