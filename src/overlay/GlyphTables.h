#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace android {

// The characters 32 to 126 as bits, 1 is ink, the lowest bit of a byte first. Upright tables hold a character's rows from
// top to bottom. Turned ones, for text that runs up the picture, hold its columns from right to left.
template <int width, int height>
using GlyphTable = std::array<uint8_t, size_t{95} * width * height / 8>;

extern const GlyphTable<24, 48> ASCII_24x48Hori;
extern const GlyphTable<24, 40> ASCII_24x40Hori;
extern const GlyphTable<12, 24> ASCII_12x24Hori;
extern const GlyphTable<12, 24> ASCII_12x24;  // turned
extern const GlyphTable<20, 40> ASCII_20x40;  // turned

}  // namespace android
