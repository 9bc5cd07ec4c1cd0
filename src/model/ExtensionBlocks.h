#pragma once

#include <pictral/VYNRecords.h>

namespace android {

// Side-data blocks that parameters name by address and that no record owns. The sender of a result frees those that the
// result names once the data callback has returned, and takes their keys out of the capture's parameters.
void freeExtensionBlocks(const KV& params);
KV takeExtensionBlocks(VYNParamsHolder& params);  // the pairs that it took out

}  // namespace android
using android::freeExtensionBlocks;
using android::takeExtensionBlocks;
