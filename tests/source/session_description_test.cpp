#include "source/session_description.h"

#include <gtest/gtest.h>

#include "support/damage.h"

namespace tessel {
namespace {

struct Case {
  const char* name;
  std::string_view text;
  uint32_t video = kCodecNone;
  uint32_t audio = kCodecNone;
};

const Case kCases[] = {
    {"by_name",
     "v=0\r\no=- 0 0 IN IP4 127.0.0.1\r\nm=video 5004 RTP/AVP 96\r\nb=AS:500\r\na=rtpmap:96 H264/90000\r\n"
     "a=fmtp:96 packetization-mode=1\r\n",
     kCodecH264},
    {"by_static_type", "m=audio 0 RTP/AVP 0\nm=video 0 RTP/AVP 26\n", kCodecMjpeg, kCodecG711Mu},
    {"names_belong_to_types",
     "m=audio 0 RTP/AVP 8\nm=video 0 RTP/AVP 98\na=rtpmap:97 H264/90000\na=rtpmap:98 H265/90000", kCodecH265,
     kCodecG711A},
    {"others_do_not_count", "m=application 0 RTP/AVP 107\n\n m=video 0 RTP/AVP 96\na=rtpmap:96 MP4V-ES/90000\n",
     kCodecMpeg4},
    {"third_is_ignored", "m=video 0 RTP/AVP 26\nm=audio 0 RTP/AVP 0\nm=audio 0 RTP/AVP 8\n", kCodecMjpeg, kCodecG711Mu},
    {"name_is_exact", "m=video 0 RTP/AVP 96\na=rtpmap:96 h264/90000\n"},
    {"dynamic_sound_has_no_names", "m=audio 0 RTP/AVP 97\na=rtpmap:97 PCMU/8000\n"},
    {"nothing", ""},
    {"cut_off", "m=video 0 RTP/AVP"},
};

TEST(SessionDescription, NamesTheCodecs) {
  for (const Case& c : kCases) {
    MediaHeader header;
    EXPECT_EQ(ParseSessionDescription(c.text, &header), c.video != kCodecNone || c.audio != kCodecNone) << c.name;
    EXPECT_EQ(header.video_codec, c.video) << c.name;
    EXPECT_EQ(header.audio_codec, c.audio) << c.name;
  }
}

TEST(SessionDescription, BearsDamage) {
  const std::string_view text = kCases[2].text;
  const auto parse = [](ByteSpan damaged) {
    MediaHeader header;
    ParseSessionDescription({reinterpret_cast<const char*>(damaged.data()), damaged.size()}, &header);
  };
  EXPECT_EQ(test::TryDamaged({reinterpret_cast<const uint8_t*>(text.data()), text.size()}, parse, {.seconds = 0.3}),
            "");
}

}  // namespace
}  // namespace tessel
