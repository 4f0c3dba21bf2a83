// Lists every slot of the kernel tables, with a function that generates a random call of its kernel and the same
// computation with the plain formulas. Both the test and the benchmark use this list.
#pragma once

#include <functional>
#include <random>
#include <string>
#include <vector>

#include "codec/avc/kernels/plain_kernels.h"

namespace tessel::test {

// The memory that a kernel reads and writes. Each buffer ends where the kernel must stop, so that sanitizers catch an
// overrun.
struct KernelMemory {
  std::vector<uint8_t> dst, second_dst, src, second_src;
  std::vector<int16_t> coef, dc;
  std::array<uint32_t, 9> strengths = {};
};

struct KernelCall {
  KernelMemory memory;
  std::function<void(const AvcKernels&, KernelMemory&)> kernel;
  std::function<void(KernelMemory&)> plain;
};

class Dice {
 public:
  int Between(int low, int high) { return std::uniform_int_distribution(low, high)(random_); }
  bool OneIn(int count) { return Between(1, count) == 1; }
  // Returns a random number from `low` to `high`, which is often one of these two limits.
  int Extreme(int low, int high) { return OneIn(3) ? (OneIn(2) ? low : high) : Between(low, high); }

  // Returns random bytes, a random sequence of 0 and 255, or noise around one level.
  std::vector<uint8_t> Samples(ptrdiff_t count) {
    const int kind = Between(0, 2);
    if (kind == 0) return Noise(count, 1 << Between(0, 4));
    std::vector<uint8_t> bytes(count);
    for (uint8_t& byte : bytes) byte = static_cast<uint8_t>(kind == 1 ? random_() : random_() % 2 * 255);
    return bytes;
  }
  std::vector<uint8_t> Noise(ptrdiff_t count, int amplitude) {
    std::vector<uint8_t> bytes(count);
    const int level = Extreme(0, 255);
    for (uint8_t& byte : bytes) byte = plain::Clip1(level + Between(-amplitude, amplitude));
    return bytes;
  }
  // Returns a pattern of 0 and 255 that follows the signs of the six-tap filter and drives its sums to their limits.
  std::vector<uint8_t> Checks(ptrdiff_t step, int height) {
    std::vector<uint8_t> bytes(step * height);
    const int column = Between(0, 2), row = Between(0, 2), invert = Between(0, 1);
    for (int i = 0; i < step * height; ++i)
      bytes[i] = 255 * ((i % step % 3 == column) ^ (i / step % 3 == row) ^ invert);
    return bytes;
  }
  // Returns the samples of a block, with a gap between the rows but none after the last one.
  std::vector<uint8_t> Block(ptrdiff_t step, int width, int height) { return Samples(step * (height - 1) + width); }

 private:
  std::mt19937 random_{1};
};

// Returns the address of the kernel in one slot of the tables, or 0 if the slot is empty.
using KernelIn = std::function<uintptr_t(const AvcKernels&)>;

template <typename Fn>
KernelIn In(Fn AvcDspTable::*slot) {
  return [=](const AvcKernels& k) { return reinterpret_cast<uintptr_t>(k.dsp.*slot); };
}
inline KernelIn In(AvcPadFn AvcPadTable::*slot) {
  return [=](const AvcKernels& k) { return reinterpret_cast<uintptr_t>(k.pad.*slot); };
}

struct Slot {
  std::string name;
  KernelIn kernel_in;
  std::function<KernelCall(Dice&)> make_call;
};

// The distance between the rows of the destination. It is odd, so that nothing is aligned.
inline constexpr ptrdiff_t kStep = 37;

// --- Residual ---

// A random QP, with or without a scaling matrix, in the forms that the kernels and the formulas need.
struct Scaling {
  int qp;
  const int16_t* flat;
  std::vector<int32_t> scale, factors;

  Scaling(Dice& dice, int size, bool matrix)
      : qp(dice.Between(0, 51)), flat(size == 4 ? AvcFlatDequant4x4[qp] : AvcFlatDequant8x8[qp]) {
    for (int k = 0; k < size * size; ++k) {
      const int norm = size == 4 ? AvcFlatDequant4x4[qp % 6][k & 7] : AvcFlatDequant8x8[qp % 6][k & 31];
      scale.push_back(norm * (matrix ? dice.Extreme(1, 255) : 16));
      factors.push_back(scale.back() << qp / 6);
    }
  }

