// Reads the tables that describe the contents of MPEG-2 transport and program streams: PAT, PMT and program stream map
// (ISO/IEC 13818-1), with the descriptors that our devices write into them. CRCs are not checked.
#pragma once

#include <cstdint>
#include <vector>

#include "base/bytes/byte_reader.h"
#include "base/media/ids.h"
#include "base/media/system_time.h"
#include "base/os/result_code.h"
#include "format/mpeg2/packets.h"

namespace tessel {

struct ProgramEntry {
  uint16_t program;  // never 0, which stands for the network table
  uint16_t map_pid;
};
using ProgramTable = std::vector<ProgramEntry>;

struct StreamEntry {
  uint8_t type;  // stream_type, such as 0x1B for H.264
  uint16_t id;   // the PID in a transport stream, the stream id in a program stream
  ByteSpan descriptors;
};
struct StreamMap {
  uint16_t program = 0;  // transport streams only
  ByteSpan descriptors;  // the descriptors of the whole program
  std::vector<StreamEntry> streams;
};

// Returns stream number `track` of a kind, counted from 0. Returns the first one if there are fewer, and null if there
// is none.
const StreamEntry* ChooseStream(const StreamMap& map, bool (*is_of_kind)(CodecId), int32_t track);

// Returns the section in a packet. If a new section begins there, whatever precedes it in the packet is skipped.
ByteSpan SectionOf(const TsPacket& packet);

// Reads a program association table (PAT) from a section that SectionOf has returned. Returns TQ_ERR_DECODE if the
// section is damaged, continues in other packets or belongs to a different table.
ResultCode ReadProgramTable(ByteSpan section, ProgramTable* table);
// Reads a program map table (PMT) like ReadProgramTable. Streams that are listed before any damage are kept. The map
// refers to the given bytes.
ResultCode ReadTransportStreamMap(ByteSpan section, StreamMap* map);
// Reads a program stream map, which begins with its start code, 00 00 01 BC. Returns TQ_ERR_NEED_DATA if it is
// incomplete. The map refers to the given bytes.
ResultCode ReadProgramStreamMap(ByteSpan bytes, StreamMap* map);

// --- Our devices' descriptors, tags 0x40 to 0x44 ---

inline constexpr uint16_t kDeviceMark = 0x5A4F;  // "ZO"

struct DescriptorGlobalInfo {
  bool our_device = false;  // a descriptor 0x40 or 0x41 has been read; others are ignored until then
  bool has_time = false;    // a descriptor 0x40 has been read, so the recorder marks and numbers frames
  uint16_t mark = 0;        // kDeviceMark in our devices' streams
  uint16_t version = 0;
  _TQ_SYSTEM_TIME_ time;  // the date of the key frame that follows
  uint32_t time_zone_minutes = 0;
  uint32_t stream_id[4] = {};
  uint32_t stream_flags = 0;  // bits 0 to 2; bit 2 is kFlagLayered of the frame information
};

struct DescriptorTrackInfo {
  // For video, from descriptors 0x42 and 0x44.
  uint32_t width = 0;
  uint32_t height = 0;
  bool interlaced = false;
  uint32_t b_frames = 0;  // how many B frames follow each P frame
  float frame_rate = 0;
  bool p_seek_points = false;  // playback can start at some P frames, which refer only to the last key frame
  uint32_t flags = 0;          // bit 2: a descriptor 0x44 names a region of the picture
  // For sound, from descriptor 0x43.
  uint32_t channels = 0;
  uint32_t bits_per_sample = 0;
  uint32_t sample_rate = 0;
  uint32_t bit_rate = 0;
};

// Reads one descriptor. Unknown tags and wrong lengths are ignored. What the descriptor says about a stream is stored
// in `video` or `audio`. These are the same record if the descriptor belongs to a single stream, and null if it belongs
// to the whole program.
void ReadDeviceDescriptor(uint8_t tag, ByteSpan body, DescriptorGlobalInfo* global, DescriptorTrackInfo* video,
                          DescriptorTrackInfo* audio);

// Reads all descriptors of a stream, or of the whole program if `track` is null. Returns false if the last one is
// truncated.
bool ReadDeviceDescriptors(ByteSpan descriptors, DescriptorGlobalInfo* global, DescriptorTrackInfo* track);

}  // namespace tessel
