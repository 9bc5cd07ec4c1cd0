// Portraits at fixed focal lengths, and whether their images must be cropped.

#include "base/VYNJsonParser.h"
#include "base/VYNUtils.h"
#include <pictral/VYNCropUtils.h>

namespace android {

namespace {

// The own mode suffices by itself, while the shared one also needs the focal length: 0x8011 counts
// as 1.5x only together with 35. An absent focal length reads as 0 and matches neither caller.
bool isPortraitAt(const VYNParamsHolder* params, int sharedMode, int focalLength, int ownMode) {
    if (!params) return false;
    const int mode = params->get<int>("operation_mode", 0);
    return mode == ownMode || (mode == sharedMode && params->get<int>("zoom_focal_length", 0) == focalLength);
}

}  // namespace

bool VYNUtils::isRearBokeh_1_5X(const VYNParamsHolder* params) { return isPortraitAt(params, 0x8011, 35, 0x8035); }
bool VYNUtils::isRearBokeh_3_7X(const VYNParamsHolder* params) { return isPortraitAt(params, 0x8010, 85, 0x8036); }

// The null check must stay first, as the later conditions use data. A ratio of exactly 1 gives
// false.
bool VYNUtils::isBokehNeedCrop(PictralData* data, int slot) {
    return data && data->capMode == CAP_MODE_PORTRAIT &&
           VYNJsonParser::getJsonValue<bool>("com.kelmar.vyn.params.bokeh.isneedispcrop", false, "") &&
           VYNCropUtils::getRearRealZoomRatio(data, slot) > 1.0f;
}

}  // namespace android
