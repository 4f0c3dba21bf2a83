// Reads and writes stored key-frame lists. Applications store them beside a file, and some recorders inside it. They
// consist of little-endian records whose layout must never change.
#pragma once

#include "base/bytes/byte_reader.h"
#include "base/os/file.h"
#include "source/key_frame_list.h"

namespace tessel {

inline constexpr size_t kRefValueRecordSize = 48;
inline constexpr size_t kRefValueRecordExSize = 64;  // also contains the frame's size, and whether it is a P frame

// Writes records of the given size. `buffer` must have room for one record per entry.
void WriteRefValues(const CKeyFrameList& list, size_t record_size, uint8_t* buffer);
// Reads records of kRefValueRecordSize bytes. An incomplete record at the end is ignored.
CKeyFrameList ReadRefValues(ByteSpan records);

// Returns the list that a recorder has stored for a track. The TrackIndexBlock after the file's media header says where
// the list is. The result is empty if there is no such block or it is damaged.
CKeyFrameList LoadTrackIndexBlock(SysFile* file, uint32_t track);

}  // namespace tessel
