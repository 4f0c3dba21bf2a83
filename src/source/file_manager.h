// Finds out what a recorded file is, and has its key frames listed on a thread of their own.
#pragma once

#include <memory>
#include <optional>
#include <thread>

#include "source/file_demux.h"
#include "source/index/index_source.h"

namespace tessel {

// For a file whose key frames were stored: describes its pictures from the last one on. Empty where that cannot be
// told.
std::optional<VideoTrackInfo> DescribeLastGroup(const CKeyFrameList& list, const FileDescription& file);

class CFileManager {
 public:
  ~CFileManager() { Release(); }

  // TQ_ERR_NOT_SUPPORTED for a file that cannot be played, TQ_ERR_END_OF_DATA for one that cannot be opened. One that
  // is damaged, but not beyond playing, opens without an index.
  ResultCode Open(const char* path, FileDescription* description, int32_t video_track = 0);
  // Call it once after Open. Starts the scan, if the file has key frames to list. The callback runs on the scan's
  // thread when the list is complete. False: no thread could be started.
  bool SetCallback(IndexDoneCallback on_done);
  // Ends the scan and waits for its thread: not from the callback.
  void Release();

  // These belong to the scan until it is done. The list of MP4 is complete without a scan.
  SharedKeyFrames GetKeyFrameList() const { return index_ ? index_->GetKeyFrameList() : nullptr; }
  _TQ_MEDIA_INFO_ GetMediaInfo() const { return index_ ? index_->Description().info : _TQ_MEDIA_INFO_(); }

  // The frame reader that the file's index source feeds, made when it is first asked for. Playing never uses it. Null
  // when there is no index or no memory.
  IFileDemux* GetFileDemux();

 private:
  std::unique_ptr<IIndexSource> index_;
  std::unique_ptr<IFileDemux> demux_;
  std::thread thread_;
};

}  // namespace tessel
