#pragma once

#include "algos/Plane.h"

#include <array>

namespace algos {

// The noise of a picture, which depends on the brightness: its variance at any sample value.
class Noise {
public:
    explicit Noise(const Plane& plane);  // measured where the picture is plain
    float variance(float brightness) const;

private:
    static constexpr int kShades = 16;
    std::array<float, kShades> mVariance{};
    float mShadesPerSample;
};

// A value for each shade, some of them unknown (negative): those take that of the nearest shade.
void fillGaps(float* values, int count);

// The value at a place between the middles of the shades.
template <class T>
float atShade(const T& values, float shade) {
    const float place = shade - 0.5f;
    if (place <= 0) return values[0];
    const int below = static_cast<int>(place);
    if (below >= static_cast<int>(std::size(values)) - 1) return values[std::size(values) - 1];
    return values[below] + (values[below + 1] - values[below]) * (place - below);
}

}  // namespace algos
