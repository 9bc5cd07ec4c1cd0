#pragma once

#include "dng/DngSensor.h"

#include <cstdint>
#include <vector>

namespace android {

// A raw image with one sample for each pixel, as its camera describes it. Borrows the metadata.
struct SensorImage {
    const camera_metadata *camera, *shot;
    SensorArray array;
    bool isMosaic;        // behind colour filters
    uint8_t arrangement;  // of these
};

// The lists of opcodes by which raw developers correct it: the samples as the sensor gives them, then the bent lines of
// the developed picture. Empty: there is nothing to correct. False, and logged: the metadata contradict themselves.
bool makeSampleOpcodes(const SensorImage& image, std::vector<uint8_t>& list);
bool makeLensOpcodes(const SensorImage& image, std::vector<uint8_t>& list);

}  // namespace android
