/*
 * Fills the tables from signal to light for SDR and HLG, and turns light on the screen back into a
 * packed HLG signal.
 */
#include "ultrahdr/Light.h"

namespace uhdr {
namespace {

// The constants of the HLG curve, whose lower part is a square root.
constexpr double kA = 0.17883277, kB = 1 - 4 * kA;
// Computed at start-up, so it has to stand before kLightOfHlg, whose table uses it.
const double kC = 0.5 - kA * std::log(4 * kA);

}  // namespace

const Curve<float, 1023> kLightOfSdr{
    [](double signal) { return signal <= 0.04045 ? signal / 12.92 : std::pow((signal + 0.055) / 1.055, 2.4); }};
const Curve<float, 1023> kLightOfHlg{
    [](double signal) { return signal <= 0.5 ? signal * signal / 3 : (std::exp((signal - kC) / kA) + kB) / 12; }};

double HlgSignal::codeOf(double root) {
    const double light = root * root;
    const double signal = light <= 1. / 12 ? std::sqrt(3.) * root : kA * std::log(12 * light - kB) + kC;
    return 1023 * signal + 0.5;
}

uint32_t HlgSignal::operator()(const Rgb& shown) const {
    // A negative luminance has no real root; the table reads that as 0.
    const float toScene = mSceneByScreen(std::sqrt(luminance(shown) / kPeak)) / kPeak;
    const auto code = [&](float light) -> uint32_t { return mCode(std::sqrt(std::max(light, 0.f) * toScene)); };
    return code(shown.red) | code(shown.green) << 10 | code(shown.blue) << 20 | 3u << 30;
}

}  // namespace uhdr
