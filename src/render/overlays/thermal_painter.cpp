// Draws the areas, lines and points at which a thermal camera measures, with their temperatures.
#include <algorithm>
#include <cmath>
#include <string>
#include <vector>

#include "render/overlays/painters.h"
#include "render/stream_overlays.h"

namespace tessel {
namespace {

enum RuleType : uint32_t { kArea = 1, kLine = 2, kPoint = 3 };
enum Level { kNormal, kPreAlarm, kAlarm };

constexpr Colour kColours[] = {{44, 214, 52}, kThermalPreAlarm, kThermalAlarm};  // of areas and points
constexpr float kHottest = 1e6;

Place PlaceOf(KAVRA_THERMAL_POINT point) { return {point.x / 1000.0, point.y / 1000.0}; }

Level LevelOf(const KAVRA_THERMAL_RULE& rule, const KAVRA_THERMAL& thermal) {
  Level level = kNormal;
  const auto raise = [&](uint32_t state) {
    level = std::max(level, state == 0 ? kPreAlarm : state == 1 ? kAlarm : kNormal);
  };
  for (const KAVRA_THERMAL_ALARM& alarm : thermal.alarms) {
    if (alarm.valid != 0 && alarm.rule_id == rule.id) raise(alarm.state);
  }
  if (rule.type == kLine || rule.id == 0) return level;  // unused pre-alarm entries have rule id 0
  for (const KAVRA_THERMAL_PRE_ALARM& entry : thermal.pre_alarms) {
    if (entry.rule_ids[0] == rule.id || entry.rule_ids[1] == rule.id) raise(entry.state);
  }
  return level;
}

class RulePainter {
 public:
  RulePainter(const KAVRA_THERMAL_RULE& rule, const KAVRA_THERMAL& thermal, const ThermalStyle& style, Canvas& canvas)
      : rule_(rule),
        thermal_(thermal),
        style_(style),
        canvas_(canvas),
        view_(canvas.view),
        colour_((rule.type == kLine ? style.line_colours : kColours)[LevelOf(rule, thermal)]) {}

  void DrawArea() {
    if (rule_.point_count > std::size(rule_.points)) return;
    std::vector<Place> places;
    for (const KAVRA_THERMAL_POINT point : Used(rule_.points, rule_.point_count)) places.push_back(PlaceOf(point));
    if (canvas_.Lines(places, Canvas::kClosed, colour_, style_.line_width)) Label(view_.Map(places.back()));
  }

  void DrawPoint() {
    constexpr double kTickStart = 4, kTickEnd = 9;
    const Place place = PlaceOf(rule_.points[0]);
    if (rule_.point_count != 1 || place.IsAbsurd()) return;
    const Pixel at = view_.Map(place);
    canvas_.Dot(at, colour_);
    for (const Pixel direction : {Pixel{-1, 0}, Pixel{1, 0}, Pixel{0, -1}, Pixel{0, 1}}) {
      const auto away = [&](double distance) {
        return Pixel{at.x + direction.x * distance, at.y + direction.y * distance};
      };
      if (view_.Holds(away(kTickEnd))) canvas_.Line(away(kTickStart), away(kTickEnd), colour_, style_.line_width);
    }
    Label({at.x + kTickEnd, at.y});
  }

  void DrawLine() {
    const Place ends[] = {PlaceOf(thermal_.line[0]), PlaceOf(thermal_.line[1])};
    if (!canvas_.Lines(ends, Canvas::kOpen, colour_, style_.line_width)) return;
    canvas_.Text(view_.Map(ends[0]), Temperature(), style_.font_size, colour_);
  }

  // Plots the temperatures along the line against x, or against y if the line is steep. The baseline has a fixed
  // position in the picture.
  void DrawProfile() {
    const Place a = PlaceOf(thermal_.line[0]), b = PlaceOf(thermal_.line[1]);
    if (a.IsAbsurd() || b.IsAbsurd()) return;
    const double width = view_.picture_width, height = view_.picture_height;
    const bool horizontal = std::abs(b.x - a.x) * width >= std::abs(b.y - a.y) * height;
    const Pixel from = view_.Map(a), to = view_.Map(horizontal ? Place(b.x, a.y) : Place(a.x, b.y));
    const double pixels = std::abs(to.x - from.x) + std::abs(to.y - from.y);
    const auto samples = Used(thermal_.samples, std::min<size_t>(thermal_.sample_count, static_cast<size_t>(pixels)));
    if (samples.empty()) return;

    const auto [first, last] = horizontal ? std::minmax(a.x, b.x) : std::minmax(a.y, b.y);
    const double pixel_step = pixels / static_cast<double>(samples.size());
    const double step = (last - first) / pixels * (style_.whole_steps ? std::floor(pixel_step) : pixel_step);
    std::vector<Place> curve;
    for (const uint8_t sample : samples) {
      const double along = first + step * static_cast<double>(curve.size());
      curve.push_back(horizontal ? Place(along, 0.4 - sample / height) : Place(0.5 + sample / width, along));
    }
    canvas_.Lines(curve, Canvas::kOpen, colour_, style_.line_width);
  }

 private:
  void Label(Pixel at) {
    canvas_.Text(at, "ID:" + std::to_string(rule_.id) + "\n" + Temperature(), style_.font_size, colour_);
  }

  std::string Temperature() const {
    if (thermal_.unit >= std::size(style_.unit_signs)) return "";
    const float amount = std::abs(rule_.temperature);
    return (rule_.temperature < 0 ? "-" : "") + std::to_string(static_cast<int>(amount)) + "." +
           std::to_string(static_cast<int>(amount * 10) % 10) + style_.unit_signs[thermal_.unit];
  }

  const KAVRA_THERMAL_RULE& rule_;
  const KAVRA_THERMAL& thermal_;
  const ThermalStyle& style_;
  Canvas& canvas_;
  const View& view_;
  const Colour colour_;
};

}  // namespace

void DrawThermalRules(const KAVRA_THERMAL& thermal, const ThermalStyle& style, Canvas& canvas) {
  uint32_t remaining = thermal.rule_count;
  const KAVRA_THERMAL_RULE* last_line = nullptr;  // all lines share one profile, drawn in the colour of the last one
  for (const KAVRA_THERMAL_RULE& rule : thermal.rules) {
    if (rule.valid != 1 || rule.type < kArea || rule.type > kPoint) continue;
    if (remaining-- == 0) break;
    if (!(std::abs(rule.temperature) < kHottest)) continue;
    RulePainter painter(rule, thermal, style, canvas);
    if (rule.type == kArea && (style.parts & kThermalAreas) != 0) painter.DrawArea();
    if (rule.type == kLine && (style.parts & kThermalLines) != 0) {
      painter.DrawLine();
      last_line = &rule;
    }
    if (rule.type == kPoint && (style.parts & kThermalPoints) != 0) painter.DrawPoint();
  }
  if (last_line) RulePainter(*last_line, thermal, style, canvas).DrawProfile();
}

}  // namespace tessel
