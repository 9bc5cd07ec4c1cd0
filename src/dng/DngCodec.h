#pragma once

#include <pictral/PictralData.h>

namespace android {

void dngCodecRegister(void* data);
void dngCodecUnRegister();
// Writes the record's raw image as a DNG into the descriptor, which it closes; the codec buffer holds the preview.
int dngCodecProcess(const int& fd, const unsigned& width, const unsigned& height, const PictralData* data,
                    void* codecBuffer);

}  // namespace android
using android::dngCodecProcess;
using android::dngCodecRegister;
using android::dngCodecUnRegister;
