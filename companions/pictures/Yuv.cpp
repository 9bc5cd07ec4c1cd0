/*
 * Scales YUV 4:2:0 pictures whose colour is interleaved, in 8 or 16 bits, or lies in two planes.
 * The three entry points check their arguments, scale the luma and then the colour at half size,
 * and return -1 for a bad argument or lack of memory, by which time the luma may be written.
 * Interleaved colour is split into planes and joined again, so scale does the work throughout; it
 * picks between shrink, for large reductions with the box filter, and libyuv. Strides count
 * samples, not bytes.
 */
#include <pictral/companion/quillyuv.h>

#include <libyuv/planar_functions.h>
#include <libyuv/scale.h>

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <new>
#include <numeric>
#include <vector>

namespace {

// Of a plane with half as many samples; an odd last one counts.
constexpr int half(int size) { return (size + 1) / 2; }

bool valid(const void* y, const void* c, const void* dy, const void* dc, int width, int height, int dWidth,
           int dHeight) {
    return y && c && dy && dc && width > 0 && height > 0 && dWidth > 0 && dHeight > 0;
}

// Divides sums of samples by their number and rounds. A product takes the place of the division where it gives the
// same.
class Mean {
public:
    // count must not be 0. The factor is 2^47 / count, cut and raised by one, so a product comes
    // out slightly too large; below the limit this excess can't reach the next whole number, nor
    // can the product overflow 64 bits. The limit is 2^19 samples of 8 bits and 2^15 of 16.
    Mean(uint64_t count, int sampleBits) : mCount(count) {
        const bool isExact = count < uint64_t{1} << (kShift - sampleBits) / 2;
        mFactor = isExact ? (uint64_t{1} << kShift) / count + 1 : 0;
    }
    uint64_t operator()(uint64_t sum) const {
        // Half the count makes the division round: the sum 15 of 6 samples gives (15 + 3) / 6 = 3
        // for a mean of 2.5.
        sum += mCount / 2;
        return mFactor ? sum * mFactor >> kShift : sum / mCount;
    }

private:
    static constexpr int kShift = 47;
    uint64_t mCount, mFactor;
};

// The sums of columns: narrow ones, as long as they have room for them.
template <class Sum, class Sample>
void addRows(const Sample* from, int stride, int rows, int width, Sum* sums) {
    // The first row overwrites what the last call left, so sums needs no clearing; rows has to be
    // 1 or more.
    std::copy_n(from, width, sums);
    for (int row = 1; row < rows; ++row) {
        from += stride;
        for (int x = 0; x < width; ++x) sums[x] += from[x];
    }
}

// Each pixel becomes the mean of those that it stands for. libyuv rounds it down, which makes white grey.
template <class Sum, class Sample>
void shrink(const Sample* src, int srcStride, int width, int height, Sample* dst, int dstStride, int dWidth,
            int dHeight) {
    constexpr int kBits = 8 * sizeof(Sample);
    // In 64 bits, as the product of two sizes can exceed an int.
    const auto border = [](int i, int from, int to) { return static_cast<int>(int64_t{i} * from / to); };
    const int least = width / dWidth;  // columns for a pixel; some have one more
    std::vector<int> borders(dWidth + 1);
    // Neighbours share a border, so no column is lost or counted twice: 10 columns for 4 pixels
    // give 0, 2, 5, 7, 10, hence widths of 2, 3, 2 and 3.
    for (int x = 0; x <= dWidth; ++x) borders[x] = border(x, width, dWidth);
    std::vector<Sum> sums(width);
    for (int y = 0; y < dHeight; ++y, dst += dstStride) {
        const int top = border(y, height, dHeight), rows = border(y + 1, height, dHeight) - top;
        addRows(src + ptrdiff_t{top} * srcStride, srcStride, rows, width, sums.data());
        const Mean means[] = {{uint64_t(least) * rows, kBits}, {uint64_t(least + 1) * rows, kBits}};
        for (int x = 0; x < dWidth; ++x) {
            // isWider is 0 or 1: it adds the extra column and picks the mean that counts it.
            const int left = borders[x], isWider = borders[x + 1] - left - least;
            uint64_t sum = isWider ? sums[left + least] : 0;
            for (int i = 0; i < least; ++i) sum += sums[left + i];
            dst[x] = static_cast<Sample>(means[isWider](sum));
        }
    }
}

template <class Sample>
void scale(const Sample* src, int srcStride, int width, int height, Sample* dst, int dstStride, int dWidth, int dHeight,
           libyuv::FilterMode filter) {
    constexpr int kMostRows = 257;  // whose bytes a narrow sum has room for
    // A reduction to less than half in both directions leaves at least two columns and two rows
    // for a pixel, so no mean in shrink divides by 0.
    const bool isShrunk = filter == libyuv::kFilterBox && 2 * dWidth < width && 2 * dHeight < height;
    // In higher planes the places of libyuv overflow, and it reads outside of them.
    constexpr int kHighest = 1 << 15;
    if (!isShrunk && height > kHighest) {
        // Halves the target and cuts the source in proportion: 40000 rows for 30000 become twice
        // 20000 for 15000. A single target row can't be halved; it is made from the lower half of
        // the source.
        const int dRows = dHeight / 2;
        const int rows = dRows > 0 ? static_cast<int>(int64_t{height} * dRows / dHeight) : height / 2;
        if (dRows > 0) scale(src, srcStride, width, rows, dst, dstStride, dWidth, dRows, filter);
        return scale(src + ptrdiff_t{rows} * srcStride, srcStride, width, height - rows,
                     dst + ptrdiff_t{dRows} * dstStride, dstStride, dWidth, dHeight - dRows, filter);
    }
    // A pixel covers at most one row more than the quotient, so a quotient below 257 means up to
    // 257 rows, and 257 * 255 = 65535 just fits in 16 bits.
    if (isShrunk && sizeof(Sample) == 1 && height / dHeight < kMostRows)
        shrink<uint16_t>(src, srcStride, width, height, dst, dstStride, dWidth, dHeight);
    else if (isShrunk)
        shrink<uint32_t>(src, srcStride, width, height, dst, dstStride, dWidth, dHeight);
    else if constexpr (sizeof(Sample) == 2)
        libyuv::ScalePlane_16(src, srcStride, width, height, dst, dstStride, dWidth, dHeight, filter);
    else
        libyuv::ScalePlane(src, srcStride, width, height, dst, dstStride, dWidth, dHeight, filter);
}

// libyuv scales 16-bit pairs by few factors only, single planes by any.
void scalePairs16(const uint16_t* src, int srcStride, int width, int height, uint16_t* dst, int dstStride, int dWidth,
                  int dHeight, libyuv::FilterMode filter) {
    // Width and height count pairs. The first half of a buffer takes the first samples of the
    // pairs, the second half the others.
    std::vector<uint16_t> from(size_t{2} * width * height), to(size_t{2} * dWidth * dHeight);
    uint16_t *const from2 = from.data() + from.size() / 2, *const to2 = to.data() + to.size() / 2;
    libyuv::SplitUVPlane_16(src, srcStride, from.data(), width, from2, width, width, height, 16);
    scale(from.data(), width, width, height, to.data(), dWidth, dWidth, dHeight, filter);
    scale(from2, width, width, height, to2, dWidth, dWidth, dHeight, filter);
    libyuv::MergeUVPlane_16(to.data(), dWidth, to2, dWidth, dst, dstStride, dWidth, dHeight, 16);
}

// libyuv's own scaling of pairs rounds down, which makes each copy of a picture greener than the last.
void scalePairs(const uint8_t* src, int srcStride, int width, int height, uint8_t* dst, int dstStride, int dWidth,
                int dHeight) {
    std::vector<uint8_t> from(size_t{2} * width * height), to(size_t{2} * dWidth * dHeight);
    uint8_t *const from2 = from.data() + from.size() / 2, *const to2 = to.data() + to.size() / 2;
    libyuv::SplitUVPlane(src, srcStride, from.data(), width, from2, width, width, height);
    // With this filter scale leaves the planes to libyuv and never to shrink.
    scale(from.data(), width, width, height, to.data(), dWidth, dWidth, dHeight, libyuv::kFilterBilinear);
    scale(from2, width, width, height, to2, dWidth, dWidth, dHeight, libyuv::kFilterBilinear);
    libyuv::MergeUVPlane(to.data(), dWidth, to2, dWidth, dst, dstStride, dWidth, dHeight);
}

}  // namespace

