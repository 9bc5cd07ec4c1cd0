#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory>

namespace jov {

// Turns an image as callers describe it into rows that ascend in memory. A stride of 0 means packed rows; with a
// negative one the pointer names the last row.
template <class Byte>
void ascendRows(Byte*& data, ptrdiff_t& stride, ptrdiff_t rowBytes, int height) {
    if (stride == 0) stride = rowBytes;
    if (stride > 0) return;
    data += (height - 1) * stride;
    stride = -stride;
}

// Copies rowBytes of each of height rows as if through a buffer of its own: source and destination may overlap in any
// way. The bytes between the rows of the destination keep their values.
inline void copyRect(const void* src, void* dst, ptrdiff_t rowBytes, int height, ptrdiff_t srcStride,
                     ptrdiff_t dstStride) {
    auto* from = static_cast<const uint8_t*>(src);
    auto* to = static_cast<uint8_t*>(dst);
    const ptrdiff_t last = height - 1;
    if (srcStride < 0 && dstStride < 0) {
        from += last * srcStride;
        to += last * dstStride;
        srcStride = -srcStride;
        dstStride = -dstStride;
    }
    if (from == to && srcStride == dstStride) return;
    if (srcStride == rowBytes && dstStride == rowBytes) {
        std::memmove(to, from, rowBytes * height);
        return;
    }

    // Rows may go straight to their places in the order in which none is written over a later one. Both sides are
    // linear, so the first and the last step tell for all.
    const ptrdiff_t ahead = reinterpret_cast<intptr_t>(to) - reinterpret_cast<intptr_t>(from);
    const ptrdiff_t drift = (last - 1) * (dstStride - srcStride);
    const bool straight = srcStride > 0 && dstStride > 0;
    if (last == 0 || (straight && ahead + rowBytes <= srcStride && ahead + drift + rowBytes <= srcStride)) {
        for (ptrdiff_t y = 0; y <= last; ++y) std::memmove(to + y * dstStride, from + y * srcStride, rowBytes);
    } else if (straight && ahead + dstStride >= rowBytes && ahead + drift + dstStride >= rowBytes) {
        for (ptrdiff_t y = last; y >= 0; --y) std::memmove(to + y * dstStride, from + y * srcStride, rowBytes);
    } else {
        std::unique_ptr<uint8_t[]> rows(new uint8_t[rowBytes * height]);
        for (ptrdiff_t y = 0; y <= last; ++y) std::memcpy(&rows[y * rowBytes], from + y * srcStride, rowBytes);
        for (ptrdiff_t y = 0; y <= last; ++y) std::memcpy(to + y * dstStride, &rows[y * rowBytes], rowBytes);
    }
}

}  // namespace jov
