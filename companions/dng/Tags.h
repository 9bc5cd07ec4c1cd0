#pragma once

#include "dng/TiffFile.h"

#include <pictral/PictralData.h>

namespace dng {

// The colours behind a cell of the mosaic by row, 0 red, 1 green, 2 blue; null: the image is no mosaic.
const uint8_t* filtersOf(const android::PictralData& record, const android::RawImage& image);

// What a raw developer must know of the image: its samples, the camera's colours, and the shot.
void describe(const android::PictralData& record, const android::RawImage& image, Directory& main, Directory& exif);
void describePreview(uint32_t width, uint32_t height, uint32_t size, uint32_t offset, Directory& preview);

}  // namespace dng
