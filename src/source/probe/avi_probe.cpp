#include <algorithm>

#include "format/mp4_boxes.h"
#include "source/probe/container_probes.h"

namespace tessel {
namespace {

struct Chunk {
  uint32_t name = 0;  // a four-character code
  ByteSpan body;
};

// Reads the next chunk. Returns false if it is incomplete. Bodies of odd length are followed by a byte of padding.
bool NextChunk(ByteReader* list, Chunk* chunk) {
  chunk->name = list->U32();
  const uint32_t size = list->L32();
  chunk->body = list->Take(size);
  if (!list->Ok()) return false;
  if (size % 2 != 0 && list->Left() > 0) list->Skip(1);
  return true;
}

uint32_t VideoCodecOf(uint32_t handler) {
  switch (handler) {
    case FourCc("MJPG"):
      return kCodecMjpeg;
    case FourCc("MP4V"):
    case FourCc("DIVX"):
    case FourCc("XVID"):
    case FourCc("FMP4"):
      return kCodecMpeg4;
    case FourCc("H264"):
    case FourCc("h264"):
    case FourCc("X264"):
    case FourCc("x264"):
    case FourCc("S264"):
    case FourCc("s264"):
    case FourCc("avc1"):
      return kCodecH264;
    default:
      return kCodecNone;
  }
}

// Returns the codec for a WAVE format tag (RFC 2361).
uint32_t AudioCodecOf(uint16_t format_tag) {
  switch (format_tag) {
    case 1:
      return kCodecWave;
    case 6:
      return kCodecG711A;
    case 7:
      return kCodecG711Mu;
    case 80:
    case 85:
      return kCodecMpegAudio;
    default:
      return kCodecNone;
  }
}

uint32_t FrameRateOf(ByteSpan stream_header) {
  constexpr uint32_t kScaleField = 20, kDefaultRate = 25;
  ByteReader fields(stream_header);
  fields.Skip(kScaleField);
  const uint32_t scale = fields.L32(), rate = fields.L32();
  return scale == 0 ? kDefaultRate : rate / scale;
}

// Reads a stream list (strl). Its strh chunk contains the kind of stream, and the strf chunk the format.
void ReadStream(ByteSpan list, MediaProbeResult* header) {
  ByteReader chunks(list);
  Chunk about, format;
  if (!NextChunk(&chunks, &about) || about.name != FourCc("strh") || about.body.size() < 8) return;
  const uint32_t kind = LoadBe32(&about.body[0]);
  if (kind == FourCc("vids")) {
    header->video_codec = VideoCodecOf(LoadBe32(&about.body[4]));
    header->frame_rate = FrameRateOf(about.body);
  }
  if (kind != FourCc("auds") || !NextChunk(&chunks, &format) || format.name != FourCc("strf")) return;
  ByteReader wave(format.body);
  const uint32_t codec = AudioCodecOf(wave.L16());
  if (codec == kCodecNone) return;
  header->audio_codec = codec;
  header->channels = wave.L16();
  header->sample_rate = wave.L32();
  header->bit_rate = wave.L32();
  wave.Skip(2);
  header->bits_per_sample = wave.L16();
}

}  // namespace

bool ProbeAvi(ByteSpan bytes, MediaProbeResult* found) {
  static constexpr uint8_t kRiff[] = {'R', 'I', 'F', 'F'};
  const auto riff = std::search(bytes.begin(), bytes.end(), std::begin(kRiff), std::end(kRiff));
  ByteReader file(bytes.subspan(static_cast<size_t>(riff - bytes.begin())));
  file.Skip(8);
  if (file.U32() != FourCc("AVI ")) return false;
  Chunk headers;
  if (!NextChunk(&file, &headers) || headers.name != FourCc("LIST")) return false;
  ByteReader list(headers.body);
  Chunk main_header;
  if (list.U32() != FourCc("hdrl") || !NextChunk(&list, &main_header) || main_header.name != FourCc("avih")) {
    return false;
  }

  MediaProbeResult header{{.system_format = kFormatAvi}};
  for (Chunk chunk; NextChunk(&list, &chunk);) {
    if (chunk.name != FourCc("LIST") || chunk.body.size() < 4 || LoadBe32(&chunk.body[0]) != FourCc("strl")) continue;
    ReadStream(chunk.body.subspan(4), &header);
  }
  if (header.video_codec == kCodecNone && header.audio_codec == kCodecNone) return false;
  *found = header;
  return true;
}

}  // namespace tessel
