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
  kDeliverRecord = 20,
  kDeliverGrid = 30,
  kDeliverRaw = 40,  // data and length are the unit's own, not a record
  kDeliverText = 50,
  kDeliverThermal = 60,
  kDeliverOverlayPicture = 70,
};

struct DecodedFrameRecord : PictureInfo {
  FrameKind kind = kKindPicture;
  PrivateDelivery delivery = kDeliverRecord;  // private data only
  bool key_frame = false;
  bool computed = false;             // by motion flow; it has the number of the picture after it
  PictureColours colours;            // pictures only
  bool interleaved_fields = false;   // else the top field stands above the bottom field
  bool deinterlace = false;          // is still to be done
  ByteSpan watermark;                // valid during the delivery: who keeps the record copies the bytes
  uint8_t additional_info[24] = {};  // the renderer's: information of the stream that was current with this picture
  // Owns the picture's bytes, which nobody writes any more: whoever keeps this needs no copy. Null: the bytes are valid
  // during the delivery only.
  std::shared_ptr<const uint8_t[]> storage;
};

inline constexpr uint64_t PictureBytes(uint64_t width, uint64_t height) { return width * height * 3 / 2; }

}  // namespace tessel
