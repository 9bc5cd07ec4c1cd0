/*
 * Decides whether a portrait needs cropping: the setting must be on and the real zoom ratio above
 * 1.
 */
#include "base/VYNJsonParser.h"
#include "base/VYNUtils.h"
#include <pictral/VYNCropUtils.h>

namespace android {

bool VYNUtils::isBokehNeedCrop(PictralData* data, int slot) {
    return data && data->capMode == CAP_MODE_PORTRAIT &&
           VYNJsonParser::getJsonValue<bool>("com.kelmar.vyn.params.bokeh.isneedispcrop", false, "") &&
           VYNCropUtils::getRearRealZoomRatio(data, slot) > 1.0f;
}

}  // namespace android
