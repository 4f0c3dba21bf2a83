// The records of the H.264 decoder: pictures, parameter sets, macroblocks with their neighbour caches, and the context
// in which one thread decodes one picture. Who writes which group stands above each group.
#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>

#include "codec/avc/core/avc_bits.h"
#include "codec/avc/core/avc_params.h"
#include "codec/avc/core/avc_slice_header.h"
#include "codec/avc/kernels/avc_dsp.h"

namespace tessel {

struct AvcDecoder;
class AvcWatermark;

inline constexpr int kAvcMaxThreads = 8;
// References of the picture in work and one picture for each thread: no thread ever waits for a frame store.
inline constexpr int kAvcMaxStores = kAvcMaxThreads + kAvcMaxRefFrames;

// Planes carry a border that repeats the edge samples. Chroma is one plane of Cb, Cr pairs: it has the luma plane's
// bytes a row and half its rows.
inline constexpr int kAvcBorderBytes = 32;
inline constexpr int kAvcBorderRows = 40;  // luma; half of it for chroma

// ---------------------------------------------------------------------------------------------------------------------
// Pictures.

// How far a picture, or a field of it, is final: rows 0 to value - 1 of its macroblocks are reconstructed, deblocked
// and have their borders. kAvcAllRows: complete, or it will never get further.
inline constexpr uint32_t kAvcAllRows = 65535;
class AvcRowProgress {
 public:
  void Reset() { rows_.store(0, std::memory_order_relaxed); }
  void Publish(uint32_t rows) {
    rows_.store(rows, std::memory_order_release);
    rows_.notify_all();
  }
  // Sleeps until the first `rows` rows are final.
  void Await(uint32_t rows) const {
    uint32_t now = rows_.load(std::memory_order_acquire);
    while (now < rows) {
      rows_.wait(now, std::memory_order_acquire);
      now = rows_.load(std::memory_order_acquire);
    }
  }

 private:
  std::atomic<uint32_t> rows_{kAvcAllRows};
};

// The motion of one macroblock as later pictures need it for direct prediction: list 0's where list 0 is used, else
// list 1's.
struct AvcColMb {
  AvcMv mv[16];      // 4x4 blocks in raster order, zero when intra
  uint8_t ref[4];    // by 8x8 block: identity (AvcRefEntry::ref_id), + 0x80 when the reference index is not 0
  uint8_t mb_class;  // partition class, see kMbClass
};
inline constexpr uint8_t kAvcColIntra = 0xFF;  // AvcColMb::ref of a block without motion

// A frame store. Samples, motion and progress are written by the one thread that decodes the picture; others read the
// rows that `progress` covers.
struct AvcPicture {
  uint8_t* luma = nullptr;     // sample (0, 0)
  uint8_t* chroma = nullptr;   // Cb of pair (0, 0)
  AvcColMb* col = nullptr;     // one a macroblock; a field's rows alternate with the other field's
  AvcRowProgress progress[2];  // frame or top field; bottom field
  std::atomic<bool> in_use{false};
};

// One entry of a reference list: a frame or a field.
struct AvcRefEntry {
  const uint8_t* luma = nullptr;  // the first sample of the frame or field
  const uint8_t* chroma = nullptr;
  const AvcColMb* col = nullptr;             // the first macroblock of the frame or field
  const AvcRowProgress* progress = nullptr;  // null: nothing to wait for
  int32_t poc = 0;
  int8_t ref_id = -1;     // 2 * store + 1 for a bottom field, equal exactly for the same frame or field
  uint8_t structure = 0;  // 1 top field, 2 bottom field, 3 frame
  bool long_term = false;
};

// ---------------------------------------------------------------------------------------------------------------------
// Macroblocks.

// AvcMbRecord::mb_type
enum AvcMbType : uint16_t {
  // Partition class: 0 16x16, 1 16x8, 2 8x16, 3 8x8, 4 8x8 with something smaller. For skipped and direct macroblocks
  // the coarsest class that describes their motion.
  kMbClass = 0x0007,
  kMbNxN = 0x0010,  // I_NxN: Intra 4x4, or Intra 8x8 with kMbTransform8x8
  kMbIntra16x16 = 0x0020,
  kMbTransform8x8 = 0x0040,
  kMbPcm = 0x0080,
  kMbIntra = kMbNxN | kMbIntra16x16 | kMbPcm,
  kMbChromaMode = 0x0300,  // intra_chroma_pred_mode: 0 DC, 1 horizontal, 2 vertical, 3 plane
  kMbSkip = 0x0400,        // P_Skip, B_Skip
  kMbDirect = 0x0800,      // B_Direct_16x16, in sub-macroblock words B_Direct_8x8
  kMbP0L0 = 0x1000,        // partition 0 uses list 0, ...
  kMbP1L0 = 0x2000,
  kMbP0L1 = 0x4000,
  kMbP1L1 = 0x8000,
};
inline constexpr int kMbChromaModeShift = 8;

// AvcMbRecord::cbp
enum AvcCbp : uint16_t {
  kCbpLuma = 0x000F,    // bit i: 8x8 block i has coefficients
  kCbpChroma = 0x0030,  // 0x10 DC only, 0x20 DC and AC
  kCbpLumaDc = 0x0100,  // the Intra 16x16 DC block has a coefficient; this and the next two are CABAC's only
  kCbpCbDc = 0x0200,
  kCbpCrDc = 0x0400,
  kCbpPcm = 0x062F,
};

// What later macroblocks need of one macroblock. Two rows of them exist: the current one and the one above.
struct alignas(16) AvcMbRecord {
  AvcMbEdgeInfo edge;  // for deblocking, and the motion for everybody
  int8_t ref[2][4];    // [list][8x8 block]: reference index, -1 where the list is not used

