// The preview side for native clients, and the decision that both sides make together.

#include <pictral/PictralApi.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VYNParamsHolder.h>

#include "base/VYNJsonParser.h"
#include "base/VYNText.h"
#include "client/ClientState.h"
#include "debug/VYNSimulation.h"
#include "preview/VYNPreviewManager.h"

#include <mutex>

using namespace android;

namespace {

// Passes a native client's preview calls on to a single preview manager, and asks the capture
// manager for decisions on preview metadata. The preview manager has to be created before the
// calls that need it; without it they fail, with -1 where they return a number. A decision needs
// the capture manager instead, kept alive by a shared hold on g_managerUse, and is made only after
// the capture side has been initialised.
int noPreview(const char* text) {
    VYN_LOGE(LOGIC, "%s", text);
    return -1;
}

// A name and a switch, which only the exact word turns on. Of several values the last counts.
struct Switch {
    std::string name;
    bool isOn = false;

    // The whole list is read, so a later entry overrides an earlier one: pipeline_enable = true
    // followed by pipeline_enable = TRUE leaves the switch off. A missing name stays empty.
    Switch(const KV& params, const char* nameKey, const char* switchKey) {
        for (const auto& [key, value] : params) {
            if (key == nameKey) name = value;
            if (key == switchKey) isOn = value == "true";
        }
    }
};

// What the governor has to do still; -1 without one.
KV governorFigures() {
    // The global is read once, so the test and the questions below concern the same governor.
    VYNDeferJobGovernerBase* const governor = g_pGoverner;
    if (!governor)
        return {{"vyn_cache_memory", "-1"},
                {"defer_job_amount", "-1"},
                {"govern_capture_times", "-1"},
                {"burst_defer_job_amount", "-1"}};
    return {{"vyn_cache_memory", std::to_string(governor->getCacheMemory())},
            {"defer_job_amount", std::to_string(governor->getNormalDeferJobAmount())},
            {"govern_capture_times", std::to_string(governor->captureTimes())},
            {"burst_defer_job_amount", std::to_string(governor->getBurstDeferJobAmount())}};
}

// True when an initialisation has been counted and no preview initialisation is waiting for its
// capture part. The caller makes sure that g_manager isn't null and holds g_managerUse.
bool mayDecide() { return g_manager->getInitSent() != 0 && !g_manager->getSkipPreviewDecision(); }

}  // namespace

// ---- life

void camVynPreviewCreate(VYNNotifyCallback notify, VYNDataCallback data, VYNBoostCallback event, const KV&,
                         bool gamma) {
    // The preview side may be created without a capture side. The library is then opened here, for
    // user 0.
    if (!g_pVYNInterfaceLibHandle) camVynInitEnv(0);
    if (!g_preview_manager)
        g_preview_manager = VYN_NEW(VYNPreviewManager, notify, data, event, g_pVYNInterfaceLibHandle, gamma);
}

void camVynPreviewDestroy() {
    VYNPreviewManager* manager = g_preview_manager;
    if (!manager) return;
    VYN_DELETE(manager);
    g_preview_manager = nullptr;  // last: until its threads have ended, they call the client, which gives buffers back
    if (!g_manager) closeSharedLibraries();  // the capture side has gone before
}

int camVynPreviewInit(void*, const KV& params, const VYNPipelineConfig& config, const KV& vendorTags,
                      camera_metadata* staticMetadata, const KV& extra) {
    // Comes before the preview manager starts: its threads could otherwise get decisions from a
    // capture manager whose own initialisation is still to come.
    skipDecisionUntilCapInited();
    if (!g_preview_manager) return noPreview("camVynPreviewInit error!");
    init_info info;
    info.params = params;
    info.vendorTags = vendorTags;
    info.staticMetadata = staticMetadata;
    // The address of the entry that camVynWrapperInit saved for module 1. Without the key it is
    // null, as when the preview side is initialised alone.
    info.initParameters =
        reinterpret_cast<InitParamters*>(VYNParamsHolder::get<int64_t>(extra, "init_parameters", 0));
    info.pipelineConfig = config;
    return g_preview_manager->init(info);
}

int camVynPreviewDeinit() {
    if (!g_preview_manager) return noPreview("camVynPreviewDeinit error!");
    g_preview_manager->deinit();
    VYN_LOGI(LOGIC, "camVynPreviewDeinit done!");
    return 0;
}

int camVynPreviewStop() {
    if (!g_preview_manager) return noPreview("camVynPreviewStop error!");
    g_preview_manager->stop();
    VYN_LOGI(LOGIC, "camVynPreviewStop done!");
    return 0;
}

// ---- frames

int camVynPreviewProcess(void*, preview_param_t& frame, KV&) {
    if (!g_preview_manager) return noPreview("camVynPreviewProcess error!");
    const int result = g_preview_manager->dispatchInputData(frame.params, frame.images, frame.window, frame.watermark,
                                                            frame.strings);
    if (result != 0) VYN_LOGI(LOGIC, "camVynPreviewProcess done: %d %p", result, static_cast<void*>(frame.window));
    return result;
}

