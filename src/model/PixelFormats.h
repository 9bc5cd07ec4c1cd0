#pragma once

#include <cstdint>

namespace android {

// The usual formats of images in hardware buffers. The chip maker has a number of its own for P010.
constexpr uint32_t kNv21 = 17, kRaw16 = 32, kBlob = 33, kNv12 = 35, kRaw10 = 37, kP010 = 54, kVendorP010 = 0x7FA30C0A,
                   kY8 = 0x20203859, kY16 = 0x20363159, kYv12 = 0x32315659;

constexpr bool is10Bit(uint32_t format) { return format == kP010 || format == kVendorP010; }
// One plane of samples in words of two bytes.
constexpr bool isSixteenBitPlane(uint32_t format) { return format == kRaw16 || format == kY16; }

constexpr uint64_t kImageUsage = 0x20003;  // read often by the processor, written by the camera

enum class Chroma : uint8_t { None, Pairs, Planes };  // Pairs: one plane of alternating samples

// How the pixels of a format stand in a hardware buffer.
struct PixelLayout {
    uint32_t format;
    const char* name;
    uint8_t sampleBytes;  // of luma, or of the whole pixel; 1 also where the platform counts its stride in bytes
    Chroma chroma;
    bool padded = true;  // false: rows are as long as the image is wide
};

// One byte a pixel in one plane, named "UNKNOWN", for formats that are not in the table.
const PixelLayout& pixelLayout(uint32_t format);

}  // namespace android
using android::Chroma;
using android::is10Bit;
using android::isSixteenBitPlane;
using android::kBlob;
using android::kImageUsage;
using android::kNv12;
using android::kNv21;
using android::kP010;
using android::kRaw10;
using android::kRaw16;
using android::kVendorP010;
using android::kY16;
using android::kY8;
using android::kYv12;
using android::PixelLayout;
using android::pixelLayout;
