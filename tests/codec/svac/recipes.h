// Small streams that together cover the supported coding tools.
#pragma once

#include <ostream>

#include "support/svac/script.h"

namespace tessel::test {

struct NamedRecipe {
  const char* name;
  SvacRecipe recipe;
  uint32_t checksum;  // of the decoded pictures, computed with an independently written model of the decoder
};
inline void PrintTo(const NamedRecipe& row, std::ostream* out) { *out << row.name; }

inline const std::vector<SvacFormat::Region> kRegions = {{1, 0, 2, 1}, {3, 2, 4, 3}};

inline const NamedRecipe kRecipes[] = {
    {"Frames", {}, 0xBDDC60D0},
    {"Slices", {.format = {.qp = 43}, .mbs_in_slice = 7}, 0xE0959988},
    {"Fields", {.format = {.fields = true}, .mbs_in_slice = 8}, 0xF056AF01},
    {"Layers", {.format = {.width_in_mbs = 3, .layers = true, .qp = 20}, .mbs_in_slice = 30}, 0xAA3F657F},
    {"FieldsAndLayers", {.format = {.width_in_mbs = 3, .fields = true, .layers = true, .fixed_qp = true}}, 0x223E6193},
    {"Regions", {.format = {.regions = kRegions}}, 0xDC323DF2},
    {"RegionsOfFields", {.format = {.fields = true, .regions = kRegions}}, 0xD3A7324C},
    {"SkippedBackground", {.format = {.layers = true, .regions = kRegions, .skips_background = true}}, 0xC05F44E2},
    {"SkippedBackgroundOfFields",
     {.format = {.fields = true, .layers = true, .regions = kRegions, .skips_background = true}},
     0x1170B9CB},
    {"NoChroma", {.format = {.loop_filter = false, .chroma_format = 0}}, 0x5E130480},
    {"HighBitDepth", {.format = {.qp = 40, .luma_depth = 10, .chroma_depth = 9}}, 0xD3A8B285},
    {"OneColumn", {.format = {.width_in_mbs = 1, .qp = 12, .chroma_format = 3}}, 0x5EE37924},
};

}  // namespace tessel::test
