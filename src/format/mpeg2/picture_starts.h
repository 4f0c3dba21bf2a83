// Finds where pictures begin in an elementary stream. A PES packet may begin anywhere in one (ISO/IEC 13818-1,
// 2.4.3.7), so the stream's own start codes decide.
#pragma once

#include <algorithm>
#include <cstddef>
#include <optional>

#include "format/mpeg2/picture_headers.h"

namespace tessel {

class PictureStarts {
 public:
  // Describes the last packet that began in the bytes.
  struct Packet {
    size_t begin = 0;
    bool new_stamp = false;
    bool may_be_packed = false;  // The picture under way may have a B-VOP packed with it.
  };

  explicit PictureStarts(CodecId codec = kCodecNone) : headers_(codec) {}

  // `bytes` are those since the last picture began, more of them each time. Gives where the next one begins, once the
  // bytes after its start code tell what it is or `at_end`, when no more come. `begun`: they begin with a picture; the
  // first one is looked for otherwise.
  std::optional<size_t> FindNext(ByteSpan bytes, bool begun, const Packet& packet, bool at_end);
  // The bytes up to the place that FindNext gave are the rest of the picture before: a header seemed to begin one, but
  // a slice of another layer came after it.
  bool IsRest() const { return is_rest_; }
  void SkipTo(size_t place) { scanned_ = place; }  // No picture begins before `place`.
  void Restart() { scanned_ = 0, picture_ = header_ = packed_ = kNone, has_parameters_ = is_rest_ = false; }
  bool HasPicture() const { return picture_ != kNone; }  // False: only headers in front of the picture have come.
  bool HasParameters() const { return has_parameters_ && HasPicture(); }

  // What the first bytes of a packet tell of it. kLookAhead bytes are enough.
  enum Head { kBegins, kGoesOn, kUnknown };
  Head Judge(ByteSpan bytes, ByteSpan head, bool new_stamp) const;

  // The place of the picture that the bytes begin with.
  PicturePlace Place(ByteSpan bytes);

 private:
  static constexpr size_t kNone = SIZE_MAX;

  void ReadParameters(ByteSpan bytes, size_t end);

  PictureHeaders headers_;
  size_t scanned_ = 0;
  size_t picture_ = kNone;  // the first slice or the picture's header, after its start code
  size_t header_ = kNone;   // A header after a field. The next slice tells which picture it belongs to.
  size_t packed_ = kNone;   // where a B-VOP begins that belongs to the unit if it ends its packet
  bool has_parameters_ = false;
  bool is_rest_ = false;
};

}  // namespace tessel
