#pragma once

#include <pictral/PictralData.h>

namespace android {

// Whether a quick picture needs a darker frame beside the base frame, as the base frame's metadata tell.
struct CoupleHdrScene {
    bool isHdr;       // parts of the scene are much brighter than others
    bool isFaceDark;  // somebody stands against the light

    CoupleHdrScene(const PictralData& data, int base);
};

}  // namespace android
using android::CoupleHdrScene;
