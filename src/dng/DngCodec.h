#pragma once

#include <pictral/PictralData.h>

namespace android {

int dngCodecRegister(void* data);  // -1: the companion that compresses is missing, and files become uncompressed ones
int dngCodecUnRegister();          // always 0
// Writes the record's raw image as a DNG into the descriptor, which it closes; the codec buffer holds the preview.
int dngCodecProcess(const int& fd, const unsigned& width, const unsigned& height, const PictralData* data,
                    void* codecBuffer);

}  // namespace android
using android::dngCodecProcess;
using android::dngCodecRegister;
using android::dngCodecUnRegister;