  // Sets a random number of levels in the places from `first` to count - 1. Their coefficients add up to at most
  // `budget`, so that all sums fit in 16 bits, as in valid streams.
  void FillLevels(Dice& dice, int16_t* coef, int first, int count, int bits, int budget, int dc_stride = 0) const {
    budget >>= dice.OneIn(4) ? 0 : dice.Between(2, 6);
    for (int i = dice.Between(1, count); i > 0; --i) {
      const int k = dice.Between(first, count - 1), factor = factors[dc_stride ? 0 : k];
      const int most = std::clamp((budget << bits) / factor, 0, INT16_MAX);
      const int level = dice.Extreme(-most, most) / dice.Between(1, i);
      coef[dc_stride ? k * dc_stride : k] = static_cast<int16_t>(level);
      budget -= (std::abs(level) * factor >> bits) + 1;
    }
  }
};

// Returns the slot of a kernel for one block of Size x Size levels, or for the four blocks of a quadrant.
template <int Size, int Blocks, typename Fn>
Slot LumaResidualSlot(const char* name, Fn AvcDspTable::*slot) {
  constexpr bool kMatrix = std::is_same_v<Fn, AvcResidualScaledFn>;
  return {name, In(slot), [=](Dice& dice) {
            const Scaling s(dice, Size, kMatrix);
            KernelCall call;
            call.memory.dst = dice.Block(kStep, Blocks == 4 ? 8 : Size, Blocks == 4 ? 8 : Size);
            call.memory.coef.resize(Blocks == 4 ? 96 : Size * Size);
            for (int i = 0; i < Blocks; ++i) {
              int16_t* const levels = &call.memory.coef[i / 2 * 64 + i % 2 * 16];
              s.FillLevels(dice, levels, 0, Size * Size, Size == 4 ? 4 : 6, Size == 4 ? 32000 : 14000);
            }
            call.kernel = [=](const AvcKernels& k, KernelMemory& m) {
              if constexpr (kMatrix) {
                (k.dsp.*slot)(m.dst.data(), kStep, m.coef.data(), s.scale.data(), s.qp);
              } else {
                (k.dsp.*slot)(m.dst.data(), kStep, m.coef.data(), s.flat);
              }
            };
            call.plain = [=](KernelMemory& m) {
              if (Blocks == 4) return plain::AddQuad(m.dst.data(), kStep, m.coef.data(), s.factors.data());
              plain::AddBlock<Size>(m.dst.data(), kStep, m.coef.data(), s.factors.data());
            };
            return call;
          }};
}

inline KernelCall Intra16x16ResidualCall(Dice& dice, bool matrix) {
  const Scaling s(dice, 4, matrix);
  const uint32_t cbp = dice.Extreme(0, 15) | dice.Between(0, 2) << 4;
  KernelCall call;
  call.memory.dst = dice.Block(kStep, 16, 16);
  call.memory.coef.resize(256);
  call.memory.dc.resize(16);
  s.FillLevels(dice, call.memory.dc.data(), 0, 16, 6, 16000, 1);
  for (int i = 0; i < 16; ++i) {
    if (cbp >> plain::Quadrant(i) & 1) s.FillLevels(dice, &call.memory.coef[16 * i], 1, 16, 4, 16000);
  }
  call.kernel = [=](const AvcKernels& k, KernelMemory& m) {
    if (!matrix) return k.dsp.AvcIntra16x16ResidualAdd(m.dst.data(), kStep, m.coef.data(), m.dc.data(), cbp, s.flat);
    k.dsp.AvcIntra16x16ResidualAddScaled(m.dst.data(), kStep, m.coef.data(), m.dc.data(), cbp, s.scale.data(), s.qp);
  };
  call.plain = [=](KernelMemory& m) {
    plain::AddIntra16x16(m.dst.data(), kStep, m.coef.data(), m.dc.data(), s.factors.data());
  };
  return call;
}

inline KernelCall ChromaResidualCall(Dice& dice, bool matrix) {
  const Scaling cb(dice, 4, matrix), cr(dice, 4, matrix);
  KernelCall call;
  call.memory.dst = dice.Block(kStep, 16, 8);
  call.memory.coef.resize(128);
  const int blocks_with_ac = dice.OneIn(2) ? 0 : dice.Extreme(1, 8), first = dice.Between(0, 7);
  for (int i = first; i < first + blocks_with_ac; ++i) {
    (i % 8 < 4 ? cb : cr).FillLevels(dice, &call.memory.coef[i % 8 * 16], 1, 16, 4, 16000);
  }
  cb.FillLevels(dice, &call.memory.coef[0], 0, 4, 5, 16000, 16);
  cr.FillLevels(dice, &call.memory.coef[64], 0, 4, 5, 16000, 16);
  call.kernel = [=](const AvcKernels& k, KernelMemory& m) {
    if (!matrix)
      return k.dsp.AvcChromaResidualAdd(m.dst.data(), kStep, m.coef.data(), std::array{cb.flat, cr.flat}.data());
    k.dsp.AvcChromaResidualAddScaled(m.dst.data(), kStep, m.coef.data(),
                                     std::array{cb.scale.data(), cr.scale.data()}.data(),
                                     std::array{cb.qp, cr.qp}.data());
  };
  call.plain = [=](KernelMemory& m) {
    plain::AddChroma(&m.dst[0], kStep, &m.coef[0], cb.factors.data());
    plain::AddChroma(&m.dst[1], kStep, &m.coef[64], cr.factors.data());
  };
  return call;
}

// --- Prediction ---

// The kind of a plane. The value is the number of components that are interleaved in a row.
enum Plane { kLuma = 1, kChroma = 2 };

// Adds a slot for each intra mode of a group, for blocks of size x size samples.
template <size_t Modes>
void AddIntraSlots(std::vector<Slot>& slots, const std::string& group, const std::array<const char*, Modes>& names,
                   std::array<AvcIntraPredFn, Modes> AvcIntraPredTable::*table, Plane plane, int size) {
  for (int mode = 0; mode < int{Modes}; ++mode) {
    const auto make_call = [=](Dice& dice) {
      const uint32_t avail = dice.Between(0, 15);
      const int width = plane * size;
      KernelCall call;
      call.memory.dst = dice.Block(kStep, plane + width, size);
      call.memory.src = dice.Samples(plane + (width < 16 && avail & AVC_TOP_RIGHT ? 2 * width : width));
      call.kernel = [=](const AvcKernels& k, KernelMemory& m) {
        (k.intra.*table)[mode](&m.dst[plane], kStep, &m.src[plane], avail);
      };
      call.plain = [=](KernelMemory& m) {
        if (width == 16) return plain::IntraMb(plane, mode, &m.dst[plane], kStep, &m.src[plane], avail);
        plain::IntraBlock(size, mode, &m.dst[plane], kStep, &m.src[plane], avail);
      };
      return call;
    };
    const auto kernel_in = [=](const AvcKernels& k) { return reinterpret_cast<uintptr_t>((k.intra.*table)[mode]); };
    slots.push_back({group + names[mode], kernel_in, make_call});
  }
}

inline Slot McSlot(const char* name, AvcMcFn AvcDspTable::*slot, Plane plane, int samples, int height) {
  const bool average = std::string_view(name).ends_with("Avg");
  return {name, In(slot), [=, width = plane * samples](Dice& dice) {
            const AvcMv mv{static_cast<int16_t>(dice.Between(-16, 15)), static_cast<int16_t>(dice.Between(-16, 15))};
            const bool luma = plane == kLuma, across = mv.x & 3, down = mv.y & 3;
            const int left = luma ? 2 * across : 0, right = luma ? 3 * across : 2;
            const int above = luma ? 2 * down : 0, below = luma ? 3 * down : 1;
            const ptrdiff_t step = left + width + right;
            // The position of the block itself may be outside these few samples. The vector then points back into them.
            const int bits = luma ? 2 : 3;
            const ptrdiff_t origin = (above - (mv.y >> bits)) * step + left - plane * (mv.x >> bits);
            KernelCall call;
            call.memory.dst = dice.Block(kStep, width, height);
            const int rows = above + height + below;
            call.memory.src = dice.OneIn(8) ? dice.Checks(step, rows) : dice.Samples(step * rows);
            call.kernel = [=](const AvcKernels& k, KernelMemory& m) {
              (k.dsp.*slot)(m.src.data() + origin, m.dst.data(), step, kStep, mv);
            };
            call.plain = [=](KernelMemory& m) {
              plain::Fill(m.dst.data(), kStep, width, height, [&](int x, int y) {
                const uint8_t* const p = m.src.data() + origin + y * step + x;
                const int sample = luma ? plain::LumaSample(p, step, mv) : plain::ChromaSample(p, step, mv);
                return average ? plain::Two(m.dst[y * kStep + x], sample) : sample;
              });
            };
            return call;
          }};
}

template <typename Fn>
Slot WeightSlot(const char* name, Fn AvcDspTable::*slot, Plane plane, int samples, int height) {
  constexpr bool kTwoLists = std::is_same_v<Fn, AvcBiWeightFn>;
  return {name, In(slot), [=, width = plane * samples](Dice& dice) {
            const int log2_denom = dice.Between(0, 7);
            // Use any weights, or only those that keep most results within the range of samples.
            const int most = dice.OneIn(2) ? 128 : 1 << log2_denom;
            const auto weight = [&] { return dice.Extreme(-most, most); };
            const auto offset = [&] { return dice.Extreme(-128, 127); };
            const AvcWeight one = {{weight(), weight()}, {offset(), offset()}, log2_denom};
            const AvcBiWeight two = {{{weight(), weight()}, {weight(), weight()}}, {offset(), offset()}, log2_denom};
            KernelCall call;
            call.memory.dst = dice.Block(kStep, width, height);
            call.memory.src = dice.Block(kAvcPredictionStep, width, height);
            call.memory.second_src = dice.Block(kAvcPredictionStep, width, height);
            call.kernel = [=](const AvcKernels& k, KernelMemory& m) {
              if constexpr (kTwoLists) {
                (k.dsp.*slot)(m.dst.data(), kStep, m.src.data(), m.second_src.data(), two);
              } else {
                (k.dsp.*slot)(m.dst.data(), kStep, m.src.data(), one);
              }
            };
            call.plain = [=](KernelMemory& m) {
              plain::Fill(m.dst.data(), kStep, width, height, [&](int x, int y) {
                const ptrdiff_t at = y * kAvcPredictionStep + x;
                const int component = x & (plane - 1);
                return kTwoLists ? plain::Weighted(m.src[at], m.second_src[at], two, component)
                                 : plain::Weighted(m.src[at], one, component);
              });
            };
            return call;
          }};
}

// --- Deblocking ---

// Returns a macroblock that refers to up to two pictures. Most vectors are only a few quarter samples long, so that
// neighbours often have the same motion. The others can have any length.
inline AvcMbEdgeInfo MakeMb(Dice& dice, int list_count, bool intra, int qp) {
  AvcMbEdgeInfo mb{};
  mb.intra = intra;
  mb.transform8x8 = dice.OneIn(3);
  mb.partitions = static_cast<uint8_t>(dice.Between(kAvcOne16x16, mb.transform8x8 ? kAvcFour8x8 : kAvcBelow8x8));
  mb.qp = static_cast<uint8_t>(dice.OneIn(20) ? 0 : std::clamp(qp + dice.Between(-3, 3), 0, 51));
  for (int block = 0; block < 16; ++block) mb.coded |= static_cast<uint16_t>(dice.OneIn(8) << block);
  if (mb.transform8x8) mb.coded = static_cast<uint16_t>((mb.coded & 0x0505) * 0x33);
  const auto component = [&] {
    return static_cast<int16_t>(dice.OneIn(40) ? dice.Extreme(INT16_MIN, INT16_MAX) : dice.Between(-2, 2));
  };
  for (int block = 0; block < 16; ++block) {
    constexpr int kPartitionBits[] = {0, 8, 2, 10, 15};  // the part of a block number that selects the partition
    const int first = block & kPartitionBits[mb.partitions], lists = list_count == 1 ? 1 : dice.Between(1, 3);
    for (int list = 0; list < 2; ++list) {
      int8_t& picture = mb.ref_id[list][plain::Quadrant(block)];
      if (first != block) {
        picture = mb.ref_id[list][plain::Quadrant(first)];
        mb.mv[list][block] = mb.mv[list][first];
        continue;
      }
      if ((block & 5) == 0) picture = static_cast<int8_t>(lists >> list & 1 ? dice.OneIn(4) : -1);
      if (picture >= 0) mb.mv[list][block] = {component(), component()};
    }
  }
  return mb;
}

// A macroblock, its neighbours and the settings of its slice.
struct Neighbourhood {
  AvcDeblockInput slice;
  AvcMbEdgeInfo mb, left, top;
  bool has_left, has_top;

