#pragma once

// The one capture manager of the process and what goes with it. Set by camVynCreate and camVynDestroy; every other
// exported function reads them.

#include "manager/VYNManagerBase.h"

namespace android {
class VYNDeferJobGoverner;
class VYNPreviewManager;
}  // namespace android

extern android::VYNManagerBase* g_manager;
extern android::VYNDeferJobGoverner* g_pGoverner;  // null but for version 6
extern void* g_pVYNInterfaceLibHandle;
extern void* g_pMemtrackerLibHandle;

void custom_notify_callback(int type, const android::KV& params);
