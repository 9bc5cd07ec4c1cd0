// Services of other processes, which all live in this one. A binder that was killed stays dead.

#include <aidlcommonsupport/NativeHandle.h>
#include <android/binder_interface_utils.h>
#include <android/binder_manager.h>
#include <fcntl.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "Shared.h"
#include "standin.h"

struct AIBinder_DeathRecipient {
    AIBinder_DeathRecipient_onBinderDied onBinderDied;
};

struct AIBinder {
    struct Link {
        AIBinder_DeathRecipient* recipient;
        void* cookie;
    };

    explicit AIBinder(std::shared_ptr<ndk::ICInterface> served) : object(std::move(served)) {}

    std::atomic<int> references = 1;
    const std::shared_ptr<ndk::ICInterface> object;
    std::atomic<bool> alive = true;
    std::vector<Link> links;  // under the registry's mutex
};

namespace {

struct Service {
    ndk::SpAIBinder binder;
    std::chrono::steady_clock::time_point since;
};

struct Registry {
    std::mutex mutex;  // over the services and every binder's links
    std::map<std::string, Service> services;
};

Registry& registry() {
    static Registry& forEver = *new Registry;  // threads may ask while the process ends
    return forEver;
}

}  // namespace

extern "C" {

void AIBinder_incStrong(AIBinder* binder) { binder->references.fetch_add(1, std::memory_order_relaxed); }

void AIBinder_decStrong(AIBinder* binder) {
    if (binder->references.fetch_sub(1, std::memory_order_acq_rel) == 1) delete binder;
}

bool AIBinder_isAlive(const AIBinder* binder) { return binder->alive; }

AIBinder_DeathRecipient* AIBinder_DeathRecipient_new(AIBinder_DeathRecipient_onBinderDied onBinderDied) {
    return new AIBinder_DeathRecipient{onBinderDied};
}

binder_status_t AIBinder_linkToDeath(AIBinder* binder, AIBinder_DeathRecipient* recipient, void* cookie) {
    std::lock_guard lock(registry().mutex);
    if (!binder->alive) return STATUS_DEAD_OBJECT;
    binder->links.push_back({recipient, cookie});
    return STATUS_OK;
}

bool AServiceManager_isDeclared(const char* name) {
    std::lock_guard lock(registry().mutex);
    return registry().services.contains(name);
}

AIBinder* AServiceManager_checkService(const char* name) {
    std::lock_guard lock(registry().mutex);
    const auto found = registry().services.find(name);
    if (found == registry().services.end()) return nullptr;
    const auto& [binder, since] = found->second;
    if (!binder.get() || std::chrono::steady_clock::now() < since) return nullptr;
    AIBinder_incStrong(binder.get());
    return binder.get();
}

}  // extern "C"

ndk::SpAIBinder ndk::ICInterface::asBinder() {
    return SpAIBinder(new AIBinder(std::static_pointer_cast<ICInterface>(shared_from_this())));
}

std::shared_ptr<ndk::ICInterface> standin::objectOf(const ndk::SpAIBinder& binder) {
    return binder.get() ? binder.get()->object : nullptr;
}

void standin::addService(const char* name, ndk::SpAIBinder binder, int afterMs) {
    std::lock_guard lock(registry().mutex);
    registry().services.insert_or_assign(
        name, Service{std::move(binder), std::chrono::steady_clock::now() + std::chrono::milliseconds(afterMs)});
}

void standin::killService(const char* name) {
    ndk::SpAIBinder binder;
    std::vector<AIBinder::Link> links;
    {
        std::lock_guard lock(registry().mutex);
        const auto found = registry().services.find(name);
        if (found == registry().services.end() || !found->second.binder.get()) return;
        std::swap(binder, found->second.binder);
        binder.get()->alive = false;
        links.swap(binder.get()->links);
    }
    std::thread([&links] {
        for (const auto& [recipient, cookie] : links) recipient->onBinderDied(cookie);
    }).join();
}

void standin::removeService(const char* name) {
    killService(name);
    std::lock_guard lock(registry().mutex);
    registry().services.erase(name);
}

// ---- handles

namespace android {

using aidl::android::hardware::common::NativeHandle;

native_handle_t* makeFromAidl(const NativeHandle& handle) {
    native_handle_t* made = native_handle_create(int(handle.fds.size()), int(handle.ints.size()));
    if (!made) return nullptr;
    int* const ints = std::transform(handle.fds.begin(), handle.fds.end(), made->data,
                                     [](const ndk::ScopedFileDescriptor& fd) { return fd.get(); });
    std::copy(handle.ints.begin(), handle.ints.end(), ints);
    return made;
}

NativeHandle makeToAidl(const native_handle_t* handle) {
    NativeHandle made;
    if (!handle) return made;
    for (int i = 0; i < handle->numFds; ++i) made.fds.emplace_back(handle->data[i]);
    made.ints.assign(handle->data + handle->numFds, handle->data + handle->numFds + handle->numInts);
    return made;
}

NativeHandle dupToAidl(const native_handle_t* handle) {
    NativeHandle made;
    if (!handle) return made;
    for (int i = 0; i < handle->numFds; ++i) made.fds.emplace_back(fcntl(handle->data[i], F_DUPFD_CLOEXEC, 0));
    made.ints.assign(handle->data + handle->numFds, handle->data + handle->numFds + handle->numInts);
    return made;
}

}  // namespace android
