// The analysis record of a picture: a mask of present sections, then the sections at fixed places. Applications read
// its bytes, so every offset stays; its two address fields stay 0 and what they named travels beside the record.
#pragma once

#include <cstddef>
#include <cstdint>

#include "core/bytes/byte_reader.h"

namespace tessel {

enum PrivateSection : uint32_t {
  kSectionTargets = 0x1,
  kSectionRule = 0x2,
  kSectionRuleList = 0x4,
  kSectionAlarmPolygon = 0x8,
  kSectionArrow = 0x10,
  kSectionValueList = 0x20,
  kSectionGrid = 0x40,
  kSectionPolygons = 0x80,
  kSectionItems = 0x200,
  kSectionRaw = 0x400,
  kSectionText = 0x800,
  kSectionAdditional = 0x1000,
  kSectionThermal = 0x2000,
  kSectionBytes = 0x4000,
  kSectionBoxes = 0x8000,
  kSectionOverlayPicture = 0x10000,
  kSectionBoxes2 = 0x20000,
  kSectionRegion = 0x40000,
};
// Sections whose content is valid only during their own delivery. Who stores a record strips these bits.
inline constexpr uint32_t kPassingSections = kSectionRaw | kSectionOverlayPicture;

struct PrivatePoint {
  float x, y;  // fractions of the picture
};

struct PrivateInfoRecord {
  uint32_t mask;

  struct Target {
    uint32_t id;
    uint8_t type, flag, unused[2];
    float x, y, width, height;
    uint8_t unused2[4];
  };
  struct Targets {
    uint8_t count, unused[7];
    Target targets[30];
  } targets;

  struct Rule {
    uint8_t closing, mode, extension[6];
    uint32_t rule_mask;
    uint32_t parameters[4];  // integers or floats, by the mask
    uint8_t unused[8];
    uint32_t point_count;
    PrivatePoint points[10];
  };
  struct RuleBlock {
    uint8_t unused, event_class, unused2[6];
    Rule rule;
    uint32_t id;
    uint8_t kind, unused3[7];
    float values[4];
  } rule_block;

  struct RuleItem {
    uint8_t closing, unused, mode, unused2;
    uint32_t rule_mask;
    uint8_t unused3[28];
    uint32_t parameters[4];
    uint8_t unused4[48];
    uint32_t point_count;
    PrivatePoint points[10];
  };
  struct RuleList {
    uint32_t count_word;  // a tag in the high 8 bits
    RuleItem rules[64];
    uint32_t Count() const { return count_word & 0xFFFFFF; }
  } rule_list;

  uint8_t arrow[44];
  uint8_t alarm_polygon[172];

  struct ValueItem {
    uint8_t present, value, unused[6];
    uint32_t type;
    uint32_t values[4];
    uint8_t unused2[16];
  };
  struct ValueList {
    uint8_t count, unused[7];
    ValueItem items[64];
  } value_list;

  struct Grid {
    uint32_t reference_width, reference_height, cell_width, cell_height;
    uint32_t columns;  // at most 256
    uint32_t rows;     // at most 2,000
    uint8_t bits[2000][32];
  } grid;

  uint8_t polygons[1092];
  uint8_t items[740];
  uint32_t raw_address, raw_size;  // the address stays 0

  struct TextItem {
    uint32_t x, y, length, attribute;
    char text[44];
  };
  struct Text {
    uint32_t form, word1, word2, word3, count, word5, word6, x_scale, y_scale;
    TextItem items[32];
  } text;

  uint8_t additional[24];
  uint8_t thermal[8540];
  uint8_t bytes[64];
  uint32_t bytes_length;
  uint8_t boxes[668];

  struct OverlayPicture {
    uint32_t words[4];
    float values[2];
    uint32_t unused[2];
    uint32_t data_address, data_size;  // the address stays 0
  } overlay_picture;

  uint8_t boxes2[1304];
  uint8_t region[1460];
};
static_assert(sizeof(PrivateInfoRecord) == 95752);
static_assert(offsetof(PrivateInfoRecord, targets) == 4);
static_assert(offsetof(PrivateInfoRecord, rule_block) == 852);
static_assert(offsetof(PrivateInfoRecord, rule_list) == 1008);
static_assert(offsetof(PrivateInfoRecord, arrow) == 12788);
static_assert(offsetof(PrivateInfoRecord, alarm_polygon) == 12832);
static_assert(offsetof(PrivateInfoRecord, value_list) == 13004);
static_assert(offsetof(PrivateInfoRecord, grid) == 15828);
static_assert(offsetof(PrivateInfoRecord, polygons) == 79852);
static_assert(offsetof(PrivateInfoRecord, items) == 80944);
static_assert(offsetof(PrivateInfoRecord, raw_address) == 81684);
static_assert(offsetof(PrivateInfoRecord, text) == 81692);
static_assert(offsetof(PrivateInfoRecord, additional) == 83648);
static_assert(offsetof(PrivateInfoRecord, thermal) == 83672);
static_assert(offsetof(PrivateInfoRecord, bytes) == 92212);
static_assert(offsetof(PrivateInfoRecord, boxes) == 92280);
static_assert(offsetof(PrivateInfoRecord, overlay_picture) == 92948);
static_assert(offsetof(PrivateInfoRecord, boxes2) == 92988);
static_assert(offsetof(PrivateInfoRecord, region) == 94292);

// A record as it travels: the bytes that applications know, with what its address fields name behind them. A delivery
// whose length is sizeof(PrivateInfoRecord) points at the first member of this.
struct PrivateInfo {
  PrivateInfoRecord record;
  ByteSpan raw;              // section kSectionRaw
  ByteSpan overlay_picture;  // section kSectionOverlayPicture
};
static_assert(offsetof(PrivateInfo, record) == 0);

// What the address field of a passing section names; empty when the section is not there.
inline ByteSpan PassingData(const PrivateInfo& info, PrivateSection section) {
  if ((info.record.mask & section) == 0) return {};
  return section == kSectionRaw ? info.raw : section == kSectionOverlayPicture ? info.overlay_picture : ByteSpan{};
}

}  // namespace tessel
