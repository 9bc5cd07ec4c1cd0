// What the next picture should be: asked of the capture side every few frames, told to the client with each.

#include "preview/VYNPreviewManager.h"

#include "base/AutoTimeCalculater.h"

#include <pictral/PictralApi.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMetadata.h>

#include <system/camera_metadata.h>

namespace android {
namespace {

// Chooses the preview results for which the capture side is asked anew, and gives the application
// the latest decision with the others too. previewDecision lets needsDecision judge the frame by
// the countdown m_lastSkipFrameStep and by changed settings; if it agrees, decide gathers the
// item's parameters and the merged scene results and has camVynPreviewDecision fill m_decision.
// The countdown, the remembered settings and m_decision carry over from frame to frame and rely on
// the caller holding m_resultLock.
constexpr int kWarmUpFrames = 30, kVideoStep = 3;
constexpr uint8_t kStillCapture = 2;

void add(KV& params, const char* key, std::string value) { params.push_back({key, std::move(value)}); }
// A float or double would land here and lose its fraction, so such values are turned into text
// before the call: 0.37 goes in as "0.370000", not as "0".
void add(KV& params, const char* key, int value) { add(params, key, std::to_string(value)); }

// What the nodes have found out about the scene.
void addSceneInputs(const ASDPipelineResult& asd, KV& params) {
    const KV& list = asd.asdResult.resultList;
    const auto text = [&](const char* key) { add(params, key, VYNParamsHolder::get(list, key)); };
    const auto number = [&](const char* key, const char* as) { add(params, as, VYNParamsHolder::get<int>(list, key)); };
    add(params, "ASD_scene_icon", asd.asdResult.currASDIcon);
    add(params, "ASD_hdr_scope", asd.asdResult.hdrScope);
    add(params, "ASD_hdr_scene", asd.asdResult.curHDRScene);
    add(params, "ASD_capture_scene", asd.asdResult.aiSceneOut.captureScene);
    number("MOTION_STATE", "asd_motion_state");
    number("asd_moving_object", "asd_moving_object");
    add(params, "asd_over_exposure_ratio",
        std::to_string(VYNParamsHolder::get<float>(list, "asd_over_exposure_ratio")));
    number("asd_scene_value", "asd_scene_value");
    // Read from extraList, unlike the values around it, with 16777216 as the default.
    add(params, "asd_avai_memory", VYNParamsHolder::get<int>(asd.extraList, "asd_avai_memory", 0x1000000));
    add(params, "ASD_scene_text_seg_proportion",
        std::to_string(VYNParamsHolder::get<double>(list, "ASD_scene_text_seg_proportion")));
    for (const char* key : {"group_photo_enable", "group_photo_reason", "AI_perception_type", "AI_perception_score"})
        text(key);
}

}  // namespace

void VYNPreviewManager::previewDecision(callback_data_t& result, AlgoPreviewProcessData* item) {
    const camera_metadata* const metadata = result.pInputImages->front().logicMetadata;
    if (item && m_isApplication && metadata) {
        const AutoTimeCalculater timer("camVynPreviewDecision", 2, 0);
        if (needsDecision(metadata, *item)) decide(result, metadata, *item);
        // Counted after the test, so that 0 is seen once and then turns negative, which starts the
        // next round. With step 3 after the warm-up, 0 asks and becomes -1; the next frame reloads
        // 2 and leaves 1, the one after leaves 0, and the third asks again.
        --m_lastSkipFrameStep;
        // Points at the member, so a frame without a new decision carries the previous one, and
        // the result must be read before m_resultLock is released.
        result.pDecisionResult = &m_decision.resultVector;
    }
    if (!m_fromCameraExtension) return;
    // The strings are static and shared by all managers, so the m_resultLock of one manager
    // doesn't protect them.
    const std::lock_guard lock(s_visualMutex);
    for (const auto& [key, value] : m_decision.resultVector) {
        if (key == "algo_visualization_key") m_lastKey = value;
        if (key == "algo_visualization_value") m_lastValue = value;
    }
}

bool VYNPreviewManager::needsDecision(const camera_metadata* metadata, const AlgoPreviewProcessData& item) {
    const int step = item.capMode == CAP_MODE_COMMON_VIDEO ? kVideoStep : m_previewDecisionStep.load();
    if (m_lastSkipFrameStep < 0) m_lastSkipFrameStep = step - 1;
    const auto intent = VYNMetadata::getValue<uint8_t>(metadata, ANDROID_CONTROL_CAPTURE_INTENT, 1);
    const int burst =
        item.metadata() && item.pVendorTAG
            ? VYNMetadata::getValue<int32_t>(item.metadata(), *item.pVendorTAG, "com.kelmar.burst.capture.type", 0)
            : 0;
    VYN_LOGD(LOGIC, "burstCaptureType: %d", burst);
    if (intent == kStillCapture && !m_fromCameraExtension && burst != 1) {
        // previewDecision lowers this to 0 right away, so the next frame asks unless it is a still
        // capture again.
        m_lastSkipFrameStep = 1;
        VYN_LOGD(LOGIC,
                 "skip capture frame, use before Result frameIdx: %d , previewDecisionStep %d, "
                 "currentPreviewFrameIndex: %d",
                 item.frameIndex, step, m_currentPreviewFrameIndex.load());
        return false;
    }
    // Compared with what decide stored last, so a change that arrives with a skipped still capture
    // is noticed on a later frame. With quick_shot_mode 1 each frame that gets here asks.
    const bool hasChanged = item.pParamsHolder && (item.param("recording_capture", 0) != int{m_lastRecording} ||
                                                   item.param("livephoto_enable", 0) != int{m_lastLivePhoto} ||
                                                   item.param("quick_shot_mode", 0) == 1);
    // m_lastDecisionMode moves only on success, so after a failure in a new mode the next frame
    // tries again. A decision forced by the other conditions doesn't restart the countdown.
    if (m_lastSkipFrameStep == 0 || m_currentPreviewFrameIndex < kWarmUpFrames || m_lastDecisionMode != item.capMode ||
        hasChanged)
        return true;
    VYN_LOGD(LOGIC,
             "skip previewDecision use before Result frameIdx: %d , previewDecisionStep %d, currentPreviewFrameIndex: "
             "%d",
             item.frameIndex, step, m_currentPreviewFrameIndex.load());
    return false;
}

void VYNPreviewManager::decide(const callback_data_t& result, const camera_metadata* metadata,
                               AlgoPreviewProcessData& item) {
    // A reference to the item's own list, so the entries added here stay with the item after the
    // call.
    KV& params = item.requestParams;
    if (item.pParamsHolder) {
        add(params, "capture_mode", item.param("capture_mode"));
        add(params, "star_video_enable", item.param("star_video_enable", 0));
        m_lastRecording = item.param("recording_capture", 0) != 0;
        m_lastLivePhoto = item.param("livephoto_enable", 0) != 0;
        add(params, "macro_closeup_enable", item.param("macro_closeup_enable"));
        add(params, "motion_capture_enable", item.param("motion_capture_enable"));
    }
    add(params, "frameNumber", static_cast<int>(result.image.frameId));
    addSceneInputs(m_result.asd, params);
    KV unused;
    if (camVynPreviewDecision(m_decision, metadata, params, unused) == 0) m_lastDecisionMode = item.capMode;
    VYN_LOGD(LOGIC, "get previewResult to frameIdx: %d, previewDecisionStep %d, currentPreviewFrameIndex:%d",
             item.frameIndex, m_previewDecisionStep.load(), m_currentPreviewFrameIndex.load());
}

}  // namespace android
