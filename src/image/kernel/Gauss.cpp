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

// A blur in two passes, across and down, is hardly any work, but rounds otherwise. It decides about every byte that can
// only be one: few means lie so near to the middle between two numbers that the prescribed sum could fall on the other
// side.
struct Estimate {
    float line[kTaps];  // the weights of one direction
    float doubt;        // how far both sums can be apart
};

// The rows are longer than the image by a whole block.
PICTRAL_WIDER void blurAcross(const float* __restrict line, const float* __restrict row, int channels, ptrdiff_t size,
                              float* __restrict out) {
    for (ptrdiff_t x = 0; x < size; x += kBlock) {
        float own[kBlock];  // stays in registers
        for (int i = 0; i < kBlock; ++i) own[i] = line[kBorder] * row[x + kBorder * channels + i];
        for (int k = 0; k < kBorder; ++k)
            for (int i = 0; i < kBlock; ++i)
                own[i] += line[k] * (row[x + k * channels + i] + row[x + (kTaps - 1 - k) * channels + i]);
        std::copy_n(own, kBlock, out + x);
    }
}

PICTRAL_WIDER void blurDown(const Estimate& estimate, const float* const* rows, ptrdiff_t size,
                            uint8_t* __restrict bytes, uint8_t* __restrict doubts) {
    const Estimate own = estimate;
    const float* row[kTaps];
    for (int k = 0; k < kTaps; ++k) row[k] = rows[k];
    for (ptrdiff_t x = 0; x < size; ++x) {
        float sum = own.line[kBorder] * row[kBorder][x] + 0.5f;
        for (int k = 0; k < kBorder; ++k) sum += own.line[k] * (row[k][x] + row[kTaps - 1 - k][x]);
        const int whole = int(sum);
        const float rest = sum - whole;
        bytes[x] = whole;
        doubts[x] = (rest < own.doubt) | (rest > 1 - own.doubt);
    }
}

// The prescribed sum of the pixels under the kernel, for kBlock outputs side by side. Each keeps its order of addition.
PICTRAL_WIDER void addBlock(const float (*weights)[kTaps], const float* const* rows, int channels, ptrdiff_t x,
                            float* sums) {
    float own[kBlock] = {};
    for (int k = 0; k < kTaps; ++k)
        for (int l = 0; l < kTaps; ++l)
            for (int i = 0; i < kBlock; ++i) own[i] += weights[k][l] * rows[k][x + l * channels + i];
    std::copy_n(own, kBlock, sums);
}
PICTRAL_WIDER void addBlock(const double (*weights)[kTaps], const float* const* rows, int channels, ptrdiff_t x,
                            double* sums) {
    double own[kBlock] = {};
    for (int k = 0; k < kTaps; ++k)
        for (int l = 0; l < kTaps; ++l)
            for (int i = 0; i < kBlock; ++i) own[i] += weights[k][l] * rows[k][x + l * channels + i];
    std::copy_n(own, kBlock, sums);
}

// The same for some outputs anywhere in the row: a processor adds for several at a time.
constexpr int kSome = 8;
template <class Number>
void addSome(const Number (*weights)[kTaps], const float* const* rows, int channels, const ptrdiff_t* places,
             Number* sums) {
    Number own[kSome] = {};
    for (int k = 0; k < kTaps; ++k) {
        const float* from[kSome];
        for (int i = 0; i < kSome; ++i) from[i] = rows[k] + places[i];
        for (int l = 0; l < kTaps; ++l)
            for (int i = 0; i < kSome; ++i) own[i] += weights[k][l] * from[i][l * channels];
    }
    std::copy_n(own, kSome, sums);
}

// The rows of a plane that lie under the kernel, with their borders, and what blurAcross makes of them.
class Rows {
public:
    Rows(const Plane& plane, const Estimate& estimate)
        : mPlane(plane), mEstimate(estimate), mSize(plane.rowBytes()), mCopy(mSize * plane.height) {
        copyRect(plane.data, mCopy.data(), mSize, plane.height, plane.stride, mSize);
        for (auto& row : mRows) row.resize(mSize + 2 * kBorder * plane.channels + kBlock);  // room for a last block
        for (auto& row : mBlurred) row.resize(mSize + kBlock);
        for (int y = -kBorder; y < kBorder; ++y) fill(y);
    }

    // For each row of the plane, from the first one on.
    void moveTo(int y) {
        fill(y + kBorder);
        for (int k = 0; k < kTaps; ++k) {
            plain[k] = mRows[(y + k) % kTaps].data();
            blurred[k] = mBlurred[(y + k) % kTaps].data();
        }
    }

