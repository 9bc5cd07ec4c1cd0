#pragma once

// Steps that the crops of several kinds of bursts share. Ratios are single precision; what they give is cut to whole
// pixels.

#include <pictral/PictralData.h>

#include <cstdint>

namespace android {

constexpr float ratioOf(float a, float b) { return b == 0 ? 0 : a / b; }  // 0 for a missing size
constexpr int32_t multipleOf(int32_t unit, int32_t value) { return value / unit * unit; }

// The size of the picture that the application wants; that of the image when it doesn't say.
PictureSize outputSizeOf(const VYNParamsHolder& params, const PictureSize& image);

enum class Cut { NONE, WIDTH, HEIGHT };
// Cuts what has the aspect `correct` to the aspect of the output, on both sides alike.
Cut cutToAspect(RECT& rect, const PictureSize& output, const PictureSize& correct);

// Removes the zoom's rounding errors and begins at a multiple of 4, inside the image.
void finishCrop(RECT& rect, const PictureSize& image, float zoom);
// Moves a rectangle that reaches over the right or the lower edge.
void keepInside(RECT& rect, const PictureSize& image);

}  // namespace android
using android::Cut;
using android::cutToAspect;
using android::finishCrop;
using android::keepInside;
using android::multipleOf;
using android::outputSizeOf;
using android::ratioOf;
