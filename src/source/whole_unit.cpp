#include "source/whole_unit.h"

#include "core/media/ts_packets.h"
#include "source/own_groups.h"

namespace tessel {
namespace {

// Bytes that are no group count too: the splitter will pass over them.
bool BeginsWithGroup(ByteSpan unread) {
  ByteReader bytes(unread);
  const ZorGroupHeader group = ReadGroupHeader(&bytes);
  if (!bytes.Ok()) return false;
  const uint32_t type = group.type;
  const bool known_type = (type >= 0x1001 && type <= 0x1008) || type == 0x2001 || type == 0x3001 || type == 0x4001 ||
                          type == 0x5001 || type == 0x6001;
  const bool known_kind = group.kind == ZorGroupHeader::kVideo || group.kind == ZorGroupHeader::kOther;
  if (group.start_word != 1 || !known_kind || !known_type) return true;
  for (uint32_t i = 0; i < group.blocks; ++i) {
    const ZorBlockHeader block = ReadBlockHeader(&bytes);
    if (!bytes.Ok()) return false;
    const bool known_block = (block.type >= 0x1001 && block.type <= 0x1005) || block.type == 0x2001 ||
                             block.type == 0x2002 || (block.type >= 0x3001 && block.type <= 0x3005);
    if (!known_block) return true;
    bytes.Skip(block.payload_size);
    if (!bytes.Ok()) return false;
  }
  return true;
}

bool BeginsWithPsPacket(ByteSpan unread) {
  constexpr uint8_t kPackHeader = 0xBA;
  if (unread.size() < 6 || LoadBe32(unread.data()) >> 8 != 1 || unread[3] < kPackHeader) return false;
  if (unread[3] != kPackHeader) return unread.size() >= size_t{6} + LoadBe16(&unread[4]);
  return unread.size() >= 14 && unread.size() >= size_t{14} + (unread[13] & 7);
}

bool BeginsWithTsPacket(ByteSpan unread) { return unread.size() >= kTsPacketSize && unread[0] == kTsSyncByte; }

}  // namespace

UnitTest WholeUnitTest(SystemFormat format) {
  switch (format) {
    case kFormatOwn:
      return &BeginsWithGroup;
    case kFormatProgramStream:
      return &BeginsWithPsPacket;
    case kFormatTransportStream:
      return &BeginsWithTsPacket;
    default:
      return nullptr;
  }
}

}  // namespace tessel
