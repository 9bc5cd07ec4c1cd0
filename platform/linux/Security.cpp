/*
 * Keeps the SELinux mode and the fdsan error level as plain atomic values; setting the level
 * returns the former one in a single step.
 */
#include <android/fdsan.h>
#include <selinux/selinux.h>

#include <atomic>

#include "standin.h"

namespace {
std::atomic<int> enforcingState = 0;
std::atomic<android_fdsan_error_level> descriptorErrorLevel = ANDROID_FDSAN_ERROR_LEVEL_DISABLED;
}  // namespace

int security_getenforce() { return enforcingState; }
void standin::enforcing(int state) { enforcingState = state; }

android_fdsan_error_level android_fdsan_set_error_level(android_fdsan_error_level level) {
    return descriptorErrorLevel.exchange(level);
}
