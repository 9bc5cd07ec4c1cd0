/*
 * Converts NV21 to packed RGB888 one output row at a time, resampling on the way. nv21ToRgb checks
 * formats, sizes and strides, then works out the source columns once for the whole image. For each
 * row it interpolates luma, V and U as floats, mixes them into 32-bit words and packs these to
 * three bytes. An exact halving skips the interpolation and averages 2 x 2 luma samples instead.
 */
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
    // Pixel centres are aligned, hence the halves. From 4 samples to 8, output 1 lies at 0.25 and
    // takes samples 0 and 1 with weight 0.25. Output 0 lies at -0.25: both indexes are clamped to
    // 0, so its weight of 0.75 has no effect.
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
    // The entries behind the width stay 0, so the spare lanes of the last vector read the start of
    // the row, which exists.
    explicit Columns(size_t room) : first(room), second(room), weight(room) {}

    std::vector<int> first, second;
    std::vector<float> weight;
};

// One row of a channel at the output's columns, between two source rows.
void resampleRow(const uint8_t* upper, const uint8_t* lower, const Columns& columns, float weight, float* values) {
    auto samples = [](const uint8_t* row, const int* at) {
        return __builtin_convertvector(S32x4{row[at[0]], row[at[1]], row[at[2]], row[at[3]]}, F32x4);
    };
    // Runs over the room and not the width: 5 columns have room for 8, which makes two whole
    // vectors. With the width as the bound, the last columns would be left out.
    for (size_t x = 0; x + 4 <= columns.weight.size(); x += 4) {
        const int *first = &columns.first[x], *second = &columns.second[x];
        const auto share = load<F32x4>(&columns.weight[x]);
        // The order of these operations decides about the last bit.
        store(values + x,
              F32x4((1 - share) * samples(upper, first) * (1 - weight) + share * samples(upper, second) * (1 - weight) +
                    (1 - share) * samples(lower, first) * weight + share * samples(lower, second) * weight));
    }
}

// red is V and blue is U, both centred at 128. Values are clamped before they become integers, and
// adding 0.5 rounds them. Red lands in the lowest byte, where dropAlpha expects it. Luma 100 with
// V 228 and U 128 gives 237, 30 and 100.
inline uint32_t pixelOf(float luma, float red, float blue) {
    const auto toByte = [](float value) { return uint32_t(int(std::min(std::max(value + 0.5f, 0.0f), 255.0f))); };
    const float v = red - 128, u = blue - 128;
    return toByte(luma + 1.370705f * v) | toByte(luma - 0.698001f * v - 0.337633f * u) << 8 |
           toByte(luma + 1.732446f * u) << 16;
}

PICTRAL_WIDER void mixColours(const float* __restrict luma, const float* __restrict red, const float* __restrict blue,
                              int width, uint32_t* __restrict words) {
    for (int x = 0; x < width; ++x) words[x] = pixelOf(luma[x], red[x], blue[x]);
}

// At exactly half the size all weights are a half, and a pixel has the chroma of one pair.
PICTRAL_WIDER void halveRow(const uint8_t* __restrict upper, const uint8_t* __restrict lower,
                            const uint8_t* __restrict chroma, int width, uint32_t* __restrict words) {
    for (int x = 0; x < width; ++x) {
        // Each load takes two neighbouring samples at once, one in either byte of the word. In the
        // chroma pair the lower byte is V and the upper one U.
        const int a = load<uint16_t>(upper + 2 * x), b = load<uint16_t>(lower + 2 * x);
        const int pair = load<uint16_t>(chroma + 2 * x);
        words[x] = pixelOf(0.25f * ((a & 255) + (a >> 8) + (b & 255) + (b >> 8)), pair & 255, pair >> 8);
    }
}

// Three bytes of each word. The words have room for a whole last vector.
void dropAlpha(const uint32_t* words, int width, uint8_t* rgb) {
    for (int x = 0; x < width; x += 4) {
        const auto pixels = load<U8x16>(words + x);
        const U8x16 bytes =
            __builtin_shufflevector(pixels, pixels, 0, 1, 2, 4, 5, 6, 8, 9, 10, 12, 13, 14, -1, -1, -1, -1);
        // The last vector copies just the pixels that remain, so nothing behind the row is
        // touched: with a width of 6 it writes 6 bytes.
        if (x + 4 <= width)
            std::memcpy(rgb + 3 * x, &bytes, 12);
        else
            std::memcpy(rgb + 3 * x, &bytes, 3 * (width - x));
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
    // An output width or height of 0 passes, and then nothing is written.
    if (!luma || !chroma || !rgb || srcWidth < 1 || srcHeight < 1 || width < 0 || height < 0) return InvalidArgument;
    if (srcWidth % 2 || srcHeight % 2) return Unsupported;

    // The strides are read as signed numbers, because a negative one has a meaning. ascendRows has
    // to run before the comparison with the row sizes, which would refuse strides of 0 or below.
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
        // Two columns share a pair, so clearing the lowest bit gives the offset of its V: column 5
        // leads to offset 4. The weight stays that of luma, so neighbours within one pair give
        // that pair unchanged, while columns 5 and 6 blend two pairs.
        chromaColumns.first[x] = column.first & ~1;
        chromaColumns.second[x] = column.second & ~1;
        lumaColumns.weight[x] = chromaColumns.weight[x] = column.weight;
    }

    const bool isHalf = srcWidth == 2 * width && srcHeight == 2 * height;
    std::vector<float> y(room), v(room), u(room);
    std::vector<uint32_t> words(room);
    for (int i = 0; i < height; ++i, rgb += rgbStride) {
        if (isHalf) {
            halveRow(luma + 2 * i * lumaStride, luma + (2 * i + 1) * lumaStride, chroma + i * chromaStride, width,
                     words.data());
            dropAlpha(words.data(), width, rgb);
            continue;
        }
        const Position row(i, srcHeight, height);
        resampleRow(luma + row.first * lumaStride, luma + row.second * lumaStride, lumaColumns, row.weight, y.data());
        // Two luma rows share one chroma row, so the halved row numbers may be equal, and the
        // blend then changes nothing.
        const uint8_t* upper = chroma + row.first / 2 * chromaStride;
        const uint8_t* lower = chroma + row.second / 2 * chromaStride;
        resampleRow(upper, lower, chromaColumns, row.weight, v.data());
        // U stands one byte behind V, so the same column offsets serve from a start moved by one.
        resampleRow(upper + 1, lower + 1, chromaColumns, row.weight, u.data());
        mixColours(y.data(), v.data(), u.data(), width, words.data());
        dropAlpha(words.data(), width, rgb);
    }
    return Ok;
}

}  // namespace jov
