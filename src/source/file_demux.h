// The frame reader of an opened file, one class a container. Playing does not go through it: the file source hands its
// bytes to the splitters, so no reader parses frames yet.
#pragma once

#include <memory>

#include "core/bytes/byte_reader.h"
#include "core/media/media_header.h"
#include "core/os/result_code.h"

namespace tessel {

class IFileDemux {
 public:
  virtual ~IFileDemux() = default;

  virtual ResultCode Init() { return TQ_OK; }
  virtual void Release() {}
  virtual void SetMediaHeader(const MediaHeaderBytes& /*header*/) {}
  virtual ResultCode InputData(ByteSpan /*bytes*/) { return TQ_OK; }
  virtual ResultCode GetFrame(ByteSpan* /*frame*/) { return TQ_ERR_NOT_SUPPORTED; }
  virtual void Reset() {}
};

// Of the containers that are read as a run of bytes.
class BufferedDemux : public IFileDemux {
 public:
  static constexpr size_t kCapacity = 1u << 20;

  ResultCode Init() final;  // TQ_ERR_NOT_SUPPORTED without memory
  void Release() final;
  void SetMediaHeader(const MediaHeaderBytes& header) final { header_ = header; }
  ResultCode InputData(ByteSpan bytes) final;  // TQ_ERR_ORDER, and nothing is taken, when they don't fit
  void Reset() final { length_ = 0; }

 private:
  MediaHeaderBytes header_{};
  std::unique_ptr<uint8_t[]> buffer_;
  size_t length_ = 0;
};

class CZorDefDemux final : public BufferedDemux {};
class CZorPSDemux final : public BufferedDemux {};
class CZorTSDemux final : public BufferedDemux {};
class CISODemux final : public IFileDemux {};  // its tables say where the frames lie: it needs no bytes

}  // namespace tessel
