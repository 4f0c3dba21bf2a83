// Puts the frames of one program together, each stream's in a buffer of its own: a multiplex may send other streams in
// the middle of a frame.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "core/media/ts_tables.h"
#include "splitter/frame_buffer.h"

namespace tessel {

// The second of the two stream ids of private data. Its packets have no stamps.
inline constexpr uint8_t kPrivateStream2 = 0xBF;

struct AssembledFrame {
  CodecId codec = kCodecNone;
  uint8_t stream_id = 0;
  uint8_t scrambling = 0;
  std::optional<uint32_t> stamp;   // 45 kHz
  std::optional<uint32_t> number;  // of the recorder
  // What the maps said when the frame began.
  DescriptorGlobalInfo program;
  DescriptorTrackInfo track;
  FrameBuffer bytes;
};

struct ElementaryStream {
  uint16_t id = 0;  // PID or stream id; 0: free
  CodecId codec = kCodecNone;
  DescriptorTrackInfo track;

  bool open = false;   // a frame has begun; until then what comes is the rest of one that was missed
  bool ended = false;  // nothing more is expected: the next packet of any stream completes the frame
  uint32_t left = 0;   // bytes that the packet still has, where the container needs to count them
  uint64_t place = 0;  // in the order in which the frames began
  AssembledFrame frame;
};

// Which of several streams of a kind are played, counted from 0. A program that has no such stream plays its first.
struct TrackChoice {
  int32_t video = 0;
  int32_t audio = 0;
};

class FrameAssembler {
 public:
  // Takes over what a map says. One video stream, one of sound and the private data are kept.
  void Update(const StreamMap& map, TrackChoice choice);

  bool HasMap() const { return has_map_; }
  bool HasVideo() const { return streams_[kVideo].id != 0; }
  // The maker's multiplex sends frames whole, one behind the other.
  bool IsMaker() const { return program_.maker; }

  // Null when nobody wants the stream.
  ElementaryStream* Find(uint16_t id);
  // Private data of a program stream needs no entry in its map.
  ElementaryStream* FindPrivate(uint8_t stream_id);

  // A packet of the stream begins. Null: its payload may follow. Otherwise a frame that is complete now: hand it on and
  // come back with the same packet.
  AssembledFrame* Begin(ElementaryStream* stream, uint8_t stream_id, const PesHeader& header);
  void Append(ElementaryStream* stream, ByteSpan payload);

  // A frame that is handed on stays until Release, which comes before the next packet is read.
  AssembledFrame* Take(ElementaryStream* stream);
  AssembledFrame* TakeOldest();  // null when nothing is under assembly
  void Release();
  void DropFrames();

  // For the frames that follow; they count on from it when the next one has no number.
  void SetFrameNumber(uint32_t number) { frame_number_ = number; }

 private:
  enum Slot { kVideo, kAudio, kFirstPrivate, kSlots = 6 };

  void Assign(Slot slot, const StreamEntry* entry);

  std::array<ElementaryStream, kSlots> streams_;
  DescriptorGlobalInfo program_;
  std::optional<uint32_t> frame_number_;
  uint64_t frames_begun_ = 0;
  bool has_map_ = false;
  AssembledFrame* taken_ = nullptr;
};

}  // namespace tessel
