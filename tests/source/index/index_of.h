// The whole index of a file, as the player gets it.
#pragma once

#include <filesystem>
#include <future>
#include <vector>

#include "source/file_manager.h"
#include "support/media_files.h"

namespace tessel::test {

struct Index {
  ResultCode result = TQ_OK;  // of opening
  _TQ_MEDIA_INFO_ opened;     // what is known at once
  _TQ_MEDIA_INFO_ info;       // and in the end
  CKeyFrameList key_frames;
  int revised = 0;  // times that it was said to go backwards
};

inline Index IndexOf(const std::filesystem::path& file) {
  Index index;
  CFileManager manager;
  index.result = manager.Open(file.c_str());
  index.opened = index.info = manager.Info();
  if (index.result != TQ_OK) return index;
  std::promise<void> done;
  if (!manager.StartIndex([&index] { ++index.revised; }, [&done] { done.set_value(); })) return index;
  done.get_future().wait();
  index.info = manager.Info();
  index.key_frames = manager.TakeKeyFrames();
  return index;
}

inline Index IndexOf(const std::vector<uint8_t>& bytes) {
  const std::filesystem::path file = StreamFolder() / "index";
  WriteAll(file, bytes);
  return IndexOf(file);
}

}  // namespace tessel::test
