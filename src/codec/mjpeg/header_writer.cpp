#include "codec/mjpeg/header_writer.h"

#include <algorithm>

#include "base/bytes/byte_reader.h"
#include "codec/common/jpeg_tables.h"
#include "codec/common/scans.h"
#include "codec/mjpeg/marker_codes.h"

namespace tessel {
namespace {

class HeaderWriter {
 public:
  void MJPEGDEC_PutMarker(JpegMarker code) { Put(std::array<uint8_t, 2>{0xFF, code}); }

  // Writes a segment that contains `head` and then the tables.
  template <class... Tables>
  void MJPEGDEC_WriteSegment(JpegMarker code, std::initializer_list<uint8_t> head, const Tables&... tables) {
    MJPEGDEC_PutMarker(code);
    MJPEGDEC_PutWord(2 + (head.size() + ... + tables.size()));
    Put(head);
    (Put(tables), ...);
  }

  template <size_t kSymbols>
  void MJPEGDEC_WriteDht(const HuffmanSpec<kSymbols>& spec, uint8_t kind_and_id) {
    MJPEGDEC_WriteSegment(kJpegDht, {kind_and_id}, spec.counts, spec.symbols);
  }

  const std::array<uint8_t, kJpegHeaderSize>& bytes() const { return bytes_; }

 private:
  void MJPEGDEC_PutWord(size_t value) {
    StoreBe16(&bytes_[size_], static_cast<uint32_t>(value));
    size_ += 2;
  }
  void Put(ByteSpan more) {
    std::ranges::copy(more, &bytes_[size_]);
    size_ += more.size();
  }

  std::array<uint8_t, kJpegHeaderSize> bytes_;
  size_t size_ = 0;
};

uint32_t MJPEGDEC_QualityToScale(uint32_t quality) { return quality < 50 ? 5000 / quality : 200 - 2 * quality; }

}  // namespace

JpegEncTables MJPEGDEC_ScaleQuantTables(uint32_t quality) {
  const uint32_t percent = MJPEGDEC_QualityToScale(std::clamp(quality, 1u, 100u));
  const auto step = [&](uint32_t base) {
    return static_cast<uint8_t>(std::clamp((base * percent + 50) / 100, 1u, 255u));
  };
  JpegEncTables tables;
  for (size_t k = 0; k < 64; ++k) {
    tables.luma[k] = step(kLumaSteps[kZigzag[k]]);
    tables.chroma[k] = step(kChromaSteps[kZigzag[k]]);
  }
  return tables;
}

std::array<uint8_t, kJpegHeaderSize> MJPEGDEC_WriteHeaders(const JpegEncTables& tables, uint32_t width, uint32_t height,
                                                           JpegSamplingCode sampling) {
  const auto byte = [](uint32_t value, int which) { return static_cast<uint8_t>(value >> 8 * which); };
  HeaderWriter out;
  out.MJPEGDEC_PutMarker(kJpegSoi);
  out.MJPEGDEC_WriteSegment(kJpegCom, {'z', 'o', 'r', 'q', 'u', 'a', 'n', 't', 'a'});
  out.MJPEGDEC_WriteSegment(kJpegDqt, {0}, tables.luma);
  out.MJPEGDEC_WriteSegment(kJpegDqt, {1}, tables.chroma);
  // Each component has an id, sampling factors and a quantisation table.
  const std::array<uint8_t, 9> components = {0, byte(sampling, 3), 0, 1, 0x11, 1, 2, 0x11, 1};
  out.MJPEGDEC_WriteSegment(kJpegSof0, {8, byte(height, 1), byte(height, 0), byte(width, 1), byte(width, 0), 3},
                            components);
  out.MJPEGDEC_WriteDht(kLumaDc, 0x00);
  out.MJPEGDEC_WriteDht(kLumaAc, 0x10);
  out.MJPEGDEC_WriteDht(kChromaDc, 0x01);
  out.MJPEGDEC_WriteDht(kChromaAc, 0x11);
  out.MJPEGDEC_WriteSegment(kJpegSos, {3, 0, 0x00, 1, 0x11, 2, 0x11, 0, 63, 0});
  return out.bytes();
}

CodecResult MJPEGDEC_MakeHeader(int32_t quality, int32_t width, int32_t height, uint8_t* output, uint32_t* length) {
  if (quality < 0 || quality > 99) return CODEC_ERR_PARAM;
  if (!output || !length) return CODEC_ERR_NULL;
  std::ranges::copy(MJPEGDEC_WriteHeaders(MJPEGDEC_ScaleQuantTables(quality), width, height, kJpeg420), output);
  *length = kJpegHeaderSize;
  return CODEC_OK;
}

}  // namespace tessel
