#pragma once

#include <pictral/VYNRecords.h>

#include <algorithm>

namespace android {

// What of the rectangle lies in an image of this size; the width or the height is 0 when nothing does.
inline VYNRECT clipped(const VYNRECT& rect, uint32_t width, uint32_t height) {
    auto length = [](uint32_t start, uint32_t length, uint32_t size) {
        return start < size ? std::min(length, size - start) : 0;
    };
    return {rect.left, rect.top, length(rect.left, rect.width, width), length(rect.top, rect.height, height)};
}

inline bool liesInside(const VYNRECT& rect, uint32_t width, uint32_t height) {
    const VYNRECT inside = clipped(rect, width, height);
    return inside.width == rect.width && inside.height == rect.height;
}

}  // namespace android
using android::clipped;
using android::liesInside;
