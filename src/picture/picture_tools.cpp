#include "picture/picture_tools.h"

#include <algorithm>
#include <cstring>

#include "core/os/memory.h"
#include "picture/image_utils.h"
#include "picture/jpeg_encoder.h"
#include "picture/snapshot_file.h"

namespace tessel {
namespace {

constexpr uint32_t kLargestSide = 0xFFFF;    // as a JPEG can state it
constexpr uint32_t kLargestFileSide = 6000;  // of packed pictures too
constexpr uint32_t kBmpHeaderSize = 54;

bool IsSingleField(uint32_t width, uint32_t height) { return width == 704 && (height == 240 || height == 288); }

uint32_t SnapshotHeight(uint32_t width, uint32_t height) { return IsSingleField(width, height) ? height * 2 : height; }

bool IsWholeYv12(const SnapshotPicture& picture) {
  return picture.data && picture.length > 0 && picture.type == kPictureYv12 &&
         picture.length == Yv12Layout(picture.width, picture.height).size;
}

bool SidesFit(const SnapshotPicture& picture, uint32_t largest) {
  return std::min(picture.width, picture.height) >= 32 && std::max(picture.width, picture.height) <= largest;
}

// Turns a single field into a picture of full height in `memory`; other pictures stay as they are. False when memory
// runs out.
bool CompleteField(SnapshotPicture* picture, AlignedBytes* memory) {
  if (!IsSingleField(picture->width, picture->height)) return true;
  const uint32_t height = picture->height * 2;
  const Yv12Layout layout(picture->width, height);
  *memory = AllocAligned(layout.size);
  if (!*memory) return false;
  IMG_LineDouble(picture->data, memory->get(), picture->width, height);
  *picture = {kPictureYv12, memory->get(), layout.size, picture->width, height};
  return true;
}

void PutLe32(uint8_t* at, uint32_t value) {
  for (int i = 0; i < 4; ++i) at[i] = static_cast<uint8_t>(value >> (8 * i));
}

void WriteBmpHeaders(uint8_t* out, uint32_t width, uint32_t height, uint32_t file_size) {
  std::memset(out, 0, kBmpHeaderSize);
  out[0] = 'B';
  out[1] = 'M';
  PutLe32(out + 2, file_size);
  PutLe32(out + 10, kBmpHeaderSize);
  PutLe32(out + 14, 40);  // size of the second header
  PutLe32(out + 18, width);
  PutLe32(out + 22, height);  // positive: the bottom row comes first
  out[26] = 1;                // planes
  out[28] = 32;               // bits a pixel
}

void ConvertYV12ToRgb32(const SnapshotPicture& picture, uint8_t* out) {
  const Yv12Layout layout(picture.width, picture.height);
  IMG_YV12ToRGB32(picture.data, picture.data + layout.cb, picture.data + layout.cr, out, size_t{picture.width} * 4,
                  picture.width, picture.height);
}

// Goes through a planar copy that takes the chroma of the even rows.
bool ConvertPacked422ToRgb32(const SnapshotPicture& picture, uint8_t* out) {
  const uint32_t width = picture.width;
  const uint32_t height = picture.height;
  if (!SidesFit(picture, kLargestFileSide) || width % 2 != 0 || height % 2 != 0) return false;
  if (picture.length != size_t{width} * height * 2) return false;
  const Yv12Layout layout(width, height);
  const AlignedBytes planar = AllocAligned(layout.size);
  if (!planar) return false;
  uint8_t* y = planar.get();
  uint8_t* cb = planar.get() + layout.cb;
  uint8_t* cr = planar.get() + layout.cr;
  const uint8_t* pair = picture.data;
  for (uint32_t row = 0; row < height; ++row) {
    for (uint32_t x = 0; x < width / 2; ++x, pair += 4) {
      *y++ = pair[1];
      *y++ = pair[3];
      if (row % 2 != 0) continue;
      *cb++ = pair[0];
      *cr++ = pair[2];
    }
  }
  ConvertYV12ToRgb32({.data = planar.get(), .length = layout.size, .width = width, .height = height}, out);
  return true;
}

}  // namespace

void CPictureTools::SetJpegQuality(int32_t quality) { quality_ = quality > 100 ? 80 : quality; }

uint64_t CPictureTools::BmpSize(uint32_t width, uint32_t height) {
  return uint64_t{width} * SnapshotHeight(width, height) * 4 + kBmpHeaderSize;
}

ResultCode CPictureTools::EncodeJpeg(const SnapshotPicture& picture, uint8_t* out, uint32_t* length) const {
  if (!out || !length || !IsWholeYv12(picture) || !SidesFit(picture, kLargestSide)) return TQ_ERR_PARAM;
  SnapshotPicture full = picture;
  AlignedBytes doubled;
  if (!CompleteField(&full, &doubled)) return TQ_ERR_ALLOC;
  const Yv12Layout layout(full.width, full.height);
  JpegEncIo io;
  io.planes = {full.data, full.data + layout.cb, full.data + layout.cr};
  io.info.width = full.width;
  io.info.height = full.height;
  io.out = out;
  io.capacity = *length;
  const ResultCode result = JPGENC_Encode(JPGENC_Create(quality_), &io);
  if (result == TQ_OK) *length = io.length;
  return result;
}

ResultCode CPictureTools::EncodeBmp(const SnapshotPicture& picture, uint8_t* out, uint32_t* length) const {
  if (!picture.data || !out || !length || !SidesFit(picture, kLargestSide)) return TQ_ERR_PARAM;
  const uint64_t size = BmpSize(picture.width, picture.height);
  if (*length < size) return TQ_ERR_NO_ROOM;
  WriteBmpHeaders(out, picture.width, SnapshotHeight(picture.width, picture.height), static_cast<uint32_t>(size));

  uint8_t* pixels = out + kBmpHeaderSize;
  if (picture.type == kPictureYv12) {
    SnapshotPicture full = picture;
    AlignedBytes doubled;
    if (!IsWholeYv12(picture) || !CompleteField(&full, &doubled)) return TQ_ERR_ALLOC;
    ConvertYV12ToRgb32(full, pixels);
  } else if (picture.type == kPicturePacked422) {
    // Only planar fields can be completed.
    if (IsSingleField(picture.width, picture.height) || !ConvertPacked422ToRgb32(picture, pixels)) return TQ_ERR_ALLOC;
  } else if (picture.type != kPictureUnconverted) {
    return TQ_ERR_ALLOC;
  }
  *length = static_cast<uint32_t>(size);
  return TQ_OK;
}

ResultCode CPictureTools::SaveJpegFile(const SnapshotPicture& picture, const char* path) const {
  if (!path || !IsWholeYv12(picture) || !SidesFit(picture, kLargestFileSide)) return TQ_ERR_PARAM;
  // Noise at the best quality takes 2.25 bytes a sample; blocks at the edges count whole.
  const uint32_t height = SnapshotHeight(picture.width, picture.height);
  uint32_t length = static_cast<uint32_t>(1024 + 3 * Yv12Layout(picture.width + 15, height + 15).size);
  const AlignedBytes jpeg = AllocAligned(length);
  if (!jpeg) return TQ_ERR_ALLOC;
  const ResultCode encoded = EncodeJpeg(picture, jpeg.get(), &length);
  if (encoded != TQ_OK) return encoded;
  const ResultCode written = WriteSnapshotFile(path, jpeg.get(), length);
  return written == TQ_ERR_ORDER ? TQ_ERR_PARAM : written;
}

ResultCode CPictureTools::SaveBmpFile(const SnapshotPicture& picture, const char* path) const {
  if (!path || !IsWholeYv12(picture) || !SidesFit(picture, kLargestFileSide)) return TQ_ERR_PARAM;
  uint32_t length = static_cast<uint32_t>(BmpSize(picture.width, picture.height));
  const AlignedBytes bmp = AllocAligned(length);
  if (!bmp) return TQ_ERR_NO_OBJECT;
  const ResultCode encoded = EncodeBmp(picture, bmp.get(), &length);
  if (encoded != TQ_OK) return encoded;
  return WriteSnapshotFile(path, bmp.get(), length);
}

ResultCode CPictureTools::AdjustColor(const ColorSettings& settings, uint8_t* picture, uint32_t width,
                                      uint32_t height) {
  return picture && IMG_AdjustColor(settings, picture, width, height) ? TQ_OK : TQ_ERR_PARAM;
}

ResultCode CPictureTools::Sharpen(uint8_t* picture, uint32_t width, uint32_t height, int32_t level) {
  if (!picture) return TQ_ERR_PARAM;
  IMG_Sharpen(picture, width, height, level);
  return TQ_OK;
}

ResultCode CPictureTools::ExpandRange(uint8_t* picture, uint32_t width, uint32_t height) {
  if (!picture || width % 16 != 0 || height % 16 != 0) return TQ_ERR_PARAM;
  IMG_ExpandRange(picture, width, height);
  return TQ_OK;
}

ResultCode CPictureTools::HalfScale(const uint8_t* source, uint8_t* target, uint32_t width, uint32_t height) {
  return IMG_HalfScale(source, target, width, height) ? TQ_OK : TQ_ERR_PARAM;
}

}  // namespace tessel
