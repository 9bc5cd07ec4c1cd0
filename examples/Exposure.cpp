/*
 * Turns a picture into a camera frame with its own scale, shift, turn, light and noise. The work
 * is split into pairs of rows over several threads. Each pixel is looked up in the picture,
 * brightened, perhaps grained, and clipped; luma is written for each one and chroma once for each
 * block of 2 x 2. A pair writes only its own rows and seeds its own grain, so the result does not
 * depend on how the threads share the work.
 */
#include "Picture.h"

#include <pictral/Strips.h>
#include <pictral/VynBuffer.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <random>
#include <thread>

namespace {

constexpr uint32_t kNv21 = 17;
constexpr uint64_t kCameraUsage = 0x20003;  // the processor reads it often, the camera writes it

using Colour = std::array<float, 3>;

// Between the four pixels around a place.
Colour sample(const Picture& picture, float x, float y) {
    // Pixel centres lie at halves, so x = 0.5 is exactly pixel 0. Places outside get the colour of
    // the edge.
    x = std::clamp(x - 0.5f, 0.f, picture.width - 1.f);
    y = std::clamp(y - 0.5f, 0.f, picture.height - 1.f);
    // With a width of 100, x ends at 99 and left at 98, so the right neighbour exists and has full
    // weight. The picture needs at least 2 x 2 pixels.
    const int left = std::min(static_cast<int>(x), picture.width - 2),
              top = std::min(static_cast<int>(y), picture.height - 2);
    const uint16_t *above = picture.at(left, top), *below = picture.at(left, top + 1);
    Colour colour;
    for (int i = 0; i < 3; ++i)
        colour[i] = std::lerp(std::lerp(float(above[i]), float(above[i + 3]), x - left),
                              std::lerp(float(below[i]), float(below[i + 3]), x - left), y - top) /
                    Picture::kUnit;
    return colour;
}

// The noise of a sensor in dim light, which grows with the light.
class Grain {
public:
    Grain(uint32_t frame, uint32_t row) : mState((frame << 16) + row) {}
    void addTo(Colour& colour) {
        for (float& value : colour) {
            // The low bits of such a generator repeat soon, so the upper 16 choose the entry. The
            // deviation is about 4.5 for black and 15 for a value of 205.
            mState = mState * 1664525 + 1013904223;
            value += std::sqrt(20 + value) * kTable[mState >> 16];
        }
    }

private:
    static inline const std::vector<float> kTable = [] {
        std::vector<float> values(1 << 16);
        std::mt19937 random;
        std::normal_distribution<float> normal;
        std::generate(values.begin(), values.end(), [&] { return normal(random); });
        return values;
    }();
    uint32_t mState;
};

uint8_t toByte(float value) { return static_cast<uint8_t>(std::clamp(value + 0.5f, 0.f, 255.f)); }

}  // namespace

void forEachRow(int rows, const std::function<void(int row)>& function) {
    inStrips(rows, std::thread::hardware_concurrency(), [&](int begin, int end) {
        for (int row = begin; row < end; ++row) function(row);
    });
}

AHardwareBuffer* expose(const Picture& picture, const Exposure& exposure) {
    // Rounded down to even numbers, as chroma covers blocks of 2 x 2: 4001 becomes 4000.
    const int width = static_cast<int>(picture.width / exposure.scale) / 2 * 2;
    const int height = static_cast<int>(picture.height / exposure.scale) / 2 * 2;
    AHardwareBuffer* frame = nullptr;
    if (camVynBufferAllocate(width, height, kNv21, &frame, kCameraUsage, nullptr) != 0) return nullptr;
    const PlaneLock lock(frame, kLockReadWrite);
    const VynBufferPlane &luma = lock.planes.planes[0], &chroma = lock.planes.planes[1];

    const float cosine = std::cos(exposure.turn), sine = std::sin(exposure.turn);
    // The values are gamma coded, so twice the light multiplies them by only 1.37.
    const float brightness = std::pow(exposure.light, 1 / 2.2f);
    const auto colourAt = [&](int column, int row) {
        // The turn is about the middle of the frame, and the shift counts in its pixels because
        // the scale comes last. At scale 2 without both, column 0 lands on x = 1, halfway between
        // pixels 0 and 1.
        const float x = column + 0.5f - width / 2.f, y = row + 0.5f - height / 2.f;
        return sample(picture, exposure.scale * (width / 2.f + exposure.x + cosine * x - sine * y),
                      exposure.scale * (height / 2.f + exposure.y + sine * x + cosine * y));
    };
    forEachRow(height / 2, [&](int pair) {
        Grain grain(exposure.noise, pair);
        uint8_t* colours = chroma.data + size_t(pair) * chroma.rowStride;
        for (int x = 0; x < width; x += 2) {
            float red = 0, blue = 0;
            for (int i = 0; i < 4; ++i) {
                const int column = x + i % 2, row = 2 * pair + i / 2;
                Colour colour = colourAt(column, row);
                for (float& value : colour) value *= brightness;
                if (exposure.noise) grain.addTo(colour);
                for (float& value : colour) value = std::min(value, 255.f);
                const float light = 0.299f * colour[0] + 0.587f * colour[1] + 0.114f * colour[2];
                luma.data[size_t(row) * luma.rowStride + column] = toByte(light);
                red += (colour[0] - light) / 4;
                blue += (colour[2] - light) / 4;
            }
            // NV21 has Cr before Cb. Pure red gives 128 + 178.8 / 1.402 = 255.5, which toByte
            // holds at 255.
            colours[x] = toByte(128 + red / 1.402f);
            colours[x + 1] = toByte(128 + blue / 1.772f);
        }
    });
    return frame;
}
