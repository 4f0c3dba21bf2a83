// Reads the frames of a recorded file as they are stored. Playing never uses this. There is one class a container,
// which an index source feeds from any key frame on. Unlike a splitter it needs no tables.
#pragma once

#include <array>
#include <memory>
#include <optional>
#include <vector>

#include "base/os/result_code.h"
#include "format/media_header.h"
#include "format/own_groups.h"
#include "format/ts_packets.h"

namespace tessel {

struct FileFrame {
  Pin kind = kPinVideo;   // pictures or sound, in the codec that the media header names
  uint32_t stamp_ms = 0;  // The container's own stamp. In the own format that of the frame's group.
  ByteSpan bytes;         // Valid until the next call of the reader.
};

class IFileDemux {
 public:
  virtual ~IFileDemux() = default;

  virtual ResultCode Init() { return TQ_OK; }
  virtual void Release() {}
  virtual void SetMediaHeader(const MediaHeaderBytes& /*header*/) {}
  virtual ResultCode InputData(ByteSpan /*bytes*/) { return TQ_OK; }
  // TQ_ERR_NEED_DATA when no frame is complete. `at_end`: no more bytes come, so the frame under assembly is complete.
  virtual ResultCode GetFrame(FileFrame* /*frame*/, bool /*at_end*/) { return TQ_ERR_NEED_DATA; }
  virtual void Reset() {}
};

// The base for containers that are read as a run of bytes.
class BufferedDemux : public IFileDemux {
 public:
  static constexpr size_t kCapacity = 1u << 20;

  ResultCode Init() final;  // TQ_ERR_NOT_SUPPORTED without memory
  void Release() final;
  void SetMediaHeader(const MediaHeaderBytes& header) final { ReadMediaHeader(header, &header_); }
  ResultCode InputData(ByteSpan bytes) final;  // TQ_ERR_ORDER, and nothing is taken, when they don't fit
  ResultCode GetFrame(FileFrame* frame, bool at_end) final;
  void Reset() final;

 protected:
  // Reads the unit that begins the bytes and tells its size; 0 when it is not all there.
  virtual size_t ParseUnit(ByteSpan bytes) = 0;
  virtual void Flush() {}
  virtual void ResetParser() = 0;

  MediaHeader header_;
  std::optional<FileFrame> ready_;

 private:
  std::unique_ptr<uint8_t[]> buffer_;
  size_t read_ = 0;
  size_t write_ = 0;
};

class CZorDefDemux final : public BufferedDemux {
  size_t ParseUnit(ByteSpan bytes) override;
  void ResetParser() override { group_ = {}; }

  ZorGroupHeader group_;  // The header of the current group. Its count of blocks goes down as they are read.
};

// Gathers the frames of PES packets: of the first stream of pictures that it meets, and the first of sound.
class PesDemux : public BufferedDemux {
 protected:
  void BeginPacket(uint16_t id, const PesHeader& header);  // `id`: PID or stream id
  void Append(uint16_t id, ByteSpan payload);

 private:
  struct Stream {
    uint16_t id = 0;
    std::optional<uint32_t> stamp;  // of the frame under assembly; 45 kHz
    std::vector<uint8_t> bytes;
  };

  void Flush() final;
  void ResetParser() final { streams_ = {}; }
  void EndFrame(Pin kind);

  std::array<Stream, 2> streams_;  // by pin
  std::vector<uint8_t> handed_out_;
};

class CZorPSDemux final : public PesDemux {
  size_t ParseUnit(ByteSpan bytes) override;
};

class CZorTSDemux final : public PesDemux {
  size_t ParseUnit(ByteSpan bytes) override;
};

class CISODemux final : public IFileDemux {};  // bytes alone don't say where its frames lie: it takes and gives none

}  // namespace tessel
