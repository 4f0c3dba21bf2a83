// The slice type of an access unit.
#include "base/bytes/annex_b.h"
#include "codec/hevc/decoder.h"
#include "codec/hevc/hevcdec.h"

namespace tessel {

CodecResult HEVCDEC_GetFrameType(const HevcDecHandle* handle, const uint8_t* buf, int32_t len, uint32_t* slice_type) {
  if (!buf) return CODEC_ERR_MEMORY;
  if (!slice_type || !handle) return CODEC_ERR_NULL;

  uint32_t extra_bits = 0;  // of the last PPS in the buffer
  ByteSpan rest(buf, len > 0 ? static_cast<size_t>(len) : 0);
  size_t offset = 0;
  uint32_t type = 0;
  while (const size_t length = HEVCDEC_FindNalUnit(rest, &offset, &type)) {
    BitReader reader = HEVCDEC_InitNalBitReader(rest.subspan(offset, length));
    rest = rest.subspan(offset + length);
    if (ReadNalHeader(reader).layer != 0) continue;
    if (type == kHevcPps) extra_bits = ReadPpsHead(reader).extra_slice_header_bits;
    if (!IsHevcSlice(type)) continue;
    uint32_t found = 0;
    if (HEVCDEC_ReadSliceType(handle->Ppss(), reader, type, extra_bits, &found) != CODEC_OK || !reader.Ok()) continue;
    *slice_type = found;
    return found <= kSliceTypeI ? CODEC_OK : CODEC_ERR_NO_PICTURE;
  }
  return CODEC_ERR_NO_PICTURE;
}

}  // namespace tessel
