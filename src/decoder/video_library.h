// The video codec libraries as the front end sees them. One line in video_library.cpp adds another.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "codec/avc/avcdec.h"
#include "codec/common/video_dec.h"
#include "core/bytes/byte_reader.h"
#include "core/media/frame_info.h"
#include "core/os/bell.h"

namespace tessel {

// What the parameter sets of a key frame say.
struct VideoStream {
  uint32_t coded_width = 0;  // luma samples; 0 while no parameter set was seen
  uint32_t coded_height = 0;
  uint32_t crop_left = 0;
  uint32_t crop_top = 0;
  uint32_t width = 0;  // what is shown
  uint32_t height = 0;
  uint32_t bit_depth = 8;  // above 8 samples are 16-bit words
  uint32_t ref_count = 0;
  uint32_t log2_ctb_size = 0;               // H.265
  std::optional<uint32_t> reorder_depth{};  // pictures that may wait for one shown earlier; none: not told

  uint32_t SampleBytes() const { return bit_depth > 8 ? 2 : 1; }
  size_t CodedBytes() const { return size_t{coded_width} * coded_height * 3 / 2 * SampleBytes(); }
};

struct KeyFrame {
  bool closed = false;                  // nothing behind the frame refers to what came before it
  std::vector<uint8_t> parameter_sets;  // with start codes; empty when the frame comes without a sequence's
};

// One unit in a codec library. It must stay in its place until its outcome is known.
struct CodecJob : VideoDecIo {
  enum Outcome : uint8_t {
    kPending,
    kDone,    // picture_count says what came
    kFailed,  // what follows up to the next key frame cannot be decoded either
  };
  std::atomic<Outcome> outcome = kPending;  // the fields below are the library's until this changes
  uint32_t picture_count = 0;
  AvcPictureReport report;         // of field pictures
  std::vector<uint8_t> watermark;  // of the first picture
};

struct CodecSettings {
  bool quality = false;  // H.264: deblock B pictures too
  bool watermarks = false;
};

// An instance of a library. Its destructor drops what is in flight.
class VideoCodec {
 public:
  explicit VideoCodec(uint32_t threads) : threads_(threads) {}
  virtual ~VideoCodec() = default;

  // Input and planes of the job are filled. False: no room, offer it again when another one is done.
  virtual bool Decode(CodecJob* job, const CodecSettings& settings) = 0;
  virtual void Flush() {}  // waits until every job is done

  uint32_t threads() const { return threads_; }

 private:
  const uint32_t threads_;
};

struct VideoLibrary {
  CodecId codec;
  // Looks through a key frame. What it says nothing about stays as it is in `stream`. False: the library cannot decode
  // the stream.
  bool (*read_stream)(ByteSpan unit, VideoStream* stream, KeyFrame* key);
  // Finished jobs ring the bell. Null: memory or threads ran out, or the library refuses the stream.
  std::unique_ptr<VideoCodec> (*make)(const VideoStream& stream, float frame_rate, Bell& bell);
};

const VideoLibrary* FindVideoLibrary(CodecId codec);  // null: not built

// For the libraries: adds a NAL unit to `bytes`.
inline void AppendNal(ByteSpan nal, std::vector<uint8_t>* bytes) {
  bytes->insert(bytes->end(), {0, 0, 0, 1});
  bytes->insert(bytes->end(), nal.begin(), nal.end());
}

bool ReadAvcStream(ByteSpan unit, VideoStream* stream, KeyFrame* key);
std::unique_ptr<VideoCodec> MakeAvcCodec(const VideoStream& stream, float frame_rate, Bell& bell);
bool ReadHevcStream(ByteSpan unit, VideoStream* stream, KeyFrame* key);
std::unique_ptr<VideoCodec> MakeHevcCodec(const VideoStream& stream, float frame_rate, Bell& bell);

}  // namespace tessel
