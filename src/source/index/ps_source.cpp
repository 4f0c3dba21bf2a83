#include "source/index/ps_source.h"

#include <algorithm>
#include <utility>

#include "format/own_groups.h"
#include "format/stream_types.h"
#include "source/index/entry_points.h"
#include "source/ps_units.h"

namespace tessel {
namespace {

// Up to the next start code. Bytes between units are no damage: recorders put filling and indexes of their own there.
size_t Resynchronise(ByteSpan bytes) {
  const size_t next = 1 + FindPsStartCode(bytes.subspan(1), kProgramEnd);
  return next < bytes.size() ? next : bytes.size() - (kPsStartCodeSize - 1);  // one may have begun
}

// By the first bytes of a picture.
CodecId DetectStreamType(ByteSpan picture) {
  ByteReader bytes(picture);
  const uint32_t start = ByteReader(picture).U32();
  if (start == 1) return kCodecH264;
  if (start >> 8 == 1) return kCodecMpeg4;
  return IsVideoBlock(ReadBlockHeader(&bytes).type) && bytes.Ok() ? kCodecOwnH264 : kCodecNone;
}

}  // namespace

size_t CMPEG2PSSource::ParsePacket(ByteSpan bytes) {
  if (bytes.size() < kPesLengthEnd) return 0;
  const uint8_t id = bytes[3];
  if (!BeginsWithStartCode(bytes) || id < kProgramEnd) return Resynchronise(bytes);
  if (id == kProgramEnd) return kPsStartCodeSize;
  if (id == kPackStart) return ParsePackHeader(bytes);

  if (bytes.size() < PsUnitSize(bytes)) return 0;
  const ByteSpan unit = bytes.first(PsUnitSize(bytes));
  const bool intact = id == kStreamMap ? ParseStreamMap(unit) : ParsePES(unit);
  if (intact) return unit.size();
  LoseTrack();
  return Resynchronise(bytes);
}

size_t CMPEG2PSSource::ParsePackHeader(ByteSpan bytes) {
  constexpr uint32_t kNoNumber = 0xFFFFFFFF;  // plain stuffing
  PackHeader pack;
  const ResultCode result = ReadPackHeader(bytes, &pack);
  if (result == TQ_ERR_NEED_DATA) return 0;
  if (result != TQ_OK) {
    LoseTrack();
    return Resynchronise(bytes);
  }
  if (pack.frame_number && pack.frame_number != kNoNumber) {
    if (IsStamped() && pack.frame_number != state_.pack_number) EndPicture();
    state_.pack_number = state_.next_number = pack.frame_number;
  }
  state_.pack = file_.Position();
  state_.behind_map = false;
  return pack.size;
}

bool CMPEG2PSSource::ParseStreamMap(ByteSpan unit) {
  StreamMap map;
  if (ReadProgramStreamMap(unit, &map) != TQ_OK) return false;
  if (IsStamped()) EndPicture();
  TakeMap(map);
  state_.behind_map = true;
  if (!state_.pack) state_.pack = file_.Position();
  if (description_.tables.empty()) description_.tables.assign(unit.begin(), unit.end());
  return true;
}

// For a plain stream whose map names no pictures that are known here.
void CMPEG2PSSource::LookForVideo(ByteSpan unit) {
  PesHeader header;
  if ((unit[3] & 0xF0) != 0xE0 || ReadPesHeader(unit, &header) != TQ_OK || !header.stamp) return;
  const CodecId codec = DetectStreamType(unit.subspan(header.header_size));
  if (codec != kCodecNone) TakeUnnamedVideo(header.stream_id, codec);
}

bool CMPEG2PSSource::ParsePES(ByteSpan unit) {
  if (Codec() == kCodecNone && !description_.tables.empty() && !IsStamped()) LookForVideo(unit);
  const uint8_t id = unit[3];
  if (!IsVideo(id) && !IsAudio(id) && id != kPrivateStream1) return true;
  PesHeader header;
  if (ReadPesHeader(unit, &header) != TQ_OK) return false;
  if (!IsVideo(id)) {
    IsAudio(id) ? NoteAudio() : NotePrivate(header);
    if (!IsStamped()) EndPicture();  // frames are sent whole, one behind the other
    return true;
  }
  if (BeginsPicture(header)) BeginPicture(StartOfPicture(header), header);
  state_.pack.reset();

  const ByteSpan payload = unit.subspan(header.header_size);
  AppendPayload(payload);
  if (!IsStamped()) return true;
  if (Track().p_seek_points && NeedsOnlyKeyFrame(payload)) MarkSeekPoint();
  if ((header.marks & kMarkFrameEnd) != 0 && !MarksSlices(Codec())) EndPicture();
  return true;
}

Mpeg2Source::PictureStart CMPEG2PSSource::StartOfPicture(const PesHeader& header) {
  PictureStart start{.offset = file_.Position(), .behind_map = std::exchange(state_.behind_map, false)};
  if (!Program().our_device) {
    // The map may name another codec than the one before.
    if (start.behind_map && state_.pack) start.map_distance = static_cast<uint32_t>(start.offset - *state_.pack);
    return start;
  }
  // A recorder's pack belongs to its picture: it holds the number, and the map in front of a key frame.
  start.offset = state_.pack.value_or(start.offset);
  if (IsStamped() && start.behind_map && header.scrambling == 0) {
    start.key_if_intra = true;
  } else if (IsStamped() || header.scrambling != 0) {
    start.access = start.behind_map && header.priority ? IndexedPicture::kKeyFrame : IndexedPicture::kNoAccess;
  }
  if (!IsStamped() || !state_.next_number) return start;

  // B pictures, which have no priority, may come under the number of their P picture. Where they have numbers of their
  // own in the order of showing, these step back behind it, and only the highest counts.
  start.number = state_.next_number;
  if (header.priority) {
    state_.reference_number = start.number;
  } else if (Track().b_frames > 0 && state_.picture_number) {
    const bool steps_back = state_.reference_number && *start.number < *state_.reference_number;
    start.number = steps_back ? *state_.picture_number : std::max(*start.number, *state_.picture_number + 1);
  }
  state_.picture_number = start.number;
  state_.next_number = *start.number + 1;
  return start;
}

}  // namespace tessel
