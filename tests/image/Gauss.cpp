/*
 * Recomputes a 25 x 25 Gaussian one output at a time and expects gaussFilter to give the same
 * bytes. Image lays out a source or destination, Weights holds the kernel as floats and as
 * integers, and weighted adds up one window with mirrored indexes. Semi-planar images are held to
 * the float sum and RGB to the integer one. Further tests cover flat images and refused arguments.
 */
#include "image/kernel/Gauss.h"
#include "image/Pixels.h"
#include "image/kernel/JovStatus.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

namespace {

using Bytes = std::vector<uint8_t>;

// An image in one block, its rows 5 bytes longer than the pixels.
struct Image {
    // Formats other than 3 get interleaved chroma behind the luma rows, with half as many rows.
    // The planes point into bytes, so the content may be changed in place, but a copy of an Image
    // would still point at the block of the first.
    Image(uint32_t format, int width, int height, const Bytes& content = {}) : rgb(format == 3) {
        planes.format = format;
        planes.width = width;
        planes.height = height;
        stride = (rgb ? 3 : 1) * width + 5;
        bytes = content.empty() ? randomPixels(stride * (rgb ? height : height + height / 2)) : content;
        planes.planes[0].data = bytes.data();
        planes.planes[0].rowStride = planes.planes[1].rowStride = stride;
        if (!rgb) planes.planes[1].data = &bytes[stride * height];
    }

