// Creates the stages, so that only factories.cpp depends on their classes. The functions return null if the requested
// format, codec or kind is unknown.
#pragma once

#include <memory>

#include "base/media/decoder.h"
#include "base/media/ids.h"
#include "base/media/renderer.h"
#include "base/media/source.h"
#include "base/media/splitter.h"
#include "base/media/stage_owner.h"

namespace tessel {

std::shared_ptr<CStreamBuffer> MakeStreamBuffer(uint32_t capacity);  // returns null if memory runs out
std::shared_ptr<ISource> MakeFileSource(IStageOwner& owner);
std::shared_ptr<ISource> MakeStreamSource(IStageOwner& owner);
std::shared_ptr<ISplitter> MakeSplitter(uint32_t system_format, IStageOwner& owner, uint32_t channel);
std::shared_ptr<IDecoder> MakeDecoder(uint32_t codec, IStageOwner& owner, uint32_t channel);
// Returns TQ_OK if decoders can use hardware, TQ_ERR_ORDER if there is no usable library for it, and
// TQ_ERR_NOT_SUPPORTED if the library cannot decode on this machine.
ResultCode CheckHardwareDecoder();
std::shared_ptr<IRenderer> MakeRenderer(uint32_t kind, IStageOwner& owner, uint32_t channel);

}  // namespace tessel
