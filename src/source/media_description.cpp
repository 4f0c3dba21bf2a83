#include "source/media_description.h"

namespace tessel {

_TQ_MEDIA_INFO_ DescribeHeader(const MediaHeader& header) {
  _TQ_MEDIA_INFO_ info;
  info.system_format = header.system_format;
  info.width = header.width;
  info.height = header.height;
  if (header.video_codec != kCodecNone) {
    info.video_tracks = 1;
    info.video[0].codec = header.video_codec;
  }
  if (header.audio_codec != kCodecNone) {
    info.audio_tracks = 1;
    info.audio[0] = SoundOf(header);
  }
  return info;
}

}  // namespace tessel
