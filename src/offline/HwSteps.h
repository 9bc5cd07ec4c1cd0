#pragma once

// What the library's other rooms ask of the camera hardware, beside what companions may call.

#include <pictral/IspInterface.h>

namespace android {

// Finds the phone's offline camera; -1 without one. The record, which may be null, only learns how long that took.
int hwJpegRegisterImpl(void* data);
void hwJpegUnregisterImpl();  // ends all sessions but those of quick JPEGs

}  // namespace android
using android::hwJpegRegisterImpl;
using android::hwJpegUnregisterImpl;
