// Writes the private data that cameras send with their pictures: analysis data, motion, temperatures and texts.
// Positions are fractions of the picture unless stated otherwise.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace tessel::test {

struct PrivateUnit {
  uint16_t sub_type = 0;
  uint16_t qualifier = 0;
  std::vector<uint8_t> data;

  std::vector<uint8_t> Body() const;    // for RTP, padded to whole words
  std::vector<uint8_t> Packet() const;  // for program and transport streams
};
using PrivateUnits = std::vector<PrivateUnit>;

struct Spot {
  double x, y;
};
using Outline = std::vector<Spot>;
struct Area {
  double x, y, width, height;
};

// --- Analysis ---

struct TestTarget {
  uint32_t id;
  Area area;
  uint8_t type = 1;  // 4 for a marked box
};
struct TestRule {
  uint8_t id;
  Outline points;
  uint8_t mode = 0;  // 2 if the outline is not closed
};
// Writes a list of moving targets. In version 0, each has a trajectory.
PrivateUnit TargetList(const std::vector<TestTarget>& targets, uint16_t version = 0x0400);
PrivateUnit RuleList(const std::vector<TestRule>& rules);
PrivateUnit Event(uint8_t rule_id, uint32_t target_id, uint32_t mask_bit = 0);
PrivateUnit AlarmPolygon(const Outline& points);

struct TestLine {
  uint8_t id;
  Outline points;
  uint8_t state;  // 1 alarm, 2 cleared
  uint16_t f;     // the number that the label shows after the letter F
  uint8_t v;      // the number that the label shows after the letter V
};
// The following functions up to LabelList write analysis data of the second generation.
PrivateUnit SecondTargetList(const std::vector<TestTarget>& targets);
PrivateUnit Arrow(Spot start, Spot end);
PrivateUnit LineList(const std::vector<TestLine>& lines);
PrivateUnit LabelList(const std::vector<TestLine>& lines);

// Writes a motion grid. Each row is a string in which '#' is a cell with motion. Sizes are in pixels.
PrivateUnit Grid(uint16_t width, uint16_t height, uint16_t cell_size, const std::vector<std::string>& rows);
PrivateUnit Region(const Outline& outline, Spot from, Spot to, Area quiet, Area alarmed);
PrivateUnit NumberedBoxes(const std::vector<Area>& boxes);

// --- Temperatures ---

struct TestThermalRule {
  uint8_t id;
  uint32_t type;  // 1 area, 2 line, 3 point
  Outline points;
  float temperature;
  int state = -1;  // -1 normal, 0 pre-alarm, 1 alarm
};
PrivateUnit Thermal(const std::vector<TestThermalRule>& rules, const std::vector<uint8_t>& samples = {});
// Writes boxes with temperatures, or plain boxes if `mode` is 0. The hot spot of a box is at three quarters of its
// width and height.
PrivateUnit Items(const std::vector<Area>& boxes, uint16_t temperature, uint32_t distance_m, uint32_t mode = 1);

// --- Texts and other data ---

struct TestText {
  uint32_t x, y;  // in pixels of a picture of width x height, or in thousandths for CheckedText
  std::string gbk;
};
PrivateUnit CheckedText(uint32_t width, uint32_t height, const std::vector<TestText>& lines);
PrivateUnit RawText(uint32_t width, uint32_t height, const std::vector<TestText>& lines);
// Writes a square of one colour. `size` must be a multiple of 4. The highest bit of `pixel` is set if it is opaque, and
// 5 bits each for red, green and blue follow.
PrivateUnit OverlayPicture(uint8_t left_percent, uint8_t top_percent, uint32_t size, uint16_t pixel);
PrivateUnit Additional(uint32_t value);

// Returns one unit of each kind that is drawn, arranged side by side in a picture of 704 x 576.
PrivateUnits EveryOverlay();
// Returns the data for picture `number` of a busy scene in 1920 x 1080: 30 targets, 8 rules, motion and a text.
PrivateUnits BusyScene(uint32_t number);

}  // namespace tessel::test
