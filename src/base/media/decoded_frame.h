// What a decoder says about each unit that it hands to the video renderer.
#pragma once

#include <memory>

#include "base/bytes/byte_reader.h"
#include "base/media/frame_info.h"
#include "base/media/picture_colours.h"

namespace tessel {

enum FrameKind : uint32_t {
  kKindPrivate = 0,   // a private-data record
  kKindPicture = 3,   // YV12 in memory: Y, then Cr, then Cb, rows packed
  kKindSurface = 10,  // a surface of a hardware decoder
  kKindAudio = 101,   // only in the frame information of the decode callback
};

// Why a private-data record is delivered.
enum PrivateDelivery : uint32_t {
  kPrivateRecord = 20,
  kPrivateGrid = 30,
  kPrivateRaw = 40,  // data and length are the unit's own, not a record
  kPrivateText = 50,
  kPrivateBlock = 60,
  kPrivateOverlayPicture = 70,
};

struct DecodedFrameRecord : PictureInfo {
  FrameKind kind = kKindPicture;
  PrivateDelivery delivery = kPrivateRecord;  // private data only
  bool key_frame = false;
  bool computed = false;             // by motion flow; it has the number of the picture behind it
  PictureColours colours;            // pictures only
  bool interleaved_fields = false;   // else the top field stands above the bottom field
  ByteSpan watermark;                // valid during the delivery: who keeps the record copies the bytes
  uint8_t additional_info[24] = {};  // the renderer's: information of the stream that was current with this picture
  // Owns the delivered picture, which nobody writes any more: keeping this saves a copy. Null: the bytes are only lent.
  std::shared_ptr<const uint8_t[]> storage;
};

inline constexpr uint64_t PictureBytes(uint64_t width, uint64_t height) { return width * height * 3 / 2; }

}  // namespace tessel
