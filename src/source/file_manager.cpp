#include "source/file_manager.h"

#include <algorithm>
#include <utility>

#include "core/os/port_lock.h"
#include "core/os/thread.h"
#include "source/media_description.h"
#include "source/media_probe.h"

namespace tessel {
namespace {

constexpr uint32_t kHeaderSearched = 1024;  // recorders put up to so much in front of the media header

SystemFormat FormatOf(const MediaHeaderBytes& header) {
  MediaHeader read;
  return ReadMediaHeader(header, &read) ? read.system_format : kFormatUnknown;
}

}  // namespace

ResultCode CFileManager::Open(const char* path) {
  Close();
  if (!DetectFileFormat(path)) return TQ_ERR_NOT_SUPPORTED;
  const SystemFormat format = FormatOf(header_);
  index_ = MakeIndexSource(format);
  if (!index_) return TQ_ERR_NOT_SUPPORTED;
  const ResultCode result = index_->Open(path, header_);
  if (result == TQ_OK) return TQ_OK;
  index_.reset();
  if (result == TQ_ERR_NOT_SUPPORTED || format == kFormatMp4) return TQ_ERR_NOT_SUPPORTED;

  // No picture to start from was found. It can still be played when it holds what its header says.
  MediaHeader header, found;
  ReadMediaHeader(header_, &header);
  if (MEDIAPROBE_ProbeFile(path, &found) != TQ_OK || found.system_format != format) return TQ_ERR_NOT_SUPPORTED;
  info_ = DescribeHeader(header);
  return TQ_OK;
}

bool CFileManager::DetectFileFormat(const char* path) {
  constexpr uint32_t kProgramStreamToo = 10;
  uint8_t begin[kHeaderSearched];
  const FileHandle file(SYS_OpenFile(path, kFileReadShared));
  const ByteSpan bytes(begin, SYS_ReadFile(file.get(), kHeaderSearched, begin));
  MediaHeader header;
  size_t at = 0;
  while (at < bytes.size() && !ReadMediaHeader(bytes.subspan(at), &header)) ++at;
  if (at < bytes.size()) {
    std::copy_n(&bytes[at], kMediaHeaderSize, header_.begin());
    if (header.system_format == kProgramStreamToo) StoreLe16(&header_[8], kFormatProgramStream);
    return true;
  }
  if (MEDIAPROBE_ProbeFile(path, &header) != TQ_OK) return false;
  header_ = WriteMediaHeader(header);
  return true;
}

bool CFileManager::StartIndex(std::function<void()> on_revised, std::function<void()> on_done) {
  if (!index_) return false;
  thread_ = SYS_CreateThread("index",
                             [index = index_.get(), on_revised = std::move(on_revised), on_done = std::move(on_done)] {
                               if (index->Scan(on_revised)) on_done();
                             });
  return thread_.joinable();
}

void CFileManager::Close() {
  if (index_) index_->Stop();
  if (thread_.joinable()) {
    PortLock::Waits lends;  // the thread may be inside a function of the application
    thread_.join();
  }
  index_.reset();
  info_ = {};
}

}  // namespace tessel
