// Exposure values: cameras count them in steps of their own, the algorithms in sixths.

#include "model/ExposureFunctions.h"
#include "base/VYNText.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMetadata.h>

#include <system/camera_metadata.h>

#include <atomic>

namespace android {
namespace {

constexpr int kSixths = 6;

// One value for the whole process: the first camera with a usable step sets it for all later
// conversions.
std::atomic<int> evStep{0};  // steps to one exposure value; 0 until a camera has told them

}  // namespace

EVType getEVType(int64_t ev) {
    // Whole numbers from -2 to 0 count as normal exposure; 1 is already plus, and minus starts at
    // -3.
    if (ev >= 1) return EV_TYPE_EV_PLUS;
    return ev >= -2 ? EV_TYPE_EV0 : EV_TYPE_EV_MINUS;
}

int64_t getEVValue(PictralData* data) { return data ? getEVValue(data->logicMetadata[0]) : 0; }

int64_t getEVValue(const camera_metadata* metadata) {
    // Without the tag the compensation is 0. The result depends on getEvStep having run before:
    // until then the camera's own count is returned.
    const auto compensation = VYNMetadata::getValue<int32_t>(metadata, ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION, 0);
    return saturate<int64_t>(adjustEvValue(static_cast<float>(compensation)));
}

int getEvStep(const void* metadata) {
    camera_metadata_rational_t step;
    if (evStep == 0 && metadata &&
        VYNMetadata::getRecord(static_cast<const camera_metadata*>(metadata), ANDROID_CONTROL_AE_COMPENSATION_STEP,
                               &step, sizeof(step)) == sizeof(step)) {
        VYN_LOGI(LOGIC, "ANDROID_CONTROL_AE_COMPENSATION_STEP:[%d/%d]", step.numerator, step.denominator);
        // Only the denominator is kept: a step of 1/3 gives 3. A denominator of 0 leaves the step
        // unknown, and the next call asks again.
        evStep = step.denominator;
    }
    return evStep;
}

float adjustEvValue(float value) {
    // Taken once, so the divisor is the value that was tested. With 3 steps, a compensation of -2
    // becomes -2 * 6 / 3 = -4.
    const int step = evStep;
    return step ? value * kSixths / static_cast<float>(step) : value;
}

void adjustEvValue(VYNParamsHolder* params) {
    const int step = evStep;
    // The marker keeps values from being converted twice. With an unknown step it is not set, so a
    // later call can still convert.
    if (!params || step == kSixths || step == 0 || params->contains("ev_value_adjust")) return;
    for (const char* key : {"global_ev_value", "touch_ev_value", "exposure_composition_from_app"})
        if (params->contains(key)) params->set(key, saturate<int>(adjustEvValue(params->get<float>(key, 0))));
    params->set("ev_value_adjust", "1");
}

}  // namespace android
