#include "source/stream_types.h"

namespace tessel {

CodecId VideoCodecOf(uint8_t stream_type) {
  switch (stream_type) {
    case 0x01:
    case 0x02:
      return kCodecMpeg2;
    case 0x10:
      return kCodecMpeg4;
    case 0x1B:
      return kCodecH264;
    case 0x24:
    case 0xB2:
      return kCodecH265;
    case 0x80:
      return kCodecSvac;
    case 0xB0:
      return kCodecOwnH264;
    case 0xB1:
      return kCodecMjpeg;
    default:
      return kCodecNone;
  }
}

CodecId AudioCodecOf(uint8_t stream_type) {
  switch (stream_type) {
    case 0x03:
    case 0x04:
      return kCodecMpegAudio;
    case 0x0F:
      return kCodecAac;
    case 0x90:
      return kCodecG711A;
    case 0x91:
      return kCodecG711Mu;
    case 0x92:
      return kCodecG7221;
    case 0x93:
      return kCodecSilent2;
    case 0x96:
      return kCodecG726;
    case 0x98:
      return kCodecG726At16k;
    case 0x99:
      return kCodecSilent3;
    case 0x9C:
      return kCodecPcm2;
    case 0x9D:
      return kCodecPcm;
    default:
      return kCodecNone;
  }
}

}  // namespace tessel
