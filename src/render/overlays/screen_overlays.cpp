#include "render/overlays/screen_overlays.h"

#include <array>
#include <cmath>
#include <new>

#include "render/overlays/painters.h"

namespace tessel {
namespace {

class WindowCanvas final : public Canvas {
 public:
  WindowCanvas(const View& of, VideoOutput* output) : Canvas(of), output_(output) {}

  void Line(Pixel from, Pixel to, Colour colour, int line_width) override {
    if (!ClipLine(&from, &to, view.width, view.height, line_width)) return;
    const Pair start = Floats(from), end = Floats(to);
    const float* const points[] = {start.data(), end.data()};
    OV_DrawLines(output_, points, 2, 0, Floats(colour).data(), line_width);
  }

  void Dot(Pixel middle, Colour colour) override {
    const auto corner = [&](double right, double down) { return Floats(Pixel{middle.x + right, middle.y + down}); };
    const Pair corners[] = {corner(-1, -1), corner(2, -1), corner(2, 2), corner(-1, 2)};
    const float* const points[] = {corners[0].data(), corners[1].data(), corners[2].data(), corners[3].data()};
    OV_DrawPolygon(output_, points, 4, /*filled=*/1, Floats(colour).data(), kThinLine);
  }

  void Text(Pixel left_top, const std::string& gbk, int size, Colour colour) override {
    const float left = static_cast<float>(left_top.x / view.width), top = static_cast<float>(left_top.y / view.height);
    if (std::abs(left) >= 1 || std::abs(top) >= 1) return;
    const float rect[] = {top, 1, left, 1};
    OV_DrawFont(output_, rect, gbk.c_str(), size, size, Floats(colour).data(), 0);
  }

 private:
  using Pair = std::array<float, 2>;
  static Pair Floats(Pixel pixel) { return {static_cast<float>(pixel.x), static_cast<float>(pixel.y)}; }
  static std::array<float, 4> Floats(Colour colour) {
    return {colour.red / 255.0f, colour.green / 255.0f, colour.blue / 255.0f, 1};
  }

  VideoOutput* const output_;
};

ThermalStyle ScreenStyle(uint32_t parts, const View& view) {
  return {.parts = parts,
          .line_colours = {kThermalLineNormal, kThermalPreAlarm, kThermalAlarm},
          .unit_signs = {"C", "F", "K"},
          .line_width = kThinLine,
          .font_size = static_cast<int>(view.height * 0.035),
          .whole_steps = false};
}

}  // namespace

void DrawScreenOverlays(const AnalysisState& state, const OverlaySwitches& switches, bool built_in, const View& view,
                        VideoOutput* output) try {
  WindowCanvas canvas(view, output);
  const PrivateInfoRecord& sections = state.Sections();
  const auto has = [&](PrivateSection section) { return (sections.mask & section) != 0; };
  if (built_in && switches.IsOn(kOverlayAnalysis)) DrawAnalysis(state, canvas);
  if (built_in && switches.IsOn(kOverlayMotion) && has(kSectionGrid)) DrawGrid(sections.grid, canvas);
  if (built_in && switches.IsOn(kOverlayThermal) && has(kSectionThermal)) {
    DrawThermalRules(sections.thermal, ScreenStyle(switches.thermal_parts, view), canvas);
  }
  if (has(kSectionBoxes)) DrawItems(sections.boxes, switches.item_parts, canvas);
  if (switches.IsOn(kOverlayAnalysis) && has(kSectionBoxes2)) DrawNumberedBoxes(sections.boxes2, canvas);
} catch (const std::bad_alloc&) {  // the picture is shown all the same
}

}  // namespace tessel
