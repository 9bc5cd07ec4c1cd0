#pragma once

#include <cstddef>
#include <cstdint>
#include <random>
#include <vector>

// Random samples, every fourth at the top of its range, in a block of exactly this size: the address sanitiser sees
// every read beside it.
template <class Sample = uint8_t>
std::vector<Sample> randomPixels(size_t count, unsigned seed = 1) {
    std::mt19937 random(seed);
    std::vector<Sample> pixels(count);
    for (Sample& pixel : pixels) pixel = random() % 4 ? Sample(random()) : Sample(~0u);
    return pixels;
}
