#include "support/clip.h"

#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "support/ffmpeg_packets.h"
#include "support/own_stream.h"
#include "support/program_stream.h"
#include "support/rtp_packets.h"

namespace tessel::test {
namespace {

namespace fs = std::filesystem;
using Bytes = std::vector<uint8_t>;
using Pieces = std::vector<Bytes>;

struct Frame {
  Bytes bytes;
  FrameType type;
  uint32_t place;  // in display order
};

// What every container is made of.
struct Material {
  explicit Material(const ClipContent& what)
      : content(what),
        video(what.video.codec == "libx265" ? kCodecH265 : kCodecH264),
        rate(static_cast<uint32_t>(what.video.rate)) {}

  const ClipContent& content;
  const CodecId video;
  const uint32_t rate;  // frames a second
  std::vector<Frame> frames;

  uint32_t sample_rate = 0;
  fs::path sound_file;
  std::string sound_options;  // for ffmpeg, in front of the file
  Pieces blocks;              // of sound
  uint32_t block_samples = 0;
};

std::string Quoted(const fs::path& file) { return " '" + file.string() + "' "; }

const char* SoundFormat(CodecId sound) { return sound == kCodecAac ? "adts" : sound == kCodecG711A ? "alaw" : "mulaw"; }

void AddSound(Material* material) {
  const CodecId codec = material->content.sound;
  if (codec == kCodecNone) return;
  material->sample_rate = codec == kCodecAac ? 32000 : 8000;
  const std::string rate = std::to_string(material->sample_rate), format = SoundFormat(codec);
  const double seconds = static_cast<double>(material->content.video.frames) / material->rate;
  material->sound_file = MakeFile("ffmpeg -nostdin -y -v error -f lavfi -i sine=frequency=440:sample_rate=" + rate +
                                      " -t " + std::to_string(seconds) + " -aac_pns 0 -f " + format + " {out}",
                                  format);
  if (codec == kCodecAac) {
    material->block_samples = 1024;
    for (FfmpegPacket& packet : FfmpegPackets(material->sound_file, "a:0")) {
      material->blocks.push_back(std::move(packet.bytes));
    }
    return;
  }
  material->sound_options = "-f " + format + " -ar " + rate + " -ac 1";
  material->block_samples = 320;
  const Bytes bytes = ReadAll(material->sound_file);
  for (size_t at = 0; at + material->block_samples <= bytes.size(); at += material->block_samples) {
    material->blocks.emplace_back(&bytes[at], &bytes[at] + material->block_samples);
  }
}

std::vector<Frame> ReadFrames(const fs::path& transport_stream, uint32_t rate) {
  const std::vector<FfmpegPacket> packets = FfmpegPackets(transport_stream, "v:0");
  int64_t first = INT64_MAX, latest = 0;
  for (const FfmpegPacket& packet : packets) first = std::min(first, packet.stamp);
  std::vector<Frame> frames;
  for (const FfmpegPacket& packet : packets) {
    const FrameType type = packet.key ? kFrameI : packet.stamp < latest ? kFrameB : kFrameP;
    latest = std::max(latest, packet.stamp);
    frames.push_back({packet.bytes, type, static_cast<uint32_t>((packet.stamp - first) * rate / 90000)});
  }
  return frames;
}

// Each picture, and behind it the sound up to the next one or the end. The functions answer the pieces they have made
// of it.
template <class PutPicture, class PutSound>
std::vector<Clip::Piece> Interleave(const Material& material, PutPicture put_picture, PutSound put_sound) {
  std::vector<Clip::Piece> live;
  size_t block = 0;
  for (size_t i = 0; i < material.frames.size(); ++i) {
    const auto add = [&](Pieces pieces) {
      for (Bytes& piece : pieces) live.push_back({i, std::move(piece)});
    };
    add(put_picture(material.frames[i]));
    for (; block < material.blocks.size(); ++block) {
      const uint64_t sample = uint64_t{block} * material.block_samples;
      if (i + 1 < material.frames.size() && sample * material.rate >= (i + 1) * material.sample_rate) break;
      add(put_sound(material.blocks[block], static_cast<uint32_t>(sample)));
    }
  }
  return live;
}

// What a writer has added since the last call.
template <class Stream>
class Growth {
 public:
  explicit Growth(const Stream& stream) : stream_(stream), seen_(stream.bytes().size()) {}
  Pieces operator()() {
    const auto from = stream_.bytes().begin() + static_cast<ptrdiff_t>(seen_);
    seen_ = stream_.bytes().size();
    return {Bytes(from, stream_.bytes().end())};
  }

