#pragma once

#include <pictral/VYNRecords.h>

#include <algorithm>

namespace android {

// Cuts the rectangle to an image of this size; false when nothing is left of it.
inline bool clipRect(VYNRECT& rect, uint32_t width, uint32_t height) {
    if (rect.left >= width || rect.top >= height) return false;
    rect.width = std::min(rect.width, width - rect.left);
    rect.height = std::min(rect.height, height - rect.top);
    return rect.width > 0 && rect.height > 0;
}

}  // namespace android
using android::clipRect;
