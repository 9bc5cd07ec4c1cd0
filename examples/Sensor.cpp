#include "Sensor.h"

#include <pictral/VynBuffer.h>

#include <algorithm>
#include <array>
#include <cmath>

namespace {

constexpr uint32_t kRaw16 = 32;
constexpr uint64_t kCameraUsage = 0x33;
constexpr int kColours[2][2] = {{0, 1}, {1, 2}};

// Of a picture's samples: what they look like on a screen as light, 1 for white.
std::array<float, 65'536> lightOfSamples() {
    std::array<float, 65'536> light;
    for (size_t i = 0; i < light.size(); ++i) {
        const float screen = static_cast<float>(i) / (255 * Picture::kUnit);
        light[i] = screen <= 0.04045f ? screen / 12.92f : std::pow((screen + 0.055f) / 1.055f, 2.4f);
    }
    return light;
}

// What a filter, which has the colours of sRGB, sees of those of Display P3.
constexpr float kFromDisplayP3[3][3] = {{1.2249f, -0.2249f, 0}, {-0.0421f, 1.0421f, 0}, {-0.0196f, -0.0786f, 1.0983f}};

// Light comes in portions, so there is more noise where there is more of it. Always the same for a pixel.
float grainAt(uint32_t x, uint32_t y, float light) {
    uint32_t hash = x * 0x9E3779B1u ^ y * 0x85EBCA77u;
    hash = (hash ^ hash >> 15) * 0x2C1B3C6Du;
    hash ^= hash >> 13;
    const float one = static_cast<float>(hash & 0xFFFF) / 0xFFFF, other = static_cast<float>(hash >> 16) / 0xFFFF;
    return (one + other - 1) * 0.03f * std::sqrt(light + 0.002f);
}

}  // namespace

AHardwareBuffer* exposeSensor(const Picture& picture, bool isInDisplayP3) {
    const int width = picture.width / 2 * 2, height = picture.height / 2 * 2;
    AHardwareBuffer* frame = nullptr;
    if (camVynBufferAllocate(width, height, kRaw16, &frame, kCameraUsage, nullptr) != 0) return nullptr;
    const PlaneLock lock(frame, kLockReadWrite);
    const VynBufferPlane& plane = lock.planes.planes[0];
    const auto lights = lightOfSamples();
    forEachRow(height, [&](int y) {
        auto* const row = reinterpret_cast<uint16_t*>(plane.data + size_t(y) * plane.rowStride);
        for (int x = 0; x < width; ++x) {
            const int colour = kColours[y % 2][x % 2];
            const uint16_t* const samples = picture.at(x, y);
            float light = lights[samples[colour]];
            if (isInDisplayP3) {
                const float* const part = kFromDisplayP3[colour];
                light = part[0] * lights[samples[0]] + part[1] * lights[samples[1]] + part[2] * lights[samples[2]];
            }
            light = std::max(0.f, light) * kSensorNeutral[colour] / kSensorNeutral[1];
            const float sample = kSensorBlack + (light + grainAt(x, y, light)) * (kSensorWhite - kSensorBlack);
            row[x] = static_cast<uint16_t>(std::clamp(sample + 0.5f, 0.f, float(kSensorWhite)));
        }
    });
    return frame;
}