  // Coefficient counts of the bottom row and of the right column.
  uint8_t nnz_bottom[4];
  uint8_t nnz_right[4];
  uint8_t nnz_chroma_bottom[2][2];  // [Cb, Cr]
  uint8_t nnz_chroma_right[2][2];

  // I_NxN: prediction modes of the bottom row and of the right column.
  int8_t ipred_bottom[4];
  int8_t ipred_right[4];

  // CABAC only. Motion vector differences as in AvcMbCache::mvd; bit i: 8x8 block i was predicted in direct mode.
  uint8_t mvd_bottom[2][4][2];
  uint8_t mvd_right[2][4][2];
  uint8_t direct;

  uint16_t mb_type;  // AvcMbType
  uint16_t cbp;      // AvcCbp
  uint16_t slice_num;
};

// The current macroblock with its neighbours while it is parsed; nothing stays in here from one macroblock to the next.
// Every cache has the same geometry, rows of 8 entries: the 4x4 block in column c, row r of the macroblock is entry
// kAvcCacheOrigin + 8 * r + c. Column -1 and row -1 hold the neighbours; entry origin - 4 the upper-right macroblock's,
// origin - 9 the upper-left's.
inline constexpr int kAvcCacheOrigin = 12;
inline constexpr int kAvcCacheStep = 8;
inline constexpr int kAvcCacheSize = 40;
// By luma4x4BlkIdx.
inline constexpr uint8_t kAvcCacheIndex[16] = {12, 13, 20, 21, 14, 15, 22, 23, 28, 29, 36, 37, 30, 31, 38, 39};

struct AvcMbCache {
  // Inter macroblocks that are not skipped, [list]. A neighbour that is not available, intra or does not use the list:
  // ref -1, mv 0; likewise blocks of the macroblock itself that do not use the list.
  alignas(16) AvcMv mv[2][kAvcCacheSize];
  alignas(8) int8_t ref[2][kAvcCacheSize];
  // CABAC only: magnitudes of the motion vector differences {x, y}, not above 127 (contexts tell apart sums up to 32);
  // 0 where there are none. And, in B slices, 1 for blocks predicted in direct mode.
  alignas(16) uint8_t mvd[2][kAvcCacheSize][2];
  alignas(8) uint8_t direct[kAvcCacheSize];

  // Macroblocks with residual: coefficient counts. A neighbour that is not available: CAVLC 64, CABAC 1 when the
  // current macroblock is intra, else 0. Block b (0 to 3) of Cb is entry kAvcNnzChroma[0] + 8 * (b / 2) + b % 2, of Cr
  // likewise from kAvcNnzChroma[1].
  alignas(8) uint8_t nnz[48];

