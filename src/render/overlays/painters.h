// Functions that draw analysis data on a canvas. They throw std::bad_alloc if memory runs out.
#pragma once

#include <cstdint>

#include "render/overlays/analysis_state.h"
#include "render/overlays/canvas.h"

namespace tessel {

// Draws the targets, rules, alarm polygon, arrow, counting lines, plain boxes and region.
void DrawAnalysis(const AnalysisState& state, Canvas& canvas);

void DrawGrid(const KAVRA_GRID& grid, Canvas& canvas);

// Draws measured boxes. `parts` consists of ItemPart bits.
void DrawItems(const KAVRA_MEASURED_BOXES& items, uint32_t parts, Canvas& canvas);
void DrawNumberedBoxes(const KAVRA_NUMBERED_BOXES& boxes, Canvas& canvas);

// How thermal rules are drawn. The screen and snapshots each have a style.
struct ThermalStyle {
  uint32_t parts;             // ThermalPart bits
  Colour line_colours[3];     // of line rules: normal, pre-alarm, alarm
  const char* unit_signs[3];  // GBK: Celsius, Fahrenheit, Kelvin
  int line_width;
  int font_size;
  bool whole_steps;  // the samples of a profile are a whole number of pixels apart
};
inline constexpr Colour kThermalPreAlarm = {248, 151, 65}, kThermalAlarm = {251, 31, 56};
inline constexpr Colour kThermalLineNormal = {87, 221, 206};
void DrawThermalRules(const KAVRA_THERMAL& thermal, const ThermalStyle& style, Canvas& canvas);

}  // namespace tessel
