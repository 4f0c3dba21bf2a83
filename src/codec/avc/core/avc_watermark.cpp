#include "codec/avc/core/avc_watermark.h"

#include <cstring>

namespace tessel {
namespace {

constexpr uint32_t kHeaderSize = 6;  // magic, length of the rest

// Exclusive or of the places of the 1-bits among 16, place 0 left out.
uint8_t Syndrome(uint32_t bits) {
  uint32_t syndrome = 0;
  for (uint32_t place = 1; place < 16; ++place) syndrome ^= bits >> place & 1 ? place : 0;
  return static_cast<uint8_t>(syndrome);
}

}  // namespace

void AvcWatermark::Init(uint8_t* memory, int mb_width, int mb_height) {
  coefficients_.data = memory;
  coefficients_.capacity = static_cast<uint32_t>(4 * mb_width * mb_height);
  modes_.data = memory + coefficients_.capacity;
  modes_.capacity = static_cast<uint32_t>((mb_width - 1) * (mb_height - 1));
}

void AvcWatermark::Clear() { coefficients_.size = modes_.size = 0; }

void AvcWatermark::ExtractWatermarkBits(const int16_t* chroma_coef) {
  uint8_t syndromes[8];
  for (int block = 0; block < 8; ++block) {
    uint32_t bits = 0;
    for (int i = 0; i < 16; ++i) bits |= static_cast<uint32_t>(chroma_coef[16 * block + i] & 1) << i;
    syndromes[block] = Syndrome(bits);
  }
  for (int i = 0; i < 8; i += 2) coefficients_.Add(static_cast<uint8_t>(syndromes[i] | syndromes[i + 1] << 4));
}

void AvcWatermark::ExtractModeWatermark(const int8_t* modes, int mb_x, int mb_y) {
  if (mb_x == 0 || mb_y == 0) return;
  static constexpr uint8_t kPlaces[16] = {0, 1, 8, 9, 2, 3, 10, 11, 16, 17, 24, 25, 18, 19, 26, 27};
  // Vertical, horizontal, DC and diagonal down-right carry two bits each, the first one in bit 0.
  static constexpr uint8_t kBits[9] = {1, 2, 0, 0, 3, 0, 0, 0, 0};
  uint32_t bits = 0;
  for (int i = 0; i < 16; ++i) bits |= static_cast<uint32_t>(kBits[modes[kPlaces[i]]]) << 2 * i;
  modes_.Add(static_cast<uint8_t>(Syndrome(bits & 0xFFFF) | Syndrome(bits >> 16) << 4));
}

bool AvcWatermark::Bytes::HasBlock() const {
  return size >= kHeaderSize && (std::memcmp(data, "ZWMI", 4) == 0 || std::memcmp(data, "NWMI", 4) == 0);
}

uint32_t AvcWatermark::Bytes::BlockSize() const {
  const uint32_t whole = kHeaderSize + data[4] + (uint32_t{data[5]} << 8);
  return whole <= size ? whole : 0;
}

uint32_t AvcWatermark::Get(const uint8_t** block) const {
  const Bytes& bytes = modes_.HasBlock() ? modes_ : coefficients_;
  *block = bytes.data;
  return bytes.HasBlock() ? bytes.BlockSize() : bytes.size;
}

}  // namespace tessel
