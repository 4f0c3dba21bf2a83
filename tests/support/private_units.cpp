#include "support/private_units.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "support/byte_writer.h"

namespace tessel::test {
namespace {

using Bytes = std::vector<uint8_t>;

uint32_t Scaled(double fraction, uint32_t whole) { return static_cast<uint32_t>(std::lround(fraction * whole)); }
uint32_t Count(const auto& list) { return static_cast<uint32_t>(list.size()); }

// Writes points for analysis data of the first generation: 15 bits for each coordinate, after a marker bit.
void AddScaled(BitWriter& bits, const Outline& points) {
  for (const Spot point : points)
    bits.Bits(0x8000 | Scaled(point.x, 32767), 16).Bits(0x8000 | Scaled(point.y, 32767), 16);
}
BitWriter Block(uint32_t capacity, uint32_t kind, uint32_t version) {
  BitWriter bits;
  return bits.Bits(0x0102, 16).Bits(capacity, 16).Bits(kind, 16).Bits(0, 16).Bits(0xFFFF, 16).Bits(version, 16);
}

void AddFractions(BitWriter& bits, std::initializer_list<double> values) {
  for (const double value : values) bits.Bits(Scaled(value, 65535), 16);
}

// Builds a record that cameras send exactly as it is in their memory.
struct Memory {
  explicit Memory(size_t size) : bytes(size) {}

  void Word(size_t at, uint32_t value) { StoreLe32(&bytes.at(at), value); }
  void Floats(size_t at, std::initializer_list<double> values) {
    for (const double value : values) {
      Word(at, std::bit_cast<uint32_t>(static_cast<float>(value)));
      at += 4;
    }
  }
  void Box(size_t at, Area area) { Floats(at, {area.x, area.y, area.width, area.height}); }
  void Thousandths(size_t at, const Outline& points) {
    for (const Spot point : points) {
      Word(at, Scaled(point.x, 1000));
      Word(at + 4, Scaled(point.y, 1000));
      at += 8;
    }
  }

