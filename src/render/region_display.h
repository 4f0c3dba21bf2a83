// Shows the pictures of one region in its window.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "core/media/frame_queue.h"
#include "core/media/stage_owner.h"
#include "platform/video_output.h"
#include "render/region_picture.h"
#include "render/region_settings.h"

namespace tessel {

// A small picture that the stream lays over the video.
struct OverlayPicture {
  std::vector<uint8_t> pixels;  // as OverlayPictureParam wants them
  uint32_t width = 0;
  uint32_t height = 0;
  float left = 0;  // fractions of the picture
  float top = 0;
};

// Used with the player's display turn only.
class CD3DDisplay {
 public:
  CD3DDisplay(IStageOwner& owner, uint32_t region) : owner_(owner), region_(region) {}

  // `content` is another number for every other picture. Showing the same one again costs next to nothing, unless
  // somebody draws on it. TQ_ERR_ORDER: the window is hidden, smaller than 10 pixels or gone.
  ResultCode Display(FrameNode& frame, uint64_t content, const RegionSettings& settings,
                     const std::shared_ptr<const OverlayPicture>& overlay);
  void Release();  // the memory behind the window

 private:
  struct DestroyOutput {
    void operator()(VideoOutput* output) const { OV_DestroyHandle(output); }
  };
  struct Prepared {  // what the output holds
    uint64_t content;
    RegionSettings settings;
    std::shared_ptr<const OverlayPicture> overlay;
    bool operator==(const Prepared&) const = default;
  };
  struct Painted {  // what the window shows
    int32_t width;
    int32_t height;
    bool drawn_on;
    std::chrono::steady_clock::time_point when;
  };

  bool Prepare(const FrameNode& frame, const RegionSettings& settings, const _TQ_RECT_& part,
               const OverlayPicture* overlay);
  bool SomebodyDraws();
  static void DrawCallback(void* user, int port, int flag, _cairo* context, int width, int height);
  void Draw(_cairo* context);

  IStageOwner& owner_;
  const uint32_t region_;
  std::unique_ptr<VideoOutput, DestroyOutput> output_;
  RegionPicture picture_;
  std::optional<Prepared> prepared_;
  std::optional<Painted> painted_;
  FrameNode* frame_ = nullptr;  // during Display
};

}  // namespace tessel
