#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace dng {

// Samples of 16 bits, the components of a pixel beside each other. The neighbours of a mosaic are two components, since
// those behind the same filter resemble each other.
struct Samples {
    const uint16_t* first;
    size_t stride;  // samples from row to row
    int width, height, components;
};

// A JPEG that gives back every sample as it is.
std::vector<uint8_t> encodeLossless(const Samples& samples);

}  // namespace dng
