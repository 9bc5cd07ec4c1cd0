#pragma once

#include <cstdint>

namespace android {

// An algorithm that can run faster on request while it processes a deferred capture.
class IVYNDeferJobBoostCallback {
public:
    virtual void onBoost(int32_t value) = 0;
    virtual ~IVYNDeferJobBoostCallback() = default;
};

// Algorithms find it by the address in the parameter "algo_defer_boost_impl_ptr" and call its first two slots.
class IVYNDeferJobBoostRegistry {
public:
    virtual void registerCallback(IVYNDeferJobBoostCallback* callback) = 0;
    virtual void unregisterCallback(IVYNDeferJobBoostCallback* callback) = 0;
    virtual ~IVYNDeferJobBoostRegistry() = default;
};

}  // namespace android
using android::IVYNDeferJobBoostCallback;
using android::IVYNDeferJobBoostRegistry;
