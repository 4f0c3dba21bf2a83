// Conversion of pictures that the application holds into BMP and JPEG: the bodies of the exports of the same names.
#pragma once

#include <cstdint>

namespace tessel {

// `type` is a PictureType: BMP takes all (a file not kPictureUnconverted), JPEG only kPictureYv12. Width and height go
// from 32 to 6000 pixels. A 704x240 or 704x288 picture is a single field and comes out at twice the height.
bool ConvertToBmp(const uint8_t* picture, uint32_t picture_size, int32_t width, int32_t height, int32_t type,
                  uint8_t* bmp, int32_t bmp_capacity, uint32_t* bmp_size);
bool ConvertToBmpFile(const uint8_t* picture, uint32_t picture_size, int32_t width, int32_t height, int32_t type,
                      const char* path);
bool ConvertToJpeg(const uint8_t* picture, uint32_t picture_size, int32_t width, int32_t height, int32_t type,
                   uint8_t* jpeg, uint32_t jpeg_capacity, uint32_t* jpeg_size);
bool ConvertToJpegFile(const uint8_t* picture, uint32_t picture_size, int32_t width, int32_t height, int32_t type,
                       const char* path);

}  // namespace tessel
