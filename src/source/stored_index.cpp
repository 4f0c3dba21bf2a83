#include "source/stored_index.h"

#include <algorithm>
#include <array>
#include <memory>
#include <new>
#include <utility>

#include "core/media/media_header.h"

namespace tessel {
namespace {

// A date as these records store it: 32 bits each, without the day of the week.
constexpr uint16_t _TQ_SYSTEM_TIME_::*kDateFields[] = {
    &_TQ_SYSTEM_TIME_::year,   &_TQ_SYSTEM_TIME_::month,  &_TQ_SYSTEM_TIME_::day,         &_TQ_SYSTEM_TIME_::hour,
    &_TQ_SYSTEM_TIME_::minute, &_TQ_SYSTEM_TIME_::second, &_TQ_SYSTEM_TIME_::milliseconds};

void StoreLe64(uint8_t* to, uint64_t value) {
  StoreLe32(to, static_cast<uint32_t>(value));
  StoreLe32(to + 4, static_cast<uint32_t>(value >> 32));
}

struct TrackIndexEntry {
  uint32_t offset = 0;  // in the file
  uint32_t length = 0;  // bytes of RefValueRecords
};

// The directory of a TrackIndexBlock: marks at both ends, between them 16 entries of 12 bytes.
TrackIndexEntry FindTrackIndex(SysFile* file, uint32_t track) {
  constexpr uint32_t kShortestBlock = 840, kLongestBlock = 1028;
  constexpr size_t kEntries = 576, kEntryCount = 16, kEndFlag = 831;
  static constexpr std::array<uint8_t, 8> kBegin{'$', '#', 'V', 'E', 'H', '-', 'B', 0};
  static constexpr std::array<uint8_t, 8> kEnd{'$', '#', 'V', 'E', 'H', '-', 'E', 0};

  uint8_t block[kLongestBlock];
  SYS_SeekFile(file, kMediaHeaderSize, kSeekStart);
  const uint32_t read = SYS_ReadFile(file, kLongestBlock, block);
  if (read < kShortestBlock || LoadLe32(block) < kShortestBlock || LoadLe32(block) > read) return {};
  if (!std::equal(kBegin.begin(), kBegin.end(), block + 4) || block[kEndFlag] != 1 ||
      !std::equal(kEnd.begin(), kEnd.end(), block + kEndFlag + 1)) {
    return {};
  }
  ByteReader entries(block + kEntries, 12 * kEntryCount);
  for (size_t i = 0; i < kEntryCount; ++i) {
    const TrackIndexEntry entry{entries.L32(), entries.L32()};
    const uint8_t number = entries.U8();
    const bool present = entries.U8() != 0;
    entries.Skip(2);
    if (present && number == track) return entry;
  }
  return {};
}

}  // namespace

void WriteRefValues(const CKeyFrameList& list, size_t record_size, uint8_t* buffer) {
  std::fill_n(buffer, record_size * list.size(), uint8_t{0});
  for (const KeyFrameEntry& entry : list) {
    StoreLe64(buffer, entry.offset);
    StoreLe32(buffer + 8, static_cast<uint32_t>(entry.time_ms));
    StoreLe32(buffer + 12, static_cast<uint32_t>(entry.frame_number));
    uint8_t* date = buffer + 16;
    for (const auto field : kDateFields) StoreLe32(std::exchange(date, date + 4), entry.time.*field);
    if (record_size == kRefValueExSize) {
      StoreLe32(buffer + 48, entry.size);
      buffer[56] = entry.reference_size != 0;
      buffer[57] = 1;
    }
    buffer += record_size;
  }
}

CKeyFrameList ReadRefValues(ByteSpan records) {
  CKeyFrameList list(records.size() / kRefValueSize);
  ByteReader bytes(records);
  for (KeyFrameEntry& entry : list) {
    entry.offset = bytes.L64();
    entry.time_ms = bytes.L32();
    entry.frame_number = bytes.L32();
    for (const auto field : kDateFields) entry.time.*field = static_cast<uint16_t>(bytes.L32());
    bytes.Skip(4);
  }
  return list;
}

CKeyFrameList ReadTrackIndex(SysFile* file, uint32_t track) {
  constexpr uint32_t kLongestIndex = 64u << 20;  // two weeks of a key frame a second
  const TrackIndexEntry entry = FindTrackIndex(file, track);
  const int64_t end = int64_t{entry.offset} + entry.length;
  if (entry.offset == 0 || entry.length > kLongestIndex || end > SYS_GetFileSize(file)) return {};
  const std::unique_ptr<uint8_t[]> records(new (std::nothrow) uint8_t[entry.length]);
  if (!records) return {};
  SYS_SeekFile(file, entry.offset, kSeekStart);
  return ReadRefValues({records.get(), SYS_ReadFile(file, entry.length, records.get())});
}

}  // namespace tessel
