// Finds out what a recorded file is, and has its key frames listed on a thread of their own.
#pragma once

#include <functional>
#include <memory>
#include <thread>

#include "source/index/index_source.h"

namespace tessel {

class CFileManager {
 public:
  ~CFileManager() { Close(); }

  // TQ_ERR_NOT_SUPPORTED for a file that cannot be played. One that is damaged, but not beyond playing, opens without
  // an index.
  ResultCode Open(const char* path);
  // Ends the scan and waits for its thread: not from the functions that the thread calls.
  void Close();

  const MediaHeaderBytes& Header() const { return header_; }  // the file's own, or one made from what was found in it
  const _TQ_MEDIA_INFO_& Info() const { return index_ ? index_->Info() : info_; }
  std::vector<uint8_t> Tables() const { return index_ ? index_->Tables() : std::vector<uint8_t>(); }
  // Complete once the scan is done; MP4: after Open.
  CKeyFrameList TakeKeyFrames() { return index_ ? std::move(index_->KeyFrames()) : CKeyFrameList(); }

  // Both functions run on the index thread.
  bool StartIndex(std::function<void()> on_revised, std::function<void()> on_done);

 private:
  bool DetectFileFormat(const char* path);

  MediaHeaderBytes header_{};
  _TQ_MEDIA_INFO_ info_;  // without an index source
  std::unique_ptr<IIndexSource> index_;
  std::thread thread_;
};

}  // namespace tessel
