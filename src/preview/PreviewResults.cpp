/*
 * Defines the shared ring of preview results with its index and mutex, and copies parts of
 * results; the functions take no lock, so callers lock when a slot is involved.
 */
#include "preview/PreviewResults.h"

namespace android {

ProcessDataResult g_previewResultData[kPreviewResults];
std::atomic<uint32_t> g_lastResultFrameIdx{0};
std::shared_mutex g_previewResultMutex;

void takeVideoResult(const ProcessDataResult& from, ProcessDataResult& to) {
    to.videoLastFrame = from.videoLastFrame;
    to.videoPipelineEnabled = from.videoPipelineEnabled;
    to.videoStartInterpolation = from.videoStartInterpolation;
    to.videoMotionDetected = from.videoMotionDetected;
    to.needDetach = from.needDetach;
    to.videoList = from.videoList;
}

// Relies on the assignment between both record types.
void convertAsdResult(const ASDPipelineResultOld& from, ASDPipelineResult& to) { to = from; }

}  // namespace android
