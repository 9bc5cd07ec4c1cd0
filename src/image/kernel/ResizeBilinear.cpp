/*
 * Resizes packed pixels of three bytes bilinearly, and holds the checked entry that other kernels
 * share. resizeChecked validates the arguments, makes rows ascend, copies images of equal size and
 * moves an overlapped source aside before it calls the kernel it was given. resizeBilinearFlex
 * computes the coefficients of both axes, brings source rows to the destination's width in two
 * reusable lines, and blends these into each output row.
 */
#include "image/kernel/ResizeBilinear.h"

#include "image/kernel/CopyRect.h"
#include "image/kernel/VectorTypes.h"

#include <algorithm>
#include <cmath>
#include <memory>

namespace jov {
namespace {

constexpr ptrdiff_t kPixel = 3;  // bytes

// weight is the share of a in 128ths, rounded to the nearest: 10 and 20 with weight 32 give 18.
// Weight 128 returns exactly a.
int blend(int a, int b, int weight) { return b + (((a - b) * weight + 64) >> 7); }

// 16 bits suffice for bytes: the largest product, 255 * 128, plus 64 is 32704.
S16x8 blend(S16x8 a, S16x8 b, S16x8 weight) { return b + (((a - b) * weight + 64) >> 7); }

// Two neighbouring pixels stand in the 8 bytes from the first one on. Blends those of two columns, each pair with its
// weight, into the even bytes 0 to 10.
U8x16 blendColumns(const uint8_t* one, const uint8_t* two, U8x16 weights) {
    const auto bytes = U8x16(U64x2{load<uint64_t>(one), load<uint64_t>(two)});
    // Puts each channel of the first pixel in the lower byte of a lane and the same channel of the
    // next pixel in the upper byte.
    const auto pairs =
        U16x8(__builtin_shufflevector(bytes, bytes, 0, 3, 1, 4, 2, 5, 8, 11, 9, 12, 10, 13, -1, -1, -1, -1));
    return U8x16(blend(S16x8(pairs & 255), S16x8(pairs >> 8), S16x8(weights)));
}

// Brings one source row to the destination's width. The line needs room for 4 bytes more.
void resizeLine(const uint8_t* row, const uint8_t* next, int srcWidth, const BilinearCoefficients& columns,
                uint8_t* line) {
    const int* first = columns.first.data();
    const uint8_t* weight = columns.weight.data();
    const int width = int(columns.first.size());
    int x = 0;
    // Each load takes 8 bytes and must end with the row.
    for (; x + 4 <= width && first[x + 3] + 3 <= srcWidth; x += 4) {
        __builtin_prefetch(next + kPixel * ptrdiff_t(first[x]));
        const auto four = U8x16(U32x4{load<uint32_t>(weight + x)});
        // Byte 4 of the vector is 0, so each weight is widened to 16 bits and repeated for the
        // three channels of its column.
        const U8x16 left = __builtin_shufflevector(four, four, 0, 4, 0, 4, 0, 4, 1, 4, 1, 4, 1, 4, 4, 4, 4, 4);
        const U8x16 right = __builtin_shufflevector(four, four, 2, 4, 2, 4, 2, 4, 3, 4, 3, 4, 3, 4, 4, 4, 4, 4);
        const U8x16 a = blendColumns(row + kPixel * first[x], row + kPixel * first[x + 1], left);
        const U8x16 b = blendColumns(row + kPixel * first[x + 2], row + kPixel * first[x + 3], right);
        // Writes 16 bytes of which 12 count. The next store replaces the other four, or they fall
        // into the spare bytes of the line.
        store(line + kPixel * x,
              U8x16(__builtin_shufflevector(a, b, 0, 2, 4, 6, 8, 10, 16, 18, 20, 22, 24, 26, -1, -1, -1, -1)));
    }
    for (; x < width; ++x) {
        const uint8_t* pixel = row + kPixel * first[x];
        // With weight 128 the next pixel may lie behind the row, so the pixel is blended with
        // itself.
        const ptrdiff_t second = weight[x] == 128 ? 0 : kPixel;
        for (ptrdiff_t c = 0; c < kPixel; ++c) line[kPixel * x + c] = blend(pixel[c], pixel[c + second], weight[x]);
    }
}

void blendLines(const uint8_t* upper, const uint8_t* lower, int weight, uint8_t* dst, ptrdiff_t size) {
    const S16x8 weights = S16x8{} + int16_t(weight);
    ptrdiff_t i = 0;
    for (; i + 16 <= size; i += 16) {
        // Even and odd bytes are blended in separate 16-bit lanes and put together again
        // afterwards.
        const auto a = load<U16x8>(upper + i), b = load<U16x8>(lower + i);
        const auto even = U16x8(blend(S16x8(a & 255), S16x8(b & 255), weights));
        const auto odd = U16x8(blend(S16x8(a >> 8), S16x8(b >> 8), weights));
        store(dst + i, U16x8(even | odd << 8));
    }
    for (; i < size; ++i) dst[i] = blend(upper[i], lower[i], weight);
}

}  // namespace

BilinearCoefficients::BilinearCoefficients(int srcSize, int dstSize) : first(dstSize), weight(dstSize) {
    const float ratio = float(srcSize) / float(dstSize);
    for (int i = 0; i < dstSize; ++i) {
        // Rounded once: a separate product and sum give other weights.
        const float position = std::fma(float(i) + 0.5f, ratio, -0.5f);
        const int tap = int(std::floor(position));
        first[i] = std::clamp(tap, 0, srcSize - 1);
        // From 4 pixels to 8, position 1 lies at 0.25 and gets 0.75 * 128 = 96. Before the first
        // pixel and from the last one on the weight is 128, so the edge pixel counts alone.
        weight[i] = tap < 0 || tap >= srcSize - 1 ? 128 : uint8_t((float(tap + 1) - position) * 128);
    }
}

void resizeBilinearFlex(const uint8_t* src, uint8_t* dst, int srcWidth, int srcHeight, int dstWidth, int dstHeight,
                        ptrdiff_t srcStride, ptrdiff_t dstStride) {
    const BilinearCoefficients columns(srcWidth, dstWidth), rows(srcHeight, dstHeight);
    const ptrdiff_t size = kPixel * dstWidth;
    // A guess at how far apart the rows of successive outputs are; it serves just to prefetch the
    // next one.
    const int step = std::max(1, srcHeight / dstHeight);

    // The two source rows of a blend are neighbours, so they never share a line.
    std::unique_ptr<uint8_t[]> lines[2] = {std::unique_ptr<uint8_t[]>(new uint8_t[size + 4]),
                                           std::unique_ptr<uint8_t[]>(new uint8_t[size + 4])};
    int held[2] = {-1, -1};
    auto resized = [&](int row) {
        uint8_t* line = lines[row % 2].get();
        // When enlarging, several outputs blend the same two rows, and held saves resizing these
        // again.
        if (held[row % 2] != row) {
            const int next = std::min(row + step, srcHeight - 1);
            resizeLine(src + row * srcStride, src + next * srcStride, srcWidth, columns, line);
            held[row % 2] = row;
        }
        return line;
    };

    for (int y = 0; y < dstHeight; ++y, dst += dstStride) {
        const uint8_t* upper = resized(rows.first[y]);
        // Row first + 1 may not exist here, so it must not be requested.
        if (rows.weight[y] == 128)
            std::memcpy(dst, upper, size);
        else
            blendLines(upper, resized(rows.first[y] + 1), rows.weight[y], dst, size);
    }
}

int resizeChecked(Resize* resize, int pixelBytes, const uint8_t* src, uint8_t* dst, int srcWidth, int srcHeight,
                  int dstWidth, int dstHeight, ptrdiff_t srcStride, ptrdiff_t dstStride) {
    if (!src || !dst || srcWidth < 1 || srcHeight < 1 || dstWidth < 1 || dstHeight < 1) return InvalidArgument;
    const ptrdiff_t srcRow = ptrdiff_t(pixelBytes) * srcWidth, dstRow = ptrdiff_t(pixelBytes) * dstWidth;
    // Strides of 0 or below have to be resolved before the test that follows, which refuses rows
    // that would overlap each other.
    ascendRows(src, srcStride, srcRow, srcHeight);
    ascendRows(dst, dstStride, dstRow, dstHeight);
    if (srcStride < srcRow || dstStride < dstRow) return InvalidArgument;
    if (srcWidth == dstWidth && srcHeight == dstHeight) {
        copyRect(src, dst, srcRow, srcHeight, srcStride, dstStride);
        return Ok;
    }

    // The last row counts without its padding, which need not exist: 3 rows of 60 bytes at stride
    // 64 take 188 bytes.
    const ptrdiff_t srcSize = (srcHeight - 1) * srcStride + srcRow, dstSize = (dstHeight - 1) * dstStride + dstRow;
    std::unique_ptr<uint8_t[]> copy;
    // The kernel still reads source rows after it has written the first output rows, so an
    // overlapped source is copied. The copy keeps the stride.
    if (uintptr_t(src) < uintptr_t(dst) + dstSize && uintptr_t(dst) < uintptr_t(src) + srcSize) {
        copy.reset(new uint8_t[srcSize]);
        std::memcpy(copy.get(), src, srcSize);
        src = copy.get();
    }
    resize(src, dst, srcWidth, srcHeight, dstWidth, dstHeight, srcStride, dstStride);
    return Ok;
}

int resize_v01(const uint8_t* src, uint8_t* dst, int srcWidth, int srcHeight, int dstWidth, int dstHeight,
               int srcStride, int dstStride) {
    return resizeChecked(resizeBilinearFlex, kPixel, src, dst, srcWidth, srcHeight, dstWidth, dstHeight, srcStride,
                         dstStride);
}

}  // namespace jov
