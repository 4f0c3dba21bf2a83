// Decodes whole H.264 streams with the decoder under test, and with ffmpeg to compare.
#pragma once

#include <condition_variable>
#include <deque>
#include <filesystem>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/bytes/byte_reader.h"
#include "codec/avc/avcdec.h"
#include "codec/avc/writer/headers.h"

namespace tessel::test::avc {

using Units = std::vector<Bytes>;

// What one callback brought.
struct Picture {
  CodecResult result = 0;
  Bytes samples;  // Y, Cb, Cr at their coded size, as the decoder wrote them
  int32_t order = 0;
  AvcPictureReport report;
  Bytes watermark;
};

struct Options {
  int threads = 1;
  bool tolerate_errors = false;
  bool bslice_deblocking = true;
  bool watermark = true;
  bool interleaved = false;
  const AvcKernels* kernels = nullptr;
  bool old_memory = false;  // that of earlier decoders: under a sanitizer new pages cost more than decoding
};

// The caller's memory for a decoder: blocks of exactly their sizes, full of rubbish.
struct Memory {
  explicit Memory(const AvcDecParams& wanted, bool old = false);
  ~Memory();
  Memory(const Memory&) = delete;

  AvcDecParams params;

 private:
  const bool old_;
};

class Decoder {
 public:
  Decoder(int width, int height, int ref_count, const Options& options = {});
  ~Decoder() { AVCDEC_Destroy(decoder_); }

  // Waits for room. False: the decoder has stopped.
  bool Decode(const Bytes& unit);
  // One for each callback since the last call.
  std::vector<Picture> Flush();

 private:
  struct Job {
    VideoDecIo io;
    Bytes input;
    Picture picture;
  };
  static void Deliver(CodecResult result, VideoDecIo* io, AvcDecoder* decoder, int32_t context_index, void* user);

  Options options_;
  Memory memory_;
  AvcDecoder* decoder_ = nullptr;
  std::mutex lock_;  // guards all below
  std::condition_variable returned_;
  std::deque<Job> jobs_;
  std::vector<Picture> pictures_;
  bool stopped_ = false;
};

// Access units of a byte stream, the two fields of a frame together.
Units CutUnits(ByteSpan stream);
Bytes Join(const Units& units);
bool IsKeyFrame(const Bytes& unit);

// 30 frames that move, turn and fade in, with noise and a key frame every 12. `options` as for -x264-params.
Units X264Stream(const std::string& options, const std::string& size = "176x144");

// Of the first SPS, with the most references of any. The width is 0 when the decoder refuses it.
AvcSpsInfo StreamInfo(const Units& units);

// With one decoder, until it stops.
std::vector<Picture> Decode(const Units& units, const Options& options = {});

// Empty when the decoder gives what ffmpeg gives, with each of these numbers of threads and with the kernels up to
// each set; else what differs.
std::string CompareWithFfmpeg(const Units& units, const std::vector<int>& thread_counts = {1, 2, 4, 8});

}  // namespace tessel::test::avc
