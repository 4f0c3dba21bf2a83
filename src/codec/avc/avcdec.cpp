#include "codec/avc/avcdec.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "codec/avc/core/avc_decoder.h"

namespace tessel {
namespace {

constexpr uint32_t kVersion = 0x1C271F8A;
constexpr size_t kAlignment = 64;

// Hands out one memory block, aligned; without a block it only counts.
class Arena {
 public:
  explicit Arena(uint8_t* base) : base_(base) {}
  uint8_t* Take(size_t size) {
    uint8_t* const at = base_ != nullptr ? base_ + used_ : nullptr;
    used_ += (size + kAlignment - 1) / kAlignment * kAlignment;
    return at;
  }
  size_t used() const { return used_; }

 private:
  uint8_t* base_;
  size_t used_ = 0;
};

struct Plan {
  int mb_width, mb_height, threads, ref_count, store_count;

  explicit Plan(const AvcDecParams& p)
      : mb_width((p.width + 15) / 16),
        mb_height((p.height + 15) / 16),
        threads(p.threads),
        ref_count(p.ref_count),
        store_count(std::max(p.ref_count, 1) + p.threads) {}

  // Block 0: the decoder and its threads' contexts. Returns the size.
  size_t PlaceDecoder(uint8_t* block, AvcDecoder** decoder) const {
    Arena arena(block);
    uint8_t* const at = arena.Take(sizeof(AvcDecoder));
    if (at != nullptr) *decoder = new (at) AvcDecoder;
    for (int i = 0; i < threads; ++i) {
      uint8_t* const context_at = arena.Take(sizeof(AvcDecoder::Context));
      uint8_t* const picture_at = arena.Take(AvcPictureDecoder::MemorySize(mb_width));
      uint8_t* const watermark_at = arena.Take(AvcWatermark::MemorySize(mb_width, mb_height));
      if (context_at == nullptr) continue;
      AvcDecoder::Context* const context = new (context_at) AvcDecoder::Context;
      context->picture.Init(**decoder, mb_width, mb_height, ref_count, picture_at);
      context->watermark.Init(watermark_at, mb_width, mb_height);
      (*decoder)->contexts[i] = context;
    }
    return arena.used();
  }

