// Reads Tessel's own format: groups of up to six blocks, each block a picture, sound or private data. The splitter
// takes the blocks, the index the places of its pictures.
#pragma once

#include <functional>
#include <optional>

#include "format/frame_probe.h"
#include "format/media_header.h"
#include "format/own_groups.h"

namespace tessel {

// A block, and what its group and the stream's header say about it.
struct ZorPayload {
  Pin kind = kPinPrivate;
  uint32_t group_type = 0;
  size_t group_size = 0;       // from the beginning of the group to the end of this block
  CodecId codec = kCodecNone;  // private data has none
  uint32_t stamp_ms = 0;
  ByteSpan block;  // with its 20-byte header, which is the picture header of codec 1

  // Pictures only.
  uint32_t frame_number = 0;
  uint32_t frame_rate = 0;
  uint32_t further_pictures = 0;  // in the group, besides this one
  ZorPictureSize size;
  bool deflicker = false;
  bool key_frame = false;  // by what its group says
  bool after_gap = false;  // damage has cost pictures in front of this one
  _TQ_SYSTEM_TIME_ time;

  ByteSpan data() const { return block.subspan(ZorBlockHeader::kSize); }
  ByteSpan picture() const { return codec == kCodecOwnH264 ? block : data(); }  // as its decoder takes it
  // Neither plays nor counts when this fails.
  ResultCode ProbePicture(FrameProbeInfo* info) const { return GetFrameInfo(codec, picture(), info); }
};

struct ZorParseIo {
  ByteSpan data;                      // what was not consumed is left here
  std::optional<ZorPayload> payload;  // written; none: more bytes are needed
};

struct ZorParseContext {
  bool HasHeader() const { return header.system_format == kFormatOwn; }
  void DropGroup() { next_block = group.blocks = 0; }  // a group is expected next

  std::function<void(const ZorPayload&)> callback;  // takes the blocks, if set; a call then reads all that it can
  MediaHeader header;
  ZorGroupHeader group;
  size_t group_size = 0;    // up to the next block
  uint32_t next_block = 0;  // of the group; its blocks are used up when this reaches their number
  size_t searched = 0;      // bytes of that block in which no group begins, while it is not all there
  ZorPictureSize size;      // of the group's pictures
  bool deflicker = false;

  uint32_t next_number = 0;  // of the picture after the last one
  bool damaged = false;      // since that one
};

// A stream begins with its media header. False, and nothing changes, when the bytes begin with none of this format.
bool ZORPARSE_ParseHeader(ByteSpan bytes, ZorParseContext* context);

// Goes on to the next whole block. Damage is passed over, and so is a media header between two groups: recordings were
// joined there, or a live stream repeats it.
void ZORPARSE_Parse(ZorParseIo* io, ZorParseContext* context);

}  // namespace tessel
