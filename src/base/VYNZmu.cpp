/*
 * Acquires and releases platform resources through an optional client library that is opened at
 * the first request. A ZMUResource holds one handle for its own lifetime and passes the package
 * name stored last; VYNZmu forwards both calls to the library. Without the library acquiring gives
 * -1, and nothing is released.
 */
#include "base/VYNLibrary.h"
#include "base/VYNPlatformClients.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/companion/quillresclient.h>

namespace android {
namespace {

struct ResourceClient {
    decltype(&quillResAcquire) acquire = nullptr;
    decltype(&quillResRelease) release = nullptr;
    bool complete = false;

    ResourceClient() {
        void* library = vynOpenClient("libquill-res-client.so");
        // With only one of the two entries found the client counts as absent, so no null function
        // is called.
        complete = library && vynFindEntry(library, "quillResAcquire", acquire) &&
                   vynFindEntry(library, "quillResRelease", release);
    }
};

// Null without the client library.
const ResourceClient* resourceClient() {
    // Built once, even when several threads come first together. A failure is kept too: the
    // library is not tried again.
    static const ResourceClient client;
    if (client.complete) return &client;
    VYN_LOGE(LOGIC, "Zmu lib not init");
    return nullptr;
}

}  // namespace

VYNZmu& VYNZmu::getInstance() {
    // Never deleted, so that destructors running at exit can still release their handles.
    static auto* zmu = new VYNZmu;
    return *zmu;
}

void VYNZmu::setZMUPkgName(const std::string& name) {
    VYN_LOGI(LOGIC, "set zmu pkgName: %s", name.c_str());
    std::lock_guard lock(mMutex);
    mPkgName = name;
}

std::string VYNZmu::getZMUPkgName() {
    std::lock_guard lock(mMutex);
    return mPkgName;
}

int VYNZmu::acquireZMUEvent(int action, int timeoutMs, const std::string& pkgName) {
    const ResourceClient* client = resourceClient();
    if (!client) return -1;
    const int64_t handle = client->acquire(action, timeoutMs, pkgName.c_str());
    VYN_LOGI(LOGIC, "pkgName: %s, action: %d, timeout: %d, req info: %lld", pkgName.c_str(), action, timeoutMs,
             static_cast<long long>(handle));
    return static_cast<int>(handle);
}

void VYNZmu::releaseZMU(int handle) {
    if (const ResourceClient* client = resourceClient()) client->release(handle);
}

ZMUResource::ZMUResource(int action, int timeoutMs)
    : mHandle(VYNZmu::getInstance().acquireZMUEvent(action, timeoutMs, VYNZmu::getInstance().getZMUPkgName())) {}

ZMUResource::~ZMUResource() {
    if (mHandle != -1) VYNZmu::getInstance().releaseZMU(mHandle);
}

}  // namespace android
