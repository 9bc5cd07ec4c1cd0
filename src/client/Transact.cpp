/*
 * Dispatches the numbered commands of an application to their handlers and offers these the
 * helpers that read their arguments. onTransact looks the code up in a fixed table and runs the
 * handler with an input and an output map, both from names to lists of texts. Handlers get
 * parameters from the input through paramsOf or captureParamsOf and object references through
 * referenceOf.
 */
#include "client/Commands.h"

#include "base/VYNText.h"
#include "model/ExtensionBlocks.h"

#include <pictral/VYNCoreLog.h>

#include <algorithm>
#include <iterator>
#include <string_view>

using namespace android;

namespace {

// Lets APP_CMD_NOTHING count as a known command: it returns 0 without an effect, where a code
// missing from the table returns -1.
void nothing(TransactMap&, TransactMap&) {}

constexpr struct {
    AppCommand code;
    AppCommandFunc* run;
} kCommands[] = {
    {APP_CMD_CREATE, app_cmd_create},
    {APP_CMD_DESTROY, app_cmd_destory},
    {APP_CMD_ALGO_INIT, app_cmd_algoInit},
    {APP_CMD_UNINIT, app_cmd_unint},
    {APP_CMD_ADD_FRAME, app_cmd_addFrameBuff},
    {APP_CMD_PROCESS_IMAGES, app_cmd_processImages},
    {APP_CMD_PREVIEW_DECISION, app_cmd_previewDecision},
    {APP_CMD_ADD_PREVIEW_FRAME, app_cmd_addPreviewFrameBuff},
    {APP_CMD_NOTHING, nothing},
    {APP_CMD_ATTACH_PREVIEW_SURFACE, app_cmd_attachPreviewSurface},
    {APP_CMD_DETACH_PREVIEW_SURFACE, app_cmd_detachPreviewSurface},
    {APP_CMD_STOP, app_cmd_stop},
    {APP_CMD_CLEAR, app_cmd_clear},
    {APP_CMD_RELEASE_BUFFER, app_cmd_releaseBuffer},
    {APP_CMD_GET_RUNTIME_INFO, app_cmd_getRuntimeInfo},
    {APP_CMD_ENABLE_PIPELINE, app_cmd_setEnableVYNPipeline},
    {APP_CMD_ENABLE_ALGO_NODE, app_cmd_setEnableVYNAlgoNode},
    {APP_CMD_BEFORE_CAPTURE, app_cmd_beforeCapture},
    {APP_CMD_PROCESS_BITMAP, app_cmd_processBitmap},
    {APP_CMD_START_CAPTURE, app_cmd_startCapture},
    {APP_CMD_GET_VERSION, app_cmd_getVYNVersion},
    {APP_CMD_GET_DUMP_ALGO_LIST, app_cmd_getDumpAlgoList},
    {APP_CMD_SET_DUMP_FLAG, app_cmd_setDumpFlag},
    {APP_CMD_EXECUTE_DEFER_JOB, app_cmd_executeDeferJob},
    {IPU_CMD_CREATE, ipu_cmd_create},
    {IPU_CMD_ALGO_INIT, ipu_cmd_algoInit},
    {IPU_CMD_PROCESS_IMAGE, ipu_cmd_processImage},
    {IPU_CMD_ALGO_UNINIT, ipu_cmd_algoUninit},
    {IPU_CMD_DESTROY, ipu_cmd_destroy},
};

}  // namespace

// The result tells only whether the code was found. Handlers return nothing, so whatever they have
// to report must go into the output map.
int onTransact(int code, TransactMap& in, TransactMap& out) {
    for (const auto& command : kCommands) {
        if (command.code != code) continue;
        command.run(in, out);
        return 0;
    }
    VYN_LOGE(LOGIC, "onTransact, cannot find method code: %d", code);
    return -1;
}

namespace android {

// Appends without looking for an earlier process_type, so call it once for each list.
void addProcessTypeToProcessParams(KV& params, AppProcess type) {
    params.push_back({"process_type", std::to_string(type)});
}

// Returns a reference into the map, or to a shared empty list for a missing key. It must not be
// used after the entry or the map is gone.
const std::vector<std::string>& textsOf(const TransactMap& in, const char* key) {
    static const std::vector<std::string> kNone;
    const auto found = in.find(key);
    return found == in.end() ? kNone : found->second;
}

// A missing key is only logged; the caller then goes on with an empty list.
KV paramsOf(const TransactMap& in, const char* key) {
    if (!in.contains(key)) VYN_LOGE(LOGIC, "params not found");
    return captureParamsOf(in, key);
}

KV captureParamsOf(const TransactMap& in, const char* key) {
    constexpr std::string_view kBlocks[] = {"aicutparambmpobj", "thdr_grf_info", "local_awb_debuginfo"};
    KV params;
    parseStrParams(textsOf(in, key), params);
    // Entries under these keys are taken out of the transacted texts, by exact match of the whole
    // key. A block such as aicutparambmpobj can still reach a capture through its object list,
    // from which readWatermark adds it to the parameters.
    std::erase_if(params, [&kBlocks](const auto& param) {
        return std::find(std::begin(kBlocks), std::end(kBlocks), param.key) != std::end(kBlocks) ||
               std::any_of(std::begin(kExtensionBlocks), std::end(kExtensionBlocks),
                           [&param](const ExtensionBlock& block) { return param.key == block.addressKey; });
    });
    return params;
}

// Text that holds no number gives 0, so callers have to treat 0 as no reference.
int64_t referenceOf(const TransactMap& in, const char* key) { return parseNumber<int64_t>(firstValue(in, key), 0); }

}  // namespace android
