// The C functions that initialise a client's managers and stop them.

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNParamsHolder.h>

#include "base/VYNProperties.h"
#include "base/VYNText.h"
#include "client/ClientState.h"
#include "debug/VYNSimulation.h"

#include <mutex>

#include <unistd.h>

using namespace android;

namespace {

// Brings the capture and preview sides of a client up and down on request. The number under
// vyn_module picks the sides: 2 runs camVynInit at once, while 1 and 3 run camVynPreviewInit, and
// 1 also stores the capture part with SavedInits for a later run. A counter in the manager tells
// whether an initialisation has got through; camVynDeinit waits for it and lowers it again. The
// init and deinit calls on the manager and the governor run under the manager's own lock, which
// preview decisions take as well.
enum Module { MODULE_BOTH = 1, MODULE_CAPTURE = 2, MODULE_PREVIEW = 3 };

template <class T>
T* firstAddress(const KV& list) {
    // Only the first entry counts, and its value holds the address as text. An empty list gives
    // null.
    return list.empty() ? nullptr : reinterpret_cast<T*>(parseNumber<long>(list.front().value, 0));
}

// An initialisation may still be on its way: the deferred one of the preview side, for example.
void waitForInit() {
    constexpr int kTries = 25, kWaitUs = 20'000;
    // At most 25 rounds of 20 ms, so about 500 ms in all, and no wait once an initialisation has
    // been counted.
    for (int i = 0; i < kTries && g_manager->getInitSent() == 0; ++i) {
        VYN_LOGW(LOGIC, "camVynInit(%d) is excuting!! waiting...(total less than 500 ms)", g_manager->getInitSent());
        usleep(kWaitUs);
    }
    // Still zero after the last round: the saved initialisations are given up rather than waited
    // for any longer.
    if (g_manager->getInitSent() == 0) SavedInits::abandonAll();
}

}  // namespace

namespace android {

// Closes the preview decision until camVynInit clears the flag again. camVynPreviewInit calls it
// before it does anything else.
void skipDecisionUntilCapInited() {
    if (!g_manager) return;
    std::lock_guard lock(*g_manager);
    g_manager->setSkipPreviewDecision(true);
}

}  // namespace android

// Fails only without a manager. Missing metadata are logged and passed on as null.
int camVynInit(void*, const KV& params, const KV& vendorTags, camera_metadata* staticMetadata) {
    if (!g_manager) {
        VYN_LOGE(LOGIC, "camVynInit error!");
        return -1;
    }
    VYNCoreLog::initLogInfo();
    initPropertyInfo();
    init_info info;
    info.params = params;
    info.vendorTags = vendorTags;
    info.staticMetadata = staticMetadata;
    if (!staticMetadata) VYN_LOGE(LOGIC, "imgSource buffer is invalid");
    {
        // One lock over the whole sequence: a decision takes the same lock before it asks the
        // manager, so it can't meet a half initialised one.
        std::lock_guard lock(*g_manager);
        if (g_pGoverner) g_pGoverner->init(info);
        g_manager->init(info);
        if (g_pGoverner) g_pGoverner->saveInitParams(info);
        // The count and the flag come last, since together they are what camVynPreviewDecision
        // tests before it asks the manager.
        g_manager->incInitSent();
        g_manager->setSkipPreviewDecision(false);
    }
    VYNSimulation::simulationInit(params, copyPreviewResult, SIMULATION_REPLAY, vendorTags);
    VYN_LOGI(LOGIC, "camVynInit done!");
    return 0;
}

// A module number other than 1, 2 or 3 initialises nothing and still gives 0. For module 2 the
// caller's window stays untouched.
int camVynWrapperInit(const KV& params, const KV& vendorTags, const object_info_t& objects, ANativeWindow** window,
                      KV&) {
    const int module = VYNParamsHolder::get<int>(params, "vyn_module");
    auto* staticMetadata = firstAddress<camera_metadata>(objects.staticmeta);
    VYNPipelineConfig config;
    parsePreviewConfigure(params, config);

    int result = 0;
    ANativeWindow* surface = nullptr;
    if (module == MODULE_CAPTURE) {
        result = camVynInit(nullptr, params, vendorTags, staticMetadata);
    } else if (module == MODULE_BOTH || module == MODULE_PREVIEW) {
        surface = firstAddress<ANativeWindow>(objects.surfaceObjVector);
        if (window) *window = surface;
        KV extra;
        InitParamters* saved = nullptr;
        if (module == MODULE_BOTH) {
            // The entry's address travels as text under init_parameters, and camVynPreviewInit
            // turns it back into a pointer.
            saved = SavedInits::add(params, vendorTags, staticMetadata);
            extra.push_back({"init_parameters", addressText(saved)});
        }
        // The captures' part comes later, perhaps beside a capture that reads them.
        if (g_manager) g_manager->keepVendorTags(vendorTags);
        VYNSimulation::keepVendorTags(vendorTags);
        result = camVynPreviewInit(nullptr, params, config, vendorTags, staticMetadata, extra);
        // The preview side failed, so the entry that it was given is taken back here.
        if (result != 0 && saved) SavedInits::remove(saved);
        if (result == 0 && saved && g_manager && g_pGoverner) {  // a photo may be stored before
            const std::lock_guard lock(*g_manager);
            // Only the governor is initialised at this point. The manager's count doesn't change,
            // so decisions stay closed until the capture part has run.
            init_info info;
            info.params = params;
            info.vendorTags = vendorTags;
            info.staticMetadata = staticMetadata;
            g_pGoverner->init(info);
        }
    }
    VYN_LOGI(LOGIC, "module: %d, nativeWindow: %p, staticMetadata: %p", module, static_cast<void*>(surface),
             static_cast<void*>(staticMetadata));
    return result;
}

int camVynDeinit(void*, const KV& params) {
    if (!g_manager) {
        VYN_LOGE(LOGIC, "camVynDeinit error!");
        reportFrameworkError(FRAMEWORK_NO_MANAGER);
        return -1;
    }
    // The burst cache is flushed while the manager is still initialised. The wait has to stay
    // outside the lock, because camVynInit needs that lock to raise the count.
    flushBurstCache();
    waitForInit();
    {
        std::lock_guard lock(*g_manager);
        g_manager->deinit(params);
        if (g_pGoverner) g_pGoverner->deInit(params);
        // After a wait that ran out the count is still 0. Without the test it could drop below
        // zero, and mayDecide takes any number but 0 for initialised.
        if (g_manager->getInitSent() != 0) g_manager->decInitSent();
    }
    VYNSimulation::simulationDestroyInstance(SIMULATION_REPLAY);
    return 0;
}

int camVynWrapperDeinit(void* handle, const KV& params) {
    const int module = VYNParamsHolder::get<int>(params, "vyn_module");
    VYN_LOGI(LOGIC, "uninit module: %d", module);
    int result = 0;
    // For module 1 the preview side ends first, and the answer of the capture side is the one
    // returned.
    if (module == MODULE_BOTH || module == MODULE_PREVIEW) result = camVynPreviewDeinit();
    if (module == MODULE_BOTH || module == MODULE_CAPTURE) result = camVynDeinit(handle, params);
    return result;
}

int camVynStop(void*, int type, const KV& params) {
    if (!g_manager) {
        VYN_LOGE(LOGIC, "camVynStop error!");
        reportFrameworkError(FRAMEWORK_NO_MANAGER);
        return -1;
    }
    g_manager->stop(type, params);
    VYN_LOGI(LOGIC, "camVynStop done!");
    return 0;
}
