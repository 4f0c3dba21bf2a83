// Eight 16-bit lanes: the arithmetic that the kernels share, written with the compiler's vector types so that one
// source serves every instruction set. Values wrap at 16 bits; conforming streams stay inside.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

namespace tessel::lanes {

using I16x8 = int16_t __attribute__((vector_size(16)));
using U16x8 = uint16_t __attribute__((vector_size(16)));
using U8x16 = uint8_t __attribute__((vector_size(16)));
using I32x4 = int32_t __attribute__((vector_size(16)));
using I64x2 = int64_t __attribute__((vector_size(16)));

template <typename T>
T LoadAs(const void* p) {
  T value;
  std::memcpy(&value, p, sizeof(T));
  return value;
}

inline I16x8 Splat(int value) { return I16x8{} + static_cast<int16_t>(value); }
inline U8x16 SplatBytes(int value) { return U8x16{} + static_cast<uint8_t>(value); }
template <typename T>
T Min(T a, T b) {
  return a < b ? a : b;
}
template <typename T>
T Max(T a, T b) {
  return a > b ? a : b;
}

// Bytes of a and b in turn: the lower ones, the upper ones.
inline I16x8 ZipLow(U8x16 a, U8x16 b) {
  return (I16x8)__builtin_shufflevector(a, b, 0, 16, 1, 17, 2, 18, 3, 19, 4, 20, 5, 21, 6, 22, 7, 23);
}
inline I16x8 ZipHigh(U8x16 a, U8x16 b) {
  return (I16x8)__builtin_shufflevector(a, b, 8, 24, 9, 25, 10, 26, 11, 27, 12, 28, 13, 29, 14, 30, 15, 31);
}
inline I16x8 WidenLow(U8x16 v) { return ZipLow(v, U8x16{}); }
inline I16x8 WidenHigh(U8x16 v) { return ZipHigh(v, U8x16{}); }

// Products and sums that damaged streams may drive out of range wrap without being undefined.
inline I16x8 Mul(I16x8 a, I16x8 b) { return (I16x8)((U16x8)a * (U16x8)b); }
inline I16x8 Add(I16x8 a, I16x8 b) { return (I16x8)((U16x8)a + (U16x8)b); }
inline I16x8 Sub(I16x8 a, I16x8 b) { return (I16x8)((U16x8)a - (U16x8)b); }

// N = 4, 8 or 16 bytes; the others are 0.
template <int N>
U8x16 LoadBytes(const uint8_t* p) {
  if constexpr (N == 16) return LoadAs<U8x16>(p);
  if constexpr (N == 8) return (U8x16)I64x2{LoadAs<int64_t>(p), 0};
  return (U8x16)I64x2{LoadAs<uint32_t>(p), 0};
}

// N = 4 or 8 samples; the other lanes are 0.
template <int N = 8>
I16x8 LoadSamples(const uint8_t* p) {
  return WidenLow(LoadBytes<N>(p));
}

// Clips to 0..255: a's lanes, then b's.
inline U8x16 Pack(I16x8 a, I16x8 b) {
#ifdef __SSE2__
  using Bytes = char __attribute__((vector_size(16)));
  return (U8x16)(Bytes)__builtin_ia32_packuswb128(a, b);
#else
  a = Min(Max(a, Splat(0)), Splat(255));
  b = Min(Max(b, Splat(0)), Splat(255));
  return __builtin_shufflevector((U8x16)a, (U8x16)b, 0, 2, 4, 6, 8, 10, 12, 14, 16, 18, 20, 22, 24, 26, 28, 30);
#endif
}

// Unsigned bytes that stop at 0 and 255.
inline U8x16 SubtractClipped(U8x16 a, U8x16 b) {
#ifdef __SSE2__
  using Bytes = char __attribute__((vector_size(16)));
  return (U8x16)__builtin_ia32_psubusb128((Bytes)a, (Bytes)b);
#else
  return Max(a, b) - b;
#endif
}
inline U8x16 AddClipped(U8x16 a, U8x16 b) {
#ifdef __SSE2__
  using Bytes = char __attribute__((vector_size(16)));
  return (U8x16)__builtin_ia32_paddusb128((Bytes)a, (Bytes)b);
#else
  return Min(a, ~b) + b;
#endif
}

// (a + b + 1) >> 1 of unsigned bytes.
inline U8x16 Average(U8x16 a, U8x16 b) {
#ifdef __SSE2__
  using Bytes = char __attribute__((vector_size(16)));
  return (U8x16)__builtin_ia32_pavgb128((Bytes)a, (Bytes)b);
#else
  return (a | b) - ((a ^ b) >> 1);
#endif
}

template <int N = 8>
void StoreSamples(uint8_t* p, I16x8 v) {
  const U8x16 packed = Pack(v, v);
  std::memcpy(p, &packed, N);
}

// Lanes of a and b in turn: the lower ones, the upper ones.
inline I32x4 ZipLow(I16x8 a, I16x8 b) { return (I32x4)__builtin_shufflevector(a, b, 0, 8, 1, 9, 2, 10, 3, 11); }
inline I32x4 ZipHigh(I16x8 a, I16x8 b) { return (I32x4)__builtin_shufflevector(a, b, 4, 12, 5, 13, 6, 14, 7, 15); }
inline I64x2 ZipLow(I32x4 a, I32x4 b) { return (I64x2)__builtin_shufflevector(a, b, 0, 4, 1, 5); }
inline I64x2 ZipHigh(I32x4 a, I32x4 b) { return (I64x2)__builtin_shufflevector(a, b, 2, 6, 3, 7); }
inline I16x8 ZipLow(I64x2 a, I64x2 b) { return (I16x8)__builtin_shufflevector(a, b, 0, 2); }
inline I16x8 ZipHigh(I64x2 a, I64x2 b) { return (I16x8)__builtin_shufflevector(a, b, 1, 3); }

// The lower and the upper half of v in turn. Written as one shuffle, the compiler moves single lanes.
inline I16x8 ZipHalves(U8x16 v) { return ZipLow(v, (U8x16)ZipHigh((I64x2)v, (I64x2)v)); }
inline I16x8 ZipHalves(I16x8 v) { return (I16x8)ZipLow(v, ZipHigh((I64x2)v, (I64x2)v)); }

// x[j] lane i becomes x[i] lane j.
inline void Transpose8x8(I16x8 x[8]) {
  const I32x4 a01 = ZipLow(x[0], x[1]), a23 = ZipLow(x[2], x[3]), a45 = ZipLow(x[4], x[5]), a67 = ZipLow(x[6], x[7]);
  const I32x4 b01 = ZipHigh(x[0], x[1]), b23 = ZipHigh(x[2], x[3]), b45 = ZipHigh(x[4], x[5]),
              b67 = ZipHigh(x[6], x[7]);
  const auto join = [x](int i, I32x4 c01, I32x4 c23, I32x4 c45, I32x4 c67) {
    const I64x2 top = ZipLow(c01, c23), top2 = ZipHigh(c01, c23), end = ZipLow(c45, c67), end2 = ZipHigh(c45, c67);
    x[i] = ZipLow(top, end), x[i + 1] = ZipHigh(top, end);
    x[i + 2] = ZipLow(top2, end2), x[i + 3] = ZipHigh(top2, end2);
  };
  join(0, a01, a23, a45, a67);
  join(4, b01, b23, b45, b67);
}

}  // namespace tessel::lanes
