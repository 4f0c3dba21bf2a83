#include "render/private_merge.h"

#include <cstring>

namespace tessel {
namespace {

struct Section {
  KAVRA_SECTION bit;
  size_t offset;
  size_t size;
};

using Record = PrivateInfoRecord;
constexpr Section kSections[] = {
    {KAVRA_SECTION_TARGETS, offsetof(Record, targets), sizeof(Record::targets)},
    {KAVRA_SECTION_RULE_EVENT, offsetof(Record, rule_event), sizeof(Record::rule_event)},
    {KAVRA_SECTION_RULE_LIST, offsetof(Record, rule_list), sizeof(Record::rule_list)},
    {KAVRA_SECTION_ALARM_POLYGON, offsetof(Record, alarm_polygon), sizeof(Record::alarm_polygon)},
    {KAVRA_SECTION_ARROW, offsetof(Record, arrow), sizeof(Record::arrow)},
    {KAVRA_SECTION_VALUE_LIST, offsetof(Record, value_list), sizeof(Record::value_list)},
    {KAVRA_SECTION_GRID, offsetof(Record, grid), sizeof(Record::grid)},
    {KAVRA_SECTION_COUNTING_LINES, offsetof(Record, counting_lines), sizeof(Record::counting_lines)},
    {KAVRA_SECTION_LINE_LABELS, offsetof(Record, line_labels), sizeof(Record::line_labels)},
    {KAVRA_SECTION_ADDITIONAL, offsetof(Record, additional), sizeof(Record::additional)},
    {KAVRA_SECTION_THERMAL, offsetof(Record, thermal), sizeof(Record::thermal)},
    {KAVRA_SECTION_BYTES, offsetof(Record, bytes), sizeof(Record::bytes) + sizeof(Record::bytes_length)},
    {KAVRA_SECTION_MEASURED_BOXES, offsetof(Record, measured_boxes), sizeof(Record::measured_boxes)},
    {KAVRA_SECTION_NUMBERED_BOXES, offsetof(Record, numbered_boxes), sizeof(Record::numbered_boxes)},
    {KAVRA_SECTION_REGION, offsetof(Record, region), sizeof(Record::region)},
};

uint8_t* BytesOf(Record* record) { return reinterpret_cast<uint8_t*>(record); }
const uint8_t* BytesOf(const Record& record) { return reinterpret_cast<const uint8_t*>(&record); }

}  // namespace

void MergePrivateInfo(const PrivateInfoRecord& source, uint32_t sections, PrivateInfoRecord* target) {
  for (const auto& [bit, offset, size] : kSections) {
    if ((source.mask & sections & bit) == 0) continue;
    std::memcpy(BytesOf(target) + offset, BytesOf(source) + offset, size);
    target->mask |= bit;
  }
}

PackedRecord::PackedRecord(const PrivateInfoRecord& source) : mask_(source.mask) {
  size_t total = 0;
  for (const Section& section : kSections) total += (mask_ & section.bit) != 0 ? section.size : 0;
  bytes_.reserve(total);
  for (const auto& [bit, offset, size] : kSections) {
    if ((mask_ & bit) != 0) bytes_.insert(bytes_.end(), BytesOf(source) + offset, BytesOf(source) + offset + size);
  }
}

void PackedRecord::MergeInto(uint32_t sections, PrivateInfoRecord* target) const {
  const uint8_t* from = bytes_.data();
  for (const auto& [bit, offset, size] : kSections) {
    if ((mask_ & bit) == 0) continue;
    if ((sections & bit) != 0) {
      std::memcpy(BytesOf(target) + offset, from, size);
      target->mask |= bit;
    }
    from += size;
  }
}

}  // namespace tessel
