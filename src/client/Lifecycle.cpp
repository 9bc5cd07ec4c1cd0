// The C functions that open the library for a client and close it.

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>

#include "base/VYNErrorCode.h"
#include "base/VYNJsonFile.h"
#include "base/VYNJsonParser.h"
#include "base/VYNLibrary.h"
#include "base/VYNPlatformClients.h"
#include "base/VYNProperties.h"
#include "client/ClientState.h"
#include "debug/VYNSimulation.h"
#include "manager/VYNCaptureManager.h"
#include "manager/VYNManager.h"
#include "reference/select/VYNRefFrameSelector.h"

#include <dlfcn.h>
#include <unistd.h>

#include <atomic>
#include <mutex>
#include <utility>

using namespace android;

// Owns the process-wide managers and library handles, and creates and destroys them for a client.
// camVynCreate sets up the environment, opens the algorithm library and builds the manager that
// the version asks for; the wrapper adds the preview side afterwards. On the way down the preview
// side goes first, and the side that leaves last closes the shared libraries, unless a governor
// keeps them. The manager's pointer changes only under g_managerUse, because preview threads read
// it while a client creates or destroys.
VYNManagerBase* g_manager = nullptr;
// Taken exclusively just for the moment a pointer changes. camVynPreviewDecision holds it shared
// for as long as it uses the manager.
std::shared_mutex g_managerUse;
VYNPreviewManager* g_preview_manager = nullptr;
// Set for VYNVersion6 only. Its presence decides in camVynDestroy whether the manager and the
// libraries stay.
VYNDeferJobGovernerBase* g_pGoverner = nullptr;
void* g_pVYNInterfaceLibHandle = nullptr;
void* g_pMemtrackerLibHandle = nullptr;

namespace {

constexpr char kAlgoLibrary[] = "/odm/lib64/libquillalgos.so";
constexpr char kMemtrackLibrary[] = "/odm/lib64/libquillmemtrack.so";

// Recorded when a manager is created, so the answer stays the same after closeSharedLibraries has
// set the handle to null.
std::atomic<bool> g_lacksAlgoLibrary{false};

void openMemtracker() {
    // Without the debug property nothing is opened, and the start is spared the second of sleep
    // below.
    if (vynGetDebugPropInt("vendor.kelmar.camera.debug.memtracker.dump") == 0) return;
    g_pMemtrackerLibHandle = vynOpenLibrary(kMemtrackLibrary, RTLD_LAZY);
    VYN_LOGI(LOGIC, "dlopen %s handle: %p", kMemtrackLibrary, g_pMemtrackerLibHandle);
    sleep(1);  // the tracker's time to set itself up
}

// Takes the handle by reference to clear it: a second call then does nothing, and camVynInitEnv
// can tell that the library has to be opened again.
void closeLibrary(void*& handle) {
    if (handle) dlclose(handle);
    handle = nullptr;
}

struct CreateChoice {
    std::string version = "VYNVersion3";
    bool needClient = true;
};
// Only the first of the two keys counts.
CreateChoice readCreateParams(const KV& params) {
    CreateChoice choice;
    // The order in the list matters. With vyn_caller = camera_service before key_vyn_version =
    // VYNVersion6 the loop ends at the caller: no client is needed, and the version stays
    // VYNVersion3.
    for (const auto& [key, value] : params) {
        if (key == "vyn_caller") {
            choice.needClient = value != "camera_service";
            break;
        }
        if (key == "key_vyn_version") {
            choice.version = value;
            VYNSimulation::m_VYNVersion = value;
            break;
        }
    }
    return choice;
}

// Preview threads may be looking for it.
template <class T>
void publish(T*& global, T* object) {
    // The object is complete before the lock is taken, so a reader finds either the old pointer or
    // a finished object.
    const std::lock_guard lock(g_managerUse);
    global = object;
}

// VYNVersion5 gets a VYNCaptureManager, and VYNVersion6 gets the same with a governor that may
// defer its jobs. Any other text, known or not, gets a VYNManager.
void createManager(const CreateChoice& choice, VYNDataCallback data, VYNBoostCallback event, int userId) {
    g_lacksAlgoLibrary = !g_pVYNInterfaceLibHandle;
    const bool mayDefer = choice.version == "VYNVersion6";
    if (!mayDefer && choice.version != "VYNVersion5") {
        publish<VYNManagerBase>(g_manager,
                                vynNewTraced<VYNManager>(__FILE_NAME__, __LINE__, custom_notify_callback, data, event,
                                                         g_pVYNInterfaceLibHandle, choice.needClient));
        return;
    }
    auto* manager = vynNewTraced<VYNCaptureManager>(__FILE_NAME__, __LINE__, custom_notify_callback, data, event,
                                                    g_pVYNInterfaceLibHandle, choice.needClient);
    // Published before the governor exists. A decision that comes in between finds no governor and
    // reports its figures as -1.
    publish<VYNManagerBase>(g_manager, manager);
    if (mayDefer)
        publish<VYNDeferJobGovernerBase>(g_pGoverner, createGoverner(data, manager, userId, g_pVYNInterfaceLibHandle));
}

// Preview threads may be asking it for a decision.
void deleteManager() {
    VYNManagerBase* manager;
    {
        const std::lock_guard lock(g_managerUse);
        // The exclusive lock waits for decisions that are still running, and later ones find null.
        // The deletion comes after the lock, so preview threads don't wait for the destructor.
        manager = std::exchange(g_manager, nullptr);
    }
    VYN_DELETE(manager);
}

}  // namespace