int camVynReleaseBuffer(const KV& params, const object_info_t& objects, KV&) {
    // Only the first entry counts. An empty list is logged, but the manager is still called with
    // the parameters and a null buffer.
    void* buffer = nullptr;
    if (objects.hardwareBufferVector.empty())
        VYN_LOGE(LOGIC, "hwBuffer is null");
    else
        buffer = reinterpret_cast<void*>(parseNumber<int64_t>(objects.hardwareBufferVector.front().value, 0));
    return g_preview_manager ? g_preview_manager->releaseBuffer(params, buffer) : -1;
}

bool camVynGetHoldImage(void*, const std::string& pipeline, image_info_t& image, KV&) {
    // False also stands for a missing preview manager; the caller can't tell the two cases apart.
    return g_preview_manager && g_preview_manager->getHoldImage(pipeline, image);
}

// ---- switches

int camVynSetEnableVYNPipeline(const KV& params) {
    if (!g_preview_manager) return noPreview("camVynSetEnableVYNPipeline error!");
    const Switch pipeline(params, "pipeline_name", "pipeline_enable");
    g_preview_manager->setEnableVYNPipeline(pipeline.name, pipeline.isOn);
    VYN_LOGI(LOGIC, "camVynSetEnableVYNPipeline done!");
    return 0;
}

int camVynSetEnableVYNAlgoNode(const KV& params) {
    if (!g_preview_manager) return noPreview("camVynSetEnableVYNAlgoNode error!");
    const Switch node(params, "algonode_name", "algonode_enable");
    g_preview_manager->setEnableVYNAlgoNode(node.name, node.isOn);
    VYN_LOGI(LOGIC, "camVynSetEnableVYNAlgoNode done!");
    return 0;
}

void camVynSetRequestMetadata(camera_metadata*, const KV&) {
    if (!g_preview_manager) noPreview("camVynSetRequestMetadata error!");
}

int camVynSupportFramewoksFeature(const char* key) {
    // The question may come before anything has been created, and camVynInitEnv is what loads the
    // JSON configuration.
    if (!g_pVYNInterfaceLibHandle) camVynInitEnv(0);
    if (!key) return 0;
    const void* values = nullptr;
    size_t count = 0;
    // Only the first value counts, read as a 32-bit integer: 1 means supported, while the pair 0,
    // 1 doesn't. The key must therefore name an entry of that type.
    if (VYNJsonParser::getJsonMetadata(key, &values, &count, "") && values && count > 0 &&
        *static_cast<const int32_t*>(values) != 0)
        return 1;
    VYN_LOGI(LOGIC, "%s is not support", key);
    return 0;
}

// ---- decision

// Preview threads come here while the client may take the capture side down or initialise it: they wait for neither.
int camVynPreviewDecision(decisionResult_info_t& result, const void* metadata, KV& params, KV&) {
    // Comes before the locks: damaged metadata are turned down without reaching a manager, and the
    // result stays untouched.
    if (!VYNMetadata::isSound(static_cast<const camera_metadata*>(metadata)))
        return noPreview("camVynPreviewDecision error, the metadata are damaged");
    // Held to the end of the function, so deleteManager can't take the manager away in the middle
    // of a decision. Being shared, it lets several preview threads in at once.
    const std::shared_lock use(g_managerUse);
    if (!g_manager) {
        VYN_LOGI(LOGIC, "camVynPreviewDecision error, g_manager is null.");
        reportFrameworkError(FRAMEWORK_NO_MANAGER);
        return -1;
    }
    // The governor is asked before the manager's lock is taken, so its answers don't lengthen the
    // time that others wait for that lock.
    const KV figures = governorFigures();
    int status = -1;
    bool isAsked = false;
    // The first test is made without the manager's lock. During a first initialisation it fails,
    // and the thread goes straight to the init:-1 answer instead of waiting for camVynInit.
    if (mayDecide()) {
        const std::lock_guard lock(*g_manager);
        // Tested again under the lock, since a deinitialisation or a new preview initialisation
        // may have come in between.
        isAsked = mayDecide();
        if (isAsked) {
            // The figures are added to the caller's own list, behind its entries, so the
            // simulation below sees them too.
            params.insert(params.end(), figures.begin(), figures.end());
            status = g_manager->handlerPreviewMetaArrived(result, metadata, params);
        }
    }
    // The manager wasn't asked: the status is still -1, and a single error entry replaces whatever
    // the result vector held.
    if (!isAsked) {
        result.resultVector = {{"previewdecision_error_code", "init:-1"}};
        VYN_LOGE(LOGIC, "camVynPreviewDecision error:%s!", result.resultVector.front().value.c_str());
    }
    // The simulation gets the outcome in both cases, also when the manager wasn't asked.
    if (const auto simulation = VYNSimulation::current())
        simulation->simulationPreviewDecision(result, metadata, params);
    return status;
}
