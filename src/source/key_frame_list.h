// The list of a file's key frames, at which playback can start.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "base/media/media_info.h"
#include "format/media_header.h"

namespace tessel {

struct KeyFrameEntry {
  uint64_t offset = 0;        // in the file
  uint32_t time_ms = 0;       // since the first key frame
  uint32_t frame_number = 0;  // usually in decoding order; some containers count from 0, some from 1
  uint32_t size = 0;          // in bytes, 0 if unknown
  _TQ_SYSTEM_TIME_ time{};    // zero if the file contains no dates

  // Stored index data doesn't contain the members below.

  // The time and date of the last picture in this key frame's group.
  struct End {
    uint32_t time_ms = 0;
    _TQ_SYSTEM_TIME_ time{};
  } end{};
  uint32_t map_distance = 0;  // the distance in bytes back to the frame's own map or private data, or 0
  // The media header that applies, in the native format only. It may differ from the file's own if recordings were
  // joined.
  std::shared_ptr<const MediaHeaderBytes> header{};
  // Leading pictures are decoded after this key frame and shown before it. They need the previous key frame.
  uint32_t last_leading = 0;  // the frame number of the last leading picture, 0 if there is none
  uint32_t leading_size = 0;  // from `offset` to the end of the last leading picture
  // In some recordings, playback can also start at P frames, after decoding the key frame to which they refer.
  struct Reference {
    uint32_t size = 0;      // the size of that key frame; 0 if the entry is a key frame itself
    uint32_t distance = 0;  // the distance from that key frame to the entry, in bytes
    uint32_t time_ms = 0;
    uint32_t frame_number = 0;
  } reference{};

  // Returns the number in display order, which is used everywhere outside the index.
  uint32_t DisplayNumber() const { return last_leading != 0 ? last_leading : frame_number; }
  uint32_t Value(_TQ_POS_TYPE_ kind) const { return kind == kPosTime ? time_ms : DisplayNumber(); }
  // Returns the number, in decoding order, at which reverse reading of the previous group stops. The leading pictures
  // of this key frame are read with that group, because they need it.
  uint32_t EndOfPreviousGroup() const { return last_leading != 0 ? last_leading + 1 : frame_number; }
};

// Key frames in file order. Numbers and times normally ascend, but dates may not, because the clock may have been set
// back.
using CKeyFrameList = std::vector<KeyFrameEntry>;
using SharedKeyFrames = std::shared_ptr<const CKeyFrameList>;

// Returns the index of the last key frame that is shown at or before a time or frame number, or 0 if that is before the
// first one. `list` must not be empty, here and in the functions below.
size_t Locate(const CKeyFrameList& list, _TQ_POS_TYPE_ kind, uint32_t value);
// Returns the key frame from which the picture at a position is decoded. Returns null for a ratio, and for a date if
// the file contains no dates.
const KeyFrameEntry* FindStart(const CKeyFrameList& list, _TQ_POS_TYPE_ kind, const _TQ_POS_INFO_& place);

// Converts a date to a time in the list, ignoring its milliseconds. If nothing was recorded then, returns the time of
// the next key frame, or of the last picture if the recording had already ended.
uint32_t TimeOfDate(const CKeyFrameList& list, const _TQ_SYSTEM_TIME_& date);

}  // namespace tessel
