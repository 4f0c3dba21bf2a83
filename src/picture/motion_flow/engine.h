// Builds the picture halfway between two 4:2:0 pictures. It finds a motion vector for each macroblock and averages the
// two pictures along it. At a cut, or if too many blocks find no match, the new picture is a copy of the earlier one.
//
// An engine is placed in memory that its caller provides, and allocates none itself. It is not thread-safe.
#pragma once

#include <cstddef>
#include <cstdint>

namespace tessel {

enum MotionFlowResult : uint32_t {
  kMotionFlowOk = 1,
  kMotionFlowNullArgument = 0x80000001,
  kMotionFlowBadParam = 0x80000002,
  kMotionFlowBadFlag = 0x80000003,  // `flag` is not 0
};

struct MotionFlowParam {
  int32_t width = 0;         // at least 80, and a multiple of 16
  int32_t height = 0;        // at least 48
  int32_t first_check = 2;   // must be 2
  int32_t second_check = 1;  // must be 1
};

struct MotionFlowMemTab {
  void* base = nullptr;  // 16-byte aligned
  size_t size = 0;
};

// Rows are packed. Both chroma planes are processed alike, so their order doesn't matter.
struct MotionFlowPlanes {
  uint8_t* luma = nullptr;
  uint8_t* chroma[2] = {};
};

struct MotionFlowIo {
  MotionFlowPlanes earlier;  // the engine never writes to the earlier or the later picture
  MotionFlowPlanes later;
  MotionFlowPlanes output;  // must not overlap the other two
};

struct MotionFlowContext;

MotionFlowResult MOTIONFLOW_GetMemSize(MotionFlowMemTab* memory, const MotionFlowParam* param, uint32_t flag);
MotionFlowResult MOTIONFLOW_Create(const MotionFlowMemTab* memory, const MotionFlowParam* param, uint32_t flag,
                                   MotionFlowContext** handle);

// Writes the picture between two others. The later picture must be the earlier one of the next call, because the engine
// keeps what it has computed for it.
MotionFlowResult MOTIONFLOW_Process(MotionFlowContext* handle, const MotionFlowIo* io);

// Despite its name, only prepares the engine for a new sequence of pictures. Must be called before a pair that doesn't
// continue the last one, but need not be called before the memory is freed.
MotionFlowResult MOTIONFLOW_Destroy(MotionFlowContext* handle);

}  // namespace tessel
