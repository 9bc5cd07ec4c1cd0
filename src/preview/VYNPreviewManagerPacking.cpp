#include "preview/VYNPreviewManager.h"

namespace android {

void VYNPreviewManager::packPreviewResult(callback_data_t&, AlgoPreviewProcessData*) {}
void VYNPreviewManager::printMemTrace(AlgoPreviewProcessData*) {}

}  // namespace android
