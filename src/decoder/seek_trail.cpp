#include "decoder/seek_trail.h"

#include <algorithm>
#include <functional>
#include <string_view>

namespace tessel {

size_t SeekTrail::ContentOf(ByteSpan unit) {
  return std::hash<std::string_view>()({reinterpret_cast<const char*>(unit.data()), unit.size()});
}

void SeekTrail::OnUnit(const ParsedFrameInfo& info, size_t key_content, const CodecSettings& settings) {
  const bool follows = Knows() && info.frame_number == last_.frame_number + 1 && settings == settings_;
  if (!follows) Forget();
  if (info.frame_type == kFrameI) {
    keys_.push_back({info.frame_number, key_content});
    while (keys_.size() > 1 && !pictures_.Find(keys_[1].number - 1)) keys_.pop_front();
  }
  last_ = info;
  settings_ = settings;
}

void SeekTrail::Forget() {
  keys_.clear();
  repeating_ = false;
  pictures_.Clear();
}

bool SeekTrail::LeadsTo(const SeekPlace& place, const ParsedFrameInfo& first, size_t content,
                        const CodecSettings& settings, bool quick) {
  constexpr int64_t kQuicker = 4;
  const bool known = settings == settings_ && std::ranges::any_of(keys_, [&](const Key& key) {
                       return key.number == first.frame_number && key.content == content;
                     });
  const bool near = quick || kQuicker * -place.Beyond(last_) <= -place.Beyond(first);
  repeating_ = known && (pictures_.Hold(place) || (near && pictures_.EndBefore(place)));
  return repeating_;
}

bool SeekTrail::Repeats(const ParsedFrameInfo& info) {
  const bool repeats = repeating_ && info.frame_number <= last_.frame_number;
  repeating_ = repeats && info.frame_number != last_.frame_number;
  return repeats;
}

}  // namespace tessel
