/*
 * Judges a scene by the metadata of one base frame: whether its contrast is high and whether a
 * face in it is dark. The constructor does all the work and leaves two flags. It reads the tags
 * first, then looks up the limits by sensor name, since they differ between sensors.
 */
#include "reference/select/CoupleHdr.h"

#include "base/VYNJsonParser.h"
#include "base/VYNText.h"
#include "model/CameraMap.h"
#include "reference/select/ExposureTags.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMetadata.h>

#include <string>

namespace android {

namespace {

// 0 without the tag.
template <class T>
T read(const FrameTags& frame, const char* name) {
    const auto value = frame.find<T>(name);
    if (!value) VYN_LOG_AS(INFO, LOGIC, "CoupleHdrScene", "%s is null", name);
    return value.value_or(0);
}

}  // namespace

CoupleHdrScene::CoupleHdrScene(const PictralData& data, int base) {
    const camera_metadata* const metadata = data.logicMetadata[base];
    const VYNVendorTagMap& tags = vendorTags(data.pVendorTAG);
    isHdr = read<int>({metadata, tags}, "com.qti.stats_control.hdr_detected") != 0;
    const auto faceRatio = read<float>({metadata, tags}, "com.kelmar.aec.faceLumaRatio");
    // The second lux tag is used only when this one is absent, not when it is 0.
    const auto ispLux = FrameTags{metadata, tags}.find<float>("com.kelmar.rawhdr.isp.luxindex");
    const int lux = saturate<int>(ispLux ? *ispLux : read<float>({metadata, tags}, "com.qti.chi.statsaec.AecLux"));

    std::string sensor = getSensorName(metadata, data.pVendorTAG);
    if (sensor.empty()) {
        VYN_LOGI(LOGIC, "get MetaData SensorName is null");
        sensor = "imx809";
    }
    const float faceLimit = VYNJsonParser::getJsonValue("COUPLE_HDR_FACE_LUMA_RATIO_THRESHOLD", 0.35f, sensor);
    const int luxLimit = VYNJsonParser::getJsonValue("COUPLE_HDR_LUX_INDEX_THRESHOLD", 280, sensor);
    // A value of 0 stands for a missing tag, so it never makes a face dark. With the default
    // limits, a ratio of 0.3 at lux 200 is dark, but at lux 300 it isn't.
    isFaceDark = faceRatio > 0 && faceRatio <= faceLimit && lux > 0 && lux <= luxLimit;
    VYN_LOGI(LOGIC,
             "sensor %s, hdrDetected: %d, faceLumaRatio: %f, faceLumaRatioThreshold: %f, LuxIndex: %d, "
             "lumaIndexThreshold: %d",
             sensor.c_str(), isHdr, faceRatio, faceLimit, lux, luxLimit);
}

}  // namespace android
