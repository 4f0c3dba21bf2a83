// The image enhancement of a video renderer: which modules are on, their values and the region. libtq_vie.so does the
// work.
#pragma once

#include <array>
#include <functional>
#include <mutex>
#include <optional>

#include "base/os/memory.h"
#include "base/os/result_code.h"
#include "platform/library.h"
#include "render/region_picture.h"
#include "siblings/enhance/tq_vie.h"

namespace tessel {

// All operations may be called from any thread.
class Enhancement {
 public:
  ResultCode SetModuConfig(int32_t modules, bool on);
  ResultCode GetModuConfig(int32_t* modules);
  ResultCode SetParaConfig(const _KAVRA_VIE_DYNPARAM_* param);
  ResultCode GetParaConfig(_KAVRA_VIE_DYNPARAM_* param);
  // The size is that of the picture shown last, or 0; it counts until a picture was enhanced. `rect` is rounded.
  ResultCode SetRegion(int32_t region, _TQ_RECT_* rect, uint32_t width, uint32_t height);

  // Once there is a result, `room` is asked where the whole picture shall go: to other memory, to where it is, or
  // with null nowhere. A failure leaves the picture as it was.
  ResultCode EnhanceFrame(PackedPicture picture, const std::function<uint8_t*()>& room);

 private:
  struct Entries {
    static constexpr const char* kLibrary = "TQ_VIE.dll";
    bool Resolve(EntryFinder find);

    decltype(&TQ_VIE_GetMemSize) get_mem_size;
    decltype(&TQ_VIE_Create) create;
    decltype(&TQ_VIE_GetConfig) get_config;
    decltype(&TQ_VIE_SetConfig) set_config;
    decltype(&TQ_VIE_Process) process;
  };
  struct Context {  // for pictures of one size
    uint32_t width = 0;
    uint32_t height = 0;
    VieContext* handle = nullptr;
    std::array<AlignedBytes, 2> blocks;
    AlignedBytes output;
  };
  using Values = std::array<int32_t, KAVRA_VIE_VALUES>;  // as in the application's record

  static Values UsualValues();
  static VieParamList ListOf(uint32_t modules, const Values& values);

  // These expect the lock.
  ResultCode CreateEnhancement(uint32_t width, uint32_t height);
  void ReleaseEnhancement();
  ResultCode Send(uint32_t modules, const Values& values);

  std::mutex mutex_;  // the enhancement lock: guards all below; the renderer's lock may be taken under it
  SiblingLibrary<Entries>::Reference library_;
  uint32_t modules_ = 0;
  Values first_values_ = UsualValues();  // of the next context; one that exists has its own
  std::optional<_TQ_RECT_> region_;
  std::optional<Context> context_;
};

}  // namespace tessel
