#include "source/whole_unit.h"

#include "format/media_header.h"
#include "format/mpeg2/packets.h"
#include "source/group_limits.h"
#include "source/ps_units.h"

namespace tessel {
namespace {

constexpr GroupLimits::Types kGroupTypes[] = {{0x1001, 0x1008}, {0x2001, 0x2001}, {0x3001, 0x3001},
                                              {0x4001, 0x4001}, {0x5001, 0x5001}, {0x6001, 0x6001}};
constexpr GroupLimits::Types kBlockTypes[] = {{0x1001, 0x1005}, {0x2001, 0x2002}, {0x3001, 0x3005}};
constexpr GroupLimits kLimits{.group_types = kGroupTypes, .block_types = kBlockTypes};

// Whether the bytes begin with a complete group, or with something else that the splitter will skip.
bool BeginsWithGroup(ByteSpan unread) {
  ByteReader bytes(unread);
  const ZorGroupHeader group = ReadGroupHeader(&bytes);
  if (!bytes.Ok()) return false;
  return !CheckGroupHeader(group, kLimits) ||
         ReadBlocks(&bytes, group, kLimits, [](const ZorBlockHeader&, ByteSpan) {}) != GroupState::kCutOff;
}

// Whether the bytes begin with a complete packet, or with something else. That may be bytes that the splitter will
// skip, or the rest of a packet, since the splitter stops wherever a picture begins.
bool BeginsWithPsPacket(ByteSpan unread) {
  constexpr size_t kPackHeaderSize = 14;  // the header's last three bits say how many stuffing bytes follow it
  if (unread.size() < kPesLengthEnd) return false;
  if (!BeginsWithStartCode(unread) || unread[3] < kPackStart) return true;
  if (unread[3] != kPackStart) return unread.size() >= PsUnitSize(unread);
  return unread.size() >= kPackHeaderSize && unread.size() >= kPackHeaderSize + (unread[kPackHeaderSize - 1] & 7);
}

bool BeginsWithTsPacket(ByteSpan unread) { return unread.size() >= kTsPacketSize && unread[0] == kTsSyncByte; }

// Skips the media header, which is in the buffer until the pump runs, and tests the bytes after it. If the application
// passes in a whole recording, there is a second header.
template <UnitTest kTest>
bool AfterHeader(ByteSpan unread) {
  MediaHeader header;
  while (ReadMediaHeader(unread, &header)) unread = unread.subspan(kMediaHeaderSize);
  return kTest(unread);
}

}  // namespace

UnitTest WholeUnitTest(SystemFormat format) {
  switch (format) {
    case kFormatNative:
      return &AfterHeader<BeginsWithGroup>;
    case kFormatProgramStream:
      return &AfterHeader<BeginsWithPsPacket>;
    case kFormatTransportStream:
      return &AfterHeader<BeginsWithTsPacket>;
    default:
      return nullptr;
  }
}

}  // namespace tessel
