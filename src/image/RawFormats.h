#pragma once

#include <cstdint>

namespace android {

// Pixel formats of the single-plane images. Both 16-bit ones are samples in words of two bytes.
constexpr uint32_t kRaw16 = 32, kRaw10 = 37, kY16 = 0x20363159;

constexpr bool isSixteenBitPlane(uint32_t format) { return format == kRaw16 || format == kY16; }

constexpr uint64_t kImageUsage = 0x20003;  // read often by the processor, written by the camera

}  // namespace android
