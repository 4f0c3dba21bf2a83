#include "source/session_description.h"

#include <algorithm>
#include <charconv>

namespace tessel {
namespace {

constexpr std::string_view kSpace = " \t";
constexpr uint32_t kFirstDynamicType = 96;

struct Media {
  bool video = false;
  uint32_t payload_type = 0;
  uint32_t codec = kCodecNone;
};

std::string_view NextWord(std::string_view* line) {
  line->remove_prefix(std::min(line->find_first_not_of(kSpace), line->size()));
  const std::string_view word = line->substr(0, line->find_first_of(kSpace));
  line->remove_prefix(word.size());
  return word;
}

uint32_t ToPayloadType(std::string_view word) {
  uint32_t type = UINT32_MAX;
  std::from_chars(word.data(), word.data() + word.size(), type);
  return type;
}

// RFC 3551, table 4 and 5.
uint32_t CodecOfStaticType(uint32_t payload_type) {
  switch (payload_type) {
    case 0:
      return kCodecG711Mu;
    case 8:
      return kCodecG711A;
    case 14:
      return kCodecMpegAudio;
    case 26:
      return kCodecMjpeg;
    default:
      return kCodecNone;
  }
}

uint32_t CodecOfName(std::string_view name) {
  if (name == "H264") return kCodecH264;
  if (name == "H265") return kCodecH265;
  return name == "MP4V-ES" ? kCodecMpeg4 : kCodecNone;
}

// m=video 0 RTP/AVP 96
bool ReadMedia(std::string_view line, Media* media) {
  const std::string_view kind = NextWord(&line);
  if (kind != "audio" && kind != "video") return false;
  NextWord(&line);  // port
  NextWord(&line);  // transport
  media->video = kind == "video";
  media->payload_type = ToPayloadType(NextWord(&line));
  media->codec = CodecOfStaticType(media->payload_type);
  return true;
}

// a=rtpmap:96 H264/90000
void ReadEncoding(std::string_view line, Media* begin, Media* end) {
  constexpr std::string_view kEncoding = "rtpmap:";
  if (!line.starts_with(kEncoding)) return;
  line.remove_prefix(kEncoding.size());
  const uint32_t payload_type = ToPayloadType(NextWord(&line));
  if (payload_type < kFirstDynamicType) return;
  const std::string_view encoding = NextWord(&line);
  for (Media* media = begin; media != end; ++media) {
    if (media->payload_type != payload_type) continue;
    if (const uint32_t codec = CodecOfName(encoding.substr(0, encoding.find('/')))) media->codec = codec;
    return;
  }
}

}  // namespace

bool ParseSessionDescription(std::string_view text, MediaHeader* header) {
  Media media[2];
  Media* end = media;
  text = text.substr(0, text.find('\0'));
  for (;;) {
    text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n"), text.size()));
    if (text.empty()) break;
    const std::string_view line = text.substr(0, text.find_first_of("\r\n"));
    text.remove_prefix(line.size());
    if (line.starts_with("m=") && end != std::end(media)) {
      end += ReadMedia(line.substr(2), end);
    } else if (line.starts_with("a=")) {
      ReadEncoding(line.substr(2), media, end);
    }
  }
  for (const Media* one = media; one != end; ++one) {
    if (one->codec != kCodecNone) (one->video ? header->video_codec : header->audio_codec) = one->codec;
  }
  return header->video_codec != kCodecNone || header->audio_codec != kCodecNone;
}

}  // namespace tessel
