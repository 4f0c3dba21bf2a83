#include "core/module/factories.h"

namespace tessel {

std::shared_ptr<CStreamBuffer> MakeStreamBuffer(uint32_t) { return nullptr; }

std::shared_ptr<ISource> MakeFileSource(IStageOwner&) { return nullptr; }
std::shared_ptr<ISource> MakeStreamSource(IStageOwner&) { return nullptr; }

std::shared_ptr<ISplitter> MakeSplitter(uint32_t system_format, IStageOwner&, uint32_t) {
  switch (system_format) {
    default:
      return nullptr;
  }
}

bool IsVideoCodec(uint32_t codec) { return (codec >= kCodecOwnH264 && codec <= kCodecSvac) || codec == kCodecH264; }

std::shared_ptr<IDecoder> MakeDecoder(uint32_t codec, IStageOwner&, uint32_t) {
  switch (codec) {
    default:
      return nullptr;
  }
}

std::shared_ptr<IRenderer> MakeRenderer(uint32_t kind, IStageOwner&, uint32_t) {
  switch (kind) {
    default:
      return nullptr;
  }
}

}  // namespace tessel
