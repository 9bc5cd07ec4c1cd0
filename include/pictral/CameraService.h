#pragma once

// The library as the phone's camera service uses it: face beauty and animated avatars, in the preview and in pictures.
// Create once, initialise, hand in frames, uninitialise, destroy.

#include <pictral/Export.h>
#include <pictral/VYNRecords.h>

#include <cstdint>
#include <string>
#include <vector>

namespace android {

// One result. It lives only during the call.
struct service_result_t {
    AHardwareBuffer* buffer = nullptr;
    std::vector<AHardwareBuffer*> buffers;  // the service's own that come back
    int64_t timeStamp = 0;
    uint64_t appAlgoFlag = 0;
    int32_t codecSize = 0;
    int32_t rotation = 0;
    int32_t frameNumber = 0;
    std::string pipelineName;
    int32_t width = 0, height = 0;
    int32_t outputKind = 0, outputValue = 0;
    uint8_t valid = 0;  // 0: nothing was done to the buffers
};

// Type 0: a picture, 1: a preview frame, 2: another result.
using ServiceCallback = void (*)(int type, service_result_t* result, void* unused, const KV& params);

PICTRAL_API void VYN_notify_callback(int type, const KV& params);
PICTRAL_API void VYN_data_callback(int type, const std::vector<callback_data_t>& results, void* context,
                                   const KV& params);
PICTRAL_API void VYN_moltry_set_action_callback(int action, int timeout);

}  // namespace android
using android::service_result_t;
using android::ServiceCallback;

extern "C" {
PICTRAL_API int createVYNInstance(android::ServiceCallback callback, int logLevel);  // 1
PICTRAL_API bool isVYNFeatureSupport(const char* key);
PICTRAL_API void initVYN(camera_metadata* staticMetadata, const android::KV& params, const android::KV& vendorTags,
                         uint32_t width, uint32_t height);
PICTRAL_API void uninitVYN();
// 1: accepted, the buffers come back in a result; 0: refused; 2: not initialised, the first buffer has come back.
PICTRAL_API int addPreviewFrameToVYN(AHardwareBuffer** buffers, const uint32_t* roles, uint32_t count,
                                     camera_metadata* logicMetadata, int64_t frameId, int64_t timestamp,
                                     const android::KV& params);
// Negative when refused. The library takes references and copies of its own.
PICTRAL_API int VYNProcessCaptureFrames(AHardwareBuffer** buffers, const uint32_t* roles, int count,
                                        camera_metadata** metadata, int64_t frameId, int64_t timestamp,
                                        const android::KV& params);
PICTRAL_API void destoryVYNInstance();
// Copies a picture between buffers of other strides, and between 4:2:0 formats. Nothing when one can't be locked.
PICTRAL_API void hardwarewbufferMemcpy(AHardwareBuffer* source, AHardwareBuffer* destination);
}
