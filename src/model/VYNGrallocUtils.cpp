#include "model/VYNGrallocUtils.h"

#include <pictral/VYNCoreLog.h>

#include <android/hardware/graphics/mapper/4.0/IMapper.h>
#include <android/hardware/graphics/mapper/IMapper.h>
#include <dlfcn.h>
#include <vndksupport/linker.h>

#include <string>

namespace android {

using hardware::graphics::mapper::V4_0::Error;
using hardware::graphics::mapper::V4_0::IMapper;

namespace {

constexpr uint32_t kStableVersion = 5;

bool isStable(uint32_t version) {
    if (version == kStableVersion) return true;
    VYN_LOGE(ION_MAP, "IMapper version %d not equal to last known stable version %d, aborting IMapper init.", version,
             kStableVersion);
    return false;
}

// The library stays loaded for the life of the process.
AIMapper* loadStableMapper(const std::string& suffix) {
    VYN_LOGI(ION_MAP, "get suffix: %s", suffix.c_str());
    const std::string name = "mapper." + suffix + ".so";
    void* library = android_load_sphal_library(name.c_str(), RTLD_LOCAL | RTLD_NOW);
    const auto load =
        library ? reinterpret_cast<decltype(&AIMapper_loadIMapper)>(dlsym(library, "AIMapper_loadIMapper")) : nullptr;
    if (!load) {
        VYN_LOGE(ION_MAP, "Failed to load %s", name.c_str());
        return nullptr;
    }
    AIMapper* mapper = nullptr;
    const int result = load(&mapper);
    if (result != 0 || !mapper) {
        VYN_LOGE(ION_MAP, "AIMapper_loadIMapper failed %d", result);
        return nullptr;
    }
    if (const auto* version = static_cast<const uint32_t*>(dlsym(library, "ANDROID_HAL_MAPPER_VERSION")))
        if (!isStable(*version) || !isStable(mapper->version)) return nullptr;
    return mapper;
}

}  // namespace

VYNGrallocUtils& VYNGrallocUtils::getInstance() {
    static auto& instance = *new VYNGrallocUtils;
    return instance;
}

bool VYNGrallocUtils::hasMapper() {
    static const bool present = IMapper::getService() || stableMapper();
    return present;
}

AIMapper* VYNGrallocUtils::stableMapper() {
    const std::lock_guard lock(mMutex);
    if (mStable) {
        VYN_LOGD(ION_MAP, "Using previously loaded IMapper library.");
        return mStable;
    }
    return mStable = loadStableMapper("qti");
}

const native_handle* VYNGrallocUtils::importBuffer(const native_handle* handle) {
    const sp<IMapper> mapper = IMapper::getService();
    if (!mapper || !handle) return nullptr;
    const native_handle* imported = nullptr;
    mapper->importBuffer(handle, [&](Error error, void* buffer) {
        if (error == Error::NONE)
            imported = static_cast<const native_handle*>(buffer);
        else
            VYN_LOGE(ION_MAP, "Failed to import buffer %p: %d", handle, static_cast<int>(error));
    });
    return imported;
}

}  // namespace android
