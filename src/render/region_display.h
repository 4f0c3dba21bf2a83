// Shows the pictures of one region in its window.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>

#include "base/media/frame_queue.h"
#include "base/media/stage_owner.h"
#include "platform/video_output.h"
#include "platform/window.h"
#include "render/overlays/analysis_state.h"
#include "render/region_picture.h"
#include "render/stream_overlays.h"

namespace tessel {

// All that decides what a region looks like.
struct Scene {
  uint64_t picture = 0;  // another number for every other picture
  RegionSettings settings;
  std::shared_ptr<const OverlayPicture> overlay;
  OverlaySwitches switches;
  bool built_in = true;              // false while the application takes the analysis data to draw it itself
  const uint8_t* samples = nullptr;  // where the picture lies: the output reads it there

  bool operator==(const Scene&) const = default;
};

// Used with the player's display turn only.
class CD3DDisplay {
 public:
  CD3DDisplay(IStageOwner& owner, uint32_t region) : owner_(owner), region_(region) {}

  // Showing the same scene again costs next to nothing, unless somebody draws on it. TQ_ERR_ORDER: the window is
  // hidden, smaller than 10 pixels or gone.
  ResultCode Display(FrameNode& frame, const AnalysisState& analysis, Scene scene);
  void Invalidate() { up_to_date_ = false; }  // the next Display paints in any case
  void Release();                             // the memory behind the window; Display takes it again

 private:
  using Clock = std::chrono::steady_clock;
  struct DestroyOutput {
    void operator()(VideoOutput* output) const { OV_DestroyHandle(output); }
  };

  bool CheckWindow(const Scene& scene);
  bool Init(bool surfaces);
  bool HandOver(const FrameNode& frame, const Scene& scene, const PicturePart& part);
  bool SomebodyDraws();
  static void DrawCallback(void* user, int port, int flag, _cairo* context, int width, int height);
  void DrawOverlays(_cairo* context, int width, int height);

  IStageOwner& owner_;
  const uint32_t region_;

  // The window as it was checked last.
  WindowHandle window_ = 0;
  Clock::time_point checked_at_;
  uint64_t checked_for_ = 0;          // a picture
  std::optional<ClientRect> client_;  // none: nothing can be shown in it

  std::unique_ptr<VideoOutput, DestroyOutput> output_;
  bool shows_surfaces_ = false;
  RegionPicture picture_;
  std::optional<Scene> scene_;               // what the output holds
  bool up_to_date_ = false;                  // the window shows that and nothing else
  FrameNode* frame_ = nullptr;               // during Display
  const AnalysisState* analysis_ = nullptr;  // likewise
};

}  // namespace tessel
