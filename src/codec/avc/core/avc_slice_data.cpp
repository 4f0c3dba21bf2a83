#include "codec/avc/core/avc_slice_data.h"

#include <cstring>

namespace tessel {

void AVCDEC_StartMacroblock(AvcDecContext& c, int mb_x, int mb_y) {
  c.mb_x = mb_x;
  c.mb_y = mb_y;
  c.mb = c.mb_rows[mb_y & 1] + 1 + mb_x;
  c.mb_above = c.mb_rows[~mb_y & 1] + 1 + mb_x;
  c.mb->slice_num = c.slice.slice_num;
  c.luma_offset = 16 * (mb_y * c.row_step + mb_x);
  c.chroma_offset = 8 * mb_y * c.row_step + 16 * mb_x;

  // Slices are runs of macroblocks in raster order: a neighbour is in this one unless it lies before its start.
  const int before = mb_y * c.mb_width + mb_x - static_cast<int>(c.slice.first_mb_in_slice);
  uint32_t avail = 0;
  if (mb_x > 0 && before >= 1) avail |= AVC_LEFT;
  if (before >= c.mb_width) avail |= AVC_TOP;
  if (mb_x < c.mb_width - 1 && before >= c.mb_width - 1) avail |= AVC_TOP_RIGHT;
  if (mb_x > 0 && before >= c.mb_width + 1) avail |= AVC_TOP_LEFT;
  c.avail = avail;
}

void AVCDEC_StoreColocated(AvcDecContext& c) {
  const AvcMbRecord& mb = *c.mb;
  AvcColMb& col = c.col[c.mb_y * c.mb_width + c.mb_x];
  if (mb.mb_type & kMbIntra) {
    std::memset(col.ref, kAvcColIntra, sizeof col.ref);
    col.mb_class = 0;
    return;
  }
  col.mb_class = mb.edge.partitions;
  bool list0_only = true;
  for (int i = 0; i < 4; ++i) {
    const int list = mb.ref[0][i] < 0;
    list0_only &= list == 0;
    col.ref[i] = static_cast<uint8_t>(mb.edge.ref_id[list][i] | (mb.ref[list][i] != 0 ? 0x80 : 0));
  }
  if (col.mb_class == 0) {
    col.mv[0] = mb.edge.mv[mb.ref[0][0] < 0][0];
  } else if (list0_only) {
    std::memcpy(col.mv, mb.edge.mv[0], sizeof col.mv);
  } else {
    for (int block = 0; block < 16; ++block) {
      col.mv[block] = mb.edge.mv[mb.ref[0][(block >> 3) * 2 + (block >> 1 & 1)] < 0][block];
    }
  }
}

void AVCDEC_ReportRowProgress(AvcDecContext& c, int mb_y) {
  const AvcPadTable& pad = c.kernels->pad;
  const int width = 16 * c.mb_width + 2 * kAvcBorderBytes;
  uint8_t* const luma = c.luma - kAvcBorderBytes;
  uint8_t* const chroma = c.chroma - kAvcBorderBytes;
  const auto finish_row = [&](int row) {
    pad.AvcPadLumaSides(luma + 16 * row * c.row_step, width, c.row_step);
    pad.AvcPadChromaSides(chroma + 8 * row * c.row_step, width, c.row_step);
    if (row == 0) {
      pad.AvcPadLumaTop(luma - 20 * c.row_step, width, c.row_step);
      pad.AvcPadChromaTop(chroma - 10 * c.row_step, width, c.row_step);
    }
  };
  if (mb_y > 0) finish_row(mb_y - 1);
  if (mb_y == c.mb_height - 1) {
    finish_row(mb_y);
    pad.AvcPadLumaBottom(luma + 16 * c.mb_height * c.row_step, width, c.row_step);
    pad.AvcPadChromaBottom(chroma + 8 * c.mb_height * c.row_step, width, c.row_step);
    if (c.complete_so_far) c.progress->Publish(kAvcAllRows);
  } else if (c.complete_so_far && mb_y > 0) {
    c.progress->Publish(static_cast<uint32_t>(mb_y));
  }
}

}  // namespace tessel
