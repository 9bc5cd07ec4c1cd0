/*
 * Draws synthetic pictures into hardware buffers and measures pictures that come back. A scene is
 * a function from a position to luma and chroma, so poses and moving objects wrap one scene in
 * another and nothing is sampled until draw goes over the pixels. Pixels then reads a buffer on
 * the eight-bit scale, whatever its format, and the measures work on that. They rely on the
 * constants of stillScene, so a change to its edge, its levels or its flat part has to be matched
 * in the areas and in edgeOf.
 */
#pragma once

// A scene as a camera sees it, with noise, and measures of what became of it: plain on the left, an upright edge in the
// middle, a fine pattern on the right.

#include <pictral/VynBuffer.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <functional>
#include <random>

namespace scene {

constexpr int kWidth = 640, kHeight = 480;
constexpr uint32_t kNv21 = 17, kP010 = 54;
constexpr float kNoise = 6, kDark = 90, kBright = 150, kEdgeSoftness = 1.2f;

// Values are on the eight-bit scale for every format. chroma[0] is the first of each pair in the
// second plane.
struct Samples {
    float luma, chroma[2];
};
using Scene = std::function<Samples(float x, float y)>;

// The edge leans by one pixel in 12.5 rows, from about 281 at the top to 319 at the bottom. It
// therefore crosses the pixel grid at many fractions, which edgeOf needs for its quarter-pixel
// bins.
inline float edgeAt(float y) { return 300 + 0.08f * (y - kHeight / 2.f); }

inline Samples stillScene(float x, float y) {
    const float pattern = x > 420 ? 25 * std::sin(x * 0.9f) * std::sin(y * 0.8f) : 0;
    const float edge = 0.5f + 0.5f * std::tanh((x - edgeAt(y)) / kEdgeSoftness);
    // Slow shading of up to 12 levels, added only right of 250 so that kPlain, which ends at 220,
    // stays flat and its deviation is noise alone.
    const float unevenness = 12 * std::sin(x * 0.02f) * std::sin(y * 0.03f);
    return {kDark + (kBright - kDark) * edge + pattern + (x > 250 ? unevenness : 0), {118, 137}};
}

// A ball that is elsewhere in each frame: brighter than what is behind it, or only of another colour.
inline Scene withBall(float x, float y, bool onlyColour) {
    return [=](float atX, float atY) {
        Samples samples = stillScene(atX, atY);
        // Goes from 1 to 0 at a radius of 30 with a soft rim: 0.88 at 29 pixels, 0.5 at 30, 0.12
        // at 31.
        const float inside = 1 / (1 + std::exp(2 * (std::hypot(atX - x, atY - y) - 30)));
        if (onlyColour)
            samples.chroma[1] += 40 * inside;
        else
            samples.luma += (200 - samples.luma) * inside;
        return samples;
    };
}

// How a hand moves the camera between two frames.
struct Pose {
    // The shift is in pixels and the turn in radians, about the middle of the picture.
    float x = 0, y = 0, turn = 0;
    Scene operator()(const Scene& scene) const {
        // Copies the pose and the scene, so the result may outlive both.
        return [=, *this](float atX, float atY) {
            const float fromX = atX - kWidth / 2.f, fromY = atY - kHeight / 2.f;
            // Says where in the scene a pixel looks, so the content moves the other way: with x =
            // 3.4 the middle shows what was at 323.4, and everything appears 3.4 pixels further
            // left.
            return scene(kWidth / 2.f + x + fromX * std::cos(turn) - fromY * std::sin(turn),
                         kHeight / 2.f + y + fromX * std::sin(turn) + fromY * std::cos(turn));
        };
    }
};
// The first pose moves nothing, which makes the first frame the one to measure against. A turn of
// 0.005 shifts the corners, 400 pixels from the middle, by 2 pixels.
constexpr Pose kPoses[] = {{},
                           {3.4f, -2.3f, 0.004f},
                           {-5.7f, 1.1f, -0.003f},
                           {0.5f, 0.5f, 0.002f},
                           {7.2f, 4.8f, 0.005f},
                           {-2.6f, -6.4f, -0.005f},
                           {1.3f, 3.7f, 0.001f},
                           {-4.1f, 5.2f, 0.003f}};

// ---- images

inline AHardwareBuffer* newImage(uint32_t format, int width = kWidth, int height = kHeight) {
    AHardwareBuffer* image = nullptr;
    // EXPECT and not ASSERT, which works only in functions that return void. The caller owns the
    // image.
    EXPECT_EQ(VYNMemTrace::HardwareBuff::allocate(width, height, format, &image, kLockReadWrite, "test", 0), 0);
    return image;
}

// Ten-bit samples stand in the low bits.
template <class T>
void drawInto(const VynBufferPlanes& planes, float unit, const Scene& scene, float noise, unsigned seed) {
    std::mt19937 random(seed);
    // The distribution requires a deviation above zero, so no noise becomes a negligible one.
    std::normal_distribution<float> grain(0, std::max(noise, 1e-6f));
    const auto sample = [&](float value) {
        // The grain is added before scaling and so is equally strong in both formats. The limit is
        // 255 for a unit of 1 and 1023 for a unit of 4, where a value of 90 is stored as 360.
        return static_cast<T>(std::clamp(std::lround(unit * (value + grain(random))), 0L, std::lround(256 * unit) - 1));
    };
    for (int y = 0; y < kHeight; ++y) {
        T* luma = reinterpret_cast<T*>(planes.planes[0].data + y * planes.planes[0].rowStride);
        for (int x = 0; x < kWidth; ++x) luma[x] = sample(scene(x + 0.5f, y + 0.5f).luma);
    }
    for (int y = 0; y < kHeight / 2; ++y) {
        T* pairs = reinterpret_cast<T*>(planes.planes[1].data + y * planes.planes[1].rowStride);
        // One pair covers two by two pixels and is taken at their common corner: samples 6 and 7
        // of a row both look at x = 7, one for each chroma.
        for (int x = 0; x < kWidth; ++x) pairs[x] = sample(scene(x / 2 * 2 + 1, 2 * y + 1).chroma[x % 2]);
    }
}

inline AHardwareBuffer* draw(const Scene& scene, float noise, unsigned seed = 1, uint32_t format = kNv21) {
    AHardwareBuffer* image = newImage(format);
    const PlaneLock lock(image, kLockReadWrite);
    if (format == kP010)
        drawInto<uint16_t>(lock.planes, 4, scene, noise, seed);
    else
        drawInto<uint8_t>(lock.planes, 1, scene, noise, seed);
    return image;
}

// The samples of an image in steps of eight bits.
class Pixels {
public:
    // Holds the lock for as long as it lives, so the image must not be released before it.
    explicit Pixels(AHardwareBuffer* image) : mLock(image, kLockRead), mWords(mLock.planes.format == kP010) {}
    float luma(int x, int y) const { return at(0, x, y); }
    // x and y count pairs, so they are half the luma's coordinates.
    float chroma(int i, int x, int y) const { return at(1, 2 * x + i, y); }

private:
    float at(int plane, int x, int y) const {
        const uint8_t* row = mLock.planes.planes[plane].data + y * mLock.planes.planes[plane].rowStride;
        return mWords ? reinterpret_cast<const uint16_t*>(row)[x] / 4.f : row[x];
    }
    // Must stay ahead of mWords, which is initialised from its format.
    PlaneLock mLock;
    bool mWords;
};

// ---- measures

using SampleAt = std::function<float(int x, int y)>;
// right and bottom lie just outside the area.
struct Area {
    int left, top, right, bottom;
};
// kPlainChroma is kPlain in halved coordinates. kPattern starts 20 pixels inside the pattern, so
// that small shifts do not bring its border in.
constexpr Area kPlain{40, 40, 220, 440}, kPlainChroma{20, 20, 110, 220}, kPattern{440, 40, 600, 440};

inline float meanOf(const Area& area, const SampleAt& sample) {
    double sum = 0;
    for (int y = area.top; y < area.bottom; ++y)
        for (int x = area.left; x < area.right; ++x) sum += sample(x, y);
    return static_cast<float>(sum / ((area.right - area.left) * (area.bottom - area.top)));
}
inline float deviationOf(const Area& area, const SampleAt& sample) {
    const float mean = meanOf(area, sample);
    return std::sqrt(meanOf(area, [&](int x, int y) { return (sample(x, y) - mean) * (sample(x, y) - mean); }));
}
inline float noiseOf(const Pixels& pixels) {
    return deviationOf(kPlain, [&](int x, int y) { return pixels.luma(x, y); });
}
inline float colourNoiseOf(const Pixels& pixels) {
    return deviationOf(kPlainChroma, [&](int x, int y) { return pixels.chroma(0, x, y); });
}
// How much of the pattern is there: 1 for all of it.
inline float patternIn(const Pixels& pixels) {
    // Compares the picture with the scene's own departures from kBright. An exact copy gives 1, an
    // even area at kBright gives 0, and a pattern that is there but displaced counts for less.
    const auto pattern = [](int x, int y) { return stillScene(x + 0.5f, y + 0.5f).luma - kBright; };
    return meanOf(kPattern, [&](int x, int y) { return pattern(x, y) * (pixels.luma(x, y) - kBright); }) /
           meanOf(kPattern, [&](int x, int y) { return pattern(x, y) * pattern(x, y); });
}

// The mean course across the edge: where it is, how many pixels it takes from a tenth to nine, how far it goes beyond.
struct Edge {
    // place is in pixels to the right of edgeAt. overshoot is a share of the step from kDark to
    // kBright, so 0.05 is 3 levels.
    float place, width, overshoot;
};
inline Edge edgeOf(const Pixels& pixels) {
    constexpr int kReach = 12, kPerPixel = 4;
    std::array<float, 2 * kReach * kPerPixel> sums{}, counts{};
    for (int y = 100; y < 380; ++y) {
        for (int x = 270; x < 330; ++x) {
            // The distance from the edge in quarter pixels, moved up by the reach: a pixel centre
            // right on the edge falls into bin 48 of 96. Within these rows the edge and its reach
            // stay between columns 276 and 324, inside the loop's range.
            const float from = (x + 0.5f - edgeAt(y + 0.5f) + kReach) * kPerPixel;
            if (from < 0 || from >= sums.size()) continue;
            // Takes the scene's shading out again, so that both sides of the edge are level.
            const float unevenness = 12 * std::sin((x + 0.5f) * 0.02f) * std::sin((y + 0.5f) * 0.03f);
            sums[static_cast<int>(from)] += pixels.luma(x, y) - unevenness;
            ++counts[static_cast<int>(from)];
        }
    }
    for (size_t i = 0; i < sums.size(); ++i) sums[i] = (sums[i] / counts[i] - kDark) / (kBright - kDark);
    // Finds the first bin that reaches the level and interpolates from the one before it, hence
    // the start at 1. A bin stands for its middle, hence the half. With 0.4 in bin 47 and 0.6 in
    // bin 48, the level 0.5 is at 48 - 0.5 + 0.5 = 48, which is 0 pixels from the edge.
    const auto crossing = [&](float level) {
        size_t i = 1;
        while (i < sums.size() - 1 && sums[i] < level) ++i;
        return (i - (sums[i] - level) / (sums[i] - sums[i - 1]) + 0.5f) / kPerPixel - kReach;
    };
    return {crossing(0.5f), crossing(0.9f) - crossing(0.1f), *std::max_element(sums.begin(), sums.end()) - 1};
}

}  // namespace scene
