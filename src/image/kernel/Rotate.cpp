/*
 * Turns an image plane by 90, 180 or 270 degrees, or copies it. The entry points describe each
 * plane as a Turn, whose check must return Ok before run, because check also fills in the strides
 * that run multiplies with. Half turns reverse the order of rows and of pixels, in place if asked.
 * Quarter turns share one transposition that gets a negative stride on one side and works in
 * vector tiles, with single pixels at the edges. The two planes of an image are checked, mirrored
 * if wanted and turned one after the other.
 */
#include "image/kernel/Rotate.h"

#include "image/kernel/CopyRect.h"
#include "image/kernel/Flip.h"
#include "model/PixelFormats.h"

#include <pictral/VYNCoreLog.h>

#include <algorithm>

namespace jov {
namespace {

// Turns the rows of a square tile into columns: equal rounds, each interleaving row i with the row half a tile below.
template <class P>
void transposeTile(const uint8_t* src, ptrdiff_t srcStride, uint8_t* dst, ptrdiff_t dstStride) {
    using Vector = typename P::Vector;
    constexpr int size = 16 / sizeof(typename P::Pixel);
    Vector rows[size], next[size];
    for (int i = 0; i < size; ++i) rows[i] = load<Vector>(src + i * srcStride);
    // With four-byte pixels two rounds do: rows a, b, c, d become a0 c0 a1 c1, a2 c2 a3 c3, b0 d0
    // b1 d1 and b2 d2 b3 d3, and the second round then puts a0 b0 c0 d0 in front.
    for (int round = 1; round < size; round *= 2) {
        for (int i = 0; i < size / 2; ++i) {
            next[2 * i] = interleaveLow(rows[i], rows[i + size / 2]);
            next[2 * i + 1] = interleaveHigh(rows[i], rows[i + size / 2]);
        }
        std::copy_n(next, size, rows);
    }
    for (int i = 0; i < size; ++i) store(dst + i * dstStride, rows[i]);
}

// Makes row x of the destination from column x of the source.
template <class P>
void transpose(const uint8_t* src, ptrdiff_t srcStride, uint8_t* dst, ptrdiff_t dstStride, int width, int height) {
    constexpr ptrdiff_t pixel = sizeof(typename P::Pixel);
    constexpr int tile = 16 / pixel;
    constexpr int band = 256;  // rows whose cache lines are still there for the next tiles beside
    auto pixels = [=](int left, int right, int top, int bottom) {
        for (int y = top; y < bottom; ++y)
            for (int x = left; x < right; ++x)
                store(dst + x * dstStride + y * pixel, load<typename P::Pixel>(src + y * srcStride + x * pixel));
    };
    // Of 21 columns of one-byte pixels 16 are tiled; the other 5 go through pixels.
    const int tiledWidth = width - width % tile, tiledHeight = height - height % tile;
    // band is a multiple of the tile sizes 4, 8 and 16, so a new band always begins at a tile's
    // border.
    for (int top = 0; top < tiledHeight; top += band)
        for (int x = 0; x < tiledWidth; x += tile)
            for (int y = top; y < std::min(top + band, tiledHeight); y += tile)
                transposeTile<P>(src + y * srcStride + x * pixel, srcStride, dst + x * dstStride + y * pixel,
                                 dstStride);
    // First the columns right of the tiles, then whole rows below them, corner included: no pixel
    // is written twice.
    pixels(tiledWidth, width, 0, tiledHeight);
    pixels(0, width, tiledHeight, height);
}

template <class P>
void turnHalf(const uint8_t* src, uint8_t* dst, ptrdiff_t rowBytes, int height, ptrdiff_t srcStride,
              ptrdiff_t dstStride) {
    const ptrdiff_t last = height - 1;
    if (src != dst) {
        for (ptrdiff_t y = 0; y <= last; ++y)
            reverseMoveLine<P>(dst + (last - y) * dstStride, src + y * srcStride, rowBytes);
        return;
    }
    // In place, a row must not be overwritten before its partner has been read, so both are
    // exchanged together. Of 5 rows, 0 goes with 4 and 1 with 3; row 2 is then reversed by itself.
    // dstStride serves for both, since check allows src == dst only with equal strides.
    for (ptrdiff_t y = 0; y < height / 2; ++y)
        reverseSwapLine<P>(dst + y * dstStride, dst + (last - y) * dstStride, rowBytes);
    if (height % 2) reverseLine<P>(dst + last / 2 * dstStride, rowBytes);
}

// Only the exact angles count: -90 or 450 gives None.
RotateMode modeOf(int angle) {
    return angle == 90    ? RotateMode::Quarter
           : angle == 180 ? RotateMode::Half
           : angle == 270 ? RotateMode::ThreeQuarters
                          : RotateMode::None;
}

// One plane to be rotated. Strides in bytes; check replaces those that are 0.
struct Turn {
    RotateMode mode;
    int pixelBytes;
    const uint8_t* src;
    uint8_t* dst;
    // Those of the source; a quarter turn makes height columns and width rows of them.
    int width, height;
    ptrdiff_t srcStride, dstStride;

