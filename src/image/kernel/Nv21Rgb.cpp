#include "image/kernel/Nv21Rgb.h"

#include "image/kernel/CopyRect.h"
#include "image/kernel/JovStatus.h"
#include "image/kernel/VectorTypes.h"

#include <pictral/VYNCoreLog.h>

#include <algorithm>
#include <cmath>
#include <vector>

namespace jov {
namespace {

// Where an output position lies between two source positions: weight is the second one's share.
struct Position {
    Position(int i, int srcSize, int dstSize) {
        const float place = float(srcSize) / float(dstSize) * (float(i) + 0.5f) - 0.5f;
        const float floor = std::floor(place);
        first = std::clamp(int(floor), 0, srcSize - 1);
        second = std::clamp(int(floor) + 1, 0, srcSize - 1);
        weight = place - floor;
    }

    int first, second;
    float weight;
};

// The output's columns: byte offsets of the two samples in a row, and the second one's share. Like the rows of values
// they have room for a whole last vector.
struct Columns {
    explicit Columns(size_t room) : first(room), second(room), weight(room) {}

    std::vector<int> first, second;
    std::vector<float> weight;
};

// One row of a channel at the output's columns, between two source rows.
void resampleRow(const uint8_t* upper, const uint8_t* lower, const Columns& columns, float weight, float* values) {
    auto samples = [](const uint8_t* row, const int* at) {
        return __builtin_convertvector(S32x4{row[at[0]], row[at[1]], row[at[2]], row[at[3]]}, F32x4);
    };
    for (size_t x = 0; x + 4 <= columns.weight.size(); x += 4) {
        const int *first = &columns.first[x], *second = &columns.second[x];
        const auto share = load<F32x4>(&columns.weight[x]);
        // The order of these operations decides about the last bit.
        store(values + x,
              F32x4((1 - share) * samples(upper, first) * (1 - weight) + share * samples(upper, second) * (1 - weight) +
                    (1 - share) * samples(lower, first) * weight + share * samples(lower, second) * weight));
    }
}

U32x4 toBytes(F32x4 values) {
    const F32x4 lowest = {}, highest = lowest + 255;
    values += 0.5f;
    values = values < lowest ? lowest : values > highest ? highest : values;
    return U32x4(__builtin_convertvector(values, S32x4));
}

// Writes size pixels. The rows of values have room for a whole last vector.
void writeRow(const float* luma, const float* red, const float* blue, ptrdiff_t size, uint8_t* rgb) {
    for (ptrdiff_t x = 0; x < size; x += 4) {
        const F32x4 y = load<F32x4>(luma + x), v = load<F32x4>(red + x) - 128, u = load<F32x4>(blue + x) - 128;
        const U32x4 pixels = toBytes(y + 1.370705f * v) | toBytes(y - 0.698001f * v - 0.337633f * u) << 8 |
                             toBytes(y + 1.732446f * u) << 16;
        const U8x16 bytes = __builtin_shufflevector(U8x16(pixels), U8x16(pixels), 0, 1, 2, 4, 5, 6, 8, 9, 10, 12, 13,
                                                    14, -1, -1, -1, -1);
        if (x + 4 <= size)
            std::memcpy(rgb + 3 * x, &bytes, 12);
        else
            std::memcpy(rgb + 3 * x, &bytes, 3 * (size - x));
    }
}

}  // namespace

int nv21ToRgb(const android::VynBufferPlanes& in, const android::VynBufferPlanes& out) {
    if (out.format != 3 || in.format != 17) {
        VYN_LOG_AS(ERROR, LOGIC, "jovNV21Resize2RGB", "the input %d or output %d buffer format not expected!",
                   in.format, out.format);
        return -1;
    }
    const int srcWidth = in.width, srcHeight = in.height, width = out.width, height = out.height;
    const uint8_t *luma = in.planes[0].data, *chroma = in.planes[1].data;
    uint8_t* rgb = out.planes[0].data;
    if (!luma || !chroma || !rgb || srcWidth < 1 || srcHeight < 1 || width < 0 || height < 0) return InvalidArgument;
    if (srcWidth % 2 || srcHeight % 2) return Unsupported;

    ptrdiff_t lumaStride = int32_t(in.planes[0].rowStride), chromaStride = int32_t(in.planes[1].rowStride);
    ptrdiff_t rgbStride = int32_t(out.planes[0].rowStride);
    ascendRows(luma, lumaStride, srcWidth, srcHeight);
    ascendRows(chroma, chromaStride, srcWidth, srcHeight / 2);
    ascendRows(rgb, rgbStride, ptrdiff_t(3) * width, height);
    if (lumaStride < srcWidth || chromaStride < srcWidth || rgbStride < ptrdiff_t(3) * width) return InvalidArgument;

    const size_t room = size_t(width) + 3;
    Columns lumaColumns(room), chromaColumns(room);  // of chroma, the offsets of V; U follows it
    for (int x = 0; x < width; ++x) {
        const Position column(x, srcWidth, width);
        lumaColumns.first[x] = column.first;
        lumaColumns.second[x] = column.second;
        chromaColumns.first[x] = column.first & ~1;
        chromaColumns.second[x] = column.second & ~1;
        lumaColumns.weight[x] = chromaColumns.weight[x] = column.weight;
    }

    std::vector<float> y(room), v(room), u(room);
    for (int i = 0; i < height; ++i) {
        const Position row(i, srcHeight, height);
        resampleRow(luma + row.first * lumaStride, luma + row.second * lumaStride, lumaColumns, row.weight, y.data());
        const uint8_t* upper = chroma + row.first / 2 * chromaStride;
        const uint8_t* lower = chroma + row.second / 2 * chromaStride;
        resampleRow(upper, lower, chromaColumns, row.weight, v.data());
        resampleRow(upper + 1, lower + 1, chromaColumns, row.weight, u.data());
        writeRow(y.data(), v.data(), u.data(), width, rgb + i * rgbStride);
    }
    return Ok;
}

}  // namespace jov