    bool rgb;
    int stride;
    Bytes bytes;
    android::VynBufferPlanes planes;
};

// Reflects an index about the outermost sample without repeating that sample: for a size of 20, -3
// becomes 3 and 21 becomes 38 - 21 = 17. The size must be at least 2, since with 1 the index would
// swing between -1 and 1 for ever.
int mirrored(int i, int size) {
    while (i < 0 || i >= size) i = i < 0 ? -i : 2 * (size - 1) - i;
    return i;
}

// One output of the weighted sum, with the weights added in the order of their rows.
template <class Sum, class Weight>
Sum weighted(const Weight (&weights)[25][25], const uint8_t* plane, int x, int y, int channel, int width, int height,
             int channels, int stride) {
    // A float sum is rounded after each addition, so another order can give another result; the
    // integer sum is exact. 625 weights of at most 65536 times 255 can reach about 10.4 billion,
    // hence 64 bits.
    Sum sum = 0;
    for (int k = 0; k < 25; ++k)
        for (int l = 0; l < 25; ++l)
            sum += weights[k][l] *
                   Sum(plane[mirrored(y + k - 12, height) * stride + mirrored(x + l - 12, width) * channels + channel]);
    return sum;
}

struct Weights {
    explicit Weights(double sigma) {
        double sum = 0;
        for (int k = 0; k < 25; ++k)
            for (int l = 0; l < 25; ++l) {
                const double value = std::exp(-0.5 / (sigma * sigma) * ((k - 12) * (k - 12)) -
                                              0.5 / (sigma * sigma) * ((l - 12) * (l - 12)));
                sum += value;
                plain[k][l] = float(value);
                // Rounded to 16 fractional bits: the centre, whose weight is 1, becomes 65536.
                fixed[k][l] = uint64_t(std::floor(plain[k][l] * 65536.0 + 0.5));
                fixedSum += fixed[k][l];
            }
        // A second pass, because the division needs the complete sum. The rounded floats no longer
        // add up to exactly 1, so their own sum is kept for a last correction.
        for (int i = 0; i < 625; ++i) {
            normal[i / 25][i % 25] = plain[i / 25][i % 25] * float(1 / sum);
            normalSum += normal[i / 25][i % 25];
        }
    }
    float plain[25][25], normal[25][25];
    double normalSum = 0;
    uint64_t fixed[25][25], fixedSum = 0;
};

TEST(Gauss, SemiPlanarFollowsTheSumInItsOrder) {
    constexpr int width = 41, height = 26;  // chroma: 20 x 13, whose borders are reflected twice
    const Weights weights(2.5);
    for (const bool isEven : {false, true}) {
        Image in(17, width, height), out(17, width, height, Bytes(in.bytes.size(), 77));
        if (isEven)  // between two values everywhere: the order of the sum decides
            for (size_t i = 0; i < in.bytes.size(); ++i) in.bytes[i] = 100 + (i + i / in.stride) % 2;
        ASSERT_EQ(jov::gaussFilter(in.planes, out.planes, 2.5), jov::Ok);
        Bytes expected(in.bytes.size(), 77);
        auto blur = [&](int first, int planeWidth, int planeHeight, int channels) {
            for (int y = 0; y < planeHeight; ++y)
                for (int i = 0; i < planeWidth * channels; ++i) {
                    const float sum = weighted<float>(weights.normal, &in.bytes[first], i / channels, y, i % channels,
                                                      planeWidth, planeHeight, channels, in.stride);
                    // Divides by what the float weights really add up to. A half is rounded away
                    // from zero, so 100.5 gives 101.
                    expected[first + y * in.stride + i] =
                        std::clamp(std::round(sum * (1 / weights.normalSum)), 0.0, 255.0);
                }
        };
        blur(0, width, height, 1);
        // Half of 41 is 20 pairs, or 40 bytes, so the 41st byte of a chroma row belongs to no pair
        // and has to stay 77.
        blur(in.stride * height, width / 2, height / 2, 2);
        EXPECT_EQ(out.bytes, expected);

        ASSERT_EQ(jov::gaussFilter(in.planes, in.planes, 2.5), jov::Ok);  // in place
        // Compared row by row, as the source has its own bytes between the rows where expected has
        // 77.
        for (int y = 0; y < height; ++y)
            EXPECT_TRUE(
                std::equal(&in.bytes[y * in.stride], &in.bytes[y * in.stride] + width, &expected[y * in.stride]));
    }
}

TEST(Gauss, RgbIsBlurredInFixedPoint) {
    constexpr int width = 30, height = 25;
    const Weights weights(4.1);
    Image in(3, width, height), out(3, width, height, Bytes(in.bytes.size(), 77));
    ASSERT_EQ(jov::gaussFilter(in.planes, out.planes, 0), jov::Ok);  // no sigma: 4.1
    Bytes expected(in.bytes.size(), 77);
    for (int y = 0; y < height; ++y)
        for (int i = 0; i < 3 * width; ++i) {
            const auto sum =
                weighted<uint64_t>(weights.fixed, in.bytes.data(), i / 3, y, i % 3, width, height, 3, in.stride);
            // Adding half the divisor rounds to the nearest value: with a weight sum of 4, a sum
            // of 6 gives (6 + 2) / 4 = 2.
            expected[y * in.stride + i] = std::min<uint64_t>((sum + weights.fixedSum / 2) / weights.fixedSum, 255);
        }
    EXPECT_EQ(out.bytes, expected);
}

TEST(Gauss, AnEvenImageStaysAsItIs) {
    for (uint32_t format : {3u, 35u}) {
        const Bytes even(Image(format, 25, 25).bytes.size(), 200);
        Image in(format, 25, 25, even), out(format, 25, 25, even);
        // The square of 1e-200 underflows to zero, which would make the exponent infinite, and at
        // the centre infinity times zero is no number. At 100 the weights are nearly equal, the
        // corner still having about 0.99.
        for (double sigma : {1e-200, 0.3, 4.1, 100.0}) {
            EXPECT_EQ(jov::gaussFilter(in.planes, out.planes, sigma), jov::Ok);
            EXPECT_EQ(out.bytes, even) << format << ", " << sigma;
        }
    }
}

TEST(Gauss, RefusesWhatItCannotBlur) {
    Image nv21(17, 25, 25), small(17, 24, 25), ten(54, 25, 25), rgb(3, 25, 25), other(35, 25, 25);
    // 24 columns are one fewer than the window spans.
    EXPECT_EQ(jov::gaussFilter(small.planes, small.planes, 1), jov::InvalidArgument);
    // The size is the same, but the formats differ; in the next call it is the other way round.
    EXPECT_EQ(jov::gaussFilter(nv21.planes, other.planes, 1), -1);
    EXPECT_EQ(jov::gaussFilter(nv21.planes, small.planes, 1), -1);
    EXPECT_EQ(jov::gaussFilter(ten.planes, ten.planes, 1), -1);
    // 25 RGB pixels need 75 bytes.
    rgb.planes.planes[0].rowStride = 74;
    EXPECT_EQ(jov::gaussFilter(rgb.planes, rgb.planes, 1), jov::InvalidArgument);
    nv21.planes.planes[1].data = nullptr;
    EXPECT_EQ(jov::gaussFilter(nv21.planes, nv21.planes, 1), jov::InvalidArgument);
}

}  // namespace