    bool quarter() const { return mode == RotateMode::Quarter || mode == RotateMode::ThreeQuarters; }
    ptrdiff_t rowBytes() const { return ptrdiff_t(pixelBytes) * width; }
    int check();
    void run() const;
};

int Turn::check() {
    if (!src || !dst || width < 1 || height < 1) return InvalidArgument;
    // After a quarter turn a destination row holds a source column, so it needs room for height
    // pixels.
    const ptrdiff_t dstRow = quarter() ? ptrdiff_t(pixelBytes) * height : rowBytes();
    if (srcStride == 0) srcStride = rowBytes();
    if (dstStride == 0) dstStride = dstRow;
    // Must follow the replacement of zeros, so that 0 and the packed length count as equal. A
    // quarter turn in place would overwrite pixels that are still to be read.
    if (src == dst && (quarter() || srcStride != dstStride)) return Unsupported;
    return srcStride < rowBytes() || dstStride < dstRow ? InvalidArgument : Ok;
}

void Turn::run() const {
    withPixels(pixelBytes, [this]<class P>(P) {
        switch (mode) {
            case RotateMode::None:
                copyRect(src, dst, rowBytes(), height, srcStride, dstStride);
                break;
            case RotateMode::Half:
                turnHalf<P>(src, dst, rowBytes(), height, srcStride, dstStride);
                break;
            // A quarter turn is the transposition of the picture read, or written, from the last row upwards.
            case RotateMode::Quarter:
                // Of the rows a b and c d it reads c d first, so the destination becomes c a above
                // d b, which is clockwise.
                transpose<P>(src + (height - 1) * srcStride, -srcStride, dst, dstStride, width, height);
                break;
            case RotateMode::ThreeQuarters:
                // The same rows give a c in the last destination row and b d above it.
                transpose<P>(src, srcStride, dst + (width - 1) * dstStride, -dstStride, width, height);
                break;
        }
    });
}

}  // namespace

int rotate_v00(RotateMode mode, int pixelBytes, const void* src, void* dst, int width, int height, ptrdiff_t srcStride,
               ptrdiff_t dstStride) {
    Turn turn{mode,      pixelBytes, static_cast<const uint8_t*>(src), static_cast<uint8_t*>(dst), width, height,
              srcStride, dstStride};
    const int status = turn.check();
    if (status == Ok) turn.run();
    return status;
}

int rotatePlane(const void* src, void* dst, int bitDepth, int angle, int width, int height, int srcStride,
                int dstStride) {
    const int sample = bitDepth >= 9 ? 2 : 1;
    // The strides are widened before they are multiplied, and 0 stays 0, which check takes as
    // packed.
    return rotate_v00(modeOf(angle), sample, src, dst, width, height, ptrdiff_t(sample) * srcStride,
                      ptrdiff_t(sample) * dstStride);
}

int rotateMirror(android::VynBufferPlanes& in, android::VynBufferPlanes& out, int angle, bool mirror) {
    const bool eightBit = in.format == kNv21 || in.format == kNv12;
    if (!eightBit && !is10Bit(in.format)) {
        VYN_LOGE(LOGIC, "format %d not support yet!", in.format);
        return -1;
    }
    VYN_LOGI(LOGIC, "orientation %d inw %d inh %d outw %d outh %d istride %d ostride %d inuvstride %d outuvstride %d",
             angle, in.width, in.height, out.width, out.height, in.planes[0].rowStride, out.planes[0].rowStride,
             in.planes[1].rowStride, out.planes[1].rowStride);

    const RotateMode mode = modeOf(angle);
    const bool rotates = mode != RotateMode::None;
    int status[2];
    for (int i = 0; i < 2; ++i) {  // luma, then chroma: half as many pixels, each a pair
        const android::VynBufferPlane& src = in.planes[i];
        // Without a rotation the plane is its own destination: out stays untouched, and the
        // strides are equal, as check demands in place.
        const android::VynBufferPlane& dst = rotates ? out.planes[i] : src;
        // Pixels have 1 and 2 bytes in the planes of an 8-bit image, 2 and 4 otherwise. A chroma
        // pair moves as one pixel and so keeps its order.
        Turn turn{mode,
                  (eightBit ? 1 : 2) << i,
                  src.data,
                  dst.data,
                  int(in.width) >> i,
                  int(in.height) >> i,
                  int32_t(src.rowStride),
                  int32_t(dst.rowStride)};
        status[i] = turn.check();
        if (status[i] != Ok) continue;
        // A quarter turn makes columns of rows, so there the input's rows must change places for
        // the result to be mirrored left to right.
        if (mirror && (angle == 0 || angle == 180))
            mirrorColumns(src.data, turn.pixelBytes, turn.width, turn.height, turn.srcStride);
        else if (mirror)
            mirrorRows(src.data, turn.rowBytes(), turn.height, turn.srcStride);
        turn.run();
    }
    if (!rotates || (status[0] == Ok && status[1] == Ok)) return 0;
    VYN_LOGE(LOGIC, "%s err = [%d, %d]", eightBit ? "rotateYUV8" : "rotateP010", status[0], status[1]);
    return -1;
}

}  // namespace jov
