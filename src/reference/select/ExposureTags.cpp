/*
 * Reads gains, times and brightness from a frame's metadata and works out the exposure of each
 * frame of a long and short pair. Vendor tags go before the platform's own, and most readers
 * return an empty optional when no tag is found. FrameExposure takes one half of a DolExposureInfo
 * and adjusts its gain and ev to match.
 */
#include "reference/select/ExposureTags.h"

#include "base/VYNText.h"
#include "model/ExposureFunctions.h"

#include <pictral/VYNCoreLog.h>

#include <system/camera_metadata.h>

#include <cmath>
#include <cstdio>

namespace android {
namespace {

// The platform's own tags count in hundredths.
std::optional<float> findGain(const FrameTags& frame, const char* name, uint32_t platformTag) {
    if (const auto gain = frame.find<float>(name)) return gain;
    // A platform value of 250 is a gain of 2.5.
    if (const auto hundredths = frame.find<int32_t>(platformTag)) return static_cast<float>(*hundredths) / 100;
    return std::nullopt;
}

}  // namespace

float DolExposureInfo::ratio() const {
    // Gains 2 and 1 at 20 ms against 1 and 1 at 10 ms give 4. If either product is 0, the ratio is
    // 1, so callers can divide by it.
    const float longer = sensorGain * ispGain * static_cast<float>(exposureTime);
    const float shorter = shortSensorGain * shortIspGain * static_cast<float>(shortExposureTime);
    return longer > 0 && shorter > 0 ? longer / shorter : 1;
}

std::string DolExposureInfo::toString() const {
    char text[400];
    snprintf(text, sizeof(text),
             "sensorGain: %f, middleSensorGain: %f, shortSensorGain: %f, ispGain: %f, middleIspGain: %f, shortIspGain: "
             "%f, exposureTime: %llu, middleExposureTime: %llu, shortExposureTime: %llu",
             sensorGain, middleSensorGain, shortSensorGain, ispGain, middleIspGain, shortIspGain,
             static_cast<unsigned long long>(exposureTime), static_cast<unsigned long long>(middleExposureTime),
             static_cast<unsigned long long>(shortExposureTime));
    return text;
}

// ---- one frame of a pair

void FrameExposure::takeLong(const DolExposureInfo& pair) {
    sensorGain = pair.sensorGain;
    ispGain = pair.ispGain;
    shutterMs = static_cast<float>(pair.exposureTime) / 1e6f;
}

void FrameExposure::takeShort(const DolExposureInfo& pair) {
    sensorGain = pair.shortSensorGain;
    ispGain = pair.shortIspGain;
    shutterMs = static_cast<float>(pair.shortExposureTime) / 1e6f;
}

void FrameExposure::takeByKind(const DolExposureInfo& pair, int hdrType) {
    constexpr int kLong = 0, kShort = 2;
    // Types other than these two leave the frame unchanged.
    if (hdrType == kShort) takeShort(pair);
    if (hdrType != kLong) return;
    takeLong(pair);
    // The long frame is already brighter by the ratio, so less gain is left to apply: 2 becomes
    // 0.5 at a ratio of 4.
    drcGain /= pair.ratio();
}

void FrameExposure::takeByPlace(const DolExposureInfo& pair, bool isLong, bool isShortWhenDarker) {
    // Frames with a positive ev keep their values.
    if (ev > 0) return;
    if (ev < 0) {
        isShortWhenDarker ? takeShort(pair) : takeLong(pair);
        // The long exposure isn't darker, so the negative ev no longer holds.
        if (!isShortWhenDarker) ev = 0;
        drcGain = 1;
    } else if (isLong) {
        takeLong(pair);
        drcGain /= pair.ratio();
    } else {
        takeShort(pair);
        // The logarithm needs a positive gain; otherwise ev stays 0.
        if (drcGain <= 0) return;
        // Moves the gain into ev, six steps to a doubling: a gain of 4 gives ev -12 and leaves 1.
        // What doesn't fit a whole step stays in drcGain.
        ev = saturate<int32_t>(-6 * std::log2(drcGain));
        drcGain *= std::exp2(static_cast<float>(ev) / 6);
    }
}

// ---- the tags of a frame

std::optional<float> FrameTags::sensorGain() const {
    return findGain(*this, "com.kelmar.rawhdr.sensor.gain", ANDROID_SENSOR_SENSITIVITY);
}

std::optional<float> FrameTags::ispGain() const {
    return findGain(*this, "com.kelmar.rawhdr.isp.digital.gain", ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST);
}

std::optional<float> FrameTags::shutterMs() const {
    const auto nanoseconds = find<int64_t>(ANDROID_SENSOR_EXPOSURE_TIME);
    // Nanoseconds to milliseconds: 10000000 becomes 10.
    return nanoseconds ? std::optional(static_cast<float>(*nanoseconds) / 1e6f) : std::nullopt;
}

std::optional<int> FrameTags::luxIndex() const {
    if (const auto lux = find<float>("com.kelmar.rawhdr.isp.luxindex")) return saturate<int>(*lux);
    if (const auto lux = find<float>("com.qti.chi.statsaec.AecLux")) return saturate<int>(*lux + 0.5f);
    return std::nullopt;
}

float FrameTags::evZeroGain() const {
    const auto value = find<float>("com.qti.stats_control.hdr_EV_Zero");
    if (!value) return 1;
    // An adjusted value of 6 doubles the gain and -6 halves it.
    const float gain = std::exp2(adjustEvValue(*value) / 6);
    VYN_LOGD(LOGIC, "get HDR EV_Zero: %f, zslEvZeroAdjRatio: %f", *value, gain);
    return gain;
}

float FrameTags::drcGain(int faceCount) const {
    const float gain = find<float>("com.qti.stats_control.drc_gain").value_or(1);
    // A gain of 1 stays exactly 1 even with faces, and isKeptFromBefore relies on that to
    // recognise kept frames.
    return faceCount > 0 && std::abs(gain - 1) > 1e-6f ? gain * evZeroGain() : gain;
}

std::optional<DolExposureInfo> FrameTags::dolExposure() const {
    return find<DolExposureInfo>("com.kelmar.DolExposureInfo");
}

}  // namespace android