  Neighbourhood(Dice& dice, bool intra) : has_left(!dice.OneIn(8)), has_top(!dice.OneIn(8)) {
    slice.list_count = dice.Between(1, 2);
    slice.field_picture = dice.OneIn(3);
    slice.filter_offset_a = 2 * dice.Between(-6, 6);
    slice.filter_offset_b = 2 * dice.Between(-6, 6);
    for (int& offset : slice.chroma_qp_offset) offset = dice.Between(-12, 12);
    const int qp = dice.Between(10, 51);
    mb = MakeMb(dice, slice.list_count, intra, qp);
    left = MakeMb(dice, slice.list_count, dice.OneIn(5), qp);
    top = MakeMb(dice, slice.list_count, dice.OneIn(5), qp);
    if (!intra && dice.OneIn(3)) MakeUniform(dice);
  }
  // Makes all three macroblocks undivided, without coefficients and with the same motion. In most cases, one detail of
  // one of them is then changed.
  void MakeUniform(Dice& dice) {
    mb.partitions = kAvcOne16x16;
    mb.coded = 0;
    mb.transform8x8 = false;
    for (int list = 0; list < 2; ++list) {
      std::ranges::fill(mb.mv[list], AvcMv(mb.mv[list][0]));
      std::ranges::fill(mb.ref_id[list], int8_t{mb.ref_id[list][0]});
    }
    left = top = mb;
    const int detail = dice.Between(0, 5), list = dice.Between(0, slice.list_count - 1), who = dice.Between(0, 2);
    AvcMbEdgeInfo& odd = who == 0 ? left : who == 1 ? top : mb;
    if (detail == 0 && who != 2) odd.intra = true;
    if (detail == 1) odd.coded = 0x8000;
    if (odd.ref_id[list][0] < 0) return;
    if (detail == 2) std::ranges::fill(odd.ref_id[list], 2);
    if (detail == 3) std::ranges::fill(odd.mv[list], AvcMv{9, 9});
    if (detail == 4) {
      odd.partitions = kAvcBelow8x8;
      odd.mv[list][15] = {9, 9};
    }
  }
  AvcDeblockInput Input() const {
    AvcDeblockInput in = slice;
    in.mb = &mb;
    in.left = has_left ? &left : nullptr;
    in.top = has_top ? &top : nullptr;
    return in;
  }
};

inline Slot StrengthSlot(const char* name, AvcBoundaryStrengthFn AvcDspTable::*slot, bool intra) {
  return {name, In(slot), [=](Dice& dice) {
            const Neighbourhood around(dice, intra);
            KernelCall call;
            call.kernel = [=](const AvcKernels& k, KernelMemory& m) {
              AvcMbBoundaryStrengths strengths;
              (k.dsp.*slot)(around.Input(), strengths);
              std::ranges::copy(strengths.edges, m.strengths.begin());
              m.strengths.back() = strengths.any != 0;
            };
            call.plain = [=](KernelMemory& m) {
              plain::BoundaryStrengths(around.Input(), m.strengths.data());
              m.strengths.back() = m.strengths != decltype(m.strengths){};
            };
            return call;
          }};
}

inline KernelCall DeblockCall(Dice& dice) {
  const Neighbourhood around(dice, dice.OneIn(4));
  AvcMbBoundaryStrengths strengths = {.edges = {}, .any = 1};
  plain::BoundaryStrengths(around.Input(), strengths.edges);
  // The buffers include only those samples of the neighbours that the filter may read, and none if their edge isn't
  // filtered.
  const int left = around.has_left ? 4 : 0, above = around.has_top ? 4 : 0;
  const ptrdiff_t luma = above * kStep + left, chroma = above / 2 * kStep + left;
  KernelCall call;
  call.memory.dst = dice.Noise(luma + 15 * kStep + 16, 1 << dice.Between(0, 4));
  call.memory.second_dst = dice.Noise(chroma + 7 * kStep + 16, 1 << dice.Between(0, 4));
  // Add steps between the blocks. The largest ones exceed every alpha.
  const int height = 1 << dice.Between(0, 8);
  for (auto* plane : {&call.memory.dst, &call.memory.second_dst}) {
    const int block_height = plane == &call.memory.dst ? 4 : 2;
    for (size_t i = 0; i < plane->size(); ++i) {
      if ((i % kStep / 4 + i / kStep / block_height) % 3 == 0) (*plane)[i] = plain::Clip1((*plane)[i] + height);
    }
  }
  call.kernel = [=](const AvcKernels& k, KernelMemory& m) {
    k.dsp.AvcDeblockMb(around.Input(), strengths, &m.dst[luma], &m.second_dst[chroma], kStep);
  };
  call.plain = [=](KernelMemory& m) {
    plain::DeblockMb(around.Input(), strengths.edges, &m.dst[luma], &m.second_dst[chroma], kStep);
  };
  return call;
}

// --- Whole rows ---

// Returns the slot of a kernel that fills `rows` rows. Each byte must become a copy of the byte at offset source(x, y,
// width, step) from the first row.
template <typename Source>
Slot PadSlot(const char* name, AvcPadFn AvcPadTable::*slot, int rows, Source source) {
  return {name, In(slot), [=](Dice& dice) {
            const int width = 16 * dice.Between(1, 4) + 2 * kAvcBorderBytes;
            const ptrdiff_t step = dice.Between(1, 2) * width;  // for a frame or for a field
            KernelCall call;
            call.memory.dst = dice.Block(step, width, rows + 2);
            call.kernel = [=](const AvcKernels& k, KernelMemory& m) { (k.pad.*slot)(&m.dst[step], width, step); };
            call.plain = [=](KernelMemory& m) {
              uint8_t* const first = &m.dst[step];
              plain::Fill(first, step, width, rows, [&](int x, int y) { return first[source(x, y, width, step)]; });
            };
            return call;
          }};
}

inline Slot PadSidesSlot(const char* name, AvcPadFn AvcPadTable::*slot, Plane plane) {
  return PadSlot(name, slot, 16 / plane, [=](int x, int y, int width, ptrdiff_t step) {
    const int component = x & (plane - 1);
    return y * step + std::clamp(x - component, 32, width - 32 - plane) + component;
  });
}

inline Slot PadRowsSlot(const char* name, AvcPadFn AvcPadTable::*slot, int rows, int source_row) {
  return PadSlot(name, slot, rows, [=](int x, int, int, ptrdiff_t step) { return source_row * step + x; });
}

inline KernelCall SplitChromaCall(Dice& dice) {
  constexpr ptrdiff_t kSourceStep = 101;
  const int pairs = dice.Between(0, 50), rows = dice.Between(1, 8);
  KernelCall call;
  call.memory.src = dice.Block(kSourceStep, 2 * pairs, rows);
  call.memory.dst = call.memory.second_dst = dice.Samples(pairs * rows);
  call.kernel = [=](const AvcKernels& k, KernelMemory& m) {
    k.dsp.AvcSplitChromaPlanes(m.src.data(), kSourceStep, m.dst.data(), m.second_dst.data(), pairs, rows);
  };
  call.plain = [=](KernelMemory& m) {
    plain::Fill(m.dst.data(), pairs, pairs, rows, [&](int x, int y) { return m.src[y * kSourceStep + 2 * x]; });
    plain::Fill(m.second_dst.data(), pairs, pairs, rows,
                [&](int x, int y) { return m.src[y * kSourceStep + 2 * x + 1]; });
  };
  return call;
}

// --- The list ---

inline std::vector<Slot> AllSlots() {
#define DSP(name) #name, &AvcDspTable::name
#define ONLY(name) #name, In(&AvcDspTable::name)
#define PAD(name) #name, &AvcPadTable::name
#define BLOCK_SIZE(plane, w, h)                                   \
  McSlot(DSP(Avc##plane##Mc##w##x##h##Put), k##plane, w, h),      \
      McSlot(DSP(Avc##plane##Mc##w##x##h##Avg), k##plane, w, h),  \
      WeightSlot(DSP(AvcWeight##plane##w##x##h), k##plane, w, h), \
      WeightSlot(DSP(AvcBiWeight##plane##w##x##h), k##plane, w, h)
  std::vector<Slot> slots = {
      LumaResidualSlot<4, 1>(DSP(AvcIdct4x4Add)),
      LumaResidualSlot<4, 1>(DSP(AvcIdct4x4AddScaled)),
      LumaResidualSlot<4, 4>(DSP(AvcIdct4x4AddQuad)),
      LumaResidualSlot<4, 4>(DSP(AvcIdct4x4AddQuadScaled)),
      LumaResidualSlot<8, 1>(DSP(AvcIdct8x8Add)),
      LumaResidualSlot<8, 1>(DSP(AvcIdct8x8AddScaled)),
      {ONLY(AvcIntra16x16ResidualAdd), [](Dice& dice) { return Intra16x16ResidualCall(dice, false); }},
      {ONLY(AvcIntra16x16ResidualAddScaled), [](Dice& dice) { return Intra16x16ResidualCall(dice, true); }},
      {ONLY(AvcChromaResidualAdd), [](Dice& dice) { return ChromaResidualCall(dice, false); }},
      {ONLY(AvcChromaResidualAddScaled), [](Dice& dice) { return ChromaResidualCall(dice, true); }},
      BLOCK_SIZE(Luma, 16, 16),
      BLOCK_SIZE(Luma, 16, 8),
      BLOCK_SIZE(Luma, 8, 16),
      BLOCK_SIZE(Luma, 8, 8),
      BLOCK_SIZE(Luma, 4, 4),
      BLOCK_SIZE(Chroma, 8, 8),
      BLOCK_SIZE(Chroma, 8, 4),
      BLOCK_SIZE(Chroma, 4, 8),
      BLOCK_SIZE(Chroma, 4, 4),
      BLOCK_SIZE(Chroma, 2, 2),
      StrengthSlot(DSP(AvcIntraBoundaryStrength), true),
      StrengthSlot(DSP(AvcInterBoundaryStrength), false),
      {ONLY(AvcDeblockMb), DeblockCall},
      {ONLY(AvcSplitChromaPlanes), SplitChromaCall},
      PadSidesSlot(PAD(AvcPadChromaSides), kChroma),
      PadSidesSlot(PAD(AvcPadLumaSides), kLuma),
      PadRowsSlot(PAD(AvcPadChromaBottom), 10, -1),
      PadRowsSlot(PAD(AvcPadLumaBottom), 20, -1),
      PadRowsSlot(PAD(AvcPadChromaTop), 10, 10),
      PadRowsSlot(PAD(AvcPadLumaTop), 20, 20),
  };
#undef BLOCK_SIZE
#undef PAD
#undef ONLY
#undef DSP
  constexpr std::array kBlockModes = {"Vertical",         "Horizontal",        "Dc",
                                      "DiagonalDownLeft", "DiagonalDownRight", "VerticalRight",
                                      "HorizontalDown",   "VerticalLeft",      "HorizontalUp"};
  constexpr std::array kMbModes = {"Dc", "Horizontal", "Vertical", "Plane"};
  AddIntraSlots(slots, "AvcIntra4x4Pred", kBlockModes, &AvcIntraPredTable::intra4x4, kLuma, 4);
  AddIntraSlots(slots, "AvcIntra8x8Pred", kBlockModes, &AvcIntraPredTable::intra8x8, kLuma, 8);
  AddIntraSlots(slots, "AvcIntra16x16Pred", kMbModes, &AvcIntraPredTable::intra16x16, kLuma, 16);
  AddIntraSlots(slots, "AvcIntraChromaPred", kMbModes, &AvcIntraPredTable::chroma, kChroma, 8);
  return slots;
}

// Returns the kernels of a single set. Slots that it does not fill are null.
inline AvcKernels InstalledKernels(const AvcKernelSet& set) {
  AvcKernels kernels{};
  set.install(kernels);
  return kernels;
}

}  // namespace tessel::test
