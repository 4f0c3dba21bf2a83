#include "source/index/iso_source.h"
#include "source/index/ps_source.h"
#include "source/index/ts_source.h"
#include "source/index/zor_source.h"

namespace tessel {

std::unique_ptr<IIndexSource> MakeIndexSource(SystemFormat format) {
  switch (format) {
    case kFormatOwn:
      return std::make_unique<CZorSource>();
    case kFormatProgramStream:
      return std::make_unique<CMPEG2PSSource>();
    case kFormatTransportStream:
      return std::make_unique<CMPEG2TSSource>();
    case kFormatMp4:
      return std::make_unique<CISOSource>();
    default:
      return nullptr;
  }
}

}  // namespace tessel
