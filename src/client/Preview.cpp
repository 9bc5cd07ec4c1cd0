#include <pictral/PictralApi.h>
#include <pictral/VYNCoreLog.h>

#include "client/ClientState.h"

// The preview side, which isn't built yet: each call answers -1, and nothing is initialised by it.
namespace {
int refuse(const char* call) {
    VYN_LOGE(LOGIC, "%s: preview is not supported", call);
    return -1;
}
}  // namespace

void camVynPreviewCreate(VYNNotifyCallback, VYNDataCallback, VYNBoostCallback, const KV&, bool) { refuse(__func__); }
void camVynPreviewDestroy() {}
int camVynPreviewInit(void*, const KV&, const VYNPipelineConfig&, const KV&, camera_metadata*, const KV&) {
    return refuse(__func__);
}
int camVynPreviewProcess(void*, preview_param_t&, KV&) { return refuse(__func__); }
int camVynPreviewStop() { return refuse(__func__); }
int camVynPreviewDeinit() { return refuse(__func__); }
int camVynReleaseBuffer(const KV&, const object_info_t&, KV&) { return refuse(__func__); }
bool camVynGetHoldImage(void*, const std::string&, image_info_t&, KV&) { return false; }
int camVynSetEnableVYNPipeline(const KV&) { return refuse(__func__); }
int camVynSetEnableVYNAlgoNode(const KV&) { return refuse(__func__); }
void camVynSetRequestMetadata(camera_metadata*, const KV&) {}
int camVynPreviewDecision(decisionResult_info_t&, const void*, KV&, KV&) { return refuse(__func__); }
int camVynSupportFramewoksFeature(const char*) { return 0; }
