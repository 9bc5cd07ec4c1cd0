#include "HeldEvents.h"

#include <pictral/companion/quillresclient.h>

int64_t quillResAcquire(int32_t action, int32_t timeoutMs, const char* packageName) {
    if (!packageName) return -1;
    return held::start("resource " + std::to_string(action) + " " + packageName, timeoutMs);
}

void quillResRelease(int64_t handle) { held::end(handle); }
