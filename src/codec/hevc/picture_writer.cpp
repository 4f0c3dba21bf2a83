#include "codec/hevc/picture_writer.h"

#include "codec/common/rows.h"

extern "C" {
#include <libavutil/frame.h>
}

namespace tessel {
namespace {

bool HasSamples(const AVFrame& picture, bool high_bit_depth) {
  switch (picture.format) {
    case AV_PIX_FMT_YUV420P:
    case AV_PIX_FMT_YUVJ420P:  // 4:2:0 in full range
      return !high_bit_depth;
    case AV_PIX_FMT_YUV420P9LE:
    case AV_PIX_FMT_YUV420P10LE:
      return high_bit_depth;
    default:
      return false;
  }
}

const uint8_t* Row(const AVFrame& picture, int plane, int y) {
  return picture.data[plane] + ptrdiff_t{y} * picture.linesize[plane];
}

void CopyPlane(const AVFrame& picture, int plane, size_t row_bytes, int rows, uint8_t* out) {
  CopyRows(out, row_bytes, picture.data[plane], picture.linesize[plane], row_bytes, rows);
}

template <typename Sample>
void InterleaveChroma(const AVFrame& picture, int width, int rows, uint8_t* out_bytes) {
  Sample* out = reinterpret_cast<Sample*>(out_bytes);
  for (int y = 0; y < rows; ++y) {
    const Sample* cb = reinterpret_cast<const Sample*>(Row(picture, 1, y));
    const Sample* cr = reinterpret_cast<const Sample*>(Row(picture, 2, y));
    for (int x = 0; x < width; ++x, out += 2) {
      out[0] = cb[x];
      out[1] = cr[x];
    }
  }
}

}  // namespace

bool WritePicture(const AVFrame& picture, const HevcOutputFormat& format, VideoDecIo* io) {
  if (!HasSamples(picture, format.high_bit_depth)) return false;
  if (picture.width < format.width || picture.height < format.height) return false;

  const int sample_bytes = format.high_bit_depth ? 2 : 1;
  const int chroma_width = format.width / 2, chroma_height = format.height / 2;
  const PicturePlanes& planes = io->planes[0];
  CopyPlane(picture, 0, size_t{1} * format.width * sample_bytes, format.height, planes.y);
  if (io->output_format == 0) {
    CopyPlane(picture, 1, size_t{1} * chroma_width * sample_bytes, chroma_height, planes.cb);
    CopyPlane(picture, 2, size_t{1} * chroma_width * sample_bytes, chroma_height, planes.cr);
  } else if (format.high_bit_depth) {
    InterleaveChroma<uint16_t>(picture, chroma_width, chroma_height, planes.cb);
  } else {
    InterleaveChroma<uint8_t>(picture, chroma_width, chroma_height, planes.cb);
  }
  io->out_width = format.width * sample_bytes;
  io->out_height = format.height;
  return true;
}

}  // namespace tessel
