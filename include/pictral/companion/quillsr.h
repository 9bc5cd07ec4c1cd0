#pragma once

// Entries of libquillsr.so, which chooses the base frame of a YUV super-resolution burst. Values are copied during the
// call; the frames stay locked until the calculation has returned.

#include <pictral/Export.h>

#include <cstddef>
#include <cstdint>

namespace android {

struct SrCreate {  // {1, "master", 0}
    int32_t one;
    const char* role;
    int32_t zero;
};
struct SrFrame {
    void *luma, *chroma, *chromaPlus1, *r0;
    int32_t format;  // kSrNv21 or kSrP010
    int32_t width, height;
    int32_t stride;  // NV21: bytes; P010: samples
    uint8_t r1[24];
};
struct SrRect {
    int32_t left, top, width, height;
};
struct SrExposure {
    int32_t iso;
    float drcGain;
};
struct SrFaces {  // at most 5
    SrRect* faces;
    int32_t count, angle;
};
struct SrCamera {
    int32_t id;
    uint8_t r0[124];
};
constexpr int kSrNv21 = 2, kSrP010 = 0x302;
constexpr int kSrDirectory = 2, kSrCamera = 1034;  // of sr_set_extention: a text of 64 bytes, an SrCamera
static_assert(sizeof(SrFrame) == 72 && offsetof(SrFrame, format) == 32 && sizeof(SrCamera) == 128);

}  // namespace android

// The handle tells whether it has started, whatever this returns.
PICTRAL_COMPANION_API int sr_create_reference(android::SrCreate* create, void** handle);
PICTRAL_COMPANION_API int sr_set_extention(void* handle, int id, void* value);
// Faces: (handle, 1003, 0, 16, 131, SrFaces*, 1, null)
PICTRAL_COMPANION_API int sr_set_extention_ptr(void* handle, int id, int, int, int, void* value, int, void*);
// A frame without a luma plane takes no part. The index stays as it is when no frame is chosen.
PICTRAL_COMPANION_API int sr_calc_reference(void* handle, android::SrFrame* frames, int count, int* index,
                                            android::SrRect* crop, android::SrExposure* exposure);
PICTRAL_COMPANION_API int sr_destroy_reference(void* handle);

using android::kSrCamera;
using android::kSrDirectory;
using android::kSrNv21;
using android::kSrP010;
using android::SrCamera;
using android::SrCreate;
using android::SrExposure;
using android::SrFaces;
using android::SrFrame;
using android::SrRect;
