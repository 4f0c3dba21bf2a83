// Draws the analysis data over the video in a window.
#pragma once

#include "platform/video_output.h"
#include "render/overlays/analysis_state.h"
#include "render/overlays/canvas.h"
#include "render/stream_overlays.h"

namespace tessel {

// Inside the output's drawing callback, with a state that is not empty. Without `built_in` only the measured and the
// numbered boxes are drawn.
void DrawScreenOverlays(const AnalysisState& state, const OverlaySwitches& switches, bool built_in, const View& view,
                        VideoOutput* output);

}  // namespace tessel
