// The preview decision: the companion's client object decides, this is the way in and out. The caller holds the manager
// lock.

#include "manager/VYNCaptureManager.h"

#include "base/AutoTimeCalculater.h"
#include "base/VYNErrorCode.h"
#include "base/VYNJsonParser.h"
#include "base/VYNText.h"
#include "manager/PreviewDecisionInput.h"
#include "model/CameraMap.h"
#include "model/ExposureFunctions.h"
#include "model/Names.h"

#include <pictral/AlgoUnitStatusMgr.h>
#include <pictral/VYNAlgoVisual.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNDump.h>
#include <pictral/VYNMetadata.h>

#include <algorithm>

namespace android {

namespace {

// The two constants have the same value but are compared with different parameters: kMultiBurst
// with "current_burst_capture_type", kLastBurstShot with "burst_capture_state". The burst decision
// also writes the first one as the text "2", so a change must cover both places.
constexpr int kMultiBurst = 2;
constexpr int kLastBurstShot = 2;
constexpr const char* kVisualKeys[] = {"algo_visualization_key", "algo_visualization_value"};

int64_t m_lastDumpTime = 0;  // under the manager lock

// Builds the rows on the first call and hands out the same ones afterwards. They are never
// deleted, so the reference stays valid even while static objects are destroyed at exit.
const std::vector<DecisionRow>& answerRows() {
    static const auto& rows = *new std::vector<DecisionRow>(decisionRows({
        "previewdecision_multiframecnt",
        "previewdecision_algolist",
        "previewdecision_burstalgolist",
        "previewdecision_evlist",
        "previewdecision_flash_type_list",
        "request_sensor_mode_list",
        "previewdecision_etlist",
        "previewdecision_physical_camera_id",
        "previewdecision_feature_type",
        "previewdecision_supernight_scene",
        "previewdecision_turboraw_scene",
        "previewdecision_meta_index",
        "previewdecision_thumbnail_index",
        "previewdecision_night_total_exptime",
        "previewdecision_turbo_fusion_night_total_exptime",
        "previewdecision_scene_mode",
        "previewdecision_cameraid",
        "previewdecision_request_format",
        "previewdecision_request_format_list",
        "previewdecision_bracket_mode",
        "previewdecision_mfsr_frame_count",
        "previewdecision_precollect_frame_count",
        "previewdecision_capture_noneed_match_meta",
        "previewdecision_aishutter_enable",
        "previewdecision_sensormask",
        "previewdecision_master_pipeline",
        "previewdecision_zoom_feature",
        "previewdecision_capture_mode",
        "previewdecision_high_dynamic_range_scene",
        "previewdecision_is_need_flash",
        "previewdecision_request_mixed_format",
        "previewdecision_hdr_brighten_index",
        "previewdecision_specificprocessalgo",
        "previewdecision_sequenceid",
        "previewdecision_turbo_fusion_night_shutter_wait_time",
        "previewdecision_asd_moving_object",
        "previewdecision_asd_over_exposure_ratio",
        "previewdecision_asd_scene_value",
        "previewdecision_livephoto_enable",
    }));
    return rows;
}

bool isVisualKey(const params_key_value_t& pair) { return pair.key == kVisualKeys[0] || pair.key == kVisualKeys[1]; }

// Searches from the back, so the last of several equal keys counts: "camera_id" given as 0 and
// then as 2 yields "2". A missing key can't be told from an empty value, and callers parse both
// with their default.
std::string lastValue(const KV& params, const char* key) {
    const auto last = std::find_if(params.rbegin(), params.rend(), [key](const auto& pair) { return pair.key == key; });
    return last == params.rend() ? std::string() : last->value;
}

// Expects mParamsHolder to be set, so it is called only after the input has passed isValid. Most
// parameters that are missing show up as -1 in the log, but "livephoto_enable" as 0.
void logInput(const decisionInput_info_t& input, int thermalLevel) {
    const VYNParamsHolder& params = *input.mParamsHolder;
    VYN_LOGI(BLOCK,
             "captureMode: %s, multiCameraMode: %d, cameraId: %d, logicalCameraId: %d, piEnable: %d,tripodEnable: %d, "
             "zoomRatio: %f, ultraHighResEnable: %d, scpEnable: %d, filterEnable: %d, neonEable: %d, "
             "mFlowingWaterEnable: %d, mFaceBeautyEnable: %d, mSuperRawEnable: %d, mRecordingCapture: %d, "
             "mMotionBlurEnable: %d,mAvailableMemory: %lld, mTotalMemory: %lld, mASDMotionState: %d, mIsSupportDCT: "
             "%d, mIsSupportDCTAndAINR: %d, mAISBracket: %d,mAsdMovingObject: %d, LastThermalLevel: %d, "
             "livephotoEnable: %d",
             input.captureMode, input.multiCameraMode, input.cameraId, input.logicalCameraId, input.piEnable,
             input.tripodEnable, input.zoomRatio, input.ultraHighResEnable, input.scpEnable, input.filterEnable,
             input.neonEnable, input.mFlowingWaterEnable, input.mFaceBeautyEnable, input.mSuperRawEnable,
             input.mRecordingCapture, input.mMotionBlurEnable, static_cast<long long>(input.mAvailableMemory),
             static_cast<long long>(input.mTotalMemory), params.get("asd_motion_state", -1),
             params.get("ais_dct_support", -1), params.get("ais_dct_ainr_support", -1), params.get("ais_bracket", -1),
             params.get("asd_moving_object", -1), thermalLevel, params.get("livephoto_enable", 0));
}

}  // namespace

// Makes one decision per call, or two for a multi-burst shot, and leaves the answer in result. The
// return value is that of the client's last decision; -1 also stands for a mode without decision,
// an unusable input or no client. The order matters: parameters are taken, then completed, then
// decided on, and the dump takes the answer once everything has been appended.
int VYNCaptureManager::handlerPreviewMetaArrived(decisionResult_info_t& result, const void* metadata, KV& params) {
    VYN_TRACE("VYNCaptureManager::handlerPreviewMetaArrived");
    const std::string captureMode = lastValue(params, "capture_mode");
    const auto otherMemory = parseNumber<int64_t>(lastValue(params, "vyn_cache_memory"), 0);
    VYNCapMode capMode = getVYNCapMode(captureMode, parseNumber(lastValue(params, "camera_id"), 0));
    const ClientPtr client = this->client();

    DecisionDump dump(m_lastDumpTime);
    if (dump.isReplay() && client) replayInit(*client, capMode);
    dump.takeInput(metadata, params);
    // Stands before the early returns, so that result has been reset even when the caller gets -1.
    resetDecision(result);
    // These modes return -1 without an error code; only the key for a missing decision is added
    // for the visualization.
    if (captureMode == "fastVideo" || captureMode == "slowVideo") {
        VYN_LOGI(LOGIC, "%s Mode, don't need preview decision", captureMode.c_str());
        VYNAlgoVisual::addNotDecisionKey(result, metadata, m_vendorTagMap);
        return -1;
    }

    PreviewDecisionInput input;
    if (!input.isValid()) {
        VYN_LOGE(LOGIC, "inputInfo.mParamsHolder is NULL, new fail!");
        VYNErrorCode::setErrorCode(ERROR_MAP_FRAMEWORK, 10000, 4, true);
        return -1;
    }
    if (!client) {
        VYN_LOGI(LOGIC, "handlerPreviewMetaArrived error captureMode: %d", capMode);
        return -1;
    }
    // The first decision of a multi-burst shot is that of an ordinary one.
    const bool isMultiBurst = getValue(params, "current_burst_capture_type", -1) == kMultiBurst;
    for (const auto& param : params) input.take(param);
    // Has to follow the loop, which would otherwise put the caller's 2 back.
    // getPrevieResultByMultiBurstShot sets it to 2 again for the second decision.
    if (isMultiBurst) input.params().set("current_burst_capture_type", "-1");
    completeInput(input, metadata, otherMemory);
    result.mCameraId = input.info.cameraId;
    logInput(input.info, m_thermalLevel);

    int ret = client->onPreviewDecision(&result, metadata, &input.info);
    // Read after the client's decision, so that a value entered in the parameters during that call
    // counts.
    const int hdrType = input.params().get("algo_visualization_hdr_type", 0);
    appendDecisionResultToVector(result, metadata, input.info, false, captureMode);
    VYNAlgoVisual::addDecisionKey(result, metadata, m_vendorTagMap, input.info, hdrType);
    // Replaces the first decision's return value, so a failure of the first one doesn't reach the
    // caller of a multi-burst shot. It needs the first answer to be complete, because it appends
    // to it.
    if (isMultiBurst) ret = getPrevieResultByMultiBurstShot(result, metadata, input.info, false, captureMode);
    dump.takeResult(result);
    return ret;
}

void VYNCaptureManager::completeInput(PreviewDecisionInput& input, const void* metadata, int64_t otherMemory) {
    VYNParamsHolder& params = input.params();
    decisionInput_info_t& info = input.info;
    adjustEvValue(&params);
    info.mRawValue = params.get("raw_value");
    // Adds what other holders report to this manager's own captures: 300 bytes here and 50
    // elsewhere give 350, while 300 and -1 give 300 rather than 299.
    params.set("vyn_cache_memory", heldMemory() + std::max<int64_t>(otherMemory, 0));  // -1: nobody else holds any
    params.set("is_vyn_parallel_mode", "1");
    info.mPhysicalCameraId =
        logic2Physic(static_cast<camera_metadata*>(const_cast<void*>(metadata)), &m_vendorTagMap, info.logicalCameraId,
                     &params, getVYNCapMode(info.captureMode, info.cameraId), -1, true);
    // Kept in the manager, not just in the input; logInput prints it, which is why the input is
    // completed before it is logged. Without the parameter it falls back to -1 instead of keeping
    // the previous level.
    m_thermalLevel = params.get("thermal_level", -1);
    params.set("ref_frame_proc_queue_size", AlgoUnitStatusMgr::getInstance()->getRefFrameProcQueueSize());
}

// Bytes of the captures in progress.
int64_t VYNCaptureManager::heldMemory() {
    // Covers both maps, one keyed by sequence id and the other by identity, so the sum belongs to
    // a single moment. No other lock may be taken while this one is held.
    const std::lock_guard lock(m_memMutex);
    int64_t held = 0;
    for (const auto& [sequenceId, size] : m_seqMemMap) held += size;
    for (const auto& [identity, size] : m_identityMemMap) held += size;
    return held;
}

void VYNCaptureManager::appendDecisionResultToVector(decisionResult_info_t& result, const void*,
                                                     decisionInput_info_t& input, bool,
                                                     const std::string& captureMode) {
    // The sequence id is the last one given out at this moment, not one reserved for the capture
    // that may follow the decision.
    appendAnswer({result, input, captureMode, m_captureSequenceId}, answerRows());
}

// The second decision, for the burst itself. Its answer follows the first one under keys of its own.
int VYNCaptureManager::getPrevieResultByMultiBurstShot(decisionResult_info_t& result, const void* metadata,
                                                       decisionInput_info_t& input, bool,
                                                       const std::string& captureMode) {
    VYN_TRACE("VYNCaptureManager::getPrevieResultByMultiBurstShot");
    AutoTimeCalculater timer("getPrevieResultByMultiBurstShot", 20, 0);
    VYN_LOGI(LOGIC, "begin");
    VYNParamsHolder& params = *input.mParamsHolder;
    const bool isLastShot = params.get("burst_capture_state", -1) == kLastBurstShot;
    // The first entry marks the caller's answer as that of a multi-burst shot; the second changes
    // the input, so that the client now decides for the burst. The input keeps the 2 afterwards.
    result.resultVector.push_back({"current_burst_capture_type", "2"});
    params.set("current_burst_capture_type", "2");

    // A result of its own keeps the first answer intact. Only its resultVector is carried over;
    // whatever the client writes to its other members is dropped.
    decisionResult_info_t burst;
    const ClientPtr client = this->client();
    // Without a client the result is -1, yet the entries below are still appended, so the answer
    // keeps its burst part.
    const int ret = client ? client->onPreviewDecision(&burst, metadata, &input) : -1;
    const int hdrType = params.get("algo_visualization_hdr_type", 0);
    appendDecisionResultToVector(burst, metadata, input, false, captureMode);
    burst.resultVector.push_back({"group_photo_enable", "0"});
    // The last shot reports the flicker state found by the decision before it, since
    // m_previewIsFlicker isn't refreshed then.
    if (!isLastShot) updateFlicker(metadata);
    burst.resultVector.push_back({"preview_is_flicker", std::to_string(m_previewIsFlicker)});
    // Turns "preview_is_flicker" into "burstShot_preview_is_flicker", for example, so that it
    // can't be mistaken for an entry of the first decision. The visualization keys are added to
    // burst only after this loop, because they have to go out without the prefix.
    for (const auto& [key, value] : burst.resultVector) result.resultVector.push_back({"burstShot_" + key, value});

    if (isLastShot) {
        VYNAlgoVisual::addDecisionKey(burst, metadata, m_vendorTagMap, input, hdrType);
        // On the last shot the burst's visualization replaces that of the first decision. Without
        // erasing the old pairs, the answer would hold these keys twice with different values.
        std::erase_if(result.resultVector, isVisualKey);
        for (const auto& pair : burst.resultVector) {
            if (!isVisualKey(pair)) continue;
            if (pair.key == kVisualKeys[1]) VYN_LOGI(LOGIC, "KEY_ALGO_VISUALIZATION_VALUE=%s", pair.value.c_str());
            result.resultVector.push_back(pair);
        }
    }
    VYN_LOGI(LOGIC, "end, getResultTime=%lld, ret=%d", static_cast<long long>(timer.getTimeConsume()), ret);
    return ret;
}

// Sets the flag to 1 only for a mode above 0. A record that is missing or has another size than an
// int32_t counts as -1 and clears the flag, so an earlier flicker isn't carried on.
void VYNCaptureManager::updateFlicker(const void* metadata) {
    int32_t mode = -1;
    if (VYNMetadata::getRecord(static_cast<const camera_metadata*>(metadata), m_vendorTagMap,
                               "com.kelmar.aec.flickermode", &mode, sizeof mode) != sizeof mode) {
        VYN_LOGI(LOGIC, "com.kelmar.aec.flickermode is null");
        mode = -1;
    }
    m_previewIsFlicker = mode > 0;
    VYN_LOGI(LOGIC, "flickermode: %d, isFlicker: %d", mode, m_previewIsFlicker);
}

// Camera extensions support only the algorithms that the configuration names.
void VYNCaptureManager::overrideDecisionAlgos(std::vector<std::string>& algos, bool forCapture) {
    constexpr size_t kMaxNames = 32;
    // Captures and previews have separate lists; a name missing from one may still be allowed by
    // the other.
    const char* key =
        forCapture ? "com.kelmar.vyn.extension.support.algos" : "com.kelmar.vyn.extension.support.previewalgos";
    std::vector<std::string> supported = VYNJsonParser::getTexts(key, "");
    // An empty list means that nothing is configured, not that nothing is supported: algos stays
    // as it was.
    if (supported.empty()) {
        VYN_LOGE(LOGIC, "get hdr json param %s failed json count %zu, use default param", key, supported.size());
        return;
    }
    // Names after the 32nd don't count. Of 40 configured names the last 8 are cut off, and an
    // algorithm named only among them is removed from algos.
    if (supported.size() > kMaxNames) supported.resize(kMaxNames);
    // Filters in place and keeps the order of algos, whatever the order of the configuration: A,
    // B, C with C and A supported becomes A, C. The result may be empty.
    std::erase_if(algos, [&supported](const std::string& algo) {
        return std::find(supported.begin(), supported.end(), algo) == supported.end();
    });
    for (size_t i = 0; i < algos.size(); ++i) VYN_LOGI(LOGIC, "after filter algos[%zu]: %s", i, algos[i].c_str());
}

}  // namespace android
