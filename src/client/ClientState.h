#pragma once

// The one capture manager of the process and what goes with it. camVynCreate and camVynDestroy set it, from one thread,
// before and after all other calls; every other exported function only reads it.

#include <pictral/PictralApi.h>

#include "deferred/VYNDeferJobGovernerBase.h"
#include "manager/VYNManagerBase.h"

#include <shared_mutex>

namespace android {
class VYNPreviewManager;
}

extern android::VYNManagerBase* g_manager;
// Held shared by calls that come from preview threads while they use g_manager, exclusively while it is taken out.
extern std::shared_mutex g_managerUse;
extern android::VYNPreviewManager* g_preview_manager;
extern android::VYNDeferJobGovernerBase* g_pGoverner;  // takes deferred captures; null but for version 6
extern void* g_pVYNInterfaceLibHandle;                 // the companion algorithm library
extern void* g_pMemtrackerLibHandle;

namespace android {

// Errors under this key tell the client what is wrong with the library itself.
constexpr int kFrameworkErrorKey = 10000;
enum FrameworkError { FRAMEWORK_NO_MANAGER = 1, FRAMEWORK_NO_ALGORITHMS = 2, FRAMEWORK_NO_ALGO_LIBRARY = 5 };
void reportFrameworkError(FrameworkError error);
bool lacksAlgoLibrary();  // the manager was made without it

// A preview initialisation's promise to initialise the capture side later. The record belongs to the list until the
// preview side's notice comes; abandon makes a late notice harmless.
class SavedInits {
public:
    static InitParamters* add(const KV& params, const KV& vendorTags, camera_metadata* staticMetadata);
    static void remove(InitParamters* saved);  // and free it
    static void abandonAll();
    static void run(const KV& notice);
};

// The notify callback of every manager: no notification of the capture side reaches the client's own.
void custom_notify_callback(int type, const KV& params);

int parsePreviewConfigure(const KV& params, VYNPipelineConfig& config);
void skipDecisionUntilCapInited();
bool isDeferJob(const KV& params);
ProcessDataResult copyPreviewResult(int64_t frameId);  // what the preview found for the frame

// The algorithm library and the security library, used by capture and preview side: closed by the side that goes last.
void closeSharedLibraries();

// Processes what a burst has left in the cache.
void flushBurstCache();

}  // namespace android
using android::copyPreviewResult;
using android::custom_notify_callback;
using android::isDeferJob;
using android::parsePreviewConfigure;
using android::SavedInits;
using android::skipDecisionUntilCapInited;
