// Scaling and inverse transforms of the residual, added to the prediction (H.264 8.5.10 to 8.5.14).
#include <array>

#include "codec/avc/kernels/avc_kernels.h"
#include "codec/avc/kernels/lanes.h"

namespace tessel {
namespace {

using namespace lanes;

// --- Scaling: takes levels out of the buffer, which is left zero, and gives 16-bit coefficients ---

// The 16 values of a 4x4 block, columns 0 and 1, then 2 and 3.
struct Block4x4 {
  I16x8 low, high;
};

struct Flat {
  const int16_t* factors;

  Block4x4 Take4x4(int16_t* coef) const {
    const I16x8 f = LoadAs<I16x8>(factors), low = LoadAs<I16x8>(coef), high = LoadAs<I16x8>(coef + 8);
    std::memset(coef, 0, 16 * sizeof *coef);
    return {Mul(low, f), Mul(high, f)};
  }
  // (c * f + 2) >> 2 in 16 bits, from c = 4 * (c >> 2) + (c & 3).
  void Take8x8(int16_t* coef, I16x8 out[8]) const {
    for (int j = 0; j < 8; ++j) {
      const I16x8 c = LoadAs<I16x8>(coef + 8 * j), f = LoadAs<I16x8>(factors + 8 * (j & 3));
      std::memset(coef + 8 * j, 0, 8 * sizeof *coef);
      const U16x8 rest = ((U16x8)(c & 3) * (U16x8)f + 2) >> 2;
      out[j] = Add(Mul(c >> 2, f), (I16x8)rest);
    }
  }
  int LumaDc(int f) const { return (f * factors[0] + 2) >> 2; }
  // The factors are a sixteenth of LevelScale << (QP / 6).
  int ChromaDc(int f) const { return (f * factors[0]) >> 1; }
};

struct Scaled {
  const int32_t* scale;
  int qp;

