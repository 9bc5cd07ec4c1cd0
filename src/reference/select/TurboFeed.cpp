// The frames of a turbo-fusion burst on their way to the base-frame library. Their gains are raised to the brightest
// frame's exposure, so that the library compares pictures of one brightness.

#include "reference/select/TurboSelection.h"

#include "base/VYNText.h"
#include "model/CameraMap.h"
#include "model/InputSlots.h"
#include "reference/select/BurstNumbers.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNFormatConverter.h>
#include <pictral/VYNMetadata.h>

#include <algorithm>
#include <cmath>
#include <utility>

namespace android {
namespace {

using Selection = VYNRefFrameSelector::TurboSelection;

}  // namespace

// A first pass over the master frames, needed before feed() because normalisedGain compares each
// frame with the brightest of the whole burst. It works on a local info, so rawInfo stays
// untouched. Other frames keep their old entry in exposures.
void Selection::measureExposures() {
    constexpr float kNoReference = -42;
    for (int i = 0; i < inputCount(data); ++i) {
        if (data.vynInputBuff[i].role != masterRole) continue;
        GrfRawInfo info{};
        // takeOneExposure raises this value by a running maximum. Resetting it here starts that
        // maximum afresh for each master, and the last master's result remains for feeding.
        settings.exposureReference = kNoReference;
        prepareEachFrameRawInfo(info, i);
        const float binning = VYNMetadata::getValue(data.logicMetadata[i], vendorTags(data.pVendorTAG),
                                                    "com.kelmar.aec.binningfactor", 1.f);
        // Product of everything that brightens the picture. Shutter 10, sensor gain 4, ISP gain
        // 1.5, DRC gain 1 and binning 1 give 60.
        exposures[i] = binning * info.shutter * info.sensorGain * info.ispGain * info.drcGain;
        brightest = std::max(brightest, exposures[i]);
        VYN_LOGI(BLOCK, "shutter:%f, SensorGain:%f, ISPGain:%f, AdrcGain:%f, binningFactor:%f", info.shutter,
                 info.sensorGain, info.ispGain, info.drcGain, binning);
    }
}

// Slots count the frames of the burst, inputs just the masters. If slots 0 and 2 are masters and 1
// and 3 are not, the library gets slot 0 as input 0 and slot 2 as input 1.
void Selection::feed() {
    int input = 0;
    for (int i = 0; i < inputCount(data); ++i) {
        if (data.vynInputBuff[i].role == masterRole)
            feed(i, input++);
        else if (refFrameDump != 0 && data.capMode == CAP_MODE_PORTRAIT)
            dumpSlave(i);
    }
}

// The library reads the pixels when it chooses: until then the frame stays locked, and a binned copy alive.
void Selection::feed(int slot, int input) {
    const VYNBufferInfo& frame = data.vynInputBuff[slot];
    BufferRef binned;
    if (frame.sensorMode == kFullSizeMosaic) {
        binned.reset(static_cast<AHardwareBuffer*>(VYNFormatConverter::quad2binning(frame)));
        VYN_LOGI(LOGIC, "quad2binning, index: %d", slot);
    }
    // Taken before binned is moved into the list on the next line, after which binned can no
    // longer supply the pointer.
    AHardwareBuffer* const image = binned ? binned.get() : frame.imageBuffer;
    const Input& kept = inputs.emplace_back(slot, std::move(binned), image);
    const VynBufferPlanes& planes = kept.lock.planes;

    // Refreshes rawInfo for this frame. The EV and gain corrections below change that result, so
    // they have to follow it.
    prepareTurboFusionRawInfo(slot, input);
    // A frame planned at EV 0 may have received another EV when one of its two exposures was
    // taken. It then gets the common reference instead of its own value.
    if (settings.isDualExposure && evOf(rawInfo, slot) != 0 && settings.evs[slot] == 0)
        setEv(rawInfo, slot, saturate<int>(settings.exposureReference));
    if (bracketMode != kFlashBracket) rawInfo.drcGain = normalisedGain(slot, input);
    // Placed after the corrections so that the text shows the gains that the library receives.
    checkTurboInputSelectParamDump(planes, slot, input);

    const int ev = evOf(rawInfo, input);
    GrfInputImage given{};
    given.index = input;
    given.count = masterNum;
    given.rawFormat = rawInfo.rawFormat;
    // The smaller of both sizes, so that the library is not told of more pixels than the locked
    // buffer has.
    given.width = static_cast<int32_t>(std::min(size.width, planes.width));
    given.height = static_cast<int32_t>(std::min(size.height, planes.height));
    given.plane0 = planes.planes[0].data;
    given.pitch = static_cast<int32_t>(planes.planes[0].rowStride);
    given.ev = static_cast<float>(ev);
    given.fd = camVynBufferGetFd(image);
    // Frames past kRecorded still go to the library but are not published.
    if (input < kRecorded) {
        published.sensorGain[input] = rawInfo.sensorGain;
        published.ispGain[input] = rawInfo.ispGain;
        published.drcGain[input] = rawInfo.drcGain;
        published.totalGain[input] = rawInfo.totalGain;
        published.shutter[input] = rawInfo.shutter;
        published.ev[input] = ev;
    }
    if (library.engine) library.pAddOneInputInfo(library.engine, &rawInfo, &given);
    VYN_LOGI(BLOCK,
             "[%d/%d] frameId: %lld, timestamp: %lld, role: %d, format: %d %d*%d, imageBuffer: %p, tdataBuffer: %p",
             slot, data.frameNum, static_cast<long long>(frame.frameId), static_cast<long long>(frame.timestamp),
             frame.role, planes.format, planes.width, planes.height, static_cast<void*>(frame.imageBuffer),
             static_cast<void*>(frame.tdataBuffer));
}

// Raises the gain to match the brightest frame, then takes the intended EV back in, six steps to a
// factor of two. With brightest 80, exposure 20 and DRC gain 1.5, EV 0 gives 1.5 * 4 = 6 and EV -6
// gives 3. The result does not fall below 1.
float Selection::normalisedGain(int slot, int input) const {
    constexpr int kFixedGainBrackets[] = {28, 29, 30};
    if (std::count(std::begin(kFixedGainBrackets), std::end(kFixedGainBrackets), bracketMode) != 0) return 1;
    // An exposure of 0 would divide by zero; such a frame keeps ratio 1.
    const float ratio = exposures[slot] > 0 ? brightest / exposures[slot] : 1;
    return std::max(1.f, rawInfo.drcGain * ratio * std::exp2(static_cast<float>(evOf(rawInfo, input)) / 6));
}

// For the algorithm that merges the frames.
void Selection::publishInputs() const {
    // DRC gain, total gain and shutter go out under two keys each. turboFusionReferenceR2Y reads
    // thdr_ev_list back, and DarkerFrame reads thdr_adrc_gain.
    const auto publish = [&](const char* key, const auto& values) { params.setArray(key, values, kRecorded); };
    publish("thdr_sensor_gain", published.sensorGain);
    publish("thdr_isp_gain", published.ispGain);
    publish("thdr_adrc_gain", published.drcGain);
    publish("thdr_total_gain", published.totalGain);
    publish("thdr_shutter", published.shutter);
    publish("thdr_ev_list", published.ev);
    publish("fr_adrc_gain", published.drcGain);
    publish("fr_total_gain", published.totalGain);
    publish("ft_shutter", published.shutter);
}

}  // namespace android
