#include "codec/avc/cabac/avc_cabac.h"

#include <algorithm>

#include "codec/avc/core/avc_slice_data.h"

namespace tessel {
namespace {

// The Exp-Golomb suffix of a long level or vector difference: order k, of bypass bins. -1 for more leading ones than a
// value of 16 bits can have.
int ReadSuffix(AvcCabacEngine& engine, int k) {
  int value = 0;
  for (int ones = 0; engine.Bypass() != 0; ++ones, ++k) {
    if (ones == 16) return -1;
    value += 1 << k;
  }
  while (k-- > 0) value += static_cast<int>(engine.Bypass()) << k;
  return value;
}

// Where the contexts of each block kind begin, by field_pic_flag for the significance map.
struct LevelContexts {
  int16_t significant[2];
  int16_t last[2];
  int16_t abs;
  int8_t count;  // coefficients
};
constexpr LevelContexts kLevelContexts[6] = {
    {{105, 277}, {166, 338}, 227, 16}, {{120, 292}, {181, 353}, 237, 15}, {{134, 306}, {195, 367}, 247, 16},
    {{149, 321}, {210, 382}, 257, 4},  {{152, 324}, {213, 385}, 266, 15}, {{402, 436}, {417, 451}, 426, 64},
};

// ctxIdxInc of coeff_abs_level_minus1 hangs on how many levels of 1 and of more came before: eight cases.
struct LevelCase {
  uint8_t first, more;            // of the first bin, of the others
  uint8_t after_one, after_more;  // the next case
};
constexpr LevelCase kLevelCases[8] = {{1, 5, 1, 4}, {2, 5, 2, 4}, {3, 5, 3, 4}, {4, 5, 3, 4},
                                      {0, 6, 4, 5}, {0, 7, 5, 6}, {0, 8, 6, 7}, {0, 9, 7, 7}};

constexpr uint8_t kChromaDcScan[4] = {0, 16, 32, 48};

}  // namespace

[[gnu::noinline]] int64_t AvcCabacEngine::Load(const uint8_t* end, ptrdiff_t next) {
  uint64_t bytes = 0;
  if (next <= -8) [[likely]] {
    std::memcpy(&bytes, end + next, 8);
    return static_cast<int64_t>(__builtin_bswap64(bytes) >> (64 - 8 * kLoad));
  }
  for (int i = 0; i < kLoad; ++i, ++next) bytes = bytes << 8 | (next < 0 ? end[next] : 0);
  return static_cast<int64_t>(bytes);
}

void AVCDEC_InitCabacStates(AvcSliceType type, int slice_qp, int cabac_init_idc, AvcCabacState* states) {
  const auto& init = avc_cabac::kContextInit[type == kSliceI ? 0 : 1 + cabac_init_idc];
  for (int i = 0; i < avc_cabac::kContextCount; ++i) {
    const int state = std::clamp(((init[i][0] * slice_qp) >> 4) + init[i][1], 1, 126);
    states[i] = static_cast<AvcCabacState>(state < 64 ? 2 * (63 - state) : 2 * (state - 64) + 1);
  }
}

bool AvcCabacSource::Start() {
  AVCDEC_InitCabacStates(c_.slice.type, c_.slice.qp, c_.slice.cabac_init_idc, states_);
  c_.bits.AlignByte();
  return engine_.Start(c_.bits.Bytes(), c_.bits.BytesLeft());
}

bool AvcCabacSource::ReadSkip() {
  const int coded = CountNeighbours([](const AvcMbRecord& mb) { return !(mb.mb_type & kMbSkip); });
  return Decide((c_.slice.type == kSliceP ? 11 : 24) + coded) != 0;
}

int AvcCabacSource::ReadMbType() {
  if (c_.slice.type == kSliceI) return ReadIntraType(3);
  if (c_.slice.type == kSliceP) {
    if (Decide(14)) return 5 + ReadIntraType(17);
    if (Decide(15)) return Decide(17) ? 1 : 2;
    return Decide(16) ? 3 : 0;
  }
  if (!Decide(27 + CountNeighbours([](const AvcMbRecord& mb) { return !(mb.mb_type & (kMbSkip | kMbDirect)); }))) {
    return 0;
  }
  if (!Decide(30)) return 1 + static_cast<int>(Decide(32));
  const bool high = Decide(31);
  int code = 0;
  for (int i = 0; i < 3; ++i) code = 2 * code + static_cast<int>(Decide(32));
  if (!high) return 3 + code;
  switch (code) {
    case 5:
      return 23 + ReadIntraType(32);
    case 6:
      return 11;
    case 7:
      return 22;
    default:
      return 12 + 2 * code + static_cast<int>(Decide(32));
  }
}

// 0 I_NxN, 1 to 24 Intra 16x16, 25 I_PCM. `prefix` is the context of the first bin.
int AvcCabacSource::ReadIntraType(int prefix) {
  const bool intra_slice = prefix == 3;
  const int others = intra_slice ? CountNeighbours([](const AvcMbRecord& mb) { return !(mb.mb_type & kMbNxN); }) : 0;
  if (!Decide(prefix + others)) return 0;
  if (engine_.Terminate()) return 25;
  static constexpr uint8_t kSteps[2][5] = {{1, 2, 2, 3, 3}, {3, 4, 5, 6, 7}};
  const uint8_t* const step = kSteps[intra_slice];
  int type = 1;
  if (Decide(prefix + step[0])) type += 12;
  if (Decide(prefix + step[1])) type += Decide(prefix + step[2]) ? 8 : 4;
  if (Decide(prefix + step[3])) type += 2;
  return type + static_cast<int>(Decide(prefix + step[4]));
}

const uint8_t* AvcCabacSource::ReadPcm() {
  const ptrdiff_t left = engine_.BytesLeft();
  if (left < 384) return nullptr;
  const uint8_t* const samples = engine_.end() - left;
  return engine_.Start(samples + 384, static_cast<size_t>(left - 384)) ? samples : nullptr;
}

bool AvcCabacSource::ReadTransform8x8Flag() {
  return Decide(399 + CountNeighbours([](const AvcMbRecord& mb) { return (mb.mb_type & kMbTransform8x8) != 0; }));
}

int AvcCabacSource::ReadIntraMode(int predicted) {
  if (Decide(68)) return predicted;
  int mode = static_cast<int>(Decide(69));
  mode += static_cast<int>(Decide(69)) * 2;
  mode += static_cast<int>(Decide(69)) * 4;
  return mode < predicted ? mode : mode + 1;
}

int AvcCabacSource::ReadChromaMode() {
  if (!Decide(64 + CountNeighbours([](const AvcMbRecord& mb) { return (mb.mb_type & kMbChromaMode) != 0; }))) return 0;
  if (!Decide(67)) return 1;
  return Decide(67) ? 3 : 2;
}

int AvcCabacSource::ReadSubMbType() {
  if (c_.slice.type == kSliceP) {
    if (Decide(21)) return 0;
    if (!Decide(22)) return 1;
    return Decide(23) ? 2 : 3;
  }
  if (!Decide(36)) return 0;
  if (!Decide(37)) return 1 + static_cast<int>(Decide(39));
  int type = 3;
  if (Decide(38)) {
    if (Decide(39)) return 11 + static_cast<int>(Decide(39));
    type = 7;
  }
  type += 2 * static_cast<int>(Decide(39));
  return type + static_cast<int>(Decide(39));
}

int AvcCabacSource::ReadRefIndex(int list, int entry, int count) {
  const int8_t* const ref = c_.cache.ref[list] + entry;
  const uint8_t* const direct = c_.cache.direct + entry;
  const auto other = [&](int at) { return ref[at] > 0 && !(c_.slice.type == kSliceB && direct[at]); };
  int context = 54 + other(-1) + 2 * other(-kAvcCacheStep);
  int value = 0;
  while (value < count && Decide(context)) {
    context = value == 0 ? 58 : 59;
    ++value;
  }
  return value;
}

int AvcCabacSource::ReadMvdComponent(AvcCabacEngine& engine, int context, int neighbours) {
  if (!engine.Decide(states_[context + (neighbours > 2) + (neighbours > 32)])) return 0;
  int value = 1;
  while (value < 9 && engine.Decide(states_[context + std::min(value + 2, 6)])) ++value;
  if (value == 9) {
    const int suffix = ReadSuffix(engine, 3);
    damaged_ |= suffix < 0;
    value += suffix;
  }
  return engine.Bypass() ? -value : value;
}

AvcMv AvcCabacSource::ReadMvd(int list, int entry) {
  const uint8_t* const left = c_.cache.mvd[list][entry - 1];
  const uint8_t* const top = c_.cache.mvd[list][entry - kAvcCacheStep];
  AvcCabacEngine engine = engine_;  // a copy that can live in registers
  const int x = ReadMvdComponent(engine, 40, left[0] + top[0]);
  const int y = ReadMvdComponent(engine, 47, left[1] + top[1]);
  engine_ = engine;
  return {static_cast<int16_t>(x), static_cast<int16_t>(y)};
}

int AvcCabacSource::ReadCbp(bool) {
  // What is missing counts as coded for luma and as not coded for chroma.
  const uint32_t left = c_.avail & AVC_LEFT ? c_.mb[-1].cbp : uint32_t{kCbpLuma};
  const uint32_t top = c_.avail & AVC_TOP ? c_.mb_above->cbp : uint32_t{kCbpLuma};
  const auto bin = [this](uint32_t a, uint32_t b) { return Decide(static_cast<int>(73 + !a + 2 * !b)); };
  uint32_t cbp = bin(left & 2, top & 4);
  cbp |= bin(cbp & 1, top & 8) << 1;
  cbp |= bin(left & 8, cbp & 1) << 2;
  cbp |= bin(cbp & 4, cbp & 2) << 3;
  const auto chroma = [&](int context, uint32_t bits) {
    return Decide(context + ((left & bits) != 0) + 2 * ((top & bits) != 0));
  };
  if (chroma(77, kCbpChroma)) cbp |= chroma(81, 0x20) ? 0x20 : 0x10;
  return static_cast<int>(cbp);
}

int AvcCabacSource::ReadQpDelta() {
  int context = c_.last_qp_delta != 0 ? 61 : 60;
  int code = 0;
  while (code < 2 * 26 + 1 && Decide(context)) {
    context = code == 0 ? 62 : 63;
    ++code;
  }
  return code & 1 ? (code + 1) / 2 : -code / 2;
}

template <bool k8x8>
int AvcCabacSource::ReadLevelsOf(AvcBlockKind kind, const uint8_t* scan, int16_t* levels) {
  const LevelContexts& contexts = kLevelContexts[kind];
  const bool field = c_.slice.field_picture;
  AvcCabacState* const significant = states_ + contexts.significant[field];
  AvcCabacState* const last = states_ + contexts.last[field];
  AvcCabacState* const abs = states_ + contexts.abs;
  AvcCabacEngine engine = engine_;  // a copy that can live in registers

  uint8_t places[64];
  int count = 0;
  const int end = contexts.count - 1;
  for (int i = 0;; ++i) {
    if (i == end) {  // only the last place is left: it is taken without a flag
      places[count++] = scan[i];
      break;
    }
    if (!engine.Decide(significant[k8x8 ? avc_cabac::kSignificant8x8[field][i] : i])) continue;
    places[count++] = scan[i];
    if (engine.Decide(last[k8x8 ? avc_cabac::kLast8x8[i] : i])) break;
  }

  int at = 0;
  for (int i = count; i-- > 0;) {
    const LevelCase& level_case = kLevelCases[at];
    int level = 1;
    if (!engine.Decide(abs[level_case.first])) {
      at = level_case.after_one;
    } else {
      AvcCabacState& more = abs[level_case.more];
      for (level = 2; level < 15 && engine.Decide(more);) ++level;
      if (level == 15) [[unlikely]] {
        const int suffix = ReadSuffix(engine, 0);
        damaged_ |= suffix < 0;
        level += suffix;
      }
      at = level_case.after_more;
    }
    const int sign = -static_cast<int>(engine.Bypass());
    levels[places[i]] = static_cast<int16_t>((level ^ sign) - sign);
  }
  engine_ = engine;
  return count;
}

int AvcCabacSource::ReadLevels(AvcBlockKind kind, int16_t* levels) {
  switch (kind) {
    case kLuma8x8:
      return ReadLevelsOf<true>(kind, scan_.scan8x8, levels);
    case kChromaDc:
      return ReadLevelsOf<false>(kind, kChromaDcScan, levels);
    default:
      return ReadLevelsOf<false>(kind, scan_.scan4x4 + (kind == kLumaAc || kind == kChromaAc), levels);
  }
}

CodecResult AVCDEC_DecodeCabacSlice(AvcDecContext& context) { return AvcDecodeSliceData<AvcCabacSource>(context); }

}  // namespace tessel
