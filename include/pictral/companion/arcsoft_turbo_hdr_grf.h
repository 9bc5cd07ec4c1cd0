#pragma once

// Entries of libarcsoft_turbo_hdr_grf.so, which chooses the base frame of a turbo-fusion burst, and of the older
// libarcsoft_turbo_fusion_raw_grf.so, which lacks some of them. One engine serves one picture size.

#include <pictral/Export.h>

#include <cstddef>
#include <cstdint>

namespace android {

struct GrfRect {
    int32_t left, top, right, bottom;
};
struct GrfFaces {
    int32_t count;
    GrfRect* rects;
    int32_t orientation;
};
struct GrfRawInfo {
    int32_t rawFormat, ev[20], whiteLevel[4], blackLevel[4];
    float wbGain[4], shutter, sensorGain, ispGain, totalGain;
    int32_t luxIndex, expIndex;
    float drcGain;
    int64_t enableLsc;
    int32_t lscLength[4];
    float lsc[4][1024];  // R, Gr, Gb, B
};
struct GrfInputImage {
    uint8_t r0[4];
    int32_t index, count;
    uint8_t r1[4];
    int32_t rawFormat, width, height;
    uint8_t r2[4];
    void* plane0;
    uint8_t r3[24];
    int32_t pitch;
    uint8_t r4[1228];
    float ev;
    uint8_t r5[76];
    int32_t fd;
    uint8_t r6[76];
};
struct GrfCallback {
    long (*fn)(long progress, long status, void* user);  // status 1001: progress is the base index
    void* user;
};
struct GrfFlashList {
    int32_t count, values[20];
};
struct GrfVersion {
    uint8_t r0[32];
    const char* text;
};
static_assert(sizeof(GrfRawInfo) == 16568 && offsetof(GrfRawInfo, enableLsc) == 160 &&
              offsetof(GrfRawInfo, lsc) == 184);
static_assert(sizeof(GrfInputImage) == 1456 && offsetof(GrfInputImage, plane0) == 32 &&
              offsetof(GrfInputImage, pitch) == 64 && offsetof(GrfInputImage, ev) == 1296 &&
              offsetof(GrfInputImage, fd) == 1376);

}  // namespace android

// Every library offers these. The handle tells whether there is an engine, whatever the start returns.
PICTRAL_COMPANION_API int ARC_TFR_GRF_Init(void** handle, int width, int height, int logLevel);
PICTRAL_COMPANION_API int ARC_TFR_GRF_Uninit(void** handle);
PICTRAL_COMPANION_API int ARC_TFR_GRF_AddOneInputInfo(void* handle, android::GrfRawInfo* info,
                                                      android::GrfInputImage* image);
PICTRAL_COMPANION_API const android::GrfVersion* ARC_TFR_GRF_GetVersion();  // may be null

// Of these the newest one present is used.
PICTRAL_COMPANION_API int ARC_Turbo_HDR_GRF_GetBaseFrameIndexV5(void* handle, long notSuperNight, int algMode,
                                                                android::GrfFaces* faces, int scene, int inputMode,
                                                                int* base, int cameraFocus, int cameraMode,
                                                                int cameraState, int* releaseCount, int* useless,
                                                                void* grfInfo, long* enhance);
PICTRAL_COMPANION_API int ARC_Turbo_HDR_GRF_GetBaseFrameIndexV4(void* handle, long notSuperNight,
                                                                android::GrfFaces* faces, int scene, int inputMode,
                                                                int* base, int cameraFocus, int cameraMode,
                                                                int cameraState, int* releaseCount, int* useless,
                                                                void* grfInfo);
PICTRAL_COMPANION_API int ARC_Turbo_HDR_GRF_GetBaseFrameIndexV3(void* handle, android::GrfFaces* faces, int scene,
                                                                int inputMode, int* base, int cameraFocus,
                                                                int cameraMode, int cameraState, int* releaseCount,
                                                                int* useless, void* grfInfo);
PICTRAL_COMPANION_API int ARC_Turbo_HDR_GRF_GetBaseFrameIndexV2(void* handle, android::GrfFaces* faces, int scene,
                                                                int inputMode, int* base, int cameraFocus,
                                                                int cameraMode, int cameraState, int* releaseCount,
                                                                int* useless);
PICTRAL_COMPANION_API int ARC_Turbo_HDR_GRF_GetBaseFrameIndex(void* handle, android::GrfFaces* faces, int scene,
                                                              int inputMode, int* base, int cameraFocus);
PICTRAL_COMPANION_API int ARC_TFR_GRF_GetBaseFrameIndex(void* handle, android::GrfFaces* faces, int* base,
                                                        int cameraFocus);

PICTRAL_COMPANION_API int ARC_Turbo_HDR_GRF_SetParam(void* handle, int id, void* value);

using android::GrfCallback;
using android::GrfFaces;
using android::GrfFlashList;
using android::GrfInputImage;
using android::GrfRawInfo;
using android::GrfRect;
using android::GrfVersion;
