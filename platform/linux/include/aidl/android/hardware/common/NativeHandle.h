/*
 * Pairs descriptors, which it owns and closes when destroyed, with plain numbers; it can be moved
 * but not copied.
 */
#pragma once

#include <android/binder_auto_utils.h>

#include <cstdint>
#include <string>
#include <vector>

namespace aidl::android::hardware::common {

struct NativeHandle {
    std::vector<ndk::ScopedFileDescriptor> fds;
    std::vector<int32_t> ints;

    std::string toString() const;
};

}  // namespace aidl::android::hardware::common