namespace android {

// Called by the side that goes last. The frames and the security library are let go while the
// algorithm library is still loaded.
void closeSharedLibraries() {
    VYNRefFrameSelector::clearBuffer(nullptr);  // preview frames that no capture has taken
    unloadKmSecurityLib();
    closeLibrary(g_pVYNInterfaceLibHandle);
}

void reportFrameworkError(FrameworkError error) {
    VYNErrorCode::setErrorCode(ERROR_MAP_FRAMEWORK, kFrameworkErrorKey, error, true);
}

bool lacksAlgoLibrary() { return g_lacksAlgoLibrary; }

// A notification from the preview pipeline is the signal to run the capture part that
// camVynWrapperInit saved for module 1. Those of other pipelines are only logged.
void custom_notify_callback(int, const KV& params) {
    VYN_LOGI(LOGIC, "custom_notify_callback");
    if (VYNParamsHolder::get(params, "pipeline_name") == "pipeline_preview") SavedInits::run(params);
}

}  // namespace android

void camVynInitEnv(int userId) {
    VYNCoreLog::initLogInfo();
    setLDPath();
    setADSPPath();
    // With the library open only the log and the paths are set again. After a failed open the
    // handle stays null, so the steps below still run and the next call tries once more.
    if (g_pVYNInterfaceLibHandle) return;
    g_pVYNInterfaceLibHandle = vynOpenLibrary(kAlgoLibrary, RTLD_LAZY);
    if (!g_pVYNInterfaceLibHandle) {
        VYN_LOGE(LOGIC, "Failed to dlopen %s in camVynCreate!", kAlgoLibrary);
        reportFrameworkError(FRAMEWORK_NO_ALGO_LIBRARY);
    }
    openMemtracker();
    loadKmSecurityLib();
    VYNJsonParser::sMultipleUserId = userId;
    const json_file_info file{"/odm/etc/camera/config/", "kelmar_camera_vyn_config"};
    VYNJsonParser::getJsonFileParam(&file, JSON_FILE_LIBRARY);
}

int camVynCreate(VYNNotifyCallback, VYNDataCallback data, VYNBoostCallback event, int userId, const KV& params) {
    camVynInitEnv(userId);
    const CreateChoice choice = readCreateParams(params);
    VYN_LOGI(LOGIC, "VYN Version: %s", choice.version.c_str());
    // An existing manager stays, with the kind and callbacks it was created with. After a
    // camVynDestroy that found a governor, this is what the next client gets.
    if (!g_manager) createManager(choice, data, event, userId);
    if (vynGetDebugPropInt("vendor.kelmar.vyn.res.detect") >= 1) VYNRuntimeChecker::checkResources();
    return 0;
}

int camVynCreateWrapper(VYNDataCallback data, VYNBoostCallback event, int userId, const KV& params, int gamma) {
    // The capture side comes first: it opens the library whose handle the preview manager is
    // given.
    camVynCreate(nullptr, data, event, userId, params);
    camVynPreviewCreate(custom_notify_callback, data, event, params, gamma);
    return 0;
}

void camVynDestroy() {
    flushBurstCache();
    // A governor has captures left to process: it, the manager and their libraries stay until the process ends.
    if (g_pGoverner) {
        g_pGoverner->endOpenCapture();
    } else {
        deleteManager();  // first: its threads read configurations until they have ended
        // A preview manager still uses the libraries. In that case camVynPreviewDestroy closes
        // them, once it finds no capture manager.
        if (!g_preview_manager) closeSharedLibraries();
    }
    closeLibrary(g_pMemtrackerLibHandle);
}

// The preview side goes first: its nodes are objects of the algorithm library, and it asks the manager for decisions.
int camVynDestroyWrapper(void*) {
    camVynPreviewDestroy();
    camVynDestroy();
    return 0;
}
