#pragma once

#include <cstdint>

namespace android {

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
using android::PixelLayout;
using android::pixelLayout;