  // I_NxN macroblocks: prediction modes. -1 for a neighbour that is not available (which makes the prediction DC), 2
  // for one without such modes.
  alignas(8) int8_t ipred[kAvcCacheSize];
};
inline constexpr int kAvcNnzChroma[2] = {9, 33};

// ---------------------------------------------------------------------------------------------------------------------
// The slice being decoded.

struct AvcSlice : AvcSliceHeader {
  bool deblock_on = false;
  uint16_t slice_num = 0;  // within the frame or field
  int32_t poc = 0;         // of the current frame or field
  AvcRefEntry refs[2][kAvcMaxRefs];
  int8_t ref_ids[2][kAvcMaxRefs + 1];  // refs[list][i].ref_id at i + 1; -1 at 0
  // Implicit weights of bi-prediction: list 1's by both reference indexes; list 0's is 64 minus it.
  int16_t implicit_w1[kAvcMaxRefs][kAvcMaxRefs];
  // Temporal direct prediction.
  int16_t dist_scale_factor[kAvcMaxRefs];  // by list 0 index; kAvcNoScale: the vector is taken as it is
  uint8_t id_to_list0[128];                // by ref_id
};
inline constexpr int16_t kAvcNoScale = 9999;

// ---------------------------------------------------------------------------------------------------------------------
// A context decodes one picture at a time on one thread.

struct AvcDecContext {
  // The current macroblock. Set by the slice loop before it is parsed.
  AvcMbCache cache;
  AvcMbRecord* mb = nullptr;        // mb[-1] is the left neighbour
  AvcMbRecord* mb_above = nullptr;  // same column of the row above; mb_above[1] upper right
  int32_t mb_x = 0;
  int32_t mb_y = 0;
  uint32_t avail = 0;           // AvcAvail: in the picture and in the same slice
  ptrdiff_t luma_offset = 0;    // of its first sample from that of the frame or field
  ptrdiff_t chroma_offset = 0;  // of its first Cb, Cr pair

  // Written by the macroblock layer, read by the reconstruction.
  uint32_t intra_avail = 0;   // avail for intra prediction
  uint8_t i16x16_mode = 0;    // 0 DC, 1 horizontal, 2 vertical, 3 plane
  uint8_t qp = 0;             // current luma QP
  int32_t last_qp_delta = 0;  // mb_qp_delta of the macroblock before; 0 when it had none
  bool transform8x8_allowed = false;
  const uint8_t* pcm = nullptr;  // I_PCM: 256 luma, 64 Cb, 64 Cr samples

  // Coefficient levels as coded, not dequantised, column by column: (x, y) of a 4x4 block at 4 * x + y. Luma block in
  // column bx, row by: 16 coefficients from 16 * (4 * by + bx); Cb block b from 16 * (16 + b), Cr from 16 * (20 + b).
  // With the 8x8 transform, 8x8 block k: 64 from 64 * k, (x, y) at 8 * x + y. All zero when a macroblock's parsing
  // starts: the residual kernels clear what they use.
  alignas(64) int16_t coef[384];
  alignas(32) int16_t luma_dc[16];  // Intra 16x16: DC of block (bx, by) at 4 * bx + by

  // The slice, its parameter sets and what follows from them.
  AvcSlice slice;
  const AvcSps* sps = nullptr;
  const AvcPps* pps = nullptr;
  bool scaling_on = false;   // scaling lists in use: kernels take level_scale, not the flat tables
  uint8_t chroma_qp[2][52];  // QPc of Cb, Cr by luma QP
  AvcLevelScale level_scale;
  AvcBitReader bits;  // the slice data

  // The picture being decoded: a frame or a field.
  uint8_t* luma = nullptr;  // its first sample
  uint8_t* chroma = nullptr;
  ptrdiff_t row_step = 0;  // bytes from one of its rows to the next, luma and chroma alike
  int32_t mb_width = 0;
  int32_t mb_height = 0;
  AvcColMb* col = nullptr;             // null: no later picture will ask for its motion
  AvcRowProgress* progress = nullptr;  //
  int32_t next_mb = 0;                 // macroblocks before it are decoded
  bool complete_so_far = true;         // no macroblock before next_mb was left out
  int32_t picture_lists = 1;           // 2 once a B slice was seen: records then hold both lists

  // Row buffers, by the parity of the macroblock row; one entry of border at each end.
  AvcMbRecord* mb_rows[2] = {nullptr, nullptr};
  // The unfiltered bottom rows and right column of decoded macroblocks, for intra prediction.
  uint8_t* edge_luma[2] = {nullptr, nullptr};
  uint8_t* edge_chroma[2] = {nullptr, nullptr};
  alignas(16) uint8_t left_edge[32];  // 16 luma samples, 8 Cb, Cr pairs

  const AvcKernels* kernels = nullptr;
  AvcWatermark* watermark = nullptr;        // null: not asked for
  const std::atomic<bool>* stop = nullptr;  // the decoder gives up: leave at the next row
};

}  // namespace tessel
