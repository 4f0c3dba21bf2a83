#include "codec/svac/svac_messages.h"
#include "codec/svac/svac_steps.h"

namespace tessel {
namespace {

enum UnitType : uint32_t { kItems = 1, kByteGroups = 2, kFieldGroups = 3, kTime = 4, kEnd = 0x80 };

void ReadItems(SvacBitReader& bits, SvacExtInfo& ext) {
  ext.itemCount = bits.Bits(8) >> 4;
  for (uint32_t i = 0; i < ext.itemCount; ++i) {
    for (uint32_t* column : {ext.itemByte0, ext.itemByte1, ext.itemByte2, ext.itemByte3}) column[i] = bits.Bits(8);
  }
}

void SkipByteGroups(SvacBitReader& bits) {
  for (uint32_t groups = (bits.Bits(8) >> 4) + 1; groups > 0; --groups) bits.SkipBytes(bits.Bits(8));
}

void ReadTime(SvacBitReader& bits, SvacExtInfo& ext) {
  ext.hour = bits.Bits(5);
  ext.minute = bits.Bits(6);
  ext.second = bits.Bits(6);
  ext.secondFraction = bits.Bits(14);
  if (bits.Flag()) {
    ext.year = bits.Bits(7);
    ext.month = bits.Bits(4);
    ext.day = bits.Bits(5);
  }
  bits.Skip(8);
}

}  // namespace

bool SVACDEC_ReadExtensionUnits(SvacBitReader& bits, SvacExtInfo& ext) {
  for (uint32_t type = bits.Bits(8); type != kEnd; type = bits.Bits(8)) {
    if (type < kItems || type > kTime) return SvacFail("Error in bitstream. Cant't decode surveillance NAL.\n");
    if (bits.BitsLeft() < (type == kTime ? 72 : 40)) return SvacFail("Error in bitstream of surveillance NAL.\n");
    bits.Skip(8 + 8 + 16);
    if (type == kItems) ReadItems(bits, ext);
    if (type == kByteGroups) SkipByteGroups(bits);
    if (type == kFieldGroups) bits.SkipBytes(3 * (bits.Bits(8) >> 2));
    if (type == kTime) ReadTime(bits, ext);
  }
  return true;
}

}  // namespace tessel
