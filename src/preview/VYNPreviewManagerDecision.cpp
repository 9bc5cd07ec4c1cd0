#include "preview/VYNPreviewManager.h"

namespace android {

void VYNPreviewManager::previewDecision(callback_data_t&, AlgoPreviewProcessData*) {}

}  // namespace android
