#pragma once

// Algorithms on a single image of the application. One instance works on one image, one call at a time; there may be
// any number of them. All that a call needs stands in the parameters, and so does what it brings:
//
// create   sets "create_unitptr_LONG_BASIC_", the instance's handle, which every other call needs as
//          "common_unitptr_LONG_BASIC_".
// init     needs "jni_callback_env", "origin_image_width", "origin_image_height", "origin_image_format" (0: an NV21 array,
//          5: a bitmap), the image under a key with "_init_origin_", and "capture_algo_list", the algorithms in brackets.
// process  "scaleSize", above 0 and up to 1 (0.5), "focus_rect" for those that need a place. Sets
//          "refBitmap_BITMAP_OBJECT_", a new bitmap of the application.
//
// Results are 0 or -1.

#include <pictral/Export.h>
#include <pictral/VYNParamsHolder.h>
#include <pictral/VYNRecords.h>

#include <memory>

namespace android {
using IpuParams = std::shared_ptr<VYNParamsHolder>;
}
using android::IpuParams;

extern "C" {
PICTRAL_API int ipuVynCreate(IpuParams params, VYNDataCallback data);
PICTRAL_API int ipuVynInit(IpuParams params);
PICTRAL_API int ipuVynProcess(IpuParams params);
PICTRAL_API int ipuVynDeinit(IpuParams params);
PICTRAL_API int ipuVynDestroy(IpuParams params);
}
