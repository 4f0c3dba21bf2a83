#include "base/media/callbacks.h"

namespace tessel {

void PlayerCallbacks::Clear() {
  const auto clear = [](auto&... slots) { (slots.Set(nullptr, nullptr), ...); };
  clear(file_index, play_end, source_buffer, watermark, encrypt_type, video_dimension, pre_record, addition_data,
        text_data, source_run_time, decoder_run_time);
  for (auto& slot : decode) clear(slot);
  for (uint32_t region = 0; region < kMaxRegions; ++region) {
    clear(display[region], display_inner[region], draw[region], ivs_draw[region]);
  }
}

}  // namespace tessel
