#include "source/index/ps_source.h"

#include <algorithm>
#include <utility>

namespace tessel {
namespace {

enum StreamId : uint8_t { kProgramEnd = 0xB9, kPackStart = 0xBA, kStreamMap = 0xBC };

constexpr size_t kLengthEnd = 6;  // start code, stream id, 16-bit length

// The maker marks the end of every slice of these, not of the picture.
bool MarksSlices(CodecId codec) { return codec == kCodecH264 || codec == kCodecH265 || codec == kCodecSvac; }

}  // namespace

void CMPEG2PSSource::Reset() {
  payload_left_ = 0;
  pack_.reset();
  skipped_ = 0;
}

size_t CMPEG2PSSource::ReadPacket(ByteSpan bytes) {
  if (payload_left_ > 0) return ReadPayload(bytes);
  if (bytes.size() < kLengthEnd) return 0;
  if (LoadBe32(bytes.data()) >> 8 != 1 || bytes[3] < kProgramEnd) return Resynchronise(bytes);
  // The media header may stand in front of the stream; a longer gap has swallowed a packet.
  if (std::exchange(skipped_, 0) > kMediaHeaderSize) LoseTrack();

  if (bytes[3] == kProgramEnd) return 4;
  if (bytes[3] == kPackStart) return ReadPack(bytes);
  if (bytes[3] == kStreamMap) return ReadMap(bytes);
  if (IsVideo(bytes[3])) return ReadVideo(bytes);
  if (IsMaker()) EndPicture();  // recorders send pictures whole
  is_video_ = false;
  payload_left_ = LoadBe16(&bytes[4]);
  return kLengthEnd;
}

size_t CMPEG2PSSource::ReadPayload(ByteSpan bytes) {
  const size_t size = std::min(payload_left_, bytes.size());
  if (is_video_) Append(bytes.first(size));
  payload_left_ -= size;
  if (payload_left_ == 0 && is_video_ && ends_picture_) EndPicture();
  return size;
}

size_t CMPEG2PSSource::ReadPack(ByteSpan bytes) {
  PackHeader pack;
  const ResultCode result = ReadPackHeader(bytes, &pack);
  if (result == TQ_ERR_NEED_DATA) return 0;
  if (result != TQ_OK) return OnDamage(bytes);
  if (IsMaker()) EndPicture();
  constexpr uint32_t kNoNumber = 0xFFFFFFFF;  // plain stuffing
  if (pack.frame_number && pack.frame_number != kNoNumber) SetNumber(*pack.frame_number);
  pack_ = file_.Position();
  return pack.size;
}

size_t CMPEG2PSSource::ReadMap(ByteSpan bytes) {
  StreamMap map;
  const ResultCode result = ReadProgramStreamMap(bytes, &map);
  if (result == TQ_ERR_NEED_DATA) return 0;
  if (result != TQ_OK) return OnDamage(bytes);
  TakeMap(map);
  const size_t size = kLengthEnd + LoadBe16(&bytes[4]);
  if (tables_.empty()) tables_.assign(bytes.begin(), bytes.begin() + static_cast<ptrdiff_t>(size));
  return size;
}

size_t CMPEG2PSSource::ReadVideo(ByteSpan bytes) {
  PesHeader header;
  const ResultCode result = ReadPesHeader(bytes, &header);
  if (result == TQ_ERR_NEED_DATA) return 0;
  if (result != TQ_OK || header.packet_size < header.header_size) return OnDamage(bytes);
  // A recorder's pack belongs to its picture: it holds the number, and the map in front of a key frame.
  const uint64_t pack = std::exchange(pack_, std::nullopt).value_or(file_.Position());
  BeginPacket(header, IsMaker() ? pack : file_.Position());
  is_video_ = true;
  ends_picture_ = IsMaker() && (header.marks & kMarkFrameEnd) && !MarksSlices(Codec());
  payload_left_ = header.packet_size - header.header_size;
  return header.header_size;
}

size_t CMPEG2PSSource::OnDamage(ByteSpan bytes) {
  LoseTrack();
  return Resynchronise(bytes);
}

size_t CMPEG2PSSource::Resynchronise(ByteSpan bytes) {
  constexpr size_t kUnread = 3;  // may be the beginning of a start code
  const size_t next = 1 + FindPsStartCode(bytes.subspan(1), kProgramEnd);
  const size_t size = next < bytes.size() ? next : bytes.size() - kUnread;
  skipped_ += size;
  return size;
}

}  // namespace tessel
