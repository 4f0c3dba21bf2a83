#include "decoder/libraries/video_library.h"

#include <new>

namespace tessel {

bool InlineCodec::Decode(CodecJob* job, const CodecSettings& settings) {
  job->picture_count = DecodeUnit(job, settings);
  if (job->picture_count > 0 && settings.watermarks) try {
      const ByteSpan payload = Watermark();
      job->watermark.assign(payload.begin(), payload.end());
    } catch (const std::bad_alloc&) {  // the pictures go without it
    }
  job->outcome = job->picture_count > 0 ? CodecJob::kDone : job->WithoutPicture();  // the caller looks next: no bell
  return true;
}

}  // namespace tessel
