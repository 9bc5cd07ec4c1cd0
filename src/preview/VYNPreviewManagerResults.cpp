// Results of the pipelines on their way to the client, and the ring that captures look into.

#include "preview/VYNPreviewManager.h"

#include "base/AutoTimeCalculater.h"
#include "base/VYNPlatform.h"
#include "base/VYNText.h"
#include "preview/PreviewNames.h"
#include "preview/PreviewResults.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>

#include <algorithm>

namespace android {

// Held while the two strings below are read, so that keys and values belong together. All three
// are static and thus shared by all managers.
std::mutex VYNPreviewManager::s_visualMutex;
std::string VYNPreviewManager::m_lastKey, VYNPreviewManager::m_lastValue;

// Entry point for pipeline results: merge the first one into m_result, release the metadata
// buffer, then tell the client. Without a manager nothing of this happens.
void VYNPreviewManager::pipelineDataCallback(int message, std::vector<callback_data_t>& results,
                                             DataCallbackContext* context, AlgoPreviewProcessData* item,
                                             void* manager) {
    if (!manager) return;
    auto& self = *static_cast<VYNPreviewManager*>(manager);
    if (!results.empty()) {
        const int pipeline = pipelineStringToIdx(results.front().pipelineName);
        // The last frame of a recording arrives as a dropped one, yet its result still counts. The
        // context is read only for dropped frames and must then not be null.
        const bool isEnd = message == CALLBACK_MSG_DROP_FRAME && context->kind == PREVIEW_FRAME_VIDEO_END;
        if (pipeline < kPreviewPipelines && (message == CALLBACK_MSG_PREVIEW_RESULT || isEnd)) {
            // Covers the merge alone and is free again before the client's callback runs.
            const std::lock_guard lock(self.m_resultLock);
            self.mergeResult(pipeline, results.front(), item);
            // The client never sees a picture of scene detection.
            if (pipeline == PREVIEW_PIPELINE_ASD) message = CALLBACK_MSG_DROP_FRAME;
        }
    }
    // A question about the metadata comes while the frame is still under way.
    if (item && message != CALLBACK_MSG_METADATA_REF) item->unlockMetaBuffer();
    // Comes after the merge, which may have turned the message into a dropped frame, and after the
    // unlock, so the client gets its metadata back with the text already in them.
    if (self.m_dataCallback) self.m_dataCallback(message, results, context, {});
}

// Scene detection and video only renew their part of m_result. A preview result goes on to be
// packed, stored and labelled, and so carries the latest findings of all three.
void VYNPreviewManager::mergeResult(int pipeline, callback_data_t& result, AlgoPreviewProcessData* item) {
    if (pipeline == PREVIEW_PIPELINE_ASD) convertAsdResult(result.previewResult.asd, m_result.asd);
    if (pipeline == PREVIEW_PIPELINE_VIDEO) takeVideoResult(result.previewResult, m_result);
    if (pipeline != PREVIEW_PIPELINE_PREVIEW) return;
    m_result.preview = result.previewResult.preview;
    ++m_currentPreviewFrameIndex;
    // Before packing, so that an outdated gesture is not sent with this frame.
    resetGesture();
    const bool hasMetadata =
        result.pInputImages && !result.pInputImages->empty() && result.pInputImages->front().logicMetadata;
    // Such a frame is counted, but neither packed nor stored, so the ring keeps its last entry.
    if (!hasMetadata || !result.packFlag) return;
    if (item) {
        packPreviewResult(result, item);
        previewDecision(result, item);
    }
    // After packing, which may clear the scene results: the ring thus holds what the client was
    // told.
    storeResult(static_cast<int>(result.image.frameId));
    if (item) label(item);
}

// A gesture seen before a pause is over.
void VYNPreviewManager::resetGesture() {
    constexpr int kPauseMs = 900;
    int32_t now = 0;
    getClockTimeMs(now);
    // Subtracted as unsigned, so a clock that wraps does no harm: from 2147483600 to -2147483596
    // gives 100 ms.
    const int passed = static_cast<int32_t>(static_cast<uint32_t>(now) - static_cast<uint32_t>(m_lastResultTime));
    // Renewed ahead of the return, so the pause is measured from one preview result to the next
    // and not from the last reset.
    m_lastResultTime = now;
    if (passed < kPauseMs) return;
    VYNParamsHolder::set(m_result.asd.asdResult.resultList, "GESTURE_TYPE", 0);
    VYN_LOGI(LOGIC, "reset this frame's gestureType");
}

// Frames without a result of their own have that of the last one before them.
void VYNPreviewManager::storeResult(int frameIndex) const {
    const int last = static_cast<int>(g_lastResultFrameIdx);
    // A frame without an id overwrites the entry of the last one.
    const int current = frameIndex < 0 ? last : frameIndex;
    const std::lock_guard lock(g_previewResultMutex);
    // With last = 10 and current = 13, frames 11 and 12 get the result of 10. After a gap longer
    // than the ring, only the frames that still fit into it are filled, so no slot is written
    // twice.
    for (int i = std::max(last + 1, current - kPreviewResults + 1); i < current; ++i) {
        VYN_LOGD(LOGIC, "override lastframeIdx: %d previewResult to frameIdx: %d, RTBOutputMsg %d", last, i,
                 g_previewResultData[last % kPreviewResults].preview.rtbOutputMsg);
        // A frame that falls on the last one's own slot already has the right content there.
        if (i % kPreviewResults != last % kPreviewResults)
            g_previewResultData[i % kPreviewResults] = g_previewResultData[last % kPreviewResults];
    }
    g_previewResultData[current % kPreviewResults] = m_result;
    // Set after the slot is written and under the same lock, so readers that hold it find a
    // complete result behind the index.
    g_lastResultFrameIdx = current;
}

// Draws onto the first output image, which must exist. This happens before the client's callback,
// so the text is part of the picture that the client gets.
void VYNPreviewManager::label(AlgoPreviewProcessData* item) {
    constexpr int kLabelFrames = 2;  // debug level
    AHardwareBuffer* const picture = item->outputImages.front().imageBuffer;
    const std::string index = std::to_string(item->frameIndex), identity = std::to_string(item->identity);
    if (!m_result.asd.asdText.empty())
        AutoTimeCalculater::printStringToYUV(
            picture, m_result.asd.asdText + "\nframeid :" + index + "\ntimestamp: " + identity + "\n", 1);
    if (m_quickJpegDebug >= kLabelFrames)
        AutoTimeCalculater::printStringToYUV(picture, "vyn: {id:" + index + ", ts:" + identity + "}\n", 3);
    if (VYNMemTrace::s_dumpEnable) printMemTrace(item);
}

void VYNPreviewManager::printExtension(AlgoPreviewProcessData* item) {
    std::vector<std::string> keys, values;
    {
        // Only the splitting needs the lock; the drawing works on the local copies.
        const std::lock_guard lock(s_visualMutex);
        splitString(m_lastKey, keys, ";");
        splitString(m_lastValue, values, ";");
    }
    // Keys and values are paired by position, so lists of different length are not shown at all.
    if (!item || keys.empty() || keys.size() != values.size()) return;
    std::string text;
    for (size_t i = 0; i < keys.size(); ++i) {
        const std::string& key = keys[i];
        std::string value = values[i];
        if (key == "BatteryTemp" || key == "FrameID" || key == "HDRType") continue;
        // Works only if FrameCount stands directly before EVList, since its value is read from the
        // entry before.
        if (key == "EVList" && i > 0 && keys[i - 1] == "FrameCount") {
            // The list has room for 20 frames: only those that are taken are shown.
            constexpr int64_t kWholeList = 40;
            // Two characters per frame: with 40 characters and 3 frames, 40 - 40 + 6 = 6 remain.
            // What goes beyond 40 is kept on top, so 45 characters leave 11.
            const int64_t length =
                static_cast<int64_t>(value.size()) - kWholeList + 2 * int64_t{parseNumber(values[i - 1], 0)};
            // With 20 frames the length is unchanged, and a list too short for the sum, such as 30
            // characters and 3 frames with -4, stays whole.
            if (length >= 0 && length < static_cast<int64_t>(value.size())) value.resize(length);
        }
        text += key + " : " + value + "\n";
    }
    AutoTimeCalculater::printStringToYUV(item->outputImages.front().imageBuffer, text + "\n",
                                         item->cameraId != 0 ? 4 : 5);
}

}  // namespace android
