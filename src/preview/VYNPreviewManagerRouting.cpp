// What becomes of a frame, on the worker: it is dropped, goes back as it came, or into pipelines.

#include "preview/VYNPreviewManager.h"

#include "base/AutoTimeCalculater.h"
#include "base/VYNPlatform.h"
#include "model/CameraMap.h"
#include "model/ExposureFunctions.h"
#include "preview/PreviewFrames.h"
#include "reference/select/VYNRefFrameSelector.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include <system/camera_metadata.h>

#include <algorithm>

namespace android {
namespace {

// Status when no copy pipeline took the frame. It has the same value as the result of drop(), so a
// caller of sendInputData() cannot tell the two apart by it.
constexpr int kNoStatus = -1;

void warnUnprocessed(const ModeConfig* config, const AlgoPreviewProcessData* item) {
    VYN_LOGW(LOGIC, "should not happen for every frame! m_currentConfig(%p) processData ptr(%p)",
             static_cast<const void*>(config), static_cast<const void*>(item));
}

// Frames of a raw burst, by scene or by bracket.
bool isOfRawBurst(const AlgoPreviewProcessData* item) {
    // Either sign is enough: scene 0 with bracket 28 counts, and so does scene 2 with any bracket.
    // The item's own parameter is passed as the default for the metadata tag.
    const int scene = item->param("turbo_raw_sence", 0);
    const int bracket = VYNMetadata::getValue(item->metadata(), vendorTags(item->pVendorTAG), "com.kelmar.BracketMode",
                                              item->param("decision_bracket_mode", 0));
    return scene == 2 || scene == 3 || bracket == 7 || bracket == 28 || bracket == 29;
}

// The default of -1 does not count as a burst; only type 1 does, or a live photo flag other than
// 0.
bool isOfBurstOrLivePhoto(const AlgoPreviewProcessData* item) {
    const int burst =
        VYNMetadata::getValue(item->metadata(), vendorTags(item->pVendorTAG), "com.kelmar.burst.capture.type",
                              item->param("current_burst_capture_type", -1));
    VYN_LOGI(LOGIC, "burstCaptureType: %d", burst);
    return item->param("livephoto_enable", 0) != 0 || burst == 1;
}

// The first nonzero dataspace stays: once it is stored, later calls with the same parameters
// return at the first line.
void noteDataspace(const AlgoPreviewProcessData* item) {
    if (!item->pParamsHolder || item->param("input_buffer_dataspace", 0) != 0) return;
    const image_info_t& image = item->halInputImages.front();
    if (image.role != 0 && image.role != 2 && image.role != 3) return;
    int dataspace = 0;
    // A failed query is stored as 0, which reads the same as "not set", so a later call asks
    // again.
    if (camVynBufferGetDataspace(image.imageBuffer, &dataspace) != 0) dataspace = 0;
    item->pParamsHolder->set("input_buffer_dataspace", dataspace);
    VYN_LOGD(LOGIC, "inputDataspace: %d", dataspace);
}

}  // namespace

// Each frame that is not null leaves by exactly one way: drop(), bypass() or sendToProcess() of
// its pipeline. A new branch must keep to that, or the frame is never handed back or is handed
// back twice.
int VYNPreviewManager::sendInputData(AlgoPreviewProcessData* item) {
    const AutoTimeCalculater timer("sendInputData", 20, 0);
    ModeConfig* const config = m_currentConfig;
    if (!item) {
        warnUnprocessed(config, item);
        return -1;
    }
    // Set before the first exit that hands the item on, so the callbacks of dropped frames have it
    // too.
    item->attachInfo = &m_cmdThread.mAttachInfo;
    // The end marker goes back through the video pipeline. Without a config or without that
    // pipeline, drop() falls back to the default one.
    if (item->frameKind == PREVIEW_FRAME_VIDEO_END)
        return drop(item, config ? config->m_algoPipelines[PREVIEW_PIPELINE_VIDEO] : nullptr);
    if (item->frameKind != PREVIEW_FRAME) {
        // The -1 of drop() is ignored here on purpose of the result: other kinds of item count as
        // handled and give 0.
        drop(item);
        return 0;
    }
    if (config && item->capMode != config->capMode) {
        VYN_LOGE(LOGIC, "wrong capture mode, drop this frame, app capMode: %d, vyn capMode: %d", item->capMode,
                 config->capMode);
        return drop(item);
    }
    if (!checkPreviewBuffer(item)) return drop(item);
    const int index = item->pipelineIdxToRun;
    // Stands before the first use of index on the config's arrays. The buffer check above needs no
    // config, so it also runs for frames that end here.
    if (!config || index >= kPreviewPipelines) {
        warnUnprocessed(config, item);
        return bypass(item, kNoStatus);
    }

    VYN_TRACE("VYNPreviewManager::sendInputData");
    noteDataspace(item);
    // The copy is taken while the frame is still in hand, before it goes to a pipeline or back.
    // Its status counts only in the last bypass; the other exits return their own.
    const int status = offerToCopyPipeline(item);
    VYNAlgoPipeline* const pipeline = config->m_algoPipelines[index];
    const VYNComponent& component = config->mComponent[index];
    // A pipeline fed with copies is left out, as it was served just above. With mFrameSkipCnt at
    // 2, a count of 1 falls through to the bypass and a count of 2 sends the frame.
    if (pipeline && component.mPipelineToCopyFrom != "pipeline_default" &&
        pipeline->countFrame() >= component.mFrameSkipCnt)
        return pipeline->sendToProcess(item);
    // With the preview component disabled, an unprocessed frame is normal and gives 0 without an
    // error in the log.
    if (!config->mComponent[PREVIEW_PIPELINE_PREVIEW].enable) return bypass(item, 0);
    VYN_LOGE(LOGIC, "undefined usecase!! bypass pipelineIdxToRun:%d mPipelineToCopyFrom: %s %p", index,
             component.mPipelineToCopyFrom.c_str(), static_cast<void*>(pipeline));
    return bypass(item, status);
}

// A null pipeline stands for the default one. The result is always -1, so that callers can drop
// and return in one statement.
int VYNPreviewManager::drop(AlgoPreviewProcessData* item, VYNAlgoPipeline* pipeline) {
    (pipeline ? pipeline : m_defaultPipeline)->dataCallBack(item, CALLBACK_MSG_DROP_FRAME, false);
    return -1;
}

// The frame goes back as an ordinary preview result; the status is just passed through for the
// caller to return.
int VYNPreviewManager::bypass(AlgoPreviewProcessData* item, int status) {
    m_defaultPipeline->dataCallBack(item, CALLBACK_MSG_PREVIEW_RESULT, false);
    return status;
}

// A pipeline that takes its frames from the default one works on copies of some of them. Scene detection gets the first
// ones in any case.
int VYNPreviewManager::offerToCopyPipeline(AlgoPreviewProcessData* item) {
    // An index of kPreviewPipelines or more means that no pipeline wants a copy of this frame.
    const int index = item->defaultCopyPipelineIdx;
    if (index >= kPreviewPipelines) return kNoStatus;
    // Relies on sendInputData() having checked that there is a config.
    VYNAlgoPipeline* const pipeline = m_currentConfig->m_algoPipelines[index];
    const VYNComponent& component = m_currentConfig->mComponent[index];
    if (!pipeline || !pipeline->isEnabled() || component.mPipelineToCopyFrom != "pipeline_default") return kNoStatus;
    // countFrame() is called before isForced is looked at, so it also runs for frames that are
    // forced.
    const bool isDue = pipeline->countFrame() >= component.mFrameSkipCnt;
    // The limit is inclusive: with m_asdPipelineForceProcCnt at 5, frame index 5 is still forced
    // and 6 has to be due. peekFirstNode() can refuse a forced frame as well.
    const bool isForced = index == PREVIEW_PIPELINE_ASD && m_currentPreviewFrameIndex <= m_asdPipelineForceProcCnt;
    if ((!isDue && !isForced) || !pipeline->peekFirstNode(item, false)) return kNoStatus;
    return pipeline->copyBufferAndSendToProcess(item);
}

// False for a frame of a capture that only serves the quick picture: the reference selection gets it, the screen not.
bool VYNPreviewManager::checkPreviewBuffer(const AlgoPreviewProcessData* item) const {
    // Each early return of true lets the frame go on as usual; only a still capture of a raw burst
    // gets as far as the caching below.
    if (!m_quickBitmap || item->halInputImages.empty()) return true;
    const camera_metadata* const metadata = item->metadata();
    if (!isOfRawBurst(item) || isOfBurstOrLivePhoto(item)) return true;
    const auto intent = VYNMetadata::getValue<uint8_t>(metadata, ANDROID_CONTROL_CAPTURE_INTENT, 0);
    // A missing tag reads as 0, which is not the still capture intent, so such a frame is shown.
    if (intent != ANDROID_CONTROL_CAPTURE_INTENT_STILL_CAPTURE) return true;
    if (item->param("is_from_camera_extension", false)) return true;

    const auto exposure = VYNMetadata::getValue<int64_t>(metadata, ANDROID_SENSOR_EXPOSURE_TIME, 0);
    const auto compensation = VYNMetadata::getValue<int32_t>(metadata, ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION, 0);
    // The cast cuts towards zero: an adjusted value of 0.7 or -0.7 becomes 0 and passes the ev ==
    // 0 test below.
    const int ev = static_cast<int>(adjustEvValue(static_cast<float>(compensation)));
    VYN_LOGI(LOGIC, "frameIndex: %d, expTime: %lld, evValue: %d", item->frameIndex, static_cast<long long>(exposure),
             ev);
    // Caching comes before the verdict, so a frame that is shown after all has also been offered
    // to the selection. Images of other roles are left out.
    for (const image_info_t& image : item->halInputImages)
        if (image.role == 0 || image.role == 1)
            VYNRefFrameSelector::cacheBuffer(item->frameIndex, image.timestamp, ev, image.imageBuffer);
    constexpr int64_t kLongExposure = 100'000'000;  // ns
    // The exception that is shown: on this platform, 120 ms at ev 0 gives true, while exactly 100
    // ms or a missing exposure time gives false.
    return isMTKPlatform() && ev == 0 && exposure > kLongExposure;
}

}  // namespace android
