#include "codec/hevc/hevcdec.h"

#include <algorithm>
#include <exception>
#include <memory>
#include <new>

#include "codec/hevc/decoder.h"

namespace tessel {
namespace {

constexpr size_t kBlockAlignment = 64;

bool IsWithin(int32_t value, int32_t min, int32_t max) { return value >= min && value <= max; }

CodecResult CheckValues(const HevcDecParam& param) {
  constexpr int32_t kMaxReferences = 32, kMinLog2Ctb = 3, kMaxLog2Ctb = 6;
  const HevcStreamInfo& stream = *param.stream_info;
  const bool good = IsWithin(param.thread_count, 1, kHevcMaxThreads) && IsWithin(param.thread_mode, 0, 1) &&
                    stream.ref_count <= kMaxReferences && IsWithin(stream.log2_ctb_size, kMinLog2Ctb, kMaxLog2Ctb) &&
                    IsWithin(param.width, 1, kHevcMaxPicture) && IsWithin(param.height, 1, kHevcMaxPicture);
  return good ? CODEC_OK : CODEC_ERR_PARAM;
}

uint32_t HEVCDEC_ProbeCpu() {
  uint32_t flags = 0;
  if (__builtin_cpu_supports("mmx")) flags |= kHevcCpuMmx;
  if (__builtin_cpu_supports("sse")) flags |= kHevcCpuSse;
  if (__builtin_cpu_supports("sse2")) flags |= kHevcCpuSse2;
  if (__builtin_cpu_supports("sse3")) flags |= kHevcCpuSse3;
  if (__builtin_cpu_supports("ssse3")) flags |= kHevcCpuSsse3;
  if (__builtin_cpu_supports("sse4.1")) flags |= kHevcCpuSse41;
  if (__builtin_cpu_supports("sse4.2")) flags |= kHevcCpuSse42;
  // For AVX, the compiler's built-in also checks that the operating system saves the wide registers.
  if (__builtin_cpu_supports("avx")) flags |= kHevcCpuAvx;
  if (__builtin_cpu_supports("avx2")) flags |= kHevcCpuAvx2;
  return flags;
}

}  // namespace

// Only the first block is needed, for the decoder object, because libavcodec allocates its own memory.
CodecResult HEVCDEC_GetMemSize(const HevcDecParam* param) {
  if (!param || !param->stream_info || !param->block_sizes) return CODEC_ERR_NULL;
  if (const CodecResult result = CheckValues(*param); result != CODEC_OK) return result;
  std::fill_n(param->block_sizes, kHevcBlockCount, 0u);
  param->block_sizes[0] = sizeof(HevcDecHandle) + kBlockAlignment;
  return CODEC_OK;
}

CodecResult HEVCDEC_Create(const HevcDecParam* param, HevcDecHandle** handle_out) {
  if (!param || !param->stream_info || !param->block_pointers || !param->block_sizes || !handle_out) {
    return CODEC_ERR_NULL;
  }
  *handle_out = nullptr;
  if (const CodecResult result = CheckValues(*param); result != CODEC_OK) return result;

  void* place = param->block_pointers[0];
  size_t size = param->block_sizes[0];
  if (!place || !std::align(kBlockAlignment, sizeof(HevcDecHandle), place, size)) return CODEC_ERR_MEMORY;
  HevcDecHandle* handle = new (place) HevcDecHandle(*param);
  bool started = false;
  try {
    started = handle->Start(*param);
  } catch (const std::exception&) {  // the decoder's thread could not be started
  }
  if (!started) {
    std::destroy_at(handle);
    return HEVCDEC_NOT_STARTED;
  }
  *handle_out = handle;
  return CODEC_OK;
}

CodecResult HEVCDEC_SetOutputCallback(HevcDecHandle* handle, HevcOutputCallback callback, void* user) {
  if (!handle) return CODEC_ERR_NULL;
  handle->SetCallback(callback, user);
  return CODEC_OK;
}

CodecResult HEVCDEC_Decode(HevcDecHandle* handle, VideoDecIo* io) {
  if (!handle || !io || !io->frame_record) return CODEC_ERR_NULL;
  if (!io->input || !(io->planes[0].Aligned() || io->reference_only)) return CODEC_ERR_MEMORY;
  return handle->Decode(io);
}

CodecResult HEVCDEC_Flush(HevcDecHandle* handle) {
  if (!handle) return CODEC_ERR_NULL;
  handle->Flush();
  return CODEC_OK;
}

CodecResult HEVCDEC_Reset(HevcDecHandle* handle) {
  if (!handle) return CODEC_ERR_NULL;
  handle->Stop();
  return CODEC_OK;
}

CodecResult HEVCDEC_Destroy(HevcDecHandle* handle) {
  if (handle) std::destroy_at(handle);
  return CODEC_OK;
}

uint32_t HEVCDEC_GetVersion() { return 0x04461F28; }

uint32_t HEVCDEC_GetCpuFlags(uint32_t* flags_out) {
  const uint32_t flags = HEVCDEC_ProbeCpu();
  if (flags_out) *flags_out = flags;
  return flags;
}

}  // namespace tessel
