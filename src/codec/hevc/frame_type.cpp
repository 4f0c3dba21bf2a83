// Finds the slice type of an access unit.
#include "base/bytes/annex_b.h"
#include "codec/hevc/decoder.h"
#include "codec/hevc/hevcdec.h"

namespace tessel {

CodecResult HEVCDEC_GetFrameType(const HevcDecHandle* handle, const uint8_t* buf, int32_t len, uint32_t* slice_type) {
  if (!buf) return CODEC_ERR_MEMORY;
  if (!slice_type || !handle) return CODEC_ERR_NULL;

  uint32_t extra_bits = 0;  // num_extra_slice_header_bits of the last PPS read from the buffer
  ByteSpan rest(buf, len > 0 ? static_cast<size_t>(len) : 0);
  for (ByteSpan unit; !(unit = HEVCDEC_FindNalUnit(rest)).empty();) {
    BitReader reader(unit, BitReader::kSkipEmulation);
    const NalHeader header = ReadNalHeader(reader);
    if (header.layer != 0) continue;
    if (header.type == kHevcPps) extra_bits = ReadPpsHead(reader).extra_slice_header_bits;
    if (!IsHevcSlice(header.type)) continue;
    uint32_t found = 0;
    const CodecResult result = HEVCDEC_ReadSliceType(handle->Ppss(), reader, header.type, extra_bits, &found);
    if (result != CODEC_OK || !reader.Ok()) continue;
    *slice_type = found;
    return found <= kSliceTypeI ? CODEC_OK : CODEC_ERR_NO_PICTURE;
  }
  return CODEC_ERR_NO_PICTURE;
}

}  // namespace tessel
