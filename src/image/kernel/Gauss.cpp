#include "image/kernel/Gauss.h"

#include "image/kernel/CopyRect.h"
#include "image/kernel/JovStatus.h"
#include "image/kernel/VectorTypes.h"

#include <pictral/VYNCoreLog.h>

#include <algorithm>
#include <cmath>
#include <vector>

namespace jov {
namespace {

constexpr int kTaps = 25, kBorder = kTaps / 2;
constexpr int kBlock = 64;  // outputs side by side: each keeps its own order of addition and the loop stays vector code

// A plane of interleaved 8-bit channels; stride in bytes.
struct Plane {
    uint8_t* data;
    int width, height, channels;
    ptrdiff_t stride;

    ptrdiff_t rowBytes() const { return ptrdiff_t(width) * channels; }
};

// The position inside of an axis that a border position shows; the edge itself is not repeated.
int reflected(int i, int size) {
    while (i < 0 || i >= size) i = i < 0 ? -i : 2 * (size - 1) - i;
    return i;
}

// Writes out from in, which may be the same plane. sum(rows, channels, x, sums) fills kBlock sums from x on, where rows
// are those under the kernel, converted to Sample; toByte makes the output of one sum.
template <class Sample, class Total, class Sum, class ToByte>
void filter(const Plane& in, const Plane& out, Sum&& sum, ToByte&& toByte) {
    const ptrdiff_t size = in.rowBytes();
    std::vector<uint8_t> copy(size * in.height);
    copyRect(in.data, copy.data(), size, in.height, in.stride, size);

    // The rows under the kernel with their borders, and room for a whole last block.
    std::vector<Sample> rows[kTaps];
    for (auto& row : rows) row.resize(size + 2 * kBorder * in.channels + kBlock);
    auto fill = [&](int y) {
        const uint8_t* from = &copy[reflected(y, in.height) * size];
        Sample* to = rows[(y + kBorder) % kTaps].data();
        for (int x = -kBorder; x < in.width + kBorder; ++x)
            for (int c = 0; c < in.channels; ++c) *to++ = from[reflected(x, in.width) * ptrdiff_t(in.channels) + c];
    };
    for (int y = -kBorder; y < kBorder; ++y) fill(y);

    for (int y = 0; y < in.height; ++y) {
        fill(y + kBorder);
        const Sample* under[kTaps];
        for (int k = 0; k < kTaps; ++k) under[k] = rows[(y + k) % kTaps].data();
        uint8_t* to = out.data + y * out.stride;
        for (ptrdiff_t x = 0; x < size; x += kBlock) {
            Total sums[kBlock] = {};
            sum(under, in.channels, x, sums);
            std::transform(sums, sums + std::min<ptrdiff_t>(kBlock, size - x), to + x, toByte);
        }
    }
}

struct Kernel {
    explicit Kernel(double sigma) {
        // Below 0.01 only the centre counts anyway, and the square would vanish.
        const double s = sigma > 0 ? std::max(sigma, 0.01) : 4.1;
        for (int k = 0; k < kTaps; ++k)
            for (int l = 0; l < kTaps; ++l) {
                const double a = -0.5 / (s * s) * ((k - kBorder) * (k - kBorder));
                const double b = 0.5 / (s * s) * ((l - kBorder) * (l - kBorder));
                const double weight = std::exp(a - b);
                total += weight;
                weights[k][l] = float(weight);
            }
    }

