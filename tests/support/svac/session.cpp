#include "support/svac/session.h"

#include <algorithm>
#include <stdexcept>

#include "support/svac/writer.h"

namespace tessel::test {
namespace {

// Converts two fields, one above the other, to a frame with alternating lines.
std::vector<uint8_t> Interleaved(const std::vector<uint8_t>& fields, size_t width, size_t height) {
  ByteWriter frame;
  for (const size_t shift : {0, 1, 1}) {
    const size_t plane = frame.bytes.size(), row_size = width >> shift, rows = height >> shift;
    for (size_t y = 0; y < rows; ++y) frame.Add({&fields[plane + (y / 2 + y % 2 * rows / 2) * row_size], row_size});
  }
  return frame.bytes;
}

}  // namespace

SvacSession::SvacSession(int width, int height, bool layers) {
  const uint32_t layer_flag = layers;
  VideoDecParam param{.width = width, .height = height, .stream_info = &layer_flag};
  SVACDEC_GetMemSize(&param);
  param.memory = (memory_ = AllocAligned(param.memory_size)).get();
  if (SVACDEC_Create(&param, &decoder) != CODEC_OK) throw std::runtime_error("no SVAC decoder");
  for (AlignedBytes& plane : planes_) {
    plane = AllocAligned(width * height);
    std::fill_n(plane.get(), width * height, 0);
  }
  io.planes[0] = {planes_[0].get(), planes_[1].get(), planes_[2].get()};
  io.frame_record = &has_fields;
}

CodecResult SvacSession::Decode(ByteSpan unit) {
  // Not a vector, whose data may be null, and whose spare capacity would hide reads past the end.
  const auto copy = std::make_unique_for_overwrite<uint8_t[]>(unit.size());
  std::ranges::copy(unit, copy.get());
  io.input = copy.get();
  io.input_length = static_cast<uint32_t>(unit.size());
  extensions = {};
  return SVACDEC_Decode(decoder, &io, &extensions);
}

std::vector<uint8_t> SvacSession::Picture() const {
  const size_t luma = io.out_width * io.out_height;
  const PicturePlanes& planes = io.planes[0];
  return ByteWriter().Add({planes.y, luma}).Add({planes.cr, luma / 4}).Add({planes.cb, luma / 4}).bytes;
}

CodedVideo MakeSvacVideo(const SvacRecipe& recipe) {
  const SvacFormat& format = recipe.format;
  CodedVideo video{.codec = kCodecSvac,
                   .width = static_cast<uint32_t>(format.width()),
                   .height = static_cast<uint32_t>(format.height()),
                   .interlaced = format.fields};
  SvacSession session(format);
  for (uint32_t place = 0; std::vector<uint8_t> & unit : WriteSvac(MakeSvacScript(recipe))) {
    if (session.Decode(unit) != CODEC_OK) throw std::runtime_error("the SVAC stream does not decode");
    video.shown.push_back(format.fields ? Interleaved(session.Picture(), video.width, video.height)
                                        : session.Picture());
    video.units.push_back({std::move(unit), place % recipe.key_distance == 0 ? kFrameI : kFrameP, place});
    ++place;
  }
  return video;
}

}  // namespace tessel::test
