#pragma once

#include "dng/DngCorrections.h"
#include "dng/TiffFile.h"

#include <pictral/PictralData.h>

namespace dng {

// A mosaic unless the camera sees no colours, or the image is developed already.
android::SensorImage sensorImageOf(const android::PictralData& record, const android::RawImage& image);

// What a raw developer must know of the image: its samples, the camera's colours, and the shot. False: it can't be
// told.
bool describe(const android::PictralData& record, const android::RawImage& image, Directory& main, Directory& exif);
void describePreview(uint32_t width, uint32_t height, uint32_t size, Directory& preview);
void describePlace(const uint8_t* jpeg, uint32_t size, Directory& gps);  // as the encoded picture has it

}  // namespace dng
