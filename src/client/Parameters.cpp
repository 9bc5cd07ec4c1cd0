// The C functions that read and set a client's parameters.

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNDump.h>
#include <pictral/VYNParamsHolder.h>

#include "client/BurstCache.h"
#include "client/ClientState.h"
#include "debug/DumpAlgoList.h"

using namespace android;

namespace {

// Hands numbered requests on to the client's other functions and answers questions about version,
// load and held buffers. Reading and setting number their types separately: 13 asks
// camVynGetParameters for the version, but is invalid for camVynSetParameters. An invalid type is
// logged and answered with 0, so the return value alone doesn't tell it from success. Values that
// are read get appended to the caller's list as text.
constexpr char kVersion[] = "V001.000.000";

// Process types, each dispatcher with its own.
enum GetType { GET_RUNTIME_INFO = 1, GET_VERSION = 13 };
// Types 4 to 6 are accepted by camVynSetParameters and do nothing there. The number 6 cancels, but
// only through camVynSetParametersVector.
enum SetType {
    SET_DEINIT = 3,
    SET_FIRST_UNUSED = 4,
    SET_LAST_UNUSED = 6,
    SET_RELEASE_BUFFER = 7,
    SET_PREVIEW_STOP = 8,
    SET_PIPELINE = 9,
    SET_NODE = 10,
    SET_BEFORE_CAPTURE = 11,
    SET_START_CAPTURE = 14
};
constexpr int kCancel = 6;

int invalidType(int type) {
    VYN_LOGI(LOGIC, "invalid process type: %d", type);
    return 0;
}

}  // namespace

int camVynGetParameters(const KV& params, KV& out) {
    const int type = VYNParamsHolder::get<int>(params, "process_type");
    if (type == GET_VERSION) {
        out.push_back({"vynget_vyn_version", camVynGetVynVersion()});
        return 0;
    }
    if (type != GET_RUNTIME_INFO) return invalidType(type);
    runtime_info_t info;
    const int result = camVynGetRuntimeInfo(nullptr, info);
    // Without a manager nothing is appended, and the caller's list stays as it was.
    if (result == -1) return result;
    out.push_back({"runtimeinfo_mInputMemSize", std::to_string(info.mInputMemSize)});
    out.push_back({"runtimeinfo_mSingleAlgoMaxRunMem", std::to_string(info.mSingleAlgoMaxRunMem)});
    out.push_back({"runtimeinfo_mTotalTimeEstimate", std::to_string(info.mTotalTimeEstimate)});
    out.push_back({"runtimeinfo_mProcessCntPending", std::to_string(info.mProcessCntPending)});
    return result;
}

int camVynSetParameters(int type, const KV& params, void* object) {
    VYN_LOGI(LOGIC, "process type: %d", type);
    if (type >= SET_FIRST_UNUSED && type <= SET_LAST_UNUSED) return 0;
    switch (type) {
        case SET_DEINIT:
            return camVynWrapperDeinit(nullptr, params);
        // The object is optional. Without one an empty list of buffers goes on, which
        // camVynReleaseBuffer logs and turns into a null buffer. A pointer that isn't null must
        // point to an object_info_t, since the cast can't check it.
        case SET_RELEASE_BUFFER: {
            const object_info_t none;
            KV answer;
            return camVynReleaseBuffer(params, object ? *static_cast<object_info_t*>(object) : none, answer);
        }
        case SET_PREVIEW_STOP:
            return camVynPreviewStop();
        case SET_PIPELINE:
            return camVynSetEnableVYNPipeline(params);
        case SET_NODE:
            return camVynSetEnableVYNAlgoNode(params);
        case SET_BEFORE_CAPTURE:
            return camVynBeforeCapture(params);
        case SET_START_CAPTURE:
            VYN_LOGI(LOGIC, "start capture");
            return camVynStartCapture(params);
        default:
            return invalidType(type);
    }
}

int camVynSetParametersVector(int type, const KV& params, void*, void*, const std::vector<image_info_t>& frames) {
    VYN_LOGI(LOGIC, "process type: %d", type);
    if (type != kCancel) return invalidType(type);
    // The details of the answer are dropped: anything from 0 up becomes 0, and anything negative
    // becomes -1.
    return camVynCancelProcess(params, frames) >= 0 ? 0 : -1;
}

int camVynGetRuntimeInfo(void*, runtime_info_t& info) {
    if (!g_manager) {
        VYN_LOGE(LOGIC, "getRuntimeInfo error!");
        reportFrameworkError(FRAMEWORK_NO_MANAGER);
        return -1;
    }
    g_manager->getRuntimeInfo(info);
    // The governor's cache is added to the manager's own figure. The shift divides by 1,048,576
    // and rounds down: 5,242,880 adds 5, and 1,048,575 adds nothing.
    if (g_pGoverner) info.mInputMemSize += static_cast<int32_t>(g_pGoverner->getCacheMemory() >> 20);
    return 0;
}

int camVynGetHoldBuffers(void*, int hash) {
    // An image can be held in three places, and their counts are added up. A governor or manager
    // that doesn't exist counts as 0.
    return BurstCache::getInstance().heldImages(hash) + (g_pGoverner ? g_pGoverner->getHoldBuffers(hash) : 0) +
           (g_manager ? g_manager->getHoldBuffers(hash) : 0);
}

std::string camVynGetVynVersion() {
    VYN_LOGI(ALGO_JNI, "2021.06.17,version: %s", kVersion);
    return kVersion;
}

int camVynSetDumpFlag(const std::vector<int>& flags, int kind) {
    VYNDump::setDumpFlag(flags, kind);
    return 0;
}

void camVynGetDumpAlgoList(std::vector<std::string>& out, int kind) { getDumpAlgoList(out, kind); }
