#pragma once

#include <pictral/PictralData.h>

namespace android {

// In one operation mode some cameras deliver raw frames with twice the view that the user saw. Puts the middle of the
// frame into the slot, and makes the metadata say so; these must be the caller's own. Gives the former image with its
// reference, null when nothing was cut.
AHardwareBuffer* cropRawInput(const PictralData& data, VYNBufferInfo& slot, camera_metadata* logicMetadata,
                              camera_metadata* physicMetadata);

}  // namespace android
using android::cropRawInput;
