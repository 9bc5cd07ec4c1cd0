#pragma once

#include <pictral/PictralData.h>

#include <aidl/android/hardware/camera/common/Status.h>
#include <aidl/android/hardware/camera/device/CameraMetadata.h>
#include <aidl/android/hardware/common/NativeHandle.h>

struct native_handle;

namespace vendor::qti::hardware::camera::offlinecamera::implementation {

using CameraMetadata = aidl::android::hardware::camera::device::CameraMetadata;
using NativeHandle = aidl::android::hardware::common::NativeHandle;

// Tags that a result of one camera of several changes for the capture as a whole.
void updateResultPhysicToLogic(PictralData* work, const camera_metadata* source, camera_metadata* destination);
// The tone curve of an image with a gain map. True when the chip's own curve was there; the ordinary one goes over,
// too.
bool getGammaFromOfflineMetadata(PictralData* work, const camera_metadata* source, camera_metadata* destination);

void convertToAidl(const camera_metadata* source, CameraMetadata* destination);
// A view of the bytes; null for none. False for a damaged block.
bool convertFromAidl(const CameraMetadata& source, const camera_metadata** destination);
native_handle* convertFromAidl(const NativeHandle& handle);  // shares the descriptors; native_handle_delete frees it
NativeHandle convertToAidl(const native_handle* handle, bool duplicate);
ndk::ScopedAStatus convertToScopedAStatus(aidl::android::hardware::camera::common::Status status);

}  // namespace vendor::qti::hardware::camera::offlinecamera::implementation
