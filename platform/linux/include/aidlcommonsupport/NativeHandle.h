#pragma once

#include <aidl/android/hardware/common/NativeHandle.h>
#include <cutils/native_handle.h>

namespace android {

// The first shares the descriptors of its argument: free the result with native_handle_delete. The second takes them
// over, the third has copies.
native_handle_t* makeFromAidl(const aidl::android::hardware::common::NativeHandle& handle);
aidl::android::hardware::common::NativeHandle makeToAidl(const native_handle_t* handle);
aidl::android::hardware::common::NativeHandle dupToAidl(const native_handle_t* handle);

}  // namespace android