  // (c * LevelScale) << (QP / 6).
  uint32_t Product(int c, int factor) const {
    return static_cast<uint32_t>(c) * static_cast<uint32_t>(factor) << (qp / 6);
  }
  int Apply(int c, int factor, int bits) const {
    return static_cast<int32_t>(Product(c, factor) + (1u << bits >> 1)) >> bits;
  }
  template <int Count>
  void Take(int16_t* coef, int bits, void* out) const {
    int16_t scaled[Count];
    for (int k = 0; k < Count; ++k) scaled[k] = static_cast<int16_t>(Apply(coef[k], scale[k], bits));
    std::memcpy(out, scaled, sizeof scaled);
    std::memset(coef, 0, sizeof scaled);
  }
  Block4x4 Take4x4(int16_t* coef) const {
    Block4x4 block;
    Take<16>(coef, 4, &block);
    return block;
  }
  void Take8x8(int16_t* coef, I16x8 out[8]) const { Take<64>(coef, 6, out); }
  int LumaDc(int f) const { return Apply(f, scale[0], 6); }
  int ChromaDc(int f) const { return static_cast<int32_t>(Product(f, scale[0])) >> 5; }
};

// --- Transforms ---

// Two 4x4 blocks side by side, one in the lower lanes and one in the upper: x[j] is column j of both.
void Transpose4x4(I16x8 x[4]) {
  const I32x4 a01 = ZipLow(x[0], x[1]), a23 = ZipLow(x[2], x[3]), b01 = ZipHigh(x[0], x[1]), b23 = ZipHigh(x[2], x[3]);
  const I64x2 a = ZipLow(a01, a23), a2 = ZipHigh(a01, a23), b = ZipLow(b01, b23), b2 = ZipHigh(b01, b23);
  x[0] = ZipLow(a, b), x[1] = ZipHigh(a, b), x[2] = ZipLow(a2, b2), x[3] = ZipHigh(a2, b2);
}

void Butterfly4(I16x8 x[4]) {
  const I16x8 e0 = Add(x[0], x[2]), e1 = Sub(x[0], x[2]), e2 = Sub(x[1] >> 1, x[3]), e3 = Add(x[1], x[3] >> 1);
  x[0] = Add(e0, e3), x[1] = Add(e1, e2), x[2] = Sub(e1, e2), x[3] = Sub(e0, e3);
}

// Residual rows of two blocks, their columns in the lower and upper lanes.
[[gnu::always_inline]] inline void Transform4x4(const Block4x4& a, const Block4x4& b, I16x8 rows[4]) {
  const I64x2 frequencies = (I64x2)((a.low | b.low) & I16x8{0, -1, -1, -1, -1, -1, -1, -1}) | (I64x2)(a.high | b.high);
  if ((frequencies[0] | frequencies[1]) == 0) {  // often only DC
    const int16_t dc_a = a.low[0], dc_b = b.low[0];
    rows[0] = rows[1] = rows[2] = rows[3] = Add(I16x8{dc_a, dc_a, dc_a, dc_a, dc_b, dc_b, dc_b, dc_b}, Splat(32));
    return;
  }
  rows[0] = ZipLow((I64x2)a.low, (I64x2)b.low), rows[1] = ZipHigh((I64x2)a.low, (I64x2)b.low);
  rows[2] = ZipLow((I64x2)a.high, (I64x2)b.high), rows[3] = ZipHigh((I64x2)a.high, (I64x2)b.high);
  rows[0] = Add(rows[0], I16x8{32, 0, 0, 0, 32, 0, 0, 0});
  Butterfly4(rows);
  Transpose4x4(rows);
  Butterfly4(rows);
}

template <int N = 8>
void AddToSamples(uint8_t* dst, I16x8 residual) {
  StoreSamples<N>(dst, LoadSamples<N>(dst) + (residual >> 6));
}

void AddPair(uint8_t* dst, ptrdiff_t step, const Block4x4& a, const Block4x4& b) {
  I16x8 rows[4];
  Transform4x4(a, b, rows);
  for (int y = 0; y < 4; ++y) AddToSamples(dst + y * step, rows[y]);
}

[[gnu::always_inline]] inline void Butterfly8(I16x8 x[8]) {
  const I16x8 a0 = Add(x[0], x[4]), a4 = Sub(x[0], x[4]), a2 = Sub(x[2] >> 1, x[6]), a6 = Add(x[2], x[6] >> 1);
  const I16x8 b0 = Add(a0, a6), b2 = Add(a4, a2), b4 = Sub(a4, a2), b6 = Sub(a0, a6);
  const I16x8 a1 = Sub(Sub(x[5], x[3]), Add(x[7], x[7] >> 1)), a3 = Sub(Add(x[1], x[7]), Add(x[3], x[3] >> 1));
  const I16x8 a5 = Add(Sub(x[7], x[1]), Add(x[5], x[5] >> 1)), a7 = Add(Add(x[3], x[5]), Add(x[1], x[1] >> 1));
  const I16x8 b1 = Add(a1, a7 >> 2), b7 = Sub(a7, a1 >> 2), b3 = Add(a3, a5 >> 2), b5 = Sub(a3 >> 2, a5);
  x[0] = Add(b0, b7), x[1] = Add(b2, b5), x[2] = Add(b4, b3), x[3] = Add(b6, b1);
  x[4] = Sub(b6, b1), x[5] = Sub(b4, b3), x[6] = Sub(b2, b5), x[7] = Sub(b0, b7);
}

// --- The slots ---

template <typename Dequant>
void Idct4x4Add(uint8_t* dst, ptrdiff_t step, int16_t* coef, const Dequant& dequant) {
  I16x8 rows[4];
  Transform4x4(dequant.Take4x4(coef), Block4x4{I16x8{}, I16x8{}}, rows);
  for (int y = 0; y < 4; ++y) AddToSamples<4>(dst + y * step, rows[y]);
}

template <typename Dequant>
void Idct4x4AddQuad(uint8_t* dst, ptrdiff_t step, int16_t* coef, const Dequant& dequant) {
  for (int half = 0; half < 2; ++half, coef += 64, dst += 4 * step) {
    AddPair(dst, step, dequant.Take4x4(coef), dequant.Take4x4(coef + 16));
  }
}

template <typename Dequant>
void Idct8x8Add(uint8_t* dst, ptrdiff_t step, int16_t* coef, const Dequant& dequant) {
  I16x8 x[8];
  dequant.Take8x8(coef, x);
  x[0] = Add(x[0], I16x8{32});
  Butterfly8(x);
  Transpose8x8(x);
  Butterfly8(x);
  for (int y = 0; y < 8; ++y) AddToSamples(dst + y * step, x[y]);
}

// f = H * c * H with the matrix of 8.5.10; symmetric, so the levels' column order carries over.
void LumaDcTransform(const int16_t* dc, int f[16]) {
  const auto pass = [](auto get, int* out, int stride) {
    const int a = get(0) + get(1), b = get(0) - get(1), c = get(2) + get(3), d = get(2) - get(3);
    out[0] = a + c, out[stride] = a - c, out[2 * stride] = b - d, out[3 * stride] = b + d;
  };
  int half[16];
  for (int i = 0; i < 4; ++i) pass([&](int k) { return dc[4 * i + k]; }, half + 4 * i, 1);
  for (int i = 0; i < 4; ++i) pass([&](int k) { return half[4 * k + i]; }, f + i, 4);
}

template <typename Dequant>
void Intra16x16ResidualAdd(uint8_t* dst, ptrdiff_t step, int16_t* coef, const int16_t* dc, uint32_t cbp,
                           const Dequant& dequant) {
  int f[16];
  LumaDcTransform(dc, f);
  // Two neighbouring blocks at a time; both lie in one quadrant.
  for (int pair = 0; pair < 8; ++pair) {
    const int row = pair / 2, column = 2 * (pair % 2);
    uint8_t* at = dst + 4 * row * step + 4 * column;
    const auto dc_a = static_cast<int16_t>(dequant.LumaDc(f[4 * column + row]));
    const auto dc_b = static_cast<int16_t>(dequant.LumaDc(f[4 * column + 4 + row]));
    Block4x4 a{I16x8{}, I16x8{}}, b = a;
    if (cbp >> (row / 2 * 2 + column / 2) & 1) {
      int16_t* const levels = coef + 16 * (4 * row + column);
      a = dequant.Take4x4(levels), b = dequant.Take4x4(levels + 16);
    }
    a.low[0] = dc_a, b.low[0] = dc_b;
    AddPair(at, step, a, b);
  }
}

// Each Cb block goes with the Cr block of the same place: their samples alternate in the plane.
template <typename Dequant>
void ChromaResidualAdd(uint8_t* dst, ptrdiff_t step, int16_t* coef, const Dequant& cb, const Dequant& cr) {
  const auto dc = [&](const int16_t* c, const Dequant& dequant) {
    const int sum = c[0] + c[16], difference = c[0] - c[16], sum2 = c[32] + c[48], difference2 = c[32] - c[48];
    const auto value = [&](int f) { return static_cast<int16_t>(dequant.ChromaDc(f)); };
    return std::array{value(sum + sum2), value(difference + difference2), value(sum - sum2),
                      value(difference - difference2)};
  };
  const auto dc_cb = dc(coef, cb), dc_cr = dc(coef + 64, cr);
  for (int block = 0; block < 4; ++block) {
    Block4x4 a = cb.Take4x4(coef + 16 * block), b = cr.Take4x4(coef + 64 + 16 * block);
    a.low[0] = dc_cb[block], b.low[0] = dc_cr[block];
    I16x8 rows[4];
    Transform4x4(a, b, rows);
    uint8_t* at = dst + block / 2 * 4 * step + block % 2 * 8;
    for (int y = 0; y < 4; ++y) {
      AddToSamples(at + y * step, ZipHalves(rows[y]));
    }
  }
}

}  // namespace

void AvcInstallResidual(AvcDspTable& t) {
  t.AvcIdct4x4Add = [](auto dst, auto step, auto coef, auto flat) { Idct4x4Add(dst, step, coef, Flat{flat}); };
  t.AvcIdct4x4AddScaled = [](auto dst, auto step, auto coef, auto scale, int qp) {
    Idct4x4Add(dst, step, coef, Scaled{scale, qp});
  };
  t.AvcIdct4x4AddQuad = [](auto dst, auto step, auto coef, auto flat) { Idct4x4AddQuad(dst, step, coef, Flat{flat}); };
  t.AvcIdct4x4AddQuadScaled = [](auto dst, auto step, auto coef, auto scale, int qp) {
    Idct4x4AddQuad(dst, step, coef, Scaled{scale, qp});
  };
  t.AvcIdct8x8Add = [](auto dst, auto step, auto coef, auto flat) { Idct8x8Add(dst, step, coef, Flat{flat}); };
  t.AvcIdct8x8AddScaled = [](auto dst, auto step, auto coef, auto scale, int qp) {
    Idct8x8Add(dst, step, coef, Scaled{scale, qp});
  };
  t.AvcIntra16x16ResidualAdd = [](auto dst, auto step, auto coef, auto dc, auto cbp, auto flat) {
    Intra16x16ResidualAdd(dst, step, coef, dc, cbp, Flat{flat});
  };
  t.AvcIntra16x16ResidualAddScaled = [](auto dst, auto step, auto coef, auto dc, auto cbp, auto scale, int qp) {
    Intra16x16ResidualAdd(dst, step, coef, dc, cbp, Scaled{scale, qp});
  };
  t.AvcChromaResidualAdd = [](auto dst, auto step, auto coef, auto flat) {
    ChromaResidualAdd(dst, step, coef, Flat{flat[0]}, Flat{flat[1]});
  };
  t.AvcChromaResidualAddScaled = [](auto dst, auto step, auto coef, auto scale, auto qp) {
    ChromaResidualAdd(dst, step, coef, Scaled{scale[0], qp[0]}, Scaled{scale[1], qp[1]});
  };
}

// --- Tables ---

namespace {

// normAdjust of clause 8.5.9, by QP % 6.
constexpr int kNorm4x4[6][3] = {{10, 16, 13}, {11, 18, 14}, {13, 20, 16}, {14, 23, 18}, {16, 25, 20}, {18, 29, 23}};
constexpr int kNorm8x8[6][6] = {{20, 18, 32, 19, 25, 24}, {22, 19, 35, 21, 28, 26}, {26, 23, 42, 24, 33, 31},
                                {28, 25, 45, 26, 35, 33}, {32, 28, 51, 30, 40, 38}, {36, 32, 58, 34, 46, 43}};

// The position classes of a row and column: both even, both odd, mixed; of 8x8 blocks by (row % 4, column % 4).
constexpr int kClass4x4[2][2] = {{0, 2}, {2, 1}};
constexpr int kClass8x8[4][4] = {{0, 3, 4, 3}, {3, 1, 5, 1}, {4, 5, 2, 5}, {3, 1, 5, 1}};

constexpr AvcFlatDequantTables MakeFlatDequant() {
  AvcFlatDequantTables t{};
  for (int qp = 0; qp < 52; ++qp) {
    for (int k = 0; k < 8; ++k) {
      t.for4x4[qp][k] = static_cast<int16_t>(kNorm4x4[qp % 6][kClass4x4[k / 4][k % 2]] << (qp / 6));
    }
    for (int k = 0; k < 32; ++k) {
      t.for8x8[qp][k] = static_cast<int16_t>(kNorm8x8[qp % 6][kClass8x8[k / 8][k % 4]] << (qp / 6));
    }
  }
  return t;
}

}  // namespace

constexpr AvcFlatDequantTables kAvcFlatDequant = MakeFlatDequant();

}  // namespace tessel
