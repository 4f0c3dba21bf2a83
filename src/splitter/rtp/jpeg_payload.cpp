#include "splitter/rtp/jpeg_payload.h"

#include <algorithm>

#include "codec/common/jpeg_tables.h"
#include "codec/common/scans.h"

namespace tessel {
namespace {

// Quantiser steps as a JPEG header has them, in zigzag order: luma, then chroma.
using Steps = std::array<uint8_t, 128>;

struct Picture {
  uint32_t width;
  uint32_t height;
  bool full_chroma_lines;  // 4:2:2 in place of 4:2:0
  Steps steps;
};

class HeaderWriter {
 public:
  void Add(ByteSpan bytes) { size_ = std::copy(bytes.begin(), bytes.end(), &bytes_[size_]) - bytes_.data(); }
  void Bytes(std::initializer_list<uint8_t> bytes) { Add({bytes.begin(), bytes.size()}); }
  template <size_t kSymbols>
  void Codes(uint8_t table, const HuffmanSpec<kSymbols>& spec) {
    Bytes({0xFF, 0xC4, 0, 19 + kSymbols, table});
    Add(spec.counts);
    Add(spec.symbols);
  }
  ByteSpan bytes() const { return {bytes_.data(), size_}; }

 private:
  std::array<uint8_t, 640> bytes_;
  size_t size_ = 0;
};

// RFC 2435, 4.2.
Steps StepsOf(uint32_t quality) {
  const uint32_t q = std::clamp(quality, 1u, 100u);
  const uint32_t scale = q < 50 ? 5000 / q : 200 - 2 * q;
  const auto step = [&](uint32_t base) {
    return static_cast<uint8_t>(std::clamp((base * scale + 50) / 100, 1u, 255u));
  };
  Steps steps;
  for (size_t i = 0; i < 64; ++i) {
    steps[i] = step(kLumaSteps[kZigzag[i]]);
    steps[64 + i] = step(kChromaSteps[kZigzag[i]]);
  }
  return steps;
}

// Senders may bring tables of their own, with 8-bit steps; a single one is for both.
bool ReadSteps(ByteReader* payload, Steps* steps) {
  ByteReader tables = *payload;
  const uint32_t precision = tables.U16(), length = tables.U16();
  const ByteSpan own = tables.Take(length);
  if (!tables.Ok() || precision != 0 || (length != 64 && length != 128)) return false;
  std::copy_n(own.begin(), 64, steps->begin());
  std::copy_n(own.end() - 64, 64, steps->begin() + 64);
  *payload = tables;
  return true;
}

bool AppendHeader(const Picture& picture, FrameBuffer* frame) {
  const auto high = [](uint32_t value) { return static_cast<uint8_t>(value >> 8); };
  const auto low = [](uint32_t value) { return static_cast<uint8_t>(value); };
  const uint8_t sampling = picture.full_chroma_lines ? 0x21 : 0x22;
  HeaderWriter out;
  out.Bytes({0xFF, 0xD8, 0xFF, 0xFE, 0, 11, 'z', 'o', 'r', 'q', 'u', 'a', 'n', 't', 'a'});
  out.Bytes({0xFF, 0xDB, 0, 67, 0});
  out.Add(ByteSpan(picture.steps).first(64));
  out.Bytes({0xFF, 0xDB, 0, 67, 1});
  out.Add(ByteSpan(picture.steps).last(64));
  out.Bytes({0xFF, 0xC0, 0, 17, 8, high(picture.height), low(picture.height), high(picture.width), low(picture.width)});
  out.Bytes({3, 0, sampling, 0, 1, 0x11, 1, 2, 0x11, 1});
  out.Codes(0x00, kLumaDc);
  out.Codes(0x10, kLumaAc);
  out.Codes(0x01, kChromaDc);
  out.Codes(0x11, kChromaAc);
  out.Bytes({0xFF, 0xDA, 0, 12, 3, 0, 0x00, 1, 0x11, 2, 0x11, 0, 63, 0});
  return frame->Append(out.bytes());
}

}  // namespace

bool AppendJpegPayload(ByteSpan payload, const DescriptorTrackInfo& info, RtpFrame* frame) {
  ByteReader bytes(payload);
  bytes.Skip(1);
  const uint32_t offset = bytes.U24(), type = bytes.U8(), quality = bytes.U8();
  Picture picture{};
  picture.width = bytes.U8() * 8;
  picture.height = bytes.U8() * 8;
  if (!bytes.Ok()) return false;
  if (offset == 0) {
    if (picture.width == 0 || picture.height == 0) {  // more than 2040 pixels
      picture.width = info.width;
      picture.height = info.height;
    }
    // Cameras that count on the standard tables leave the type unset and send 4:2:0.
    if (quality >= 128 && ReadSteps(&bytes, &picture.steps)) {
      picture.full_chroma_lines = type == 0;
    } else {
      picture.steps = StepsOf(quality);
    }
    if (!AppendHeader(picture, &frame->bytes)) return false;
    frame->has_picture = true;
  } else if (frame->bytes.empty()) {
    frame->damaged = true;  // its beginning is missing
    return true;
  }
  return frame->bytes.Append(bytes.Rest());
}

}  // namespace tessel