int scaleYuv420sp(const uint8_t* y, int yStride, const uint8_t* c, int cStride, int width, int height, uint8_t* dy,
                  int dyStride, uint8_t* dc, int dcStride, int dWidth, int dHeight) try {
    if (!valid(y, c, dy, dc, width, height, dWidth, dHeight)) return -1;
    scale(y, yStride, width, height, dy, dyStride, dWidth, dHeight, libyuv::kFilterBox);
    // Colour of an odd size is rounded up: 5 x 5 pixels have 3 x 3 pairs.
    scalePairs(c, cStride, half(width), half(height), dc, dcStride, half(dWidth), half(dHeight));
    return 0;
} catch (const std::bad_alloc&) {
    return -1;
}

int scaleYuv420sp_16(const uint16_t* y, int yStride, const uint16_t* c, int cStride, int width, int height,
                     uint16_t* dy, int dyStride, uint16_t* dc, int dcStride, int dWidth, int dHeight,
                     uint8_t bilinear) try {
    if (!valid(y, c, dy, dc, width, height, dWidth, dHeight)) return -1;
    const auto filter = bilinear ? libyuv::kFilterBilinear : libyuv::kFilterBox;
    scale(y, yStride, width, height, dy, dyStride, dWidth, dHeight, filter);
    scalePairs16(c, cStride, half(width), half(height), dc, dcStride, half(dWidth), half(dHeight), filter);
    return 0;
} catch (const std::bad_alloc&) {
    return -1;
}

int scaleYuv420p(const uint8_t* y, int yStride, const uint8_t* p1, int s1, const uint8_t* p2, int s2, int width,
                 int height, uint8_t* dy, int dyStride, uint8_t* d1, int ds1, uint8_t* d2, int ds2, int dWidth,
                 int dHeight) try {
    if (!valid(y, p1, dy, d1, width, height, dWidth, dHeight) || !p2 || !d2) return -1;
    scale(y, yStride, width, height, dy, dyStride, dWidth, dHeight, libyuv::kFilterBox);
    scale(p1, s1, half(width), half(height), d1, ds1, half(dWidth), half(dHeight), libyuv::kFilterBox);
    scale(p2, s2, half(width), half(height), d2, ds2, half(dWidth), half(dHeight), libyuv::kFilterBox);
    return 0;
} catch (const std::bad_alloc&) {
    return -1;
}
