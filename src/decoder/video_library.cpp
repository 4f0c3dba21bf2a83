#include "decoder/video_library.h"

namespace tessel {

const VideoLibrary* FindVideoLibrary(CodecId codec) {
  static constexpr VideoLibrary kLibraries[] = {
      {kCodecH264, ReadAvcStream, MakeAvcCodec},
      {kCodecH265, ReadHevcStream, MakeHevcCodec},
  };
  for (const VideoLibrary& library : kLibraries) {
    if (library.codec == codec) return &library;
  }
  return nullptr;
}

}  // namespace tessel
