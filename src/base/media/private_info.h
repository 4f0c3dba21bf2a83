// The analysis record of a picture, which tessel/analysis.h describes for applications, and what only the player needs
// to know about it.
#pragma once

#include <cstddef>
#include <cstdint>

#include "base/bytes/byte_reader.h"
#include "tessel/analysis.h"

namespace tessel {

using PrivateInfoRecord = KAVRA_ANALYSIS;

// Applications read its bytes, so every offset is fixed.
static_assert(sizeof(PrivateInfoRecord) == 95752);
static_assert(offsetof(PrivateInfoRecord, targets) == 4);
static_assert(offsetof(PrivateInfoRecord, rule_event) == 852);
static_assert(offsetof(PrivateInfoRecord, rule_list) == 1008);
static_assert(offsetof(PrivateInfoRecord, arrow) == 12788);
static_assert(offsetof(PrivateInfoRecord, alarm_polygon) == 12832);
static_assert(offsetof(PrivateInfoRecord, value_list) == 13004);
static_assert(offsetof(PrivateInfoRecord, grid) == 15828);
static_assert(offsetof(PrivateInfoRecord, counting_lines) == 79852);
static_assert(offsetof(PrivateInfoRecord, line_labels) == 80944);
static_assert(offsetof(PrivateInfoRecord, text) == 81692);
static_assert(offsetof(PrivateInfoRecord, additional) == 83648);
static_assert(offsetof(PrivateInfoRecord, thermal) == 83672);
static_assert(offsetof(PrivateInfoRecord, bytes) == 92212);
static_assert(offsetof(PrivateInfoRecord, measured_boxes) == 92280);
static_assert(offsetof(PrivateInfoRecord, overlay_picture) == 92948);
static_assert(offsetof(PrivateInfoRecord, numbered_boxes) == 92988);
static_assert(offsetof(PrivateInfoRecord, region) == 94292);

// An analysis record with the data of its overlay picture. A delivery of the kind kDeliverOverlayPicture points to one
// of these, although its length is only sizeof(PrivateInfoRecord).
struct PrivateInfo {
  PrivateInfoRecord record;
  ByteSpan overlay_picture;  // valid only during the delivery
};
static_assert(offsetof(PrivateInfo, record) == 0);

inline uint32_t CountOf(const KAVRA_RULE_LIST& list) { return list.count & 0xFFFFFF; }

// Returns the entries of a list that are in use. The count comes from the stream, and may exceed the size of the list.
template <class Entry, size_t kRoom>
std::span<const Entry> Used(const Entry (&entries)[kRoom], size_t count) {
  return {entries, count < kRoom ? count : kRoom};
}

}  // namespace tessel
