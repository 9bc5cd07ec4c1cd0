/*
 * Offers the text mark as entry points that take a whole request. The picture is copied to the
 * output if the two buffers differ, and the luma there is marked in place, so the input changes
 * only where both are one buffer.
 */
#include "mark/Mark.h"

#include <pictral/companion/quillmark.h>

#include <cstring>
#include <exception>

namespace android::quillmark {

// Marks are written without any state.
void init(void** context) {
    if (context) *context = nullptr;
}

int addTextWatermarkColorImage(WatermarkRequest* request, void*) {
    if (!request || !request->inputData || !request->outputData) return -1;
    // A stride or row count of 0 means that there is no padding.
    const size_t stride = request->rowStride ? request->rowStride : request->width;
    const size_t rows = request->scanline ? request->scanline : request->height;
    if (stride < request->width || rows < request->height) return -1;
    // Half as many rows of colour follow the luma, an odd last one included: 5 rows bring 3 more.
    if (request->outputData != request->inputData)
        memcpy(request->outputData, request->inputData, stride * (rows + (request->height + 1) / 2));
    const mark::Luma picture{static_cast<uint8_t*>(request->outputData), static_cast<int>(request->width),
                             static_cast<int>(request->height), stride};
    try {
        return mark::write(picture, {request->text, request->aigcFlag}) ? 0 : -1;
    } catch (const std::exception&) {
        return -1;
    }
}

void destroy(void*) {}

}  // namespace android::quillmark
