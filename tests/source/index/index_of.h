// Builds the complete index of a file in the same way as the player.
#pragma once

#include <filesystem>
#include <future>
#include <vector>

#include "source/file_manager.h"
#include "source/scratch_file.h"

namespace tessel::test {

struct Index {
  ResultCode result = TQ_OK;  // the result of opening the file
  _TQ_MEDIA_INFO_ opened;     // the description after opening
  VideoTrackInfo video;       // the description after the scan
  CKeyFrameList key_frames;
};

inline Index IndexOf(const std::filesystem::path& file) {
  Index index;
  std::promise<void> done;
  CFileManager manager;
  FileDescription description;
  index.result = manager.Open(file.c_str(), &description);
  index.opened = description.info;
  if (index.result != TQ_OK) return index;
  manager.SetCallback([&done] { done.set_value(); });
  done.get_future().wait();
  index.video = manager.GetMediaInfo().video[0];
  index.key_frames = *manager.GetKeyFrameList();
  return index;
}

inline Index IndexOf(const std::vector<uint8_t>& bytes) { return IndexOf(ScratchFile(bytes).path()); }

}  // namespace tessel::test
