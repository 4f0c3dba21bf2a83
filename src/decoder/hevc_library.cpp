// H.265 for the front end.
#include "codec/hevc/hevcdec.h"
#include "codec/hevc/parameter_sets.h"
#include "core/bytes/annex_b.h"
#include "core/os/memory.h"
#include "decoder/video_library.h"

namespace tessel {
namespace {

constexpr uint32_t kVideo = 32, kSequence = 33, kPicture = 34;  // parameter sets
constexpr uint32_t kFirstClosed = 16, kLastClosed = 20;         // BLA and IDR pictures

// sps_max_num_reorder_pics of the highest sub-layer (H.265 7.3.2.2).
uint32_t ReadReorderDepth(BitReader& rbsp, uint32_t max_sub_layers_minus1) {
  uint32_t depth = 0;
  for (uint32_t i = rbsp.Flag() ? 0 : max_sub_layers_minus1; i <= max_sub_layers_minus1; ++i) {
    rbsp.Ue();  // sps_max_dec_pic_buffering_minus1
    depth = rbsp.Ue();
    rbsp.Ue();  // sps_max_latency_increase_plus1
  }
  return depth;
}

bool ReadSequence(ByteSpan nal, VideoStream* stream) {
  HevcSpsParams params;
  HevcSpsInfo info{.params = &params};
  if (HEVCDEC_GetSpsInfo(nal.data(), static_cast<int32_t>(nal.size()), &info) != CODEC_OK) return false;
  BitReader rbsp(nal.subspan(2), BitReader::kSkipEmulation);
  const SpsHead head = ReadSpsHead(rbsp);
  stream->coded_width = info.width;
  stream->coded_height = info.height;
  stream->crop_left = params.crop_left;
  stream->crop_top = params.crop_top;
  stream->width = info.width - params.crop_left - params.crop_right;
  stream->height = info.height - params.crop_top - params.crop_bottom;
  stream->bit_depth = 8 + head.bit_depth_luma_minus8;
  stream->ref_count = params.ref_count;
  stream->log2_ctb_size = params.log2_ctb_size;
  stream->reorder_depth = ReadReorderDepth(rbsp, head.max_sub_layers_minus1);
  return true;
}

// Whether a unit has parameter sets, delimiters and messages only.
bool HoldsNoPicture(ByteSpan unit) {
  constexpr uint32_t kFirst = 32, kLast = 40;
  bool any = false;
  for (size_t at = FindNal(unit); at != kNoStartCode && at < unit.size(); at = FindNal(unit, at)) {
    const uint32_t type = HevcNalType(unit[at]);
    if (type < kFirst || type > kLast) return false;
    any = true;
  }
  return any;
}

class HevcCodec final : public VideoCodec {
 public:
  HevcCodec(uint32_t threads, Bell& bell) : VideoCodec(threads), bell_(bell) {}
  ~HevcCodec() override { HEVCDEC_Destroy(handle_); }

  bool Create(const VideoStream& stream) {
    const HevcStreamInfo stream_info{static_cast<int32_t>(stream.ref_count), stream.bit_depth > 8,
                                     static_cast<int32_t>(stream.log2_ctb_size)};
    uint8_t* blocks[kHevcBlockCount] = {};
    uint32_t sizes[kHevcBlockCount] = {};
    const HevcDecParam param{.width = static_cast<int32_t>(stream.coded_width),
                             .height = static_cast<int32_t>(stream.coded_height),
                             .stream_info = &stream_info,
                             .block_pointers = blocks,
                             .block_sizes = sizes,
                             .thread_count = static_cast<int32_t>(threads())};
    if (HEVCDEC_GetMemSize(&param) != CODEC_OK) return false;
    for (int i = 0; i < kHevcBlockCount; ++i) {
      if (sizes[i] == 0) continue;
      blocks_[i] = AllocAligned(sizes[i]);
      blocks[i] = blocks_[i].get();
      if (!blocks[i]) return false;
    }
    if (HEVCDEC_Create(&param, &handle_) != CODEC_OK) return false;
    return HEVCDEC_SetOutputCallback(handle_, OnPicture, this) == CODEC_OK;
  }

  bool Decode(CodecJob* job, const CodecSettings&) override {
    job->frame_record = job;
    const CodecResult result = HEVCDEC_Decode(handle_, job);
    // With one thread the callback has run by now, and "busy" only repeats that there was no picture.
    if (result == CODEC_OK || job->outcome != CodecJob::kPending) return true;
    if (result == CODEC_BUSY) return false;
    job->outcome = CodecJob::kFailed;
    return true;
  }

  void Flush() override { HEVCDEC_Flush(handle_); }

 private:
  static void OnPicture(CodecResult result, VideoDecIo* io, HevcDecHandle*, int32_t, void* user) {
    CodecJob* job = static_cast<CodecJob*>(io);
    Bell& bell = static_cast<HevcCodec*>(user)->bell_;
    const bool failed = result != CODEC_OK && !HoldsNoPicture({job->input, job->input_length});
    job->picture_count = result == CODEC_OK;
    job->outcome = failed ? CodecJob::kFailed : CodecJob::kDone;
    bell.Ring();
  }

  Bell& bell_;
  AlignedBytes blocks_[kHevcBlockCount];
  HevcDecHandle* handle_ = nullptr;
};

}  // namespace

bool ReadHevcStream(ByteSpan unit, VideoStream* stream, KeyFrame* key) {
  bool has_sequence = false;
  for (size_t at = FindNal(unit); at != kNoStartCode && at + 2 <= unit.size();) {
    const size_t next = FindNal(unit, at);
    const ByteSpan nal = unit.subspan(at, next == kNoStartCode ? unit.size() - at : next - 3 - at);
    at = next;
    if (nal.size() < 2 || NalLayer(nal) != 0) continue;
    const uint32_t type = HevcNalType(nal[0]);
    if (type == kSequence && !ReadSequence(nal, stream)) return false;
    if (type == kPicture) {
      HevcSpsParams params;
      HevcSpsInfo info{.params = &params};
      if (HEVCDEC_GetPpsInfo(nal.data(), static_cast<int32_t>(nal.size()), &info) != CODEC_OK) return false;
    }
    if (type >= kVideo && type <= kPicture) AppendNal(nal, &key->parameter_sets);
    has_sequence |= type == kSequence;
    if (IsHevcSlice(type)) {
      key->closed = type >= kFirstClosed && type <= kLastClosed;
      break;
    }
  }
  if (!has_sequence) key->parameter_sets.clear();
  return stream->coded_width != 0;
}

std::unique_ptr<VideoCodec> MakeHevcCodec(const VideoStream& stream, float, Bell& bell) {
  const uint64_t samples = uint64_t{stream.coded_width} * stream.coded_height;
  auto codec = std::make_unique<HevcCodec>(samples > 4'900'000 ? 4 : samples > 2'000'000 ? 2 : 1, bell);
  return codec->Create(stream) ? std::move(codec) : nullptr;
}

}  // namespace tessel