  // Blocks 1 and up: one frame store each.
  size_t PlacePicture(uint8_t* block, AvcPicture* picture) const {
    Arena arena(block);
    const size_t step = 16 * size_t(mb_width) + 2 * kAvcBorderBytes;
    const size_t rows = 16 * size_t(mb_height) + 2 * kAvcBorderRows;
    uint8_t* const luma = arena.Take(step * rows);
    uint8_t* const chroma = arena.Take(step * rows / 2);
    uint8_t* const col = arena.Take(sizeof(AvcColMb) * mb_width * mb_height);
    if (luma != nullptr) {
      picture->luma = luma + kAvcBorderRows * step + kAvcBorderBytes;
      picture->chroma = chroma + kAvcBorderRows / 2 * step + kAvcBorderBytes;
      picture->col = reinterpret_cast<AvcColMb*>(col);
    }
    return arena.used();
  }
};

CodecResult Check(const AvcDecParams* p) {
  if (p == nullptr) return CODEC_ERR_NULL;
  const int32_t max_side = kAvcMaxSide;
  if (p->ref_count < 0 || p->ref_count > kAvcMaxRefFrames || p->threads < 1 || p->threads > kAvcMaxThreads ||
      p->width < 1 || p->width > max_side || p->height < 1 || p->height > max_side) {
    return CODEC_ERR_PARAM;
  }
  const Plan plan(*p);
  return static_cast<uint32_t>(plan.mb_width * plan.mb_height) <= kAvcMaxMbs ? CODEC_OK : CODEC_ERR_PARAM;
}

}  // namespace

CodecResult AVCDEC_GetMemSize(AvcDecParams* params) {
  const CodecResult check = Check(params);
  if (check != CODEC_OK) return check;
  const Plan plan(*params);
  std::fill(std::begin(params->mem_sizes), std::end(params->mem_sizes), size_t{0});
  params->mem_sizes[0] = plan.PlaceDecoder(nullptr, nullptr);
  for (int i = 0; i < plan.store_count; ++i) params->mem_sizes[1 + i] = plan.PlacePicture(nullptr, nullptr);
  return CODEC_OK;
}

CodecResult AVCDEC_Create(const AvcDecParams* params, AvcDecoder** decoder) {
  if (decoder == nullptr) return CODEC_ERR_NULL;
  *decoder = nullptr;
  const CodecResult check = Check(params);
  if (check != CODEC_OK) return check;
  const Plan plan(*params);
  for (int i = 0; i <= plan.store_count; ++i) {
    const size_t needed = i == 0 ? plan.PlaceDecoder(nullptr, nullptr) : plan.PlacePicture(nullptr, nullptr);
    uint8_t* const block = params->mem_blocks[i];
    if (block == nullptr || reinterpret_cast<uintptr_t>(block) % kAlignment != 0 || params->mem_sizes[i] < needed) {
      return CODEC_ERR_MEMORY;
    }
    std::memset(block, 0, needed);
  }

  AvcDecoder* created = nullptr;
  plan.PlaceDecoder(params->mem_blocks[0], &created);
  created->width = 16 * plan.mb_width;
  created->height = 16 * plan.mb_height;
  created->tolerate_errors = params->tolerate_errors;
  created->store_count = plan.store_count;
  for (int i = 0; i < plan.store_count; ++i) plan.PlacePicture(params->mem_blocks[1 + i], &created->stores[i]);
  if (!created->Start(plan.threads)) {
    created->~AvcDecoder();
    return kAvcNoThreads;
  }
  *decoder = created;
  return CODEC_OK;
}

CodecResult AVCDEC_Destroy(AvcDecoder* decoder) {
  if (decoder == nullptr) return CODEC_ERR_NULL;
  decoder->pool.WaitIdle();
  decoder->~AvcDecoder();
  return CODEC_OK;
}

CodecResult AVCDEC_SetOutputCallback(AvcDecoder* decoder, AvcOutputCallback callback, void* user) {
  if (decoder == nullptr) return CODEC_ERR_NULL;
  decoder->callback = callback;
  decoder->callback_user = user;
  return CODEC_OK;
}

CodecResult AVCDEC_EnableWatermark(AvcDecoder* decoder, bool on) {
  if (decoder == nullptr) return CODEC_ERR_NULL;
  decoder->watermark_on = on;
  return CODEC_OK;
}

CodecResult AVCDEC_SetBSliceDeblocking(AvcDecoder* decoder, bool on) {
  if (decoder == nullptr) return CODEC_ERR_NULL;
  decoder->bslice_deblocking = on;
  return CODEC_OK;
}

CodecResult AVCDEC_Decode(AvcDecoder* decoder, VideoDecIo* io) {
  if (decoder == nullptr || io == nullptr || io->frame_record == nullptr) return CODEC_ERR_NULL;
  const PicturePlanes& planes = io->planes[0];
  if (io->input == nullptr || planes.y == nullptr || planes.cb == nullptr ||
      (planes.cr == nullptr && io->output_format == 0)) {
    return CODEC_ERR_MEMORY;
  }
  return decoder->pool.Submit(io) ? CODEC_OK : CODEC_BUSY;
}

CodecResult AVCDEC_Flush(AvcDecoder* decoder) {
  if (decoder == nullptr) return CODEC_ERR_NULL;
  decoder->pool.WaitIdle();
  return CODEC_OK;
}

uint32_t AVCDEC_GetWatermark(AvcDecoder* decoder, int32_t context_index, const uint8_t** block) {
  if (decoder == nullptr || block == nullptr || context_index < 0 || context_index >= decoder->threads) return 0;
  const AvcDecoder::Context& context = *decoder->contexts[context_index];
  return context.picture.watermark() != nullptr ? context.watermark.Get(block) : 0;
}

CodecResult AVCDEC_GetSpsInfo(const uint8_t* unit, size_t size, AvcSpsInfo* info) {
  if (info == nullptr) return CODEC_ERR_NULL;
  if (unit == nullptr || size < 2) return CODEC_ERR_MEMORY;
  uint8_t rbsp[4096];  // far more than a set needs
  const size_t copied = std::min(size, sizeof rbsp);
  std::memcpy(rbsp, unit, copied);
  AvcBitReader bits(rbsp + 1, AVCDEC_RemoveEmulationBytes(rbsp, copied) - 1);
  AvcSps sps;
  uint32_t id = 0;
  const CodecResult result = AVCDEC_ReadSps(bits, sps, id);
  info->width = static_cast<int32_t>(16 * sps.pic_width_in_mbs);
  info->height = static_cast<int32_t>(16 * sps.frame_height_in_mbs);
  info->interlaced = !sps.frame_mbs_only_flag;
  info->profile_idc = sps.profile_idc;
  info->level_idc = sps.level_idc;
  info->log2_max_frame_num = sps.log2_max_frame_num;
  info->max_num_ref_frames = sps.max_num_ref_frames;
  info->crop_left = sps.crop_left;
  info->crop_right = sps.crop_right;
  info->crop_top = sps.crop_top;
  info->crop_bottom = sps.crop_bottom;
  info->video_full_range_flag = sps.video_full_range_flag;
  return result == CODEC_OK && sps.crop_left != 0 ? CODEC_ERR_UNSUPPORTED : result;
}

CodecResult AVCDEC_GetFrameType(const uint8_t* stream, size_t size, AvcFrameType* type) {
  if (stream == nullptr) return CODEC_ERR_MEMORY;
  if (type == nullptr) return CODEC_ERR_NULL;
  for (size_t at = 0; at < size;) {
    const AvcNalUnit unit = AVCDEC_FindStartCode(stream, size, at);
    if (unit.nal_unit_type == 5) {
      *type = AvcFrameType::kI;
      return CODEC_OK;
    }
    if (unit.nal_unit_type != 1) continue;
    // Two codes of a few bytes; an emulation byte cannot stand in them.
    AvcBitReader bits(stream + unit.offset + 1, unit.size - 1);
    bits.ReadUe();  // first_mb_in_slice
    const uint32_t slice_type = bits.ReadUe();
    if (slice_type > 9 || slice_type % 5 > 2) return CODEC_ERR_BITSTREAM;
    *type = slice_type % 5 == 0 ? AvcFrameType::kP : slice_type % 5 == 1 ? AvcFrameType::kB : AvcFrameType::kI;
    return CODEC_OK;
  }
  return CODEC_ERR_BITSTREAM;
}

uint32_t AVCDEC_GetVersion() { return kVersion; }

}  // namespace tessel