    const float *plain[kTaps], *blurred[kTaps];

private:
    void fill(int y) {
        const uint8_t* const from = &mCopy[reflected(y, mPlane.height) * mSize];
        float* const row = mRows[(y + kBorder) % kTaps].data();
        float* const first = row + kBorder * mPlane.channels;
        std::copy_n(from, mSize, first);
        for (int i = 1; i <= kBorder; ++i)
            for (const int x : {-i, mPlane.width - 1 + i})
                std::copy_n(from + reflected(x, mPlane.width) * mPlane.channels, mPlane.channels,
                            first + x * mPlane.channels);
        blurAcross(mEstimate.line, row, mPlane.channels, mSize, mBlurred[(y + kBorder) % kTaps].data());
    }

    const Plane mPlane;
    const Estimate& mEstimate;
    const ptrdiff_t mSize;
    std::vector<uint8_t> mCopy;
    std::vector<float> mRows[kTaps], mBlurred[kTaps];
};

// Writes the bytes that are in doubt: side by side where there are many, else some at a time.
template <class Number, class ToByte>
void decide(const uint8_t* doubts, ptrdiff_t size, const Number (*weights)[kTaps], const Rows& rows, int channels,
            const ToByte& toByte, uint8_t* bytes) {
    Number sums[kBlock];
    ptrdiff_t places[kSome] = {};
    int some = 0;
    const auto decideSome = [&] {
        addSome(weights, rows.plain, channels, places, sums);
        for (; some > 0; --some) bytes[places[some - 1]] = toByte(sums[some - 1]);
    };
    for (ptrdiff_t x = 0; x < size; x += kBlock) {
        const ptrdiff_t end = std::min(x + kBlock, size);
        const auto count = std::count(doubts + x, doubts + end, 1);
        if (count > kSome) {
            addBlock(weights, rows.plain, channels, x, sums);
            std::transform(sums, sums + (end - x), bytes + x, toByte);
            continue;
        }
        for (ptrdiff_t i = x; count > 0 && i < end; ++i) {
            if (!doubts[i]) continue;
            places[some++] = i;
            if (some == kSome) decideSome();
        }
    }
    if (some > 0) decideSome();
}

// Writes out from in, which may be the same plane. toByte makes the output of one sum.
template <class Number, class ToByte>
void filter(const Plane& in, const Plane& out, const Estimate& estimate, const Number (*weights)[kTaps],
            const ToByte& toByte) {
    const ptrdiff_t size = in.rowBytes();
    Rows rows(in, estimate);
    std::vector<uint8_t> doubts(size);
    for (int y = 0; y < in.height; ++y) {
        uint8_t* const bytes = out.data + y * out.stride;
        rows.moveTo(y);
        blurDown(estimate, rows.blurred, size, bytes, doubts.data());
        decide(doubts.data(), size, weights, rows, in.channels, toByte, bytes);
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
                rows[k] += weight;
                weights[k][l] = float(weight);
            }
    }

    // error: how far the prescribed sum can be from the exact mean.
    Estimate estimate(double error) const {
        constexpr double ownError = 255 * 64 * 0x1p-24;  // both passes round less than 64 times
        Estimate estimate;
        for (int k = 0; k < kTaps; ++k) estimate.line[k] = float(rows[k] / total);
        estimate.doubt = float(error + ownError);
        return estimate;
    }

    float weights[kTaps][kTaps];
    double total = 0, rows[kTaps] = {};  // of the weights before they became floats
};

void filterFloat(const Plane& in, const Plane& out, const Kernel& kernel) {
    const float normal = float(1 / kernel.total);
    float weights[kTaps][kTaps];
    double total = 0, error = 0;
    for (int k = 0; k < kTaps; ++k)
        for (int l = 0; l < kTaps; ++l) {
            total += weights[k][l] = kernel.weights[k][l] * normal;
            const auto most = float(255.01 * total);
            error += (std::nextafter(most, 512.0f) - most) / 2;  // of the sum so far
        }
    auto toByte = [scale = 1 / total](float value) { return uint8_t(std::min(std::round(value * scale), 255.0)); };
    filter(in, out, kernel.estimate(error), weights, toByte);
}

void filterFixed(const Plane& in, const Plane& out, const Kernel& kernel) {
    double weights[kTaps][kTaps];  // whole numbers, and so are their sums
    uint64_t total = 0;
    double errors = 0, error = 0;  // of the weights: their sizes and their sum
    for (int k = 0; k < kTaps; ++k)
        for (int l = 0; l < kTaps; ++l) {
            const double exact = kernel.weights[k][l] * 65536.0;
            total += uint64_t(weights[k][l] = std::floor(exact + 0.5));
            errors += std::fabs(weights[k][l] - exact);
            error += weights[k][l] - exact;
        }
    auto toByte = [total](double value) {
        return uint8_t(std::min<uint64_t>((uint64_t(value) + total / 2) / total, 255));
    };
    filter(in, out, kernel.estimate(127.5 * (errors + std::fabs(error)) / total), weights, toByte);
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
