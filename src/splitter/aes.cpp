#include "splitter/aes.h"

#include <algorithm>
#include <array>
#include <bit>

#include "base/bytes/byte_reader.h"

namespace tessel {
namespace {

constexpr uint8_t Double(uint8_t a) { return static_cast<uint8_t>(a << 1 ^ (a & 0x80 ? 0x1B : 0)); }
constexpr uint8_t Multiply(uint8_t a, int b) {
  uint8_t product = 0;
  for (; b; b >>= 1, a = Double(a)) product ^= b & 1 ? a : 0;
  return product;
}

struct Tables {
  std::array<uint8_t, 256> sbox{};
  std::array<uint8_t, 256> inverse{};
  std::array<uint32_t, 256> unmix{};  // the result of InvSubBytes and InvMixColumns for a byte in row 0

  constexpr Tables() {
    uint8_t p = 1, q = 1;  // p takes every non-zero value, and q is its inverse (FIPS 197, 5.1.1)
    do {
      p = static_cast<uint8_t>(p ^ Double(p));
      q = static_cast<uint8_t>(q ^ q << 1);
      q = static_cast<uint8_t>(q ^ q << 2);
      q = static_cast<uint8_t>(q ^ q << 4);
      if (q & 0x80) q ^= 0x09;
      sbox[p] = static_cast<uint8_t>(q ^ std::rotl(q, 1) ^ std::rotl(q, 2) ^ std::rotl(q, 3) ^ std::rotl(q, 4) ^ 0x63);
    } while (p != 1);
    sbox[0] = 0x63;
    for (int i = 0; i < 256; ++i) inverse[sbox[i]] = static_cast<uint8_t>(i);
    for (int i = 0; i < 256; ++i) {
      const uint8_t s = inverse[i];
      unmix[i] = Multiply(s, 14) | Multiply(s, 9) << 8 | Multiply(s, 13) << 16 | uint32_t{Multiply(s, 11)} << 24;
    }
  }
};
constexpr Tables kTables;

// Returns one row of a column of the state or of a round key. Row 0 is the lowest byte.
constexpr uint8_t Row(uint32_t column, int row) { return static_cast<uint8_t>(column >> 8 * row); }

constexpr uint32_t InverseMixColumn(uint32_t column) {
  uint32_t mixed = 0;
  for (int row = 0; row < 4; ++row) mixed ^= std::rotl(kTables.unmix[kTables.sbox[Row(column, row)]], 8 * row);
  return mixed;
}

}  // namespace

AesSchedule AES_ExpandKey(const uint8_t* key, int rounds) {
  AesSchedule schedule;
  schedule.rounds = rounds;
  uint32_t* words = schedule.words;
  for (int i = 0; i < 4; ++i) words[i] = LoadLe32(key + 4 * i);
  uint8_t round_constant = 1;
  for (int i = 4; i < 4 * (rounds + 1); ++i) {
    uint32_t word = words[i - 1];
    if (i % 4 == 0) {
      word = std::rotr(word, 8);
      uint32_t substituted = round_constant;
      for (int row = 0; row < 4; ++row) substituted ^= uint32_t{kTables.sbox[Row(word, row)]} << 8 * row;
      word = substituted;
      round_constant = Double(round_constant);
    }
    words[i] = words[i - 4] ^ word;
  }
  // The equivalent inverse cipher (5.3.5) needs InvMixColumns applied to all round keys except the first and the last.
  for (int i = 4; i < 4 * rounds; ++i) words[i] = InverseMixColumn(words[i]);
  return schedule;
}

void AES_DecryptBlocks(uint8_t* data, size_t length, const AesSchedule& schedule) {
  uint8_t* const end = data + std::min(length, kAesRegion) / kAesBlock * kAesBlock;
  for (uint8_t* block = data; block != end; block += kAesBlock) {
    const uint32_t* key = schedule.words + 4 * schedule.rounds;
    uint32_t state[4], next[4];
    for (int c = 0; c < 4; ++c) state[c] = LoadLe32(block + 4 * c) ^ key[c];
    for (int round = schedule.rounds - 1; round > 0; --round) {
      key -= 4;
      for (int c = 0; c < 4; ++c) {
        next[c] = key[c] ^ kTables.unmix[Row(state[c], 0)] ^ std::rotl(kTables.unmix[Row(state[(c + 3) % 4], 1)], 8) ^
                  std::rotl(kTables.unmix[Row(state[(c + 2) % 4], 2)], 16) ^
                  std::rotl(kTables.unmix[Row(state[(c + 1) % 4], 3)], 24);
      }
      std::copy_n(next, 4, state);
    }
    key -= 4;
    for (int c = 0; c < 4; ++c) {
      uint32_t column = 0;
      for (int row = 0; row < 4; ++row) {
        column |= uint32_t{kTables.inverse[Row(state[(c + 4 - row) % 4], row)]} << 8 * row;
      }
      StoreLe32(block + 4 * c, column ^ key[c]);
    }
  }
}

}  // namespace tessel
