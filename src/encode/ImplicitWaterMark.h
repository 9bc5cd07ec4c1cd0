#pragma once

#include <pictral/PictralData.h>

namespace android {

// The invisible mark in pictures with generated content. The codec service calls all of it, one call at a time.
class ImplicitWaterMark {
public:
    static int loadLibrary();
    static int unloadLibrary();
    static int addWarkMark(PictralData* data, int inputIndex);  // in place, on 8-bit images only
};

}  // namespace android
using android::ImplicitWaterMark;
