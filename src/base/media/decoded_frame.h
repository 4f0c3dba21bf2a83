// Describes the units that a decoder passes to the video renderer.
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

// What a delivery of the kind kKindPrivate contains.
enum PrivateDelivery : uint32_t {
  kDeliverRecord = 20,
  kDeliverGrid = 30,
  kDeliverRaw = 40,  // the unit's own bytes instead of a PrivateInfoRecord
  kDeliverText = 50,
  kDeliverThermal = 60,
  kDeliverOverlayPicture = 70,
};

struct DecodedFrameRecord : PictureInfo {
  FrameKind kind = kKindPicture;
  PrivateDelivery delivery = kDeliverRecord;  // only for private data
  uint32_t unit_number = 0;                   // the number of the picture's unit, in decoding order
  bool play_can_begin = false;                // true if playback can begin at this picture, as at a key frame
  bool computed = false;                      // computed by motion flow; has the frame number of the next picture
  PictureColours colours;                     // only for pictures
  // Whether the lines of two fields alternate. If false, a picture with two fields has the top field above the bottom
  // field.
  bool interleaved_fields = false;
  bool deinterlace = false;  // the renderer must deinterlace the picture
  ByteSpan watermark;        // valid only during the delivery
  // The stream's additional information at the time of this picture. Set by the renderer.
  uint8_t additional_info[24] = {};
  // Owns the picture's bytes, which are never written again, or its VideoSurface (kKindSurface). A copy of this pointer
  // keeps the picture alive. If it is null, the bytes are valid only during the delivery.
  std::shared_ptr<const uint8_t[]> storage;
};

inline constexpr uint64_t PictureBytes(uint64_t width, uint64_t height) { return width * height * 3 / 2; }

}  // namespace tessel
