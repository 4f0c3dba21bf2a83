// Frame stores. Each holds the samples of a picture, its motion for direct prediction, and how many rows of both are
// ready.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <span>
#include <utility>

#include "codec/avc/core/avc_job_pool.h"
#include "codec/avc/core/avc_slice_header.h"
#include "codec/avc/core/avc_sync.h"
#include "codec/avc/kernels/avc_dsp.h"

namespace tessel {

// Planes have a border, which repeats the edge samples if the picture is a reference. It is large enough for the
// borders of two interleaved fields. Chroma is a single plane of interleaved Cb and Cr samples, with as many bytes per
// row as luma and half as many rows.
inline constexpr int kAvcBorderRows = 2 * kAvcPadLumaRows;
constexpr ptrdiff_t AvcFrameStep(int mb_width) { return 16 * mb_width + 2 * kAvcBorderBytes; }

// The references of a macroblock's four 8x8 blocks, as AvcRefEntry::ref_id. They are from list 0 if the block uses list
// 0, otherwise from list 1.
struct AvcColRef {
  static constexpr uint8_t kNotIndex0 = 0x80;  // this bit is set if the reference index was not 0
  static constexpr uint8_t kIntra = 0xFF;
  uint8_t id[4];
};

// The planes and the motion of a frame, or of one of its fields.
struct AvcPlanes {
  uint8_t* luma = nullptr;    // the first luma sample
  uint8_t* chroma = nullptr;  // the first Cb sample
  AvcColRef* col_ref = nullptr;
  // The vectors that belong to col_ref, which are zero in intra macroblocks. With direct_8x8_inference_flag, only the
  // vectors of a macroblock's four corner blocks are stored, otherwise all 16.
  AvcMv* col_mv = nullptr;
  AvcRowProgress* progress = nullptr;
};

// A frame store. Only the thread that decodes the picture writes samples and motion. Other threads read the rows that
// `progress` reports as final.
struct AvcPicture {
  uint8_t* luma = nullptr;
  uint8_t* chroma = nullptr;
  AvcColRef* col_ref = nullptr;  // of the frame, or of the top field followed by the bottom field
  AvcMv* col_mv = nullptr;
  AvcRowProgress progress[2];  // [0] of the frame or the top field, [1] of the bottom field
  std::atomic<bool> in_use{false};
  // The memory of this store, until it has been cleared. That is left to the first thread that uses the store, because
  // several threads clear a decoder's memory faster than one.
  std::span<uint8_t> uncleared[4];

  void ClearOnce() {
    for (std::span<uint8_t>& part : uncleared) std::ranges::fill(std::exchange(part, {}), uint8_t{0});
  }

  // Returns the planes of the frame or of one field, whose size is given in macroblocks.
  AvcPlanes Planes(uint8_t structure, int mb_width, int mb_height) {
    if (structure != kAvcBottom) return {luma, chroma, col_ref, col_mv, &progress[0]};
    const ptrdiff_t row = AvcFrameStep(mb_width);
    const int mbs = mb_width * mb_height;
    return {luma + row, chroma + row, col_ref + mbs, col_mv + 16 * mbs, &progress[1]};
  }
};

// There is one store for each reference and one for each thread. Jobs end in order, and each releases the stores that
// are no longer references after its picture. So a job that starts a picture always finds a free store.
inline constexpr int kAvcMaxStores = kAvcMaxRefFrames + kAvcMaxThreads;
struct AvcStoreList {
  AvcPicture pictures[kAvcMaxStores];
  int store_count = 0;
};

// Claims a free store and returns its number, or kAvcNoStore if there is none. Only the job that holds the parse token
// may call this.
int AVCDEC_ClaimFrameStore(AvcStoreList& stores);
// Releases each store i for which bit i of `which` is set.
void AVCDEC_ReleaseFrameStores(AvcStoreList& stores, uint64_t which);

}  // namespace tessel
