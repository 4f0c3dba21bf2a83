// Records what a port's callbacks receive, and identifies the pictures by comparing them with those of a clip.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstring>
#include <vector>

#include "base/bytes/byte_reader.h"
#include "support/clip.h"
#include "support/recorder.h"
#include "tessel/tessel.h"

namespace tessel::test {

// Returns the number of this picture in the clip, or -1 if the clip doesn't contain it. Picture number `likely` is
// compared first.
inline int PlaceOf(const Clip& clip, ByteSpan picture, size_t likely) {
  const auto is = [&](const std::vector<uint8_t>& other) {
    return other.size() == picture.size() && std::memcmp(other.data(), picture.data(), other.size()) == 0;
  };
  if (likely < clip.shown.size() && is(clip.shown[likely])) return static_cast<int>(likely);
  const auto found = std::find_if(clip.shown.begin(), clip.shown.end(), is);
  return found == clip.shown.end() ? -1 : static_cast<int>(found - clip.shown.begin());
}

class Viewer {
 public:
  struct Picture {
    int place = -1;  // the picture's number in the clip, or -1 if the clip doesn't contain it
    uint32_t stamp_ms = 0;
    uint32_t number = 0;  // the stream's frame number, only known for decoded pictures
  };

  explicit Viewer(const Clip& clip) : clip_(clip) {}

  Recorder<Picture> decoded, shown;
  Recorder<std::vector<int16_t>> sound;
  Recorder<_KAVRA_FRAME_INFO_> sound_formats;
  Recorder<int32_t> ends, indexes;
  std::atomic<uint32_t> pause_at_ms = UINT32_MAX;  // pauses in the display callback of the picture with this stamp

  // Must be called before the port is opened.
  void AskForIndex(int32_t port) { Kavra_SetFileRefCallBack(port, OnIndex, this); }
  // Must be called after the port has been opened.
  void Watch(int32_t port) {
    Kavra_SetDecCallBackExMend(port, OnDecoded, nullptr, 0, this);
    Kavra_SetDisplayCallBackEx(port, OnShown, this);
    Kavra_SetFileEndCallback(port, OnEnd, this);
  }

 private:
  static void OnDecoded(int32_t, const uint8_t* data, uint32_t size, const _KAVRA_FRAME_INFO_* info, void* user,
                        uint32_t) {
    auto& viewer = *static_cast<Viewer*>(user);
    if (info->type == KAVRA_FRAME_PICTURE) {
      viewer.decoded.Add(
          {PlaceOf(viewer.clip_, {data, size}, viewer.decoded.size()), info->stamp_ms, info->frame_number});
    } else {
      std::vector<int16_t> samples(size / 2);
      std::memcpy(samples.data(), data, samples.size() * 2);
      viewer.sound_formats.Add(*info);
      viewer.sound.Add(std::move(samples));
    }
  }
  static void OnShown(const _KAVRA_DISPLAY_INFO_* info) {
    auto& viewer = *static_cast<Viewer*>(info->user);
    if (info->stamp_ms == viewer.pause_at_ms) Kavra_Pause(info->port, 1);
    viewer.shown.Add({PlaceOf(viewer.clip_, {info->data, info->size}, viewer.shown.size()), info->stamp_ms});
  }
  static void OnIndex(int32_t port, void* user) { static_cast<Viewer*>(user)->indexes.Add(port); }
  static void OnEnd(int32_t port, void* user) { static_cast<Viewer*>(user)->ends.Add(port); }

  const Clip& clip_;
};

}  // namespace tessel::test