    float weights[kTaps][kTaps];
    double total = 0;  // of the weights before they became floats
};

PICTRAL_WIDER void addFloats(const float (*weights)[kTaps], const float* const* rows, int channels, ptrdiff_t x,
                             float* sums) {
    float own[kBlock] = {};  // stays in registers
    for (int k = 0; k < kTaps; ++k)
        for (int l = 0; l < kTaps; ++l)
            for (int i = 0; i < kBlock; ++i) own[i] += weights[k][l] * rows[k][x + l * channels + i];
    std::copy_n(own, kBlock, sums);
}

// 32 bits hold the sum of one kernel row: 25 x 65536 x 255.
PICTRAL_WIDER void addWords(const uint32_t (*weights)[kTaps], const uint32_t* const* rows, int channels, ptrdiff_t x,
                            uint64_t* sums) {
    for (int k = 0; k < kTaps; ++k) {
        uint32_t row[kBlock] = {};
        for (int l = 0; l < kTaps; ++l)
            for (int i = 0; i < kBlock; ++i) row[i] += weights[k][l] * rows[k][x + l * channels + i];
        for (int i = 0; i < kBlock; ++i) sums[i] += row[i];
    }
}

void filterFloat(const Plane& in, const Plane& out, const Kernel& kernel) {
    const float normal = float(1 / kernel.total);
    float weights[kTaps][kTaps];
    double total = 0;
    for (int k = 0; k < kTaps; ++k)
        for (int l = 0; l < kTaps; ++l) total += weights[k][l] = kernel.weights[k][l] * normal;

    auto sum = [&weights](auto... where) { addFloats(weights, where...); };
    auto toByte = [scale = 1 / total](float value) { return uint8_t(std::min(std::round(value * scale), 255.0)); };
    filter<float, float>(in, out, sum, toByte);
}

void filterFixed(const Plane& in, const Plane& out, const Kernel& kernel) {
    uint32_t weights[kTaps][kTaps];
    uint64_t total = 0;
    for (int k = 0; k < kTaps; ++k)
        for (int l = 0; l < kTaps; ++l)
            total += weights[k][l] = uint32_t(std::floor(kernel.weights[k][l] * 65536.0 + 0.5));

    auto sum = [&weights](auto... where) { addWords(weights, where...); };
    auto toByte = [total](uint64_t value) { return uint8_t(std::min<uint64_t>((value + total / 2) / total, 255)); };
    filter<uint32_t, uint64_t>(in, out, sum, toByte);
}

// A plane of a record; a stride of 0 means packed rows.
Plane planeOf(const android::VynBufferPlane& plane, int width, int height, int channels) {
    const ptrdiff_t stride = int32_t(plane.rowStride);
    return {plane.data, width, height, channels, stride ? stride : ptrdiff_t(width) * channels};
}

bool valid(const Plane& plane) { return plane.data && plane.stride >= plane.rowBytes(); }

}  // namespace

int gaussFilter(const android::VynBufferPlanes& in, const android::VynBufferPlanes& out, double sigma) {
    if (in.format != out.format || in.width != out.width || in.height != out.height) {
        VYN_LOG_AS(ERROR, LOGIC, "jovGaussFilterProcess",
                   "input and output buffer format and size should be identical!");
        return -1;
    }
    const bool rgb = in.format == 3;
    if (!rgb && in.format != 17 && in.format != 35) {
        VYN_LOG_AS(ERROR, LOGIC, "jovGaussFilterProcess", "format %d not supported!", in.format);
        return -1;
    }
    if (!rgb) VYN_LOG_AS(INFO, LOGIC, "jovGaussFilterProcess", "neon implement");

    const int width = in.width, height = in.height;
    if (width < kTaps || height < kTaps) return InvalidArgument;
    const Kernel kernel(sigma);
    if (rgb) {
        const Plane from = planeOf(in.planes[0], width, height, 3), to = planeOf(out.planes[0], width, height, 3);
        if (!valid(from) || !valid(to)) return InvalidArgument;
        filterFixed(from, to, kernel);
        return Ok;
    }
    const Plane luma = planeOf(in.planes[0], width, height, 1), outLuma = planeOf(out.planes[0], width, height, 1);
    const Plane chroma = planeOf(in.planes[1], width / 2, height / 2, 2);
    const Plane outChroma = planeOf(out.planes[1], width / 2, height / 2, 2);
    if (!valid(luma) || !valid(chroma) || !valid(outLuma) || !valid(outChroma)) return InvalidArgument;
    filterFloat(luma, outLuma, kernel);
    filterFloat(chroma, outChroma, kernel);
    return Ok;
}

}  // namespace jov
