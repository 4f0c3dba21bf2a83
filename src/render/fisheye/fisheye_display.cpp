// Passes pictures to the fisheye library, and draws the views.
#include <algorithm>
#include <utility>

#include "base/os/float_border.h"
#include "platform/window.h"
#include "render/fisheye/fisheye.h"
#include "render/surface_reader.h"

namespace tessel {

using Entries = FisheyeEntries;

bool Fisheye::HasViews() const {
  return std::ranges::any_of(views_, [](const std::optional<View>& view) { return view.has_value(); });
}

void Fisheye::Take(const FrameNode& frame, uint64_t number) {
  if (picture_number_ == number || !HasViews()) return;
  picture_number_ = number;
  PassPicture(frame);
}

// Passes a picture to the library, which copies surfaces but keeps pointers to planes. So the old planes are only
// released once the library has the new ones.
void Fisheye::PassPicture(const FrameNode& frame) {
  const DecodedFrameRecord& record = frame.record;
  if (VideoSurface* const surface = SurfaceOf(frame)) {
    if (sub_mode_ != KAVRA_FEC_CONFIG_SURFACES) return ForgetPicture();
    library_->CallAll(&Entries::set_display_surface, surface, record.width, record.height, record.colours);
    picture_ = nullptr;
  } else {
    library_->CallAll(&Entries::update_frame_data, frame.data(), record.width, record.height, record.colours);
    picture_ = frame.picture();
  }
}

void Fisheye::ForgetPicture() {
  if (library_) library_->CallAll(&Entries::update_frame_data, nullptr, 0u, 0u, PictureColours());
  picture_number_.reset();
  picture_ = nullptr;
}

// Draws all views that have a window. PTZ views come first. The other views mark the area that each PTZ view shows,
// which depends on the current shape of its window.
void Fisheye::DrawViews() {
  const int repaint = std::exchange(repaint_, false);
  for (const bool ptz : {true, false}) {
    for (uint32_t sub_port = 1; sub_port < kSubPorts; ++sub_port) {
      const std::optional<View>& view = views_[sub_port];
      if (!view || view->window == 0 || IsPtz(view->kind) != ptz) continue;
      library_->Call(view->kind, &Entries::display, sub_port, view->window, repaint, 0);
      if (picture_number_) OnPictureShown(view->window);
      if (ptz) PassMark(sub_port, *view);
    }
  }
}

std::vector<WindowHandle> Fisheye::Windows() {
  std::vector<WindowHandle> windows;
  for (const std::optional<View>& view : views_) {
    if (view && view->window != 0) windows.push_back(view->window);
  }
  return windows;
}

// Passes on the area that a PTZ view shows, which the other views mark. This is necessary in every outline mode,
// because a click finds a view by its border even if the border isn't drawn.
void Fisheye::PassMark(uint32_t sub_port, const View& view) {
  const CirclePoint* points = nullptr;
  uint32_t count = 0;
  library_->Call(view.kind, &Entries::get_range_points, sub_port, &points, &count);
  library_->CallWide(&Entries::update_position, sub_port, view.position.x, view.position.y);
  library_->CallWide(&Entries::set_colour, sub_port, view.colour.data());
  library_->CallWide(&Entries::set_range_points, sub_port, points, count);
}

void Fisheye::OnViewDrawn(void* self, uint32_t sub_port, uint32_t flag, void* context, uint32_t width,
                          uint32_t height) {
  Fisheye& fisheye = *static_cast<Fisheye*>(self);
  const FloatBorder border;
  fisheye.callbacks_[sub_port].Call(fisheye.owner_.Handle(), [&](KAVRA_FEC_CB function, void* user) {
    function(user, sub_port, flag, context, width, height);
  });
}

}  // namespace tessel
