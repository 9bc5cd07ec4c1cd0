// What several ways to choose ask of a burst.

#include "reference/select/VYNRefFrameSelector.h"

#include "base/VYNPlatform.h"
#include "model/CameraMap.h"
#include "model/CaptureKind.h"
#include "model/InputSlots.h"
#include "reference/select/BurstNumbers.h"
#include "reference/select/ExposureTags.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMetadata.h>

#include <system/camera_metadata.h>

#include <algorithm>
#include <cmath>

namespace android {
namespace {

constexpr int kPublishedEvs = 20;

// The exposure that the camera kept from before the shot.
bool isKeptFromBefore(const PictralData& data, int i, int faceCount) {
    const FrameTags frame{data.logicMetadata[i], vendorTags(data.pVendorTAG)};
    constexpr int kNoType = -1, kKept = 1;
    // When the tag is there it decides alone, whatever the gain says.
    const int type = VYNMetadata::getValue(frame.metadata, frame.tags, "com.kelmar.feature.frame.type", kNoType);
    if (type != kNoType) {
        VYN_LOG_AS(INFO, LOGIC, "rematchFrameEV", "index[%d] get frame type: %d", i, type);
        return type == kKept;
    }
    const float gain = frame.drcGain(faceCount);
    VYN_LOG_AS(INFO, LOGIC, "rematchFrameEV", "index[%d] get meta adrcGain: %f", i, gain);
    // drcGain gives 1 for a frame without the gain tag, so a frame that has neither tag counts as
    // kept.
    return std::abs(gain - 1) < 1e-6f;
}

}  // namespace

int VYNRefFrameSelector::checkMasterNum(PictralData* data) {
    const int masterRole = data->param("master_role", 0), count = inputCount(*data);
    // Looks only at the slots in use; those of other roles are logged as slaves.
    const auto masters = std::count_if(data->vynInputBuff, data->vynInputBuff + count,
                                       [&](const VYNBufferInfo& slot) { return slot.role == masterRole; });
    VYN_LOGI(LOGIC, "masterNum: %d, slaveNum: %d", static_cast<int>(masters), count - static_cast<int>(masters));
    return static_cast<int>(masters);
}

// Frames that are older than the first one.
int VYNRefFrameSelector::getFakePslNum(PictralData* data) {
    const int masterRole = data->param("master_role", 0);
    int64_t first = -1;
    int older = 0;
    for (int i = 0; i < inputCount(*data); ++i) {
        if (data->vynInputBuff[i].role != masterRole) continue;
        // Each time is compared with the first valid one, not with its neighbour: 500, 300, 400,
        // 600 gives 2. Frames without a timestamp read as -1 and are passed over.
        const auto time = VYNMetadata::getValue<int64_t>(data->logicMetadata[i], ANDROID_SENSOR_TIMESTAMP, -1);
        if (first < 0)
            first = time;
        else if (time >= 0 && time < first)
            ++older;
    }
    return older;
}

void VYNRefFrameSelector::setSensitivityBoost(PictralData* data) {
    if (!is2DolCapture(data->param("capture_feature_type", 0)) || !isQcomPlatform()) return;
    // An index outside the burst falls back to the first frame.
    const int index = data->metaIndex >= 0 && data->metaIndex < inputCount(*data) ? data->metaIndex : 0;
    // A value no real boost has, so that a boost of 0 is still passed on. Without the tag the
    // parameter stays untouched.
    constexpr int32_t kNone = INT32_MIN;
    const auto boost =
        VYNMetadata::getValue(data->logicMetadata[index], ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST, kNone);
    if (boost != kNone) data->pParamsHolder->set("jpeg_exif_sensitivity_boost", boost);
}

void VYNRefFrameSelector::rematchFrameEV(PictralData* data, int32_t* evs, int faceCount) {
    VYNParamsHolder& params = *data->pParamsHolder;
    if (is2DolCapture(params.get("capture_feature_type", 0)) || params.get("decision_bracket_mode", 0) == kFlashBracket)
        return;
    VYN_LOGI(LOGIC, "before rematch EVlist: [ %d, %d, %d, %d, %d, %d, %d, %d, %d, %d ]", evs[0], evs[1], evs[2], evs[3],
             evs[4], evs[5], evs[6], evs[7], evs[8], evs[9]);
    const int count = inputCount(*data);
    int kept = 0;
    while (kept < count && !isKeptFromBefore(*data, kept, faceCount)) ++kept;
    if (kept < count) {
        // The search stops before the last frame, whose value is never taken. With four frames,
        // values 0, 0, -6, -12 and frame 1 kept, frames 1 and 2 swap, which gives 0, -6, 0, -12.
        // If the kept frame is the last one, the range is empty and nothing moves.
        int32_t* const end = evs + count - 1;
        int32_t* const other = std::find_if(evs + kept, end, [&](int32_t ev) { return ev != evs[0]; });
        if (other < end) std::swap(evs[kept], *other);
    }
    // Publishes 20 values however many frames there are, so `evs` must have room for that many.
    params.setArray("input_ev_list:", evs, kPublishedEvs);
    VYN_LOGI(LOGIC, "after rematch EVlist: %s", params.get("input_ev_list:").c_str());
}

void VYNRefFrameSelector::spreadOverPairs(int32_t (&evs)[kMaxInputFrames], int masters, int frames, bool isWhole) {
    if (masters < 1 || masters > kMaxInputFrames) return;
    // `isWhole` matters only for an even number of masters. From 0, -6, -12 with 4 masters, the
    // list becomes 0, 0, -6, -12 when whole and 0, 0, -6, -6 when not.
    evs[masters - 1] = evs[(isWhole ? masters : masters - 1) / 2];
    // Runs downwards because each value comes from a lower or equal place, which must not be
    // overwritten yet.
    for (int i = masters - 2; i >= 0; --i) evs[i] = evs[i / 2];
    // The other frames follow the masters and take every second value: with 4 masters and 6
    // frames, places 4 and 5 get those of 0 and 2.
    for (int i = 0; masters + i < std::min(frames, kMaxInputFrames); ++i)
        evs[masters + i] = 2 * i < kMaxInputFrames ? evs[2 * i] : 0;
}

}  // namespace android
