#pragma once

#include <mutex>

struct AIMapper;
struct native_handle;

namespace android {

// The phone's graphics mapper: the binder service of version 4, or the library of the later stable interface. It stays
// loaded once it was found.
class VYNGrallocUtils {
public:
    static VYNGrallocUtils& getInstance();

    bool hasMapper();          // of either kind; asked once
    AIMapper* stableMapper();  // null when the phone has none
    // A handle of this process for a buffer of another one; null without the service or when it refuses.
    const native_handle* importBuffer(const native_handle* handle);

private:
    std::mutex mMutex;  // over mStable
    AIMapper* mStable = nullptr;
};

}  // namespace android
using android::VYNGrallocUtils;
