#include "codec/svac/svac_slice_header.h"

#include <algorithm>

#include "codec/svac/svac_decoder.h"
#include "codec/svac/svac_messages.h"

namespace tessel {
namespace {

// Checks the regions of a slice, and draws them into the map unless it already contains them. If regions overlap, the
// later one wins.
bool ActivateRegions(SvacRegionMap& map, SvacSlice& slice) {
  const SvacRegionList& list = slice.pps.regions;
  const auto width = static_cast<uint32_t>(slice.sps.pic_width_in_mbs);
  const auto mb_count = static_cast<uint32_t>(width * slice.sps.pic_height_in_mbs);
  for (int i = 0; i < list.num_roi; ++i) {
    if (list.roi_end[i] < list.roi_start[i] || list.roi_end[i] >= mb_count) {
      return SvacFail("pos_roi is wrong. Bitstream Error\n");
    }
  }
  const bool draw = list != map.drawn;
  if (draw) std::fill_n(map.numbers, mb_count, 0);
  map.fitsFields = mb_count % 2 == 0;
  for (int i = 0; i < list.num_roi; ++i) {
    const uint32_t left = list.roi_start[i] % width, right = list.roi_end[i] % width;
    const uint32_t top = list.roi_start[i] / width, bottom = list.roi_end[i] / width;
    const uint32_t columns = left <= right ? right - left + 1 : 0;
    map.fitsFields &= columns * (bottom - top + 1) % 2 == 0;
    for (uint32_t y = top; draw && y <= bottom; ++y) std::fill_n(map.numbers + y * width + left, columns, i + 1);
  }
  map.drawn = list;
  slice.numRoi = list.num_roi;
  return true;
}

bool SVACDEC_ActivateParameterSets(SvacDecoder& d, uint32_t pps_id, SvacSlice& slice) {
  constexpr uint32_t kChroma422 = 2;
  const SvacPps* const pps = d.ppsTable.Find(pps_id);
  if (!pps) return SvacFail("error: invalid pps_id in slice_header.\n");
  const SvacSps* const sps = d.spsTable.Find(pps->pps_seq_parameter_id);
  if (!sps) return SvacFail("error: invalid pps_seq_parameter_id in slice_header.\n");
  if (sps->chroma_format_idc == kChroma422) return false;
  d.unit.spsActive = true;
  slice.sps = *sps;
  slice.pps = *pps;
  return !sps->roi_flag || pps->regions.num_roi == 0 || ActivateRegions(d.roiMap, slice);
}

bool ReadFieldFlags(SvacDecoder& d, SvacSlice& slice) {
  slice.fieldPicFlag = !slice.sps.frame_mbs_only_flag && d.bits.Flag();
  if (!slice.fieldPicFlag) return true;
  // After a complete first field, the next one is the second, whatever its flag says.
  slice.bottomFieldFlag = d.bits.Flag() || d.unit.nextMbAddr[slice.layer] >= slice.mbCount();
  return slice.numRoi == 0 || d.roiMap.fitsFields || SvacFail("Unsupported ROI area. \n");
}

bool ReadQp(SvacBitReader& bits, SvacSlice& slice) {
  int64_t qp = slice.sliceRegion != 0 ? slice.pps.roi_qp : slice.pps.pic_init_qp;
  slice.fixedQpFlag = true;
  if (!slice.pps.fixed_pic_qp_flag) {
    slice.fixedQpFlag = bits.Flag();
    qp += bits.Se();
  }
  if (qp < 0 || qp > kSvacMaxQp) return SvacFail("BITSTREAM Error of QP. \n");
  slice.sliceQp = static_cast<int>(qp);
  return true;
}

// Reads an offset for the loop filter. Any offset beyond these limits also selects the end of the filter's tables.
int ReadFilterOffset(SvacBitReader& bits) { return std::clamp(bits.Se(), -256, 256); }

}  // namespace

bool SVACDEC_ReadSliceHeader(SvacDecoder& d, SvacNalHeader nal, SvacSlice& slice) {
  SvacBitReader& bits = d.bits;
  if (!SVACDEC_ActivateParameterSets(d, bits.Ue(), slice)) return false;
  slice.layer = nal.enhancement() ? kSvacEnhancementLayer : kSvacBaseLayer;
  slice.picWidth = d.Layout(slice.layer).picWidth;
  slice.picHeight = d.Layout(slice.layer).picHeight;
  slice.picNum = 2 * static_cast<int>(bits.Bits(8));
  if (nal.idr()) bits.Ue();
  if (!ReadFieldFlags(d, slice)) return false;

  const uint32_t first_mb_in_slice = bits.Ue();
  if (first_mb_in_slice >= static_cast<uint32_t>(slice.mbCount())) return false;
  slice.firstMb = static_cast<int>(first_mb_in_slice);
  slice.sliceRegion = slice.RegionAt(d.roiMap, slice.firstMb % slice.widthInMbs(), slice.firstMb / slice.widthInMbs());

  slice.sliceType = SvacSliceTypeOf(bits.Ue());
  d.unit.lastSliceIsB = slice.sliceType == SvacSliceType::kB;
  if (d.unit.lastSliceIsB) return SvacFail("Unsupported slice TYPE B. \n");
  const bool predicted = slice.sliceType == SvacSliceType::kP;
  // The bottom field of an I picture can only refer to the top one, so no index is expected. It is unknown whether some
  // cameras write one anyway.
  slice.refIdxAbsentFlag = !predicted || bits.Flag();
  slice.refIdxBits = predicted && slice.fieldPicFlag ? 2 : 1;
  if (!ReadQp(bits, slice)) return false;
  if (!slice.pps.deblocking_off_flag && bits.Flag()) {
    slice.filterOffsetA = ReadFilterOffset(bits);
    slice.filterOffsetB = ReadFilterOffset(bits);
  }
  return bits.BitsLeft() >= 0;
}

}  // namespace tessel
