// The preview decision of version 3. The caller holds the manager lock.

#include "manager/VYNManager.h"

#include "manager/PreviewDecisionInput.h"
#include "model/CameraMap.h"
#include "model/Names.h"

#include <pictral/VYNAlgoVisual.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNDump.h>

namespace android {

namespace {

// Kept at file scope because the DecisionDump that gets it lives for one call only, while the time
// has to last from one preview frame to the next.
int64_t m_lastDumpTime = 0;  // under the manager lock

// The table is built on the first call and is not freed, so the returned reference stays valid
// until the process ends, even while static objects are being destroyed.
const std::vector<DecisionRow>& answerRows() {
    static const auto& rows = *new std::vector<DecisionRow>(decisionRows({
        "previewdecision_sequenceid",
        "previewdecision_multiframecnt",
        "previewdecision_algolist",
        "previewdecision_burstalgolist",
        "previewdecision_evlist",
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
        "previewdecision_bracket_mode",
        "previewdecision_mfsr_frame_count",
        "previewdecision_precollect_frame_count",
        "previewdecision_capture_noneed_match_meta",
        "previewdecision_aishutter_enable",
        "previewdecision_sensormask",
        "previewdecision_master_pipeline",
        "previewdecision_zoom_feature",
        "previewdecision_previewzoom_feature",
        "previewdecision_capture_mode",
        "previewdecision_high_dynamic_range_scene",
        "previewdecision_is_need_flash",
        "previewdecision_hdr_brighten_index",
        "previewdecision_request_format_list",
        "previewdecision_request_mixed_format",
        "previewdecision_turbo_fusion_night_shutter_wait_time",
        "previewdecision_asd_moving_object",
    }));
    return rows;
}

// Dereferences mParamsHolder without a test, so it may run only after the validity check in
// handlerPreviewMetaArrived. A -1 among the last values stands for a parameter that is not in the
// holder.
void logInput(const decisionInput_info_t& input) {
    const VYNParamsHolder& params = *input.mParamsHolder;
    VYN_LOGI(LOGIC,
             "captureMode: %s, multiCameraMode: %d, cameraId: %d, logicalCameraId: %d, piEnable: %d, tripodEnable: "
             "%d,zoomRatio: %f, ultraHighResEnable: %d, scpEnable: %d, filterEnable: %d, neonEable: "
             "%d,mFlowingWaterEnable: %d, mFaceBeautyEnable: %d,mSuperRawEnable: %d, mRecordingCapture: %d, "
             "mMotionBlurEnable: %d, mAvailableMemory: %lld, mTotalMemory: %lld, mASDMotionState: %d,mIsSupportDCT: "
             "%d, mIsSupportDCTAndAINR: %d, mAISBracket: %d, mThermalLevel:%d, mAsdMovingObject: %d",
             input.captureMode, input.multiCameraMode, input.cameraId, input.logicalCameraId, input.piEnable,
             input.tripodEnable, input.zoomRatio, input.ultraHighResEnable, input.scpEnable, input.filterEnable,
             input.neonEnable, input.mFlowingWaterEnable, input.mFaceBeautyEnable, input.mSuperRawEnable,
             input.mRecordingCapture, input.mMotionBlurEnable, static_cast<long long>(input.mAvailableMemory),
             static_cast<long long>(input.mTotalMemory), params.get("asd_motion_state", -1),
             params.get("ais_dct_support", -1), params.get("ais_dct_ainr_support", -1), params.get("ais_bracket", -1),
             params.get("thermal_level", -1), params.get("asd_moving_object", -1));
}

}  // namespace

// Returns the client's own code, or -1 when no decision was asked for: a mode without one, no
// parameter holder, or no client. On each of these early returns the result has already been
// reset, so it carries nothing over from an earlier frame.
int VYNManager::handlerPreviewMetaArrived(decisionResult_info_t& result, const void* metadata, KV& params) {
    const std::string captureMode = VYNParamsHolder::get(params, "capture_mode");
    const ClientPtr client = this->client();
    DecisionDump dump(m_lastDumpTime);
    if (dump.isReplay() && client) {
        // The mode goes through a local copy, and what replayInit leaves in it is stored back into
        // m_capMode.
        VYNCapMode capMode = m_capMode;
        replayInit(*client, capMode);
        m_capMode = capMode;
    }
    dump.takeInput(metadata, params);
    resetDecision(result);
    // These modes end here before the client is tested, so their visual keys are added even when
    // there is no client. The -1 is the same code as for a failure; only the log tells them apart.
    if (captureMode == "fastVideo" || captureMode == "slowVideo" || captureMode == "longExposure") {
        VYN_LOGI(LOGIC, "%s Mode, don't need preview decision", captureMode.c_str());
        VYNAlgoVisual::addNotDecisionKey(result, metadata, m_vendorTagMap);
        return -1;
    }

    // Owns the parameter holder and the info that the client gets by address, so it has to live
    // until the last use of info below.
    PreviewDecisionInput input;
    if (!input.isValid()) {
        VYN_LOGE(LOGIC, "inputInfo.mParamsHolder is NULL, new fail!");
        return -1;
    }
    if (!client) {
        VYN_LOGI(LOGIC, "handlerPreviewMetaArrived error captureMode: %d", m_capMode.load());
        return -1;
    }
    // Must come before the lines that follow: the camera ids used for mPhysicalCameraId come from
    // this loop, and captureMode is set after it so that a later duplicate in the list does not
    // win.
    for (const auto& param : params) input.take(param);
    decisionInput_info_t& info = input.info;
    // Points into the local string, which is const and lives until the return. The client may not
    // keep this pointer beyond the call.
    info.captureMode = captureMode.c_str();  // the first one's, where the parameters name several
    // The -1 lets logic2Physic look up the master pipeline in the metadata itself. The const_cast
    // only satisfies its signature, for it merely reads the metadata. It ignores the holder, the
    // mode and the last flag, so the result depends on the metadata, the tag map and
    // logicalCameraId.
    info.mPhysicalCameraId =
        logic2Physic(static_cast<camera_metadata*>(const_cast<void*>(metadata)), &m_vendorTagMap, info.logicalCameraId,
                     &input.params(), getVYNCapMode(info.captureMode, info.cameraId), -1, true);
    // Set after the loop, so the manager's own queue length replaces a value that the client's
    // list may have given under this key, and before the client decides.
    input.params().set("proc_queue_size", m_cmdThread.getQueueSize(QUEUE_PROCESS));
    result.mCameraId = info.cameraId;
    logInput(info);

    const int ret = client->onPreviewDecision(&result, metadata, &info);
    // Runs whatever ret is, so a failing client still gets its answer rows. It needs the client's
    // decision and therefore follows the call.
    appendAnswer({result, info, captureMode, m_sequenceId}, answerRows());
    // Comes after appendAnswer so that the dump takes the finished result and not just the
    // client's part of it.
    dump.takeResult(result);
    VYNAlgoVisual::addDecisionKey(result, metadata, m_vendorTagMap, info,
                                  input.params().get("algo_visualization_hdr_type", 0));
    return ret;
}

}  // namespace android