  Bytes bytes;
};

Bytes TextItems(const std::vector<TestText>& lines, uint32_t header_size) {
  ByteWriter items;
  for (const TestText& line : lines) {
    items.L32(line.x).L32(line.y).L16(header_size + Count(line.gbk)).Fill(header_size - 10, 0).Text(line.gbk.c_str());
  }
  return items.bytes;
}

}  // namespace

Bytes PrivateUnit::Body() const {
  ByteWriter body;
  if (sub_type != 8 && sub_type != 13) body.U16(qualifier).U8(0x80).U16(0).U8(0xFF).U16(0);
  return body.Add(data).Fill(-data.size() % 4, 0).bytes;
}

Bytes PrivateUnit::Packet() const {
  const Bytes body = Body();
  return ByteWriter().U16(sub_type).U16(Count(body) / 4).Add(body).bytes;
}

PrivateUnit TargetList(const std::vector<TestTarget>& targets, uint16_t version) {
  constexpr uint32_t kWhole = 30000;
  BitWriter head;
  if (version != 0) head.Bits(0xFFFF, 16).Bits(version, 16);
  ByteWriter unit;
  unit.Add(head.bytes).U8(Count(targets)).U8(0x12).U8(0xEE).U16(0x8000 | kWhole).U16(0x8000 | kWhole);
  for (const auto& [id, area, type] : targets) {
    BitWriter bits;
    bits.Bits(0x80EE, 16).Bits(type, 4);
    if (version >= 0x0400) bits.Bits(id >> 24, 8);
    bits.Bits(id, 15).Ue(Scaled(area.x, kWhole)).Ue(Scaled(area.y, kWhole)).Ue(Scaled(area.width, kWhole));
    bits.Ue(Scaled(area.height, kWhole));
    if (version == 0) bits.Bits(2, 5).Bits(0x1234, 26).Ue(9).Ue(8).Ue(1).Ue(2).Ue(3).Ue(4);
    unit.Add(bits.bytes);
  }
  return {3, 1, unit.bytes};
}

PrivateUnit RuleList(const std::vector<TestRule>& rules) {
  BitWriter bits = Block(rules.size() > 8 ? 64 : 8, 3, 0x0400);
  bits.Bits(0x55, 8).Bits(Count(rules), 8).Bits(1, 8);
  for (const auto& [id, points, mode] : rules) {
    bits.Bits(mode, 2).Bits(1, 6).Bits(Count(points), 5).Bits(1, 3).Bits(0x8007, 16).Bits(id, 8);
    AddScaled(bits, points);
    bits.Bits(0xEE, 8);
  }
  return {3, 3, bits.bytes};
}

PrivateUnit Event(uint8_t rule_id, uint32_t target_id, uint32_t mask_bit) {
  BitWriter bits = Block(8, 2, 0x0400);
  bits.Bits(0, 8).Bits(0, 2).Bits(mask_bit + 1, 6).Bits(2, 5).Bits(0, 3);
  AddScaled(bits, {{0, 0}, {1, 1}});
  bits.Bits(rule_id, 8).Bits(target_id >> 24, 8).Bits(0x8000 | target_id, 16).Bits(1, 8).Bits(0, 64);
  return {3, 2, bits.bytes};
}

PrivateUnit AlarmPolygon(const Outline& points) {
  BitWriter bits;
  AddScaled(bits.Bits(0x09, 8).Bits(0xEEEE, 16).Bits(1, 8).Bits(2, 32).Bits(0, 8).Bits(Count(points), 8), points);
  return {5, 32768, bits.bytes};
}

PrivateUnit SecondTargetList(const std::vector<TestTarget>& targets) {
  BitWriter bits;
  bits.Bits(1, 4).Bits(0, 4).Bits(Count(targets), 8);
  for (const auto& [id, area, type] : targets) {
    AddFractions(bits.Bits(1, 1).Bits(id, 31).Bits(type, 8), {area.x, area.y, area.width, area.height});
    bits.Bits(0xE, 4);
  }
  return {4, 1, bits.bytes};
}

PrivateUnit Arrow(Spot start, Spot end) {
  BitWriter bits;
  AddFractions(bits.Bits(0x8000, 16).Bits(0, 64).Bits(0, 24), {start.x, start.y, end.x, end.y});
  return {4, 2, bits.bytes};
}

PrivateUnit LineList(const std::vector<TestLine>& lines) {
  BitWriter bits;
  bits.Bits(Count(lines), 4).Bits(1, 4);
  for (const TestLine& line : lines) {
    bits.Bits(line.id, 4).Bits(0, 22).Bits(0, 64).Bits(0, 64).Bits(Count(line.points), 6);
    for (const Spot point : line.points) AddFractions(bits, {point.x, point.y});
    bits.Bits(0xE, 4);
  }
  return {4, 5, bits.bytes};
}

PrivateUnit LabelList(const std::vector<TestLine>& lines) {
  ByteWriter unit;
  unit.U8(Count(lines) << 4).U24(0);
  for (const TestLine& line : lines) unit.U8(line.id << 4 | line.state).U8(line.v).U16(line.f).Fill(34, 0);
  return {4, 3, unit.bytes};
}

PrivateUnit Grid(uint16_t width, uint16_t height, uint16_t cell_size, const std::vector<std::string>& rows) {
  ByteWriter unit;
  unit.L32(16).L16(width).L16(height).L16(cell_size).L16(cell_size).L16(Count(rows[0])).L16(Count(rows));
  for (const std::string& row : rows) {
    BitWriter bits;
    for (const char cell : row) bits.Bits(cell == '#', 1);
    unit.Add(bits.bytes).Fill(-bits.bytes.size() % 4, 0);
  }
  return {8, 0, unit.bytes};
}

PrivateUnit Region(const Outline& outline, Spot from, Spot to, Area quiet, Area alarmed) {
  Memory block(1460);
  block.Floats(40, {from.x, from.y, to.x, to.y});
  block.Word(56, Count(outline));
  for (size_t i = 0; i < outline.size(); ++i) block.Floats(60 + 8 * i, {outline[i].x, outline[i].y});
  block.bytes[221] = 2;
  block.Box(260 + 40, quiet);
  block.bytes[260 + 56] = 1;
  block.Box(260 + 56 + 40, alarmed);
  return {260, 0, block.bytes};
}

PrivateUnit NumberedBoxes(const std::vector<Area>& boxes) {
  ByteWriter block;
  block.L16(1).L16(Count(boxes)).L32(0);
  for (const auto [x, y, width, height] : boxes) {
    block.L16(Scaled(x, 1000)).L16(Scaled(y, 1000)).L16(Scaled(width, 1000)).L16(Scaled(height, 1000)).Fill(64, 0);
  }
  return {14, 0, block.Fill(1304 - block.bytes.size(), 0).bytes};
}

PrivateUnit Thermal(const std::vector<TestThermalRule>& rules, const Bytes& samples) {
  Memory block(8540);
  block.bytes[71] = static_cast<uint8_t>(rules.size());
  for (size_t i = 0; i < rules.size(); ++i) {
    const TestThermalRule& rule = rules[i];
    const size_t at = 80 + 208 * i, alarm = 4448 + 156 * i;
    block.bytes[at] = 1;
    block.bytes[at + 1] = rule.id;
    block.Word(at + 36, rule.type);
    block.Floats(at + 80, {rule.temperature});
    block.Word(at + 108, Count(rule.points));
    block.Thousandths(rule.type == 2 ? 7836 : at + 112, rule.points);
    block.bytes[alarm] = rule.state >= 0;
    block.Word(alarm + 4, rule.id);
    block.Word(alarm + 12, rule.state);
  }
  block.Word(7856, Count(samples));
  std::ranges::copy(samples, &block.bytes[7900]);
  return {258, 0, block.bytes};
}

PrivateUnit Items(const std::vector<Area>& boxes, uint16_t temperature, uint32_t distance_m, uint32_t mode) {
  Memory block(668);
  block.Word(0, Count(boxes));
  block.Word(20, distance_m);
  block.Word(24, mode);
  for (size_t i = 0; i < boxes.size(); ++i) {
    block.Word(28 + 64 * i + 24, temperature);
    block.Floats(28 + 64 * i + 32, {0.75, 0.75});
    block.Box(28 + 64 * i + 48, boxes[i]);
  }
  return {12, 0, block.bytes};
}

PrivateUnit CheckedText(uint32_t width, uint32_t height, const std::vector<TestText>& lines) {
  const Bytes items = TextItems(lines, 32);
  const uint32_t size = 48 + Count(items);
  const uint32_t sum = 0x54584554 + 1 + 2 + 3 + 4 + Count(lines) + 14 * 5 + 6 + 7 + width + height + size;
  ByteWriter unit;
  unit.Text("TEXT").L16(1).L16(2).L16(3).L16(4).L16(Count(lines)).Fill(14, 5).L16(6).L16(7).L32(width).L32(height);
  return {7, 0, unit.L32(size).L32(sum).Add(items).bytes};
}

PrivateUnit RawText(uint32_t width, uint32_t height, const std::vector<TestText>& lines) {
  Bytes items = TextItems(lines, 16);
  items.resize((items.size() + 15) / 16 * 16);  // a whole number of AES blocks
  ByteWriter unit;
  unit.L16(3).L16(4).L16(Count(lines)).Fill(14, 0).L32(width).L32(height).L32(32 + Count(items));
  return {7, 0, unit.Add(items).bytes};
}

PrivateUnit OverlayPicture(uint8_t left_percent, uint8_t top_percent, uint32_t size, uint16_t pixel) {
  ByteWriter unit;
  unit.U16(1).U8(1).U8(left_percent).U8(top_percent).U8(size / 4).U8(size / 4).U8(0);
  for (uint32_t i = 0; i < size * size; ++i) unit.L16(pixel);
  return {13, 0, unit.bytes};
}

PrivateUnit Additional(uint32_t value) { return {11, 1, ByteWriter().U16(1).U16(3).U32(value).Fill(16, 9).bytes}; }

PrivateUnits EveryOverlay() {
  const std::vector<TestLine> lines = {{1, {{0.62, 0.20}, {0.70, 0.20}, {0.66, 0.28}}, 2, 120, 35},
                                       {2, {{0.74, 0.20}, {0.82, 0.20}, {0.78, 0.28}}, 1, 7, 48}};
  std::vector<std::string> motion(36, std::string(44, '.'));
  motion[1].replace(39, 4, "####");
  motion[2].replace(41, 2, "##");
  const auto square = [](double x) { return Outline{{x, 0.50}, {x + 0.08, 0.50}, {x + 0.08, 0.58}, {x, 0.58}}; };
  Bytes samples;
  for (int i = 0; i < 60; ++i) samples.push_back(static_cast<uint8_t>(12 + 10 * std::sin(i / 4.0)));
  return {SecondTargetList({{2, {0.15, 0.03, 0.09, 0.09}, 4}, {1, {0.03, 0.03, 0.08, 0.09}}}),
          RuleList({{1, {{0.28, 0.03}, {0.36, 0.03}, {0.36, 0.12}}, 2}}),
          Arrow({0.40, 0.12}, {0.48, 0.04}),
          AlarmPolygon({{0.52, 0.03}, {0.60, 0.03}, {0.56, 0.12}}),
          LabelList(lines),
          LineList(lines),
          Grid(704, 576, 16, motion),
          Region({{0.05, 0.72}, {0.35, 0.72}, {0.35, 0.92}, {0.05, 0.92}}, {0.2, 0.72}, {0.2, 0.92},
                 {0.08, 0.76, 0.08, 0.1}, {0.24, 0.76, 0.08, 0.1}),
          Thermal({{1, 1, square(0.05), 21.5f},
                   {2, 1, square(0.20), -3.25f, 0},
                   {3, 1, square(0.35), 80, 1},
                   {4, 3, {{0.55, 0.54}}, 36.6f},
                   {5, 3, {{0.70, 0.54}}, 38.2f, 0},
                   {6, 3, {{0.85, 0.54}}, 40.1f, 1},
                   {7, 2, {{0.30, 0.43}, {0.90, 0.43}}, 25}},
                  samples),
          Items({{0.42, 0.72, 0.12, 0.16}}, 57, 12),
          NumberedBoxes({{0.58, 0.72, 0.1, 0.12}}),
          OverlayPicture(90, 20, 32, 0xFFFF),
          CheckedText(1408, 1152, {{400, 950, "Gate 3 \xB4\xF3\xC3\xC5"}})};
}

PrivateUnits BusyScene(uint32_t number) {
  std::vector<TestTarget> targets;
  for (uint32_t i = 0; i < 30; ++i) targets.push_back({i, {(i * 31 + number) % 900 / 1000.0, i % 8 / 10.0, 0.06, 0.2}});
  std::vector<TestRule> rules;
  for (uint8_t i = 0; i < 8; ++i) {
    const double x = i / 8.0;
    rules.push_back({i, {{x, 0.3}, {x + 0.1, 0.25}, {x + 0.12, 0.8}, {x + 0.01, 0.9}}});
  }
  std::vector<std::string> motion(34, std::string(60, '.'));
  for (const TestTarget& target : targets) {
    for (uint32_t row = 0; row < 6; ++row)
      motion[Scaled(target.area.y, 34) + row].replace(Scaled(target.area.x, 60), 3, "###");
  }
  return {TargetList(targets), RuleList(rules), Grid(1920, 1080, 32, motion),
          CheckedText(1920, 1080, {{20, 20, "2024-05-17 10:20:30 Gate 3, frame " + std::to_string(number % 10000)}})};
}

}  // namespace tessel::test
