#include "picture/image_utils.h"

#include <emmintrin.h>

#include <algorithm>
#include <array>
#include <cstring>

namespace tessel {
namespace {

uint8_t ClampToByte(int32_t value) { return static_cast<uint8_t>(std::clamp(value, 0, 255)); }

void DoublePlane(const uint8_t* source, uint8_t* target, uint32_t width, uint32_t source_rows) {
  for (uint32_t row = 0; row < source_rows; ++row) {
    const uint8_t* line = source + size_t{row} * width;
    const uint8_t* below = row + 1 < source_rows ? line + width : line;
    uint8_t* out = target + size_t{row} * 2 * width;
    std::memcpy(out, line, width);
    for (uint32_t x = 0; x < width; ++x) out[width + x] = static_cast<uint8_t>((line[x] + below[x] + 1) >> 1);
  }
}

void HalvePlane(const uint8_t* source, uint8_t* target, uint32_t width, uint32_t height) {
  for (uint32_t row = 0; row < height / 2; ++row) {
    const uint8_t* upper = source + size_t{row} * 2 * width;
    const uint8_t* lower = upper + width;
    uint8_t* out = target + size_t{row} * (width / 2);
    for (uint32_t x = 0; x < width / 2; ++x) {
      out[x] = static_cast<uint8_t>((upper[2 * x] + upper[2 * x + 1] + lower[2 * x] + lower[2 * x + 1] + 2) >> 2);
    }
  }
}

// The factors of the colour matrix, in 64ths. All sums but that of blue fit into 16 bits; a saturated blue is clamped
// to 255 like the exact one.
constexpr int16_t kLuma = 74, kBlueCb = 129, kGreenCb = -25, kGreenCr = -52, kRedCr = 102;

// The format leaves the fourth byte unused, but ffmpeg and ImageMagick take it for alpha.
constexpr uint8_t kOpaque = 255;

void ConvertPixel(uint8_t y, uint8_t cb, uint8_t cr, uint8_t* out) {
  const int32_t luma = kLuma * (y - 16);
  const int32_t u = cb - 128;
  const int32_t v = cr - 128;
  out[0] = ClampToByte((luma + kBlueCb * u) >> 6);
  out[1] = ClampToByte((luma + kGreenCb * u + kGreenCr * v) >> 6);
  out[2] = ClampToByte((luma + kRedCr * v) >> 6);
  out[3] = kOpaque;
}

__m128i Load8Centred(const uint8_t* samples) {
  const __m128i bytes = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(samples));
  return _mm_sub_epi16(_mm_unpacklo_epi8(bytes, _mm_setzero_si128()), _mm_set1_epi16(128));
}

// Plain loops are less than half as fast: the compiler does not find the interleaved stores.
void Convert16Pixels(const uint8_t* y, const uint8_t* cb, const uint8_t* cr, uint8_t* out) {
  const __m128i zero = _mm_setzero_si128();
  const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(y));
  const __m128i left = _mm_sub_epi16(_mm_unpacklo_epi8(bytes, zero), _mm_set1_epi16(16));
  const __m128i right = _mm_sub_epi16(_mm_unpackhi_epi8(bytes, zero), _mm_set1_epi16(16));
  const __m128i luma_left = _mm_mullo_epi16(left, _mm_set1_epi16(kLuma));
  const __m128i luma_right = _mm_mullo_epi16(right, _mm_set1_epi16(kLuma));
  const auto channel = [&](__m128i chroma) {  // each chroma value serves two pixels
    return _mm_packus_epi16(_mm_srai_epi16(_mm_adds_epi16(luma_left, _mm_unpacklo_epi16(chroma, chroma)), 6),
                            _mm_srai_epi16(_mm_adds_epi16(luma_right, _mm_unpackhi_epi16(chroma, chroma)), 6));
  };
  const __m128i u = Load8Centred(cb);
  const __m128i v = Load8Centred(cr);
  const __m128i blue = channel(_mm_mullo_epi16(u, _mm_set1_epi16(kBlueCb)));
  const __m128i green = channel(
      _mm_add_epi16(_mm_mullo_epi16(u, _mm_set1_epi16(kGreenCb)), _mm_mullo_epi16(v, _mm_set1_epi16(kGreenCr))));
  const __m128i red = channel(_mm_mullo_epi16(v, _mm_set1_epi16(kRedCr)));

