// Reads Tessel's own format: groups of up to six blocks, each block a picture, sound or private data.
#pragma once

#include <optional>

#include "core/media/frame_info.h"
#include "core/media/media_header.h"
#include "source/own_groups.h"

namespace tessel {

// A block, and what its group and the stream's header say about it.
struct ZorPayload {
  CodecId codec = kCodecNone;  // private data has none
  uint32_t stamp_ms = 0;
  ByteSpan block;  // with its 20-byte header, which is the picture header of codec 1

  // Pictures only.
  uint32_t frame_number = 0;
  uint32_t frame_rate = 0;
  uint32_t further_pictures = 0;  // in the group, besides this one
  uint32_t width = 0;             // 0 when the stream does not tell
  uint32_t height = 0;
  bool interlaced = false;
  bool deflicker = false;
  bool after_gap = false;  // damage has cost pictures in front of this one
  _TQ_SYSTEM_TIME_ time;

  ByteSpan data() const { return block.subspan(ZorBlockHeader::kSize); }
};

class ZorParser {
 public:
  struct Step {
    size_t consumed = 0;
    std::optional<ZorPayload> payload;  // none: more bytes are needed
  };
  // Goes on to the next whole block. The bytes begin where the last step ended.
  Step Parse(ByteSpan bytes);

  // A stream begins with its media header. Where another one stands between two groups, recordings were joined, or a
  // live stream repeats it.
  bool ParseHeader(ByteSpan bytes);
  const MediaHeader& header() const { return header_; }
  bool HasHeader() const { return header_.system_format == kFormatOwn; }

  void DropGroup() { next_block_ = group_.blocks = 0; }  // a group is expected next

 private:
  // Each takes what begins the bytes and tells its size; 0 when it is not all there.
  size_t TakeGroup(ByteSpan bytes);
  size_t TakeBlock(ByteSpan bytes, std::optional<ZorPayload>* payload);
  size_t PassDamage(ByteSpan bytes);

  void ResolveSize();
  bool IsBlock(const ZorBlockHeader& block) const;
  void Describe(uint32_t block_type, ByteSpan block, ZorPayload* payload);

  MediaHeader header_;
  uint32_t encoder_version_ = 0;  // older headers only
  bool lines_625_ = false;

  ZorGroupHeader group_;
  uint32_t next_block_ = 0;  // of the group; its blocks are used up when this reaches their number
  uint32_t width_ = 0;       // of the group's pictures
  uint32_t height_ = 0;
  bool deflicker_ = false;

  uint32_t next_number_ = 0;  // of the picture behind the last one
  bool damaged_ = false;      // since that one
};

}  // namespace tessel
