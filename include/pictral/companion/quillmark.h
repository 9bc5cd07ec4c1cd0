#pragma once

// Entries of libquillmark.so, which writes a text invisibly into a picture.

#include <pictral/Export.h>

#include <cstdint>
#include <string>

namespace android {

// An 8-bit image whose luma comes first. rowStride and scanline are 0 where they equal width and height.
struct WatermarkRequest {
    uint32_t width = 0, height = 0;
    uint32_t rowStride = 0, scanline = 0;
    std::string text;
    int32_t aigcFlag = -1, reserved = 0;
    void *inputData = nullptr, *outputData = nullptr;  // the same block, or two of one layout
};

// Their names are too common for the global scope.
namespace quillmark {
PICTRAL_COMPANION_API void init(void** context);
PICTRAL_COMPANION_API int addTextWatermarkColorImage(WatermarkRequest* request, void* context);  // 0: marked
PICTRAL_COMPANION_API void destroy(void* context);
}  // namespace quillmark

}  // namespace android
using android::WatermarkRequest;
