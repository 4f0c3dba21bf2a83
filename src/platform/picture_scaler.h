// Brings a video picture to the size and colours of a window.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

struct SwsContext;

namespace tessel {

// A 4:2:0 picture or a part of one. Interleaved chroma (NV12) stands in `cb` alone.
struct PictureView {
  const uint8_t* y = nullptr;
  const uint8_t* cb = nullptr;
  const uint8_t* cr = nullptr;
  int luma_step = 0;  // bytes from row to row
  int chroma_step = 0;
  int width = 0;  // even
  int height = 0;
  bool interleaved = false;
};

class PictureScaler {
 public:
  // Writes `width` x `height` pixels of blue, green, red and an unused byte. Rows are `row_pixels` long, a multiple of
  // 16 and at least `width`; the padding and one more row may be written too. False when memory runs out.
  bool Scale(PictureView source, uint8_t* pixels, int row_pixels, int width, int height);

 private:
  struct FreeContext {
    void operator()(SwsContext* context) const;
  };
  using Context = std::unique_ptr<SwsContext, FreeContext>;

  void Halve(PictureView* picture, std::vector<uint8_t>* target);

  Context scaler_;
  Context converter_;
  std::vector<uint8_t> halves_[2];  // of the picture and of its half
  std::vector<uint8_t> scaled_;
};

}  // namespace tessel
