#include "preview/PreviewResults.h"

namespace android {

ProcessDataResult g_previewResultData[kPreviewResults];
std::atomic<uint32_t> g_lastResultFrameIdx{0};
std::shared_mutex g_previewResultMutex;

}  // namespace android
