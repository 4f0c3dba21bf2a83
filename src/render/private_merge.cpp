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
    {kSectionRule, offsetof(Record, rule_block), sizeof(Record::rule_block)},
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

}  // namespace

void MergePrivateInfo(const PrivateInfoRecord& source, PrivateInfoRecord* target) {
  const auto* from = reinterpret_cast<const uint8_t*>(&source);
  auto* to = reinterpret_cast<uint8_t*>(target);
  for (const auto& [bit, offset, size] : kSections) {
    if ((source.mask & bit) == 0) continue;
    std::memcpy(to + offset, from + offset, size);
    target->mask |= bit;
  }
}

}  // namespace tessel
