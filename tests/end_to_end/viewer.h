// Watches a port through its callbacks, and knows which pictures are to come.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstring>
#include <vector>

#include "support/clip.h"
#include "support/recorder.h"
#include "tessel/tessel.h"

namespace tessel::test {

class Viewer {
 public:
  struct Picture {
    int place = -1;  // in the clip; -1: it has no such picture
    uint32_t stamp_ms = 0;
  };

  explicit Viewer(const Clip& clip) : clip_(clip) {}

  Recorder<Picture> decoded, shown;
  Recorder<std::vector<int16_t>> sound;
  Recorder<int32_t> ends;

  // The port must have been opened.
  void Watch(int32_t port) {
    Kavra_SetDecCallBackExMend(port, OnDecoded, nullptr, 0, this);
    Kavra_SetDisplayCallBackEx(port, OnShown, this);
    Kavra_SetFileEndCallback(port, OnEnd, this);
  }

 private:
  Picture Find(const uint8_t* data, uint32_t size, uint32_t stamp_ms, size_t expected) const {
    const auto is = [&](const std::vector<uint8_t>& picture) {
      return picture.size() == size && std::memcmp(picture.data(), data, size) == 0;
    };
    if (expected < clip_.shown.size() && is(clip_.shown[expected])) return {static_cast<int>(expected), stamp_ms};
    const auto found = std::find_if(clip_.shown.begin(), clip_.shown.end(), is);
    return {found == clip_.shown.end() ? -1 : static_cast<int>(found - clip_.shown.begin()), stamp_ms};
  }
  static void OnDecoded(int32_t, const uint8_t* data, uint32_t size, const _KAVRA_FRAME_INFO_* info, void* user,
                        uint32_t) {
    auto& viewer = *static_cast<Viewer*>(user);
    if (info->type == KAVRA_FRAME_PICTURE) {
      viewer.decoded.Add(viewer.Find(data, size, info->stamp_ms, viewer.decoded.size()));
    } else {
      std::vector<int16_t> samples(size / 2);
      std::memcpy(samples.data(), data, samples.size() * 2);
      viewer.sound.Add(std::move(samples));
    }
  }
  static void OnShown(const _KAVRA_DISPLAY_INFO_* info) {
    auto& viewer = *static_cast<Viewer*>(info->user);
    viewer.shown.Add(viewer.Find(info->data, info->size, info->stamp_ms, viewer.shown.size()));
  }
  static void OnEnd(int32_t port, void* user) { static_cast<Viewer*>(user)->ends.Add(port); }

  const Clip& clip_;
};

}  // namespace tessel::test
