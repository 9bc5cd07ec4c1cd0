#include "manager/VYNManagerBase.h"

#include "preview/PreviewResults.h"

#include <algorithm>
#include <mutex>

namespace android {

// A frame newer than the newest result has that one.
ProcessDataResult* VYNManagerBase::getMatchedPreviewResultData(int64_t frameId) {
    const int64_t newest = g_lastResultFrameIdx;
    return &g_previewResultData[std::clamp<int64_t>(frameId, 0, newest) % kPreviewResults];
}

ProcessDataResult VYNManagerBase::copyPreviewResult(int64_t frameId) {
    const std::shared_lock lock(g_previewResultMutex);
    return *getMatchedPreviewResultData(frameId);
}

}  // namespace android
