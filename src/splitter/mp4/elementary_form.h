// Samples of MP4 files lack what decoders need in each frame: start codes, parameter sets, sound headers.
#pragma once

#include <map>
#include <utility>
#include <vector>

#include "format/frame_buffer.h"
#include "format/mp4_boxes.h"

namespace tessel {

class ElementaryForm {
 public:
  // The format must stay as long as this.
  explicit ElementaryForm(const Mp4Format& format) : format_(format) { Rewind(); }

  // False when the sample is damaged, or the frame too large. A sample may hold nothing that a decoder needs.
  bool Append(ByteSpan sample, bool key, FrameBuffer* frame);
  // False for what only belongs to one: headers, messages, further slices, fields.
  bool BeginsPicture(ByteSpan sample) const;
  // Reading goes on elsewhere: what earlier samples brought is forgotten.
  void Rewind();

 private:
  bool AppendAvc(ByteSpan sample, bool key, FrameBuffer* frame);
  bool AppendSets(FrameBuffer* frame) const;
  bool KeepSet(ByteSpan set);

  const Mp4Format& format_;

  // H.264. The parameter sets by type and id: those of the format, until a sample brings another one.
  std::map<std::pair<uint32_t, uint32_t>, std::vector<uint8_t>> sets_;
};

}  // namespace tessel
