#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstddef>
#include <cstdint>

namespace uhdr {

// What a screen shows for the full 10-bit signal, as a multiple of the SDR white: 1000 and 203 candela per square
// metre.
constexpr float kPeak = 1000.f / 203;

struct Rgb {
    float red, green, blue;
};
constexpr float luminance(const Rgb& light) {
    return 0.229f * light.red + 0.6917f * light.green + 0.0793f * light.blue;
}

// Full-range samples: luma from 0 to 1, chroma from -0.5 to 0.5.
inline Rgb colourOf(float luma, float cb, float cr) {
    return {luma + 1.402f * cr, luma - 0.344136f * cb - 0.714136f * cr, luma + 1.772f * cb};
}

// A function from 0 to 1, read where its arguments stand; what is no number counts as 0.
template <class Value, size_t kSteps>
struct Curve {
    std::array<Value, kSteps + 1> values;

    template <class Function>
    explicit Curve(const Function& function) {
        for (size_t i = 0; i <= kSteps; ++i) values[i] = static_cast<Value>(function(static_cast<double>(i) / kSteps));
    }
    Value operator()(float x) const {
        const float inside = x > 0 ? std::min(x, 1.f) : 0;
        return values[static_cast<int>(inside * kSteps + 0.5f)];
    }
};

// The light of a signal. That of the 10-bit signal is the scene's: the screen's has the power 1.2 of its luminance.
extern const Curve<float, 1023> kLightOfSdr, kLightOfHlg;
constexpr float kScreenGamma = 1.2f;

// The 10-bit signal for the light on the screen, which is 1 for the SDR white.
class HlgSignal {
public:
    uint32_t operator()(const Rgb& shown) const;  // red lowest, opaque

private:
    // Both by the square root of the light, which spreads what is dark.
    Curve<float, 4095> mSceneByScreen{
        [](double root) { return std::pow(std::max(root, 1e-3), 2 * (1 / kScreenGamma - 1.)); }};
    Curve<uint16_t, 4095> mCode{codeOf};

    static double codeOf(double root);
};

}  // namespace uhdr
