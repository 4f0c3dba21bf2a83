// Puts the frames of one program together, each stream's in a buffer of its own: a multiplex may send other streams in
// the middle of a frame.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "base/media/ids.h"
#include "format/ts_tables.h"
#include "splitter/frame_buffer.h"

namespace tessel {

// What only our devices' programs tell of a frame.
struct PsTsExtraInfo {
  uint8_t scrambling = 0;
  uint8_t marks = 0;                     // FrameMark bits of its last packet
  std::optional<uint32_t> frame_number;  // of the recorder
  // What the maps said when the frame began.
  DescriptorGlobalInfo program;
  DescriptorTrackInfo track;
};

// A frame, or in direct mode a piece of one.
struct PsTsOutputRecord {
  CodecId codec = kCodecNone;
  uint8_t stream_id = 0;
  std::optional<uint32_t> stamp;  // 45 kHz
  std::optional<uint32_t> decode_stamp;
  uint32_t clock = 0;      // the last clock reference of the program when the frame began
  bool reordered = false;  // its stream has had a decoding stamp other than that of the presentation
  std::optional<PsTsExtraInfo> extra;
  FrameBuffer bytes;
};

struct PsTsStreamRecord {
  uint16_t id = 0;  // PID or stream id; 0: free
  CodecId codec = kCodecNone;
  bool untyped = false;  // in its map: only packets with a private stream id count
  DescriptorTrackInfo track;

  bool odd_stamp = false;  // of the frame, as PesHeader has it
  bool open = false;       // a frame has begun; until then what comes is the rest of one that was missed
  bool ended = false;      // nothing more is expected: the next packet of another stream completes the frame
  int64_t left = 0;        // transport streams: bytes that the PES packet still has; below 0: not told, or not true
  uint64_t place = 0;      // in the order in which the frames began
  PsTsOutputRecord frame;
};

// Which of several streams of a kind are played, counted from 0. A program that has no such stream plays its first.
struct TrackChoice {
  int32_t video = 0;
  int32_t audio = 0;
};

class PsTsProgramRecord {
 public:
  // Takes over what a map says. One video stream, one of sound and the private data are kept. Streams of earlier maps
  // stay: some cameras send one map for the pictures and another for the sound.
  void Update(const StreamMap& map, TrackChoice choice);
  // Before that: a frame of a stream that the map drops or gives another codec; null when there is none left.
  PsTsOutputRecord* TakeLeaving(const StreamMap& map);
  void ForgetStreamsNotIn(const StreamMap& map);

  const PsTsStreamRecord& Audio() const { return streams_[kAudio]; }
  bool HasVideo() const { return streams_[kVideo].id != 0; }
  bool IsFromOurDevice() const { return program_.our_device; }

  // Null when nobody wants the stream.
  PsTsStreamRecord* Find(uint16_t id);
  // Private data of a program stream needs no entry in its map.
  PsTsStreamRecord* FindPrivate(uint8_t stream_id);

  // A packet of the stream begins. Null: its payload may follow. Otherwise a frame that is complete now: hand it on and
  // come back with the same packet.
  PsTsOutputRecord* Begin(PsTsStreamRecord* stream, const PesHeader& header);
  void Append(PsTsStreamRecord* stream, ByteSpan payload);

  // A frame that is handed on stays until Release, which comes before the next packet is read.
  PsTsOutputRecord* Take(PsTsStreamRecord* stream);
  PsTsOutputRecord* TakePiece(PsTsStreamRecord* stream);  // what has come of a frame that goes on; null: nothing
  PsTsOutputRecord* TakeOldest();                         // null when nothing is under assembly
  void Release();
  void DropFrames();

  // For the pictures that follow; they count on from it when the next one has no number.
  void SetFrameNumber(uint32_t number) { frame_number_ = number; }
  void SetClock(uint32_t clock) { clock_ = clock; }

 private:
  enum Slot { kVideo, kAudio, kFirstPrivate, kSlots = 6 };

  void Assign(Slot slot, const StreamEntry& entry);
  void Open(PsTsStreamRecord* stream, const PesHeader& header);
  template <class IsWanted>
  PsTsOutputRecord* TakeOldestOf(IsWanted is_wanted);

  std::array<PsTsStreamRecord, kSlots> streams_;
  DescriptorGlobalInfo program_;
  std::optional<uint32_t> frame_number_;
  uint32_t clock_ = 0;
  uint64_t frames_begun_ = 0;
  PsTsOutputRecord* taken_ = nullptr;
};

}  // namespace tessel
