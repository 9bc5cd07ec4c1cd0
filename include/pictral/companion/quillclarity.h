#pragma once

// Entries of libquillclarity.so, which measures how sharp frames are. The frames stay locked during a call. Any thread
// may call the first entry, several at once.

#include <pictral/VYNRecords.h>

#include <cstddef>
#include <cstdint>
#include <vector>

namespace android {

constexpr int kScoredFrames = 24;

// The images have one size and layout; strides in bytes, scanline in rows.
struct ClarityFrames {
    int32_t width, height, rowStride, scanline;
    int32_t format;  // of the first entry: 1 NV21, 2 YCbCr_420_888; of the others the platform's
    int32_t count;
    void** plane0;
};
struct ClarityScores {  // the caller's arrays of kScoredFrames values each
    float* sharpness;
    float* brightness;
};

struct RectBase {  // right and bottom exclusive
    uint32_t left, top, right, bottom;
};

// How a raw frame was taken: the beginning of the records of both libraries that choose among raw frames.
struct HybridRawFrame {
    uint8_t r0[4];
    int32_t ev;  // in sixths
    uint8_t r1[8];
    int32_t luxIndex;  // of libquillhybridraw.so only
    uint8_t r2[4];
    int32_t inputMode, sensorMode;
    uint8_t r3[4];
    int32_t modelId, captureMode, sensorId, cameraMode;
    uint8_t r4[4];
    int32_t sensorModeFlag;
    int32_t rawType;      // 11 to 14 and 27 to 30: a plain mosaic; 31 to 38: one of fours of a colour
    int32_t patternType;  // the place of red: 0 first, 1 below it, 2 beside it, 3 last
    int32_t bitDepth;     // of libquillhybridraw.so only
    uint8_t r5[56];
    float sensorGain, ispGain, totalGain, shutterMs, drcGain;
    uint8_t r6[48];
    RectBase faces[5];
    int32_t faceOrientation, faceCount;
    __tag_rect sourceCrop;
};
static_assert(sizeof(HybridRawFrame) == 300 && offsetof(HybridRawFrame, inputMode) == 24 &&
              offsetof(HybridRawFrame, modelId) == 36 && offsetof(HybridRawFrame, sensorModeFlag) == 56 &&
              offsetof(HybridRawFrame, sensorGain) == 128 && offsetof(HybridRawFrame, faces) == 196 &&
              offsetof(HybridRawFrame, sourceCrop) == 284);

constexpr bool isMosaicOfFours(int rawType) { return rawType >= 31 && rawType <= 38; }

struct HybridRawMetadata {
    HybridRawFrame frame;
    uint8_t r0[42056];
};

// A raw burst with a record of each frame.
struct HrPickInput {
    uint32_t count, width, height;
    uint8_t r0[20];
    HybridRawMetadata* metadata[37];
    int32_t aiScene;
    uint8_t r1[228];
};
struct HrPickOutput {
    int32_t baseIndex;
    float sharpness[kScoredFrames];
    int32_t uselessCount, useless[kScoredFrames];  // frames that need not be kept
    // of libquillhybridraw.so only
    int32_t gyroDropEv0, ev12Base, ev0BaseDeflicker, burstMotionType;
    uint32_t cropOffset[4];
    int32_t motionModel, alignFailed;
    uint8_t r0[40];
};
static_assert(sizeof(ClarityFrames) == 32 && sizeof(HrPickInput) == 560 && sizeof(HrPickOutput) == 280);
static_assert(sizeof(HybridRawMetadata) == 42356 && offsetof(HrPickInput, aiScene) == 328 &&
              offsetof(HrPickOutput, cropOffset) == 216);

}  // namespace android

PICTRAL_COMPANION_API int multi_img_clarity_evaluation(android::ClarityFrames* frames, android::ClarityScores* out);
// One rectangle for each frame: left, top, width, height.
PICTRAL_COMPANION_API int multi_img_clarity_evaluation_v2(android::ClarityFrames* frames,
                                                          std::vector<android::RECT>* crops, int bitDepth,
                                                          android::ClarityScores* out, float zoom);
PICTRAL_COMPANION_API int multi_img_clarity_evaluation_pickframe(android::ClarityFrames* frames,
                                                                 android::HrPickInput* input,
                                                                 android::HrPickOutput* out);  // -1: no choice

using android::ClarityFrames;
using android::ClarityScores;
using android::HrPickInput;
using android::HrPickOutput;
using android::HybridRawFrame;
using android::HybridRawMetadata;
using android::isMosaicOfFours;
using android::kScoredFrames;
using android::RectBase;
