#include <pictral/companion/quillyuv.h>

#include <libyuv/planar_functions.h>
#include <libyuv/scale.h>

#include <new>
#include <vector>

namespace {

// Of a plane with half as many samples; an odd last one counts.
constexpr int half(int size) { return (size + 1) / 2; }

bool valid(const void* y, const void* c, const void* dy, const void* dc, int width, int height, int dWidth,
           int dHeight) {
    return y && c && dy && dc && width > 0 && height > 0 && dWidth > 0 && dHeight > 0;
}

// libyuv scales 16-bit pairs by few factors only, single planes by any.
int scalePairs16(const uint16_t* src, int srcStride, int width, int height, uint16_t* dst, int dstStride, int dWidth,
                 int dHeight, libyuv::FilterMode filter) try {
    std::vector<uint16_t> from(size_t{2} * width * height), to(size_t{2} * dWidth * dHeight);
    uint16_t *const from2 = from.data() + from.size() / 2, *const to2 = to.data() + to.size() / 2;
    libyuv::SplitUVPlane_16(src, srcStride, from.data(), width, from2, width, width, height, 16);
    libyuv::ScalePlane_16(from.data(), width, width, height, to.data(), dWidth, dWidth, dHeight, filter);
    libyuv::ScalePlane_16(from2, width, width, height, to2, dWidth, dWidth, dHeight, filter);
    libyuv::MergeUVPlane_16(to.data(), dWidth, to2, dWidth, dst, dstStride, dWidth, dHeight, 16);
    return 0;
} catch (const std::bad_alloc&) {
    return -1;
}

// libyuv's own scaling of pairs rounds down, which makes each copy of a picture greener than the last.
int scalePairs(const uint8_t* src, int srcStride, int width, int height, uint8_t* dst, int dstStride, int dWidth,
               int dHeight) try {
    std::vector<uint8_t> from(size_t{2} * width * height), to(size_t{2} * dWidth * dHeight);
    uint8_t *const from2 = from.data() + from.size() / 2, *const to2 = to.data() + to.size() / 2;
    libyuv::SplitUVPlane(src, srcStride, from.data(), width, from2, width, width, height);
    libyuv::ScalePlane(from.data(), width, width, height, to.data(), dWidth, dWidth, dHeight, libyuv::kFilterBilinear);
    libyuv::ScalePlane(from2, width, width, height, to2, dWidth, dWidth, dHeight, libyuv::kFilterBilinear);
    libyuv::MergeUVPlane(to.data(), dWidth, to2, dWidth, dst, dstStride, dWidth, dHeight);
    return 0;
} catch (const std::bad_alloc&) {
    return -1;
}

}  // namespace

int scaleYuv420sp(const uint8_t* y, int yStride, const uint8_t* c, int cStride, int width, int height, uint8_t* dy,
                  int dyStride, uint8_t* dc, int dcStride, int dWidth, int dHeight) {
    if (!valid(y, c, dy, dc, width, height, dWidth, dHeight)) return -1;
    libyuv::ScalePlane(y, yStride, width, height, dy, dyStride, dWidth, dHeight, libyuv::kFilterBox);
    return scalePairs(c, cStride, half(width), half(height), dc, dcStride, half(dWidth), half(dHeight));
}

int scaleYuv420sp_16(const uint16_t* y, int yStride, const uint16_t* c, int cStride, int width, int height,
                     uint16_t* dy, int dyStride, uint16_t* dc, int dcStride, int dWidth, int dHeight,
                     uint8_t bilinear) {
    if (!valid(y, c, dy, dc, width, height, dWidth, dHeight)) return -1;
    const auto filter = bilinear ? libyuv::kFilterBilinear : libyuv::kFilterBox;
    libyuv::ScalePlane_16(y, yStride, width, height, dy, dyStride, dWidth, dHeight, filter);
    return scalePairs16(c, cStride, half(width), half(height), dc, dcStride, half(dWidth), half(dHeight), filter);
}

int scaleYuv420p(const uint8_t* y, int yStride, const uint8_t* p1, int s1, const uint8_t* p2, int s2, int width,
                 int height, uint8_t* dy, int dyStride, uint8_t* d1, int ds1, uint8_t* d2, int ds2, int dWidth,
                 int dHeight) {
    if (!valid(y, p1, dy, d1, width, height, dWidth, dHeight) || !p2 || !d2) return -1;
    return libyuv::I420Scale(y, yStride, p1, s1, p2, s2, width, height, dy, dyStride, d1, ds1, d2, ds2, dWidth, dHeight,
                             libyuv::kFilterBox);
}
