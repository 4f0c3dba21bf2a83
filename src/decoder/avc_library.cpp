// H.264 for the front end.
#include <cstring>

#include "codec/avc/avcdec.h"
#include "core/bytes/annex_b.h"
#include "core/os/memory.h"
#include "decoder/h264_reorder.h"
#include "decoder/video_library.h"

namespace tessel {
namespace {

constexpr uint32_t kClosedSlice = 5, kSequence = 7, kPicture = 8;

bool ReadSequence(ByteSpan nal, VideoStream* stream) {
  AvcSpsInfo info;
  if (AVCDEC_GetSpsInfo(nal.data(), nal.size(), &info) != CODEC_OK) return false;
  stream->coded_width = info.width;
  stream->coded_height = info.height;
  stream->crop_left = info.crop_left;
  stream->crop_top = info.crop_top;
  stream->width = info.width - info.crop_left - info.crop_right;
  stream->height = info.height - info.crop_top - info.crop_bottom;
  stream->ref_count = info.max_num_ref_frames;
  stream->reorder_depth = ReadH264ReorderDepth(nal.subspan(1));
  return true;
}

// The payload of a watermark block: 4 bytes that name it, 16 bits of length, then the payload.
ByteSpan WatermarkPayload(ByteSpan block) {
  constexpr size_t kHeader = 6;
  if (block.size() <= kHeader) return {};
  const bool known = std::memcmp(block.data(), "ZWMI", 4) == 0 || std::memcmp(block.data(), "NWMI", 4) == 0;
  return known ? block.subspan(kHeader) : ByteSpan();
}

class AvcCodec final : public VideoCodec {
 public:
  AvcCodec(uint32_t threads, Bell& bell) : VideoCodec(threads), bell_(bell) {}
  ~AvcCodec() override { AVCDEC_Destroy(decoder_); }

  bool Create(const VideoStream& stream) {
    AvcDecParams params;
    params.width = static_cast<int32_t>(stream.coded_width);
    params.height = static_cast<int32_t>(stream.coded_height);
    params.ref_count = static_cast<int32_t>(stream.ref_count);
    params.threads = static_cast<int32_t>(threads());
    if (AVCDEC_GetMemSize(&params) != CODEC_OK) return false;
    for (int i = 0; i < kAvcMemBlocks; ++i) {
      if (params.mem_sizes[i] == 0) continue;
      blocks_[i] = AllocAligned(params.mem_sizes[i]);
      params.mem_blocks[i] = blocks_[i].get();
      if (!blocks_[i]) return false;
    }
    if (AVCDEC_Create(&params, &decoder_) != CODEC_OK) return false;
    return AVCDEC_SetOutputCallback(decoder_, OnPicture, this) == CODEC_OK;
  }

  bool Decode(CodecJob* job, const CodecSettings& settings) override {
    AVCDEC_SetBSliceDeblocking(decoder_, settings.quality);
    AVCDEC_EnableWatermark(decoder_, settings.watermarks);
    job->frame_record = &job->report;
    const CodecResult result = AVCDEC_Decode(decoder_, job);
    if (result == CODEC_BUSY) return false;
    if (result != CODEC_OK) job->outcome = CodecJob::kFailed;
    return true;
  }

  void Flush() override { AVCDEC_Flush(decoder_); }

 private:
  static void OnPicture(CodecResult result, VideoDecIo* io, AvcDecoder* decoder, int32_t context, void* user) {
    CodecJob* job = static_cast<CodecJob*>(io);
    Bell& bell = static_cast<AvcCodec*>(user)->bell_;
    const uint8_t* block = nullptr;
    const uint32_t size = result == CODEC_OK ? AVCDEC_GetWatermark(decoder, context, &block) : 0;
    const ByteSpan watermark = WatermarkPayload({block, size});
    try {
      job->watermark.assign(watermark.begin(), watermark.end());
    } catch (const std::bad_alloc&) {  // the picture goes without it
    }
    job->picture_count = result == CODEC_OK;
    job->outcome = result == CODEC_OK || result == kAvcNoPicture ? CodecJob::kDone : CodecJob::kFailed;
    bell.Ring();
  }

  Bell& bell_;
  AlignedBytes blocks_[kAvcMemBlocks];
  AvcDecoder* decoder_ = nullptr;
};

}  // namespace

bool ReadAvcStream(ByteSpan unit, VideoStream* stream, KeyFrame* key) {
  bool has_sequence = false;
  for (size_t at = FindNal(unit); at != kNoStartCode && at < unit.size();) {
    const size_t next = FindNal(unit, at);
    const ByteSpan nal = unit.subspan(at, next == kNoStartCode ? unit.size() - at : next - 3 - at);
    at = next;
    if (nal.empty()) continue;
    const uint32_t type = AvcNalType(nal[0]);
    if (type == kSequence && !ReadSequence(nal, stream)) return false;
    if (type == kSequence || type == kPicture) AppendNal(nal, &key->parameter_sets);
    has_sequence |= type == kSequence;
    if (IsAvcSlice(type)) {
      key->closed = type == kClosedSlice;
      break;
    }
  }
  if (!has_sequence) key->parameter_sets.clear();
  return stream->coded_width != 0;
}

std::unique_ptr<VideoCodec> MakeAvcCodec(const VideoStream& stream, float frame_rate, Bell& bell) {
  const uint64_t samples = uint64_t{stream.coded_width} * stream.coded_height;
  uint32_t threads = samples > 4'900'000 ? 4 : samples > 2'100'000 ? 2 : 1;
  if (threads == 1 && frame_rate >= 55.0f) threads = 2;
  auto codec = std::make_unique<AvcCodec>(threads, bell);
  return codec->Create(stream) ? std::move(codec) : nullptr;
}

}  // namespace tessel
