#include "image/Pixels.h"
#include "image/kernel/JovStatus.h"
#include "image/kernel/Nv21Rgb.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

namespace {

using Bytes = std::vector<uint8_t>;

// An NV21 image and the RGB image made from it, whose rows are 5 bytes longer than the pixels.
struct Pictures {
    Pictures(int srcWidth, int srcHeight, int width, int height)
        : stride(srcWidth + 6),
          luma(randomPixels(stride * srcHeight)),
          chroma(randomPixels(stride * (srcHeight / 2), 2)),
          rgb((3 * width + 5) * height, 77) {
        nv21.format = 17;
        nv21.width = srcWidth;
        nv21.height = srcHeight;
        nv21.planes[0] = {luma.data(), 1, uint32_t(stride), 0};
        nv21.planes[1] = {chroma.data(), 2, uint32_t(stride), 0};
        out.format = 3;
        out.width = width;
        out.height = height;
        out.planes[0] = {rgb.data(), 3, uint32_t(3 * width + 5), 0};
    }

    int stride;
    Bytes luma, chroma, rgb;
    android::VynBufferPlanes nv21, out;
};

struct Place {
    int first, second;
    float weight;
};
Place place(int i, int srcSize, int size) {
    const float f = float(srcSize) / float(size) * (float(i) + 0.5f) - 0.5f, floor = std::floor(f);
    return {std::clamp(int(floor), 0, srcSize - 1), std::clamp(int(floor) + 1, 0, srcSize - 1), f - floor};
}

float between(int p00, int p01, int p10, int p11, float x, float y) {
    const float a = (1 - x) * p00 * (1 - y), b = x * p01 * (1 - y), c = (1 - x) * p10 * y, d = x * p11 * y;
    return a + b + c + d;
}

// One pixel, by itself.
void convert(const Pictures& p, int column, int row, uint8_t* rgb) {
    const Place x = place(column, p.nv21.width, p.out.width), y = place(row, p.nv21.height, p.out.height);
    auto luma = [&](int r, int c) { return p.luma[r * p.stride + c]; };
    auto chroma = [&](int r, int c, int which) { return p.chroma[r / 2 * p.stride + (c & ~1) + which]; };
    auto colour = [&](int which) {
        return between(chroma(y.first, x.first, which), chroma(y.first, x.second, which),
                       chroma(y.second, x.first, which), chroma(y.second, x.second, which), x.weight, y.weight) -
               128;
    };
    const float l = between(luma(y.first, x.first), luma(y.first, x.second), luma(y.second, x.first),
                            luma(y.second, x.second), x.weight, y.weight);
    const float v = colour(0), u = colour(1);
    const float values[] = {l + 1.370705f * v, l - 0.698001f * v - 0.337633f * u, l + 1.732446f * u};
    for (int i = 0; i < 3; ++i) rgb[i] = uint8_t(std::clamp(std::floor(values[i] + 0.5f), 0.0f, 255.0f));
}

TEST(Nv21Rgb, EveryPixelFollowsTheRule) {
    const int sizes[][4] = {{8, 6, 8, 6},    {4, 4, 1, 1},     {2, 2, 8, 8},
                            {20, 10, 13, 5}, {40, 12, 31, 17}, {38, 22, 19, 11}};
    for (const auto& [srcWidth, srcHeight, width, height] : sizes) {
        Pictures p(srcWidth, srcHeight, width, height);
        Bytes expected = p.rgb;
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) convert(p, x, y, &expected[y * (3 * width + 5) + 3 * x]);
        EXPECT_EQ(jov::nv21ToRgb(p.nv21, p.out), jov::Ok);
        EXPECT_EQ(p.rgb, expected) << srcWidth << " x " << srcHeight << " to " << width << " x " << height;
    }
}

TEST(Nv21Rgb, KnownColours) {
    const struct {
        uint8_t y, v, u;
        Bytes rgb;
    } cases[] = {{100, 128, 128, {100, 100, 100}}, {255, 255, 128, {255, 166, 255}}, {50, 100, 200, {12, 45, 175}}};
    for (const auto& c : cases) {
        Pictures p(2, 2, 1, 1);
        std::fill(p.luma.begin(), p.luma.end(), c.y);
        p.chroma = {c.v, c.u};
        p.nv21.planes[1].data = p.chroma.data();
        EXPECT_EQ(jov::nv21ToRgb(p.nv21, p.out), jov::Ok);
        EXPECT_EQ(Bytes(p.rgb.begin(), p.rgb.begin() + 3), c.rgb);
    }
}

TEST(Nv21Rgb, ANegativeStrideNamesTheLastRow) {
    Pictures p(8, 6, 5, 4), turned(8, 6, 5, 4);
    turned.out.planes[0].data += 3 * 20;
    turned.out.planes[0].rowStride = -20;
    EXPECT_EQ(jov::nv21ToRgb(p.nv21, p.out), jov::Ok);
    EXPECT_EQ(jov::nv21ToRgb(turned.nv21, turned.out), jov::Ok);
    EXPECT_EQ(turned.rgb, p.rgb);
}

TEST(Nv21Rgb, RefusesWhatItCannotConvert) {
    const struct {
        void (*spoil)(Pictures&);
        int status;
    } cases[] = {
        {[](Pictures& p) { p.nv21.format = 35; }, -1},
        {[](Pictures& p) { p.out.format = 1; }, -1},
        {[](Pictures& p) { p.nv21.planes[1].data = nullptr; }, jov::InvalidArgument},
        {[](Pictures& p) { p.nv21.height = 0; }, jov::InvalidArgument},
        {[](Pictures& p) { p.nv21.planes[0].rowStride = 7; }, jov::InvalidArgument},
        {[](Pictures& p) { p.nv21.width = 7; }, jov::Unsupported},
    };
    for (const auto& c : cases) {
        Pictures p(8, 6, 5, 4);
        c.spoil(p);
        EXPECT_EQ(jov::nv21ToRgb(p.nv21, p.out), c.status) << &c - cases;
        EXPECT_EQ(p.rgb, Bytes(p.rgb.size(), 77));
    }
}

}  // namespace
