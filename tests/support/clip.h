// The same pictures and sound in any container, and what ffmpeg makes of them.
#pragma once

#include <filesystem>
#include <vector>

#include "core/media/ids.h"
#include "support/media_files.h"

namespace tessel::test {

enum class Container {
  kMp4,
  kTransportStream,
  kProgramStream,
  kRecorderStream,  // a program stream as recorders write it, with the maker's descriptors
  kOwn,
  kRtp,
};

struct ClipContent {
  TestVideo video;             // H.264 or H.265
  CodecId sound = kCodecNone;  // a tone: AAC or G.711
};

struct Clip {
  // What a camera sends at once: all that belongs to a picture, or an RTP packet.
  struct Piece {
    size_t frame;  // in decoding order
    std::vector<uint8_t> bytes;
  };

  std::filesystem::path file;               // not of RTP
  std::vector<uint8_t> header;              // opens the live stream; not of MP4
  std::vector<Piece> live;                  // a transport stream is one piece
  std::vector<std::vector<uint8_t>> shown;  // in display order, as callbacks give them: Y, Cr, Cb
  std::vector<int16_t> sound;
};

Clip MakeClip(Container container, const ClipContent& content);
// Without the pictures, which take much memory when they are large or many.
Clip MakeClipToPlay(Container container, const ClipContent& content);

}  // namespace tessel::test
