#include "deferred/DeferJobEnv.h"

#include "manager/VYNCaptureManager.h"
#include "model/CameraMap.h"
#include "model/CaptureKind.h"
#include "model/Names.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMetadata.h>

#include <algorithm>
#include <array>
#include <iterator>

namespace android {

namespace {

constexpr const char* kSceneKeys[] = {"camera_id",       "capture_mode",      "package_name",
                                      "logic_camera_id", "capture_algo_list", "capture_process_disable_algo_list"};
constexpr char kForDeferJob[] = "init_for_defer_job";

bool isSerial(const KV& params) {
    return !isParallelMode(
        getVYNCapMode(VYNParamsHolder::get(params, "capture_mode"), VYNParamsHolder::get<int>(params, "camera_id")));
}

}  // namespace

// ---- the client's initialisation

void DeferJobEnv::keep(const init_info& info) {
    auto kept = std::make_shared<ClientInit>();
    kept->info = info;
    kept->info.initParameters = nullptr;  // borrowed
    const camera_metadata* camera = info.staticMetadata;
    if (!camera && mpCaptureManager)  // a live capture has those of an earlier initialisation
        camera =
            mpCaptureManager->getMetadataByLogicCameraId(VYNParamsHolder::get<int>(info.params, "logic_camera_id"));
    kept->staticMetadata.reset(VYNMetadata::copyMetadata(camera));
    kept->info.staticMetadata = kept->staticMetadata.get();
    const std::lock_guard lock(mInitMutex);
    if (const KV& first = mClientInit->info.vendorTags; !first.empty()) kept->info.vendorTags = first;
    mClientInit = std::move(kept);
}

std::shared_ptr<const DeferJobEnv::ClientInit> DeferJobEnv::clientInit() {
    const std::lock_guard lock(mInitMutex);
    return mClientInit;
}

void DeferJobEnv::saveInitParams(const KV& params) {
    const std::lock_guard lock(mInitMutex);
    mvInitInfo.insert(mvInitInfo.begin(), params.begin(), params.end());
}

void DeferJobEnv::dropInitParams() {
    const std::lock_guard lock(mInitMutex);
    mvInitInfo.clear();
}

// ---- the algorithms of replays

int DeferJobEnv::initDeferJobEnv(const KV& params, const KV& vendorTags, camera_metadata* staticMetadata) {
    if (!mpCaptureManager) {
        VYN_LOGE(LOGIC, "mpCaptureManager is NULL!");
        return -1;
    }
    mpCaptureManager->useDeferJobSettings(params);
    const std::lock_guard lock(mInitMutex);
    std::erase_if(mvDJInitInfo, [](const KV& scene) { return scene.empty(); });
    if (std::any_of(mvDJInitInfo.begin(), mvDJInitInfo.end(),
                    [&params](const KV& scene) { return isSameSence(scene, params); })) {
        VYN_LOGI(LOGIC, "We don't need to take any action because mvDJInitInfo is still functional/available.");
        return 0;
    }
    // Serial modes leave out algorithms that are not initialised, and the client may end its initialisation at any
    // time.
    if (!isSerial(params) && isSameSence(mvInitInfo, params)) {
        VYN_LOGI(LOGIC, "We don't need to take any action because mvInitInfo is still functional/available.");
        return 0;
    }
    VYN_LOGI(LOGIC, "We need to rebuild the environment due to the mode change.");
    deinitLocked();
    init_info info;
    info.params = params;
    info.params.push_back({kForDeferJob, "1"});
    info.vendorTags = vendorTags;
    info.staticMetadata = staticMetadata;
    mpCaptureManager->init(info);
    mvDJInitInfo.push_back(params);
    mIsInited = true;
    return 0;
}

void DeferJobEnv::deinitDeferJobEnv() {
    const std::lock_guard lock(mInitMutex);
    VYN_LOGI(LOGIC, "mIsInited %d", mIsInited);
    deinitLocked();
}

void DeferJobEnv::deinitLocked() {
    if (!mIsInited) return;
    KV& scene = mvDJInitInfo.back();
    scene.push_back({kForDeferJob, "1"});
    mpCaptureManager->deinit(scene, true, &mInitMutex);
    mIsInited = false;
}

bool DeferJobEnv::isInited() {
    const std::lock_guard lock(mInitMutex);
    return mIsInited;
}

bool DeferJobEnv::isSameSence(const KV& reference, const KV& candidate) {
    std::array<std::string, std::size(kSceneKeys)> values;
    const auto indexOf = [](const std::string& key) {
        return std::find(std::begin(kSceneKeys), std::end(kSceneKeys), key) - std::begin(kSceneKeys);
    };
    const auto end = static_cast<ptrdiff_t>(values.size());
    for (const auto& [key, value] : reference)
        if (const auto i = indexOf(key); i != end) values[i] = value;
    return std::all_of(candidate.begin(), candidate.end(), [&](const params_key_value_t& pair) {
        const auto i = indexOf(pair.key);
        return i == end || values[i] == pair.value;
    });
}

}  // namespace android
