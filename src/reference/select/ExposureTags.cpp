#include "reference/select/ExposureTags.h"

#include "base/VYNCaptureUtils.h"
#include "base/VYNText.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMetadata.h>

#include <system/camera_metadata.h>

#include <cmath>

namespace android {
namespace {

template <class T, class Tag>
std::optional<T> find(const FrameTags& frame, Tag tag) {
    T value;
    size_t bytes;
    if constexpr (std::is_integral_v<Tag>)
        bytes = VYNMetadata::getRecord(frame.metadata, tag, &value, sizeof(value));
    else
        bytes = VYNMetadata::getRecord(frame.metadata, frame.tags, tag, &value, sizeof(value));
    return bytes == sizeof(value) ? std::optional(value) : std::nullopt;
}

// The platform's own tags count in hundredths.
std::optional<float> findGain(const FrameTags& frame, const char* name, uint32_t platformTag) {
    if (const auto gain = find<float>(frame, name)) return gain;
    if (const auto hundredths = find<int32_t>(frame, platformTag)) return static_cast<float>(*hundredths) / 100;
    return std::nullopt;
}

}  // namespace

float DolExposureInfo::ratio() const {
    const float longer = sensorGain * ispGain * static_cast<float>(exposureTime);
    const float shorter = shortSensorGain * shortIspGain * static_cast<float>(shortExposureTime);
    return longer > 0 && shorter > 0 ? longer / shorter : 1;
}

std::optional<float> FrameTags::sensorGain() const {
    return findGain(*this, "com.kelmar.rawhdr.sensor.gain", ANDROID_SENSOR_SENSITIVITY);
}

std::optional<float> FrameTags::ispGain() const {
    return findGain(*this, "com.kelmar.rawhdr.isp.digital.gain", ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST);
}

std::optional<int> FrameTags::luxIndex() const {
    if (const auto lux = find<float>(*this, "com.kelmar.rawhdr.isp.luxindex")) return saturate<int>(*lux);
    if (const auto lux = find<float>(*this, "com.qti.chi.statsaec.AecLux")) return saturate<int>(*lux + 0.5f);
    return std::nullopt;
}

float FrameTags::evZeroGain() const {
    const auto value = find<float>(*this, "com.qti.stats_control.hdr_EV_Zero");
    if (!value) return 1;
    const float gain = std::exp2(adjustEvValue(*value) / 6);
    VYN_LOGD(LOGIC, "get HDR EV_Zero: %f, zslEvZeroAdjRatio: %f", *value, gain);
    return gain;
}

float FrameTags::drcGain(int faceCount) const {
    const float gain = find<float>(*this, "com.qti.stats_control.drc_gain").value_or(1);
    return faceCount > 0 && std::abs(gain - 1) > 1e-6f ? gain * evZeroGain() : gain;
}

std::optional<DolExposureInfo> FrameTags::dolExposure() const {
    return find<DolExposureInfo>(*this, "com.kelmar.DolExposureInfo");
}

}  // namespace android
