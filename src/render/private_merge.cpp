#include "render/private_merge.h"

#include <cstring>

namespace tessel {
namespace {

struct Section {
  PrivateSection bit;
  size_t offset;
  size_t size;
};

using Record = PrivateInfoRecord;
constexpr Section kSections[] = {
    {kSectionTargets, offsetof(Record, targets), sizeof(Record::targets)},
    {kSectionRuleEvent, offsetof(Record, rule_event), sizeof(Record::rule_event)},
    {kSectionRuleList, offsetof(Record, rule_list), sizeof(Record::rule_list)},
    {kSectionAlarmPolygon, offsetof(Record, alarm_polygon), sizeof(Record::alarm_polygon)},
    {kSectionArrow, offsetof(Record, arrow), sizeof(Record::arrow)},
    {kSectionValueList, offsetof(Record, value_list), sizeof(Record::value_list)},
    {kSectionGrid, offsetof(Record, grid), sizeof(Record::grid)},
    {kSectionPolygons, offsetof(Record, polygons), sizeof(Record::polygons)},
    {kSectionItems, offsetof(Record, items), sizeof(Record::items)},
    {kSectionAdditional, offsetof(Record, additional), sizeof(Record::additional)},
    {kSectionThermal, offsetof(Record, thermal), sizeof(Record::thermal)},
    {kSectionBytes, offsetof(Record, bytes), sizeof(Record::bytes) + sizeof(Record::bytes_length)},
    {kSectionBoxes, offsetof(Record, boxes), sizeof(Record::boxes)},
    {kSectionBoxes2, offsetof(Record, boxes2), sizeof(Record::boxes2)},
    {kSectionRegion, offsetof(Record, region), sizeof(Record::region)},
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
