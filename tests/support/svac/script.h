// The decisions of an SVAC encoder, before they are written in one of the two entropy codes. There is no public
// encoder, so the decisions are made at random, within what the format allows.
#pragma once

#include <cstdint>
#include <vector>

namespace tessel::test {

struct SvacCoefficient {
  int level;
  int run;  // number of zeros before the level
};
using SvacBlock = std::vector<SvacCoefficient>;  // in scan order

struct SvacMb {
  enum Kind { k16x16, k16x8, k8x16, k8x8, kIntra4x4, kIntra8x8, kSkip };

  Kind kind = kSkip;
  int address = 0;
  bool has_left = false, has_top = false;
  bool from_base = false;
  // For each luma block, -1 selects the most probable mode, and 0 to 3 one of the others.
  int other_mode[16] = {-1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1};
  int chroma_mode = 0;
  int ref[4] = {};  // by partition
  int mvd[4][2] = {};
  int cbp = 0;
  int pattern_4x4[4] = {};
  int qp_delta = 0;
  std::vector<SvacBlock> blocks{};  // only those that are marked in the patterns

  bool intra() const { return kind == kIntra4x4 || kind == kIntra8x8; }
  int partitions() const { return kind == k16x16 ? 1 : kind == k8x8 ? 4 : 2; }
};

struct SvacSliceScript {
  bool enhancement = false;
  bool field = false, bottom = false;
  bool intra = false;
  bool one_reference = true;
  bool fixed_qp = true;
  int qp_delta = 0;
  int filter_offset_a = 0, filter_offset_b = 0;
  std::vector<SvacMb> mbs{};
};

struct SvacPictureScript {
  bool key = false;  // whether the picture has parameter sets and IDR slices
  int frame_num = 0;
  std::vector<SvacSliceScript> slices{};
};

// The content of the parameter sets.
struct SvacFormat {
  struct Region {
    int left, top, right, bottom;  // in macroblocks, including the last column and row
  };

  int width_in_mbs = 5, height_in_mbs = 4;  // of the base layer
  bool fields = false;
  bool layers = false;
  bool arithmetic = false;
  bool loop_filter = true;
  bool fixed_qp = false;
  int qp = 28;
  int chroma_format = 1;
  int luma_depth = 8, chroma_depth = 8;
  std::vector<Region> regions{};  // with fields, they must begin at an even row and end at an odd one
  bool skips_background = false;

  int width() const { return 16 * width_in_mbs << layers; }
  int height() const { return 16 * height_in_mbs << layers; }
};

struct SvacScript {
  SvacFormat format;
  std::vector<SvacPictureScript> pictures{};
};

struct SvacRecipe {
  enum Style {
    kAnything,
    kCamera,  // mostly skipped and 16x16 macroblocks with few coefficients; only tools that AVS1 has as well
    kAvs1,    // P pictures that AVS1 decodes to the same samples: no residual, nothing skipped
  };

  SvacFormat format{};
  Style style = kAnything;
  int pictures = 6;
  int key_distance = 100;
  int mbs_in_slice = 1 << 20;  // the maximum; a region is always a single slice
  uint32_t seed = 1;
};

SvacScript MakeSvacScript(const SvacRecipe& recipe);

}  // namespace tessel::test