  const __m128i blue_green[2] = {_mm_unpacklo_epi8(blue, green), _mm_unpackhi_epi8(blue, green)};
  const __m128i opaque = _mm_set1_epi8(static_cast<char>(kOpaque));
  const __m128i red_alpha[2] = {_mm_unpacklo_epi8(red, opaque), _mm_unpackhi_epi8(red, opaque)};
  for (int half = 0; half < 2; ++half) {
    __m128i* pixels = reinterpret_cast<__m128i*>(out) + 2 * half;
    _mm_storeu_si128(pixels, _mm_unpacklo_epi16(blue_green[half], red_alpha[half]));
    _mm_storeu_si128(pixels + 1, _mm_unpackhi_epi16(blue_green[half], red_alpha[half]));
  }
}

using ByteMap = std::array<uint8_t, 256>;

// Maps 16 to 0 and 16 + span to 255.
ByteMap StretchMap(int32_t span) {
  ByteMap map;
  for (int32_t i = 0; i < 256; ++i) map[i] = ClampToByte((i - 16) * 255 / span);
  return map;
}

}  // namespace

bool IMG_LineDouble(const uint8_t* source, uint8_t* target, uint32_t width, uint32_t height) {
  if (width % 16 != 0) return false;
  const uint32_t source_rows = height / 2;
  const Yv12Layout from(width, source_rows);
  const Yv12Layout to(width, source_rows * 2);
  DoublePlane(source, target, width, source_rows);
  DoublePlane(source + from.cr, target + to.cr, width / 2, source_rows / 2);
  DoublePlane(source + from.cb, target + to.cb, width / 2, source_rows / 2);
  return true;
}

bool IMG_HalfScale(const uint8_t* source, uint8_t* target, uint32_t width, uint32_t height) {
  if (source == nullptr || target == nullptr || width % 16 != 0) return false;
  const Yv12Layout from(width, height);
  const Yv12Layout to(width / 2, height / 2);
  HalvePlane(source, target, width, height);
  HalvePlane(source + from.cr, target + to.cr, width / 2, height / 2);
  HalvePlane(source + from.cb, target + to.cb, width / 2, height / 2);
  return true;
}

void IMG_YV12ToRGB32(const uint8_t* y, const uint8_t* cb, const uint8_t* cr, uint8_t* out, size_t stride,
                     uint32_t width, uint32_t height) {
  const uint32_t chroma_width = width / 2;
  const uint32_t chroma_height = height / 2;
  for (uint32_t row = 0; row < height; ++row) {
    // An odd last row or column shares the chroma of its neighbour.
    const size_t chroma = size_t{std::min(row / 2, chroma_height - 1)} * chroma_width;
    const uint8_t* line = y + size_t{row} * width;
    uint8_t* pixels = out + (height - 1 - row) * stride;
    uint32_t x = 0;
    for (; x + 16 <= width; x += 16) {
      Convert16Pixels(line + x, cb + chroma + x / 2, cr + chroma + x / 2, pixels + size_t{x} * 4);
    }
    for (; x < width; ++x) {
      const size_t shared = chroma + std::min(x / 2, chroma_width - 1);
      ConvertPixel(line[x], cb[shared], cr[shared], pixels + size_t{x} * 4);
    }
  }
}

void IMG_Sharpen(uint8_t* plane, uint32_t width, uint32_t height, int32_t level) {
  if (level <= 0 || width == 0) return;
  const int32_t shift = 6 - std::min(level, 6);
  constexpr uint32_t kPiece = 256;
  uint8_t old[kPiece + 2];  // a piece of the row as it was, with a neighbour on each side
  for (uint32_t y = 0; y < height; ++y) {
    uint8_t* row = plane + size_t{y} * width;
    old[0] = row[0];
    for (uint32_t x = 0; x < width; x += kPiece) {
      const uint32_t count = std::min(kPiece, width - x);
      std::memcpy(old + 1, row + x, count);
      old[count + 1] = x + count < width ? row[x + count] : old[count];
      for (uint32_t i = 0; i < count; ++i) {
        const int32_t bend = old[i] - 2 * old[i + 1] + old[i + 2];
        row[x + i] = ClampToByte(old[i + 1] - (bend >> shift));
      }
      old[0] = old[count];
    }
  }
}

void IMG_ExpandRange(uint8_t* picture, uint32_t width, uint32_t height) {
  const Yv12Layout layout(width, height);
  const ByteMap luma = StretchMap(219);
  const ByteMap chroma = StretchMap(224);
  for (size_t i = 0; i < layout.luma_size; ++i) picture[i] = luma[picture[i]];
  for (size_t i = layout.luma_size; i < layout.size; ++i) picture[i] = chroma[picture[i]];
}

}  // namespace tessel
