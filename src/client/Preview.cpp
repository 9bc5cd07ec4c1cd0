#include "client/Preview.h"

#include <pictral/VYNCoreLog.h>

namespace {
int refuse(const char* call) {
    VYN_LOGE(LOGIC, "%s: preview is not supported", call);
    return -1;
}
}  // namespace

int camVynPreviewCreate(VYNNotifyCallback, VYNDataCallback, VYNBoostCallback, const KV&, int) {
    return refuse(__func__);
}
int camVynPreviewInit(const KV&, const VYNPipelineConfig&, const KV&, camera_metadata*, const KV&) {
    return refuse(__func__);
}
int camVynPreviewStop() { return refuse(__func__); }
int camVynPreviewDeinit() { return refuse(__func__); }
int camVynPreviewDestroy() { return refuse(__func__); }
int camVynReleaseBuffer(const KV&, const object_info_t&, KV&) { return refuse(__func__); }
int camVynSetEnableVYNPipeline(const KV&) { return refuse(__func__); }
int camVynSetEnableVYNAlgoNode(const KV&) { return refuse(__func__); }