 private:
  const Stream& stream_;
  size_t seen_;
};

uint8_t StreamType(CodecId codec) {
  switch (codec) {
    case kCodecH264:
      return 0x1B;
    case kCodecH265:
      return 0x24;
    case kCodecAac:
      return 0x0F;
    case kCodecG711A:
      return 0x90;
    case kCodecG711Mu:
      return 0x91;
    default:
      return 0;
  }
}

std::vector<Clip::Piece> WriteProgramStream(const Material& material, bool recorder) {
  constexpr uint64_t kStart = 90000;
  const TestVideo& video = material.content.video;
  ProgramStream stream({.video_type = StreamType(material.video),
                        .audio_type = StreamType(material.content.sound),
                        .maker = recorder,
                        .width = static_cast<uint32_t>(video.width),
                        .height = static_cast<uint32_t>(video.height),
                        .rate = material.rate});
  Growth growth(stream);
  return Interleave(
      material,
      [&](const Frame& frame) {
        const uint64_t stamp = kStart + uint64_t{frame.place} * 90000 / material.rate;
        stream.Video(frame.bytes, frame.type == kFrameI, stamp, frame.type == kFrameB);
        return growth();
      },
      [&](ByteSpan block, uint32_t sample) {
        stream.Audio(block, kStart + uint64_t{sample} * 90000 / material.sample_rate);
        return growth();
      });
}

std::vector<Clip::Piece> WriteOwnStream(const Material& material) {
  const TestVideo& video = material.content.video;
  OwnStream stream({.video = material.video,
                    .audio = material.content.sound,
                    .width = static_cast<uint32_t>(video.width),
                    .height = static_cast<uint32_t>(video.height),
                    .rate = material.rate});
  Growth growth(stream);
  return Interleave(
      material, [&](const Frame& frame) { return stream.Video(frame.bytes, frame.type, frame.place), growth(); },
      [&](ByteSpan block, uint32_t) { return stream.Audio(block), growth(); });
}

std::vector<Clip::Piece> WriteRtp(const Material& material) {
  constexpr size_t kAdtsHeader = 7;  // travels in the session's description
  const CodecId sound = material.content.sound;
  RtpTrack pictures(material.video, 96), blocks(sound, sound == kCodecAac ? 104 : sound == kCodecG711A ? 8 : 0);
  return Interleave(
      material,
      [&](const Frame& frame) {
        return pictures.Packets(frame.bytes,
                                static_cast<uint32_t>(5000 + uint64_t{frame.place} * 90000 / material.rate));
      },
      [&](ByteSpan block, uint32_t sample) {
        return blocks.Packets(sound == kCodecAac ? block.subspan(kAdtsHeader) : block, 777 + sample);
      });
}

fs::path Mux(const Material& material, const fs::path& video, const std::string& format) {
  const std::string sound = material.blocks.empty() ? "" : material.sound_options + " -i" + Quoted(material.sound_file);
  return MakeFile("ffmpeg -nostdin -y -v error -i" + Quoted(video) + sound + "-c copy -f " + format + " {out}", format);
}

// Recordings of containers that ffmpeg doesn't write. Several test programs may write the same one at once.
fs::path SaveFile(const fs::path& name, const Clip& clip, bool with_header) {
  Bytes bytes = with_header ? clip.header : Bytes();
  for (const Clip::Piece& piece : clip.live) bytes.insert(bytes.end(), piece.bytes.begin(), piece.bytes.end());
  const fs::path writing = name.string() + std::to_string(getpid());
  WriteAll(writing, bytes);
  fs::rename(writing, name);
  return name;
}

// The media header that a device sends first.
Bytes HeaderOf(const Material& material, SystemFormat format) {
  const bool sound = !material.blocks.empty();
  ByteWriter header;
  header.Text("IMOZ").L32(0).L16(format).L16(material.video).L16(material.content.sound).U8(sound);
  return header.U8(sound ? 16 : 0).L32(material.sample_rate).L32(sound ? 64000 : 0).Fill(16, 0).bytes;
}

}  // namespace

Clip MakeClipToPlay(Container container, const ClipContent& content) {
  Material material(content);
  AddSound(&material);
  const fs::path video = MakeFile(VideoCommand(content.video) + "-f mp4 {out}", "mp4");
  Clip clip;
  if (container == Container::kMp4) {
    clip.file = Mux(material, video, "mp4");
    return clip;
  }
  if (container == Container::kTransportStream) {
    clip.file = Mux(material, video, "mpegts");
    clip.header = HeaderOf(material, kFormatTransportStream);
    clip.live.push_back({0, ReadAll(clip.file)});
    return clip;
  }
  material.frames = ReadFrames(
      MakeFile("ffmpeg -nostdin -y -v error -i" + Quoted(video) + "-c copy -f mpegts {out}", "mpegts"), material.rate);
  const std::string name = (StreamFolder() / video.stem()).string() + "-" + std::to_string(content.sound);
  switch (container) {
    case Container::kOwn:
      clip.header = HeaderOf(material, kFormatOwn);
      clip.live = WriteOwnStream(material);
      clip.file = SaveFile(name + ".own", clip, true);
      break;
    case Container::kRtp:
      clip.header = HeaderOf(material, kFormatRtp);
      clip.live = WriteRtp(material);
      break;
    default: {
      const bool recorder = container == Container::kRecorderStream;
      clip.header = HeaderOf(material, kFormatProgramStream);
      clip.live = WriteProgramStream(material, recorder);
      clip.file = SaveFile(name + (recorder ? ".recorder.ps" : ".ps"), clip, false);
    }
  }
  return clip;
}

Clip MakeClip(Container container, const ClipContent& content) {
  Clip clip = MakeClipToPlay(container, content);
  const fs::path video = MakeFile(VideoCommand(content.video) + "-f mp4 {out}", "mp4");
  const Bytes raw = ReadAll(MakeFile(
      "ffmpeg -nostdin -y -v error -i" + Quoted(video) + "-vsync passthrough -vf swapuv -f rawvideo {out}", "yuv"));
  const size_t size = static_cast<size_t>(content.video.width) * content.video.height * 3 / 2;
  for (size_t at = 0; at + size <= raw.size(); at += size) clip.shown.emplace_back(&raw[at], &raw[at] + size);

  Material material(content);
  AddSound(&material);
  if (material.blocks.empty()) return clip;
  const std::string decoder = content.sound == kCodecAac ? "-c:a aac_fixed" : material.sound_options;
  const Bytes samples = ReadAll(MakeFile(
      "ffmpeg -nostdin -y -v error " + decoder + " -i" + Quoted(material.sound_file) + "-f s16le {out}", "pcm"));
  clip.sound.resize(samples.size() / 2);
  std::memcpy(clip.sound.data(), samples.data(), clip.sound.size() * 2);
  return clip;
}

}  // namespace tessel::test
