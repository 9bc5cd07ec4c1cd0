// What a preview frame's metadata say of its exposure and its scene.

#include <pictral/VYNAlgoVisual.h>

#include "base/VYNText.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VYNParamsHolder.h>

#include <system/camera_metadata.h>

#include <algorithm>
#include <cmath>
#include <iterator>

namespace android {
namespace {

// Copied byte for byte from the metadata record, so the order and types of the fields are fixed by
// that record.
struct DolExposureInfo {
    float sensorGain, middleSensorGain, shortSensorGain, ispGain, middleIspGain, shortIspGain;
    uint64_t exposureTime, middleExposureTime, shortExposureTime;
};
// Six floats take 24 bytes and three 64-bit times another 24, so there is no padding between them.
static_assert(sizeof(DolExposureInfo) == 48);

// Keeps only a pointer to the metadata and a reference to the tag map, so both must outlive the
// reader.
class FrameMetadataReader {
public:
    FrameMetadataReader(const void* metadata, const VYNVendorTagMap& tags)
        : mMetadata(static_cast<const camera_metadata*>(metadata)), mTags(tags) {}

    // Tags given as text are looked up through the vendor map, numeric ones directly. Only a
    // record of exactly the size of T counts, so a tag of another size is treated as missing.
    template <class T, class Tag>
    bool read(Tag tag, T& value) const {
        if constexpr (std::is_convertible_v<Tag, const char*>)
            return VYNMetadata::getRecord(mMetadata, mTags, tag, &value, sizeof value) == sizeof value;
        else
            return VYNMetadata::getRecord(mMetadata, tag, &value, sizeof value) == sizeof value;
    }
    // T follows the type of the default unless it is named: -1.f reads a float, while a plain -1
    // would read the same four bytes as an integer.
    template <class T, class Tag>
    T value(Tag tag, T def, const char* complaint) const {
        T found;
        if (read(tag, found)) return found;
        VYN_LOGD(LOGIC, "%s", complaint);
        return def;
    }
    std::string text(const char* tag) const {
        void* data = nullptr;
        size_t size = 0;
        VYNMetadata::getMetadata(mMetadata, mTags, tag, &data, &size);
        const auto* characters = static_cast<const char*>(data);
        // Stops at the first zero byte or at the end of the record, so the text needn't be
        // terminated.
        return data ? std::string(characters, std::find(characters, characters + size, '\0')) : std::string();
    }

private:
    const camera_metadata* const mMetadata;
    const VYNVendorTagMap& mTags;
};

// Sensors that take a long and a short exposure at once tell of both.
void readDolExposure(const FrameMetadataReader& frame, const decisionResult_info_t& result, drawPreInfo& info) {
    constexpr int kSensorModes[] = {3, 4, 7};
    constexpr int kFeatures[] = {FEATURE_TYPE_TR2D, FEATURE_TYPE_TRIZ2D, FEATURE_TYPE_TRFB2D, FEATURE_TYPE_TRIZ2DQBC};
    const int mode = VYNParamsHolder::get<int>(result.resultVector, "previewdecision_sensor_mode", -1);
    const auto has = [](const auto& list, int value) {
        return std::find(std::begin(list), std::end(list), value) != std::end(list);
    };
    // Both must fit, the sensor mode and the decided feature; otherwise the values from the
    // ordinary tags stay.
    if (!has(kSensorModes, mode) || !has(kFeatures, result.mVynDecisionFeatureType)) return;
    DolExposureInfo dol;
    if (!frame.read("com.kelmar.DolExposureInfo", dol)) {
        VYN_LOGD(LOGIC, "get com.kelmar.DolExposureInfo fail");
        return;
    }
    const float longGain = dol.sensorGain * dol.ispGain;
    const float shortLight =
        dol.shortSensorGain * dol.shortIspGain * static_cast<float>(dol.shortExposureTime);
    // Light of the long exposure over that of the short one. With gain 2 and time 8 against gain 1
    // and time 4 it is 16 / 4 = 4.
    const float ratio = longGain * static_cast<float>(dol.exposureTime) / shortLight;
    // A short exposure without light gives infinity or not-a-number, and a long one without light
    // gives 0, by which the division below can't go. The ordinary values then stay.
    if (!std::isfinite(ratio) || ratio == 0) return;
    info.iso = static_cast<int32_t>(longGain * 100);
    // Uses the sensitivity just set: gain 2 gives 200, and with a DRC gain of 2 and a ratio of 4
    // the result is 2 / 4 * 200 = 100.
    info.fwkDrcIso = info.drcGain / ratio * static_cast<float>(info.iso);
}

}  // namespace

// Fills the part of the record that comes from the frame itself. A missing tag is logged and never
// stops the rest, so each value needs a default of its own.
void VYNAlgoVisual::getMetaData(const decisionResult_info_t& result, const void* metadata, VYNVendorTagMap& vendorTags,
                                drawPreInfo& info) {
    const FrameMetadataReader frame(metadata, vendorTags);
    const auto sensitivity = static_cast<float>(frame.value<int32_t>(
        ANDROID_SENSOR_SENSITIVITY, 0, "prepareInputInfo  ANDROID_SENSOR_SENSITIVITY null"));
    VYN_LOGD(LOGIC, "get fSensorGain: %f", sensitivity);
    // The boost is in percent and 100 means none: a sensitivity of 400 with a boost of 150 gives
    // 400 * 1.5 = 600.
    const float boost = frame.value<int32_t>(ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST, 100,
                                             "prepareInputInfo ISP digital gain is null, use default value") /
                        100.f;
    VYN_LOGD(LOGIC, "get fISPGain: %f", boost);
    info.iso = static_cast<int32_t>(sensitivity * boost);
    info.drcGain =
        frame.value("com.qti.stats_control.drc_gain", -1.f, "get com.qti.stats_control.drc_gain fail");
    info.fwkDrcIso = info.drcGain * static_cast<float>(info.iso);
    // Must follow the lines above: it reads drcGain and replaces iso and fwkDrcIso.
    readDolExposure(frame, result, info);
    if (!frame.read("com.qti.stats_control.dark_boost_gain", info.darkBoostGain)) {
        VYN_LOGW(LOGIC, "get com.qti.stats_control.dark_boost_gain fail, use default.");
        info.darkBoostGain = 1;
    }

    const std::string results = frame.text("com.kelmar.vyn.result.data");
    const std::string scope = getStringValue(results, "ASD_hdr_scope");
    if (results.empty())
        VYN_LOGD(LOGIC, "com.kelmar.vyn.result.data is null");
    else if (scope.empty())
        VYN_LOGD(LOGIC, "get KEY_RESULT_ASD_MSG_HDR_SCOPE fail");
    // -1 marks a missing scope, which fillDecisionValues looks for before it asks the parameters.
    info.hdrScope = parseNumber(scope, -1);

    // Read as 64 bits, the type of this tag; a 32-bit read would not match the record's size.
    info.shutter = static_cast<int32_t>(
        frame.value<int64_t>(ANDROID_SENSOR_EXPOSURE_TIME, -1, "get ANDROID_SENSOR_EXPOSURE_TIME fail"));
    info.luma = frame.value("com.kelmar.aec.faceLumaRatio", -1.f, "get com.kelmar.aec.faceLumaRatio fail");
    info.faceCount = static_cast<int16_t>(frame.value<int32_t>("com.qti.stats_control.aec_face_num", -1,
                                                               "get com.qti.stats_control.aec_face_num fail"));
    float lux;
    // The first tag wins and its fraction is cut off, while the second is rounded: 312.6 gives 312
    // here and 313 there. Without either, luxIndex keeps the value it came with.
    if (frame.read("com.kelmar.rawhdr.isp.luxindex", lux)) {
        info.luxIndex = static_cast<int32_t>(lux);
        return;
    }
    VYN_LOGD(LOGIC, "com.kelmar.rawhdr.isp.luxindex is NULL");
    if (frame.read("com.qti.chi.statsaec.AecLux", lux))
        info.luxIndex = static_cast<int32_t>(lux + 0.5f);
    else
        VYN_LOGD(LOGIC, "com.qti.chi.statsaec.AecLux is NULL");
}

}  // namespace android
