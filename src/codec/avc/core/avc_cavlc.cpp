#include "codec/avc/core/avc_cavlc.h"

#include "codec/avc/core/avc_cavlc_tables.h"
#include "codec/avc/core/avc_slice_data.h"

namespace tessel {
namespace {

using avc_cavlc::Entry;
using avc_cavlc::Table;

constexpr Table<15, 3> kCoeffToken[3] = {Table<15, 3>(avc_cavlc::kCoeffToken0), Table<15, 3>(avc_cavlc::kCoeffToken2),
                                         Table<15, 3>(avc_cavlc::kCoeffToken4)};
constexpr Table<7, 2> kCoeffTokenChromaDc(avc_cavlc::kCoeffTokenChromaDc);
constexpr auto kTotalZeros = avc_cavlc::MakeTables<Table<9, 2>>(avc_cavlc::kTotalZeros);
constexpr auto kTotalZerosChromaDc = avc_cavlc::MakeTables<Table<3, 1>>(avc_cavlc::kTotalZerosChromaDc);
constexpr auto kRunBefore = avc_cavlc::MakeTables<Table<11, 2>>(avc_cavlc::kRunBefore);

// Scans of the four interleaved parts of an 8x8 block.
struct PartScans {
  uint8_t scan[2][4][16];
};
constexpr PartScans kPartScans = [] {
  PartScans parts = {};
  for (int field = 0; field < 2; ++field) {
    for (int i = 0; i < 64; ++i) parts.scan[field][i % 4][i / 4] = kAvcScan[field].scan8x8[i];
  }
  return parts;
}();

// Which table by nC; 3: the fixed-length codes.
constexpr uint8_t kTokenTable[17] = {0, 0, 1, 1, 2, 2, 2, 2, 3, 3, 3, 3, 3, 3, 3, 3, 3};

Entry FindCoeffToken(int context, uint64_t window) {
  if (context < 0) return kCoeffTokenChromaDc.Find(window);
  const int table = kTokenTable[context];
  if (table < 3) return kCoeffToken[table].Find(window);
  const int code = static_cast<int>(window >> 58);  // TotalCoeff - 1 and TrailingOnes; 3: no coefficient
  if (code == 3) return {6, 0};
  if ((code & 3) > (code >> 2) + 1) return {};
  return {6, static_cast<uint8_t>(code + 4)};
}

}  // namespace

template <int kMax>
int AvcCavlcSource::ReadCoefficients(int context, const uint8_t* scan, int16_t* levels) {
  AvcBitReader bits = bits_;  // a copy that can live in registers
  bits.Refill();
  const Entry token = FindCoeffToken(context, bits.Window());
  if (token.length == 0) return -1;
  bits.Drop(token.length);
  const int total = token.value >> 2;
  if (total == 0) {
    bits_ = bits;
    return 0;
  }
  if (total > kMax) return -1;

  // Levels (clause 9.2.2), from the highest frequency down.
  int16_t level[16];
  const int ones = token.value & 3;
  const uint64_t signs = bits.Window();
  for (int i = 0; i < ones; ++i) level[i] = signs << i >> 63 ? -1 : 1;
  bits.Drop(ones);
  int suffix_length = total > 10 && ones < 3 ? 1 : 0;
  for (int i = ones; i < total; ++i) {
    bits.Refill();
    const int prefix = std::countl_zero(bits.Window() | 1);
    if (prefix > 24) return -1;
    bits.Drop(prefix + 1);
    int size = suffix_length;
    int code = std::min(prefix, 15) << suffix_length;
    if (prefix >= 14) [[unlikely]] {
      if (prefix == 14 && suffix_length == 0) size = 4;
      if (prefix >= 15) {
        size = prefix - 3;
        if (suffix_length == 0) code += 15;
        code += (1 << size) - 4096;
      }
    }
    code += static_cast<int>(bits.Window() >> 1 >> (63 - size));
    bits.Drop(size);
    if (i == ones && ones < 3) code += 2;
    const int magnitude = (code >> 1) + 1;
    level[i] = static_cast<int16_t>(code & 1 ? -magnitude : magnitude);
    if (suffix_length == 0) suffix_length = 1;
    if (magnitude > 3 << (suffix_length - 1) && suffix_length < 6) ++suffix_length;
  }

  // Places (clauses 9.2.3, 9.2.4).
  int zeros = 0;
  bits.Refill();
  if (total < kMax) {
    Entry entry;
    if constexpr (kMax == 4) {
      entry = kTotalZerosChromaDc[total - 1].Find(bits.Window());
    } else {
      entry = kTotalZeros[total - 1].Find(bits.Window());
    }
    if (entry.length == 0 || entry.value + total > kMax) return -1;
    bits.Drop(entry.length);
    zeros = entry.value;
  }
  const uint8_t* at = scan + total - 1 + zeros;
  levels[*at] = level[0];
  int i = 1;
  for (; i < total && zeros > 0; ++i) {
    bits.Refill();
    const Entry run = kRunBefore[std::min(zeros, 7) - 1].Find(bits.Window());
    if (run.length == 0 || run.value > zeros) return -1;
    bits.Drop(run.length);
    zeros -= run.value;
    at -= 1 + run.value;
    levels[*at] = level[i];
  }
  for (; i < total; ++i) levels[*--at] = level[i];
  bits_ = bits;
  return total;
}

template int AvcCavlcSource::ReadCoefficients<16>(int, const uint8_t*, int16_t*);
template int AvcCavlcSource::ReadCoefficients<15>(int, const uint8_t*, int16_t*);
template int AvcCavlcSource::ReadCoefficients<4>(int, const uint8_t*, int16_t*);

int AvcCavlcSource::Read8x8(int entry, int16_t* levels) {
  int total = 0;
  for (int i = 0; i < 4; ++i) {
    const int at = entry + kAvcCacheStep * (i >> 1) + (i & 1);
    const int count = ReadCounted<16>(at, kPartScans.scan[c_.slice.field_picture][i], levels);
    if (count < 0) return -1;
    c_.cache.nnz[at] = static_cast<uint8_t>(count);
    total += count;
  }
  return total;
}

const uint8_t* AvcCavlcSource::ReadPcm() {
  bits_.AlignByte();
  if (bits_.BytesLeft() < 384) return nullptr;
  const uint8_t* const samples = bits_.Bytes();
  bits_.SkipBytes(384);
  return samples;
}

CodecResult AVCDEC_DecodeCavlcSlice(AvcDecContext& context) { return AvcDecodeSliceData<AvcCavlcSource>(context); }

}  // namespace tessel
