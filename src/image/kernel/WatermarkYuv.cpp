/*
 * Splits a bitmap with alpha into luma, interleaved chroma and a separate alpha plane, in
 * whole-number arithmetic. Pairs of rows are walked in strips: a strip's colours are unpacked into
 * one array for each channel, freed of their alpha if needed, turned into luma at once and added
 * to chroma sums. When both rows are in, the sums become one row of chroma. The alpha plane is
 * also an input: it has to be filled before the colours are divided by it.
 */
#include "image/kernel/WatermarkYuv.h"

#include "image/kernel/CopyRect.h"
#include "image/kernel/JovStatus.h"
#include "image/kernel/VectorTypes.h"

#include <algorithm>

namespace jov {
namespace {

constexpr int kStrip = 4096;  // columns at a time: memory is read and written in long runs

struct alignas(kCacheLine) Colours {
    uint8_t red[kStrip], green[kStrip], blue[kStrip];
};

PICTRAL_WIDER void read(const uint8_t* __restrict pixels, int count, ChannelShifts shifts, Colours& __restrict colours,
                        uint8_t* __restrict alpha) {
    for (int x = 0; x < count; ++x) {
        const auto word = load<uint32_t>(pixels + 4 * x);
        // Storing into a byte keeps just the low 8 bits, so no mask is needed.
        colours.red[x] = word >> shifts.red;
        colours.green[x] = word >> shifts.green;
        colours.blue[x] = word >> shifts.blue;
        alpha[x] = word >> shifts.alpha;
    }
}

// By 256 * 255 / alpha, rounded; nothing is left of a colour without alpha.
PICTRAL_WIDER void takeAlphaBack(Colours& __restrict colours, int count, const uint8_t* __restrict alpha) {
    for (int x = 0; x < count; ++x) {
        const int own = alpha[x], isSeen = std::min(own, 1);
        // Alpha 128 gives 65344 / 128, cut to 510, and a colour of 64 becomes 127. Alpha 255 gives
        // 256, which changes nothing. For alpha 0 the dividend is 0 and the divisor 1. The
        // products below fit in 16 bits as long as no colour exceeds its alpha.
        const int factor = int(float(isSeen * (65280 + own / 2)) / float(own + 1 - isSeen));
        colours.red[x] = uint16_t(factor * colours.red[x]) >> 8;
        colours.green[x] = uint16_t(factor * colours.green[x]) >> 8;
        colours.blue[x] = uint16_t(factor * colours.blue[x]) >> 8;
    }
}

// Meanwhile the pixels that come next are on their way from memory.
PICTRAL_WIDER void writeLuma(const Colours& __restrict colours, int count, uint8_t* __restrict luma,
                             const uint8_t* next) {
    constexpr int kBlock = 64;
    const auto write = [&](int x) {
        // The weights add up to 256, so white stays 255 and nothing has to be clamped.
        luma[x] = (77 * colours.red[x] + 150 * colours.green[x] + 29 * colours.blue[x] + 128) >> 8;
    };
    int x = 0;
    for (; x + kBlock <= count; x += kBlock) {
        fetch(next + 4 * x, 4 * kBlock / kCacheLine);
        for (int i = x; i < x + kBlock; ++i) write(i);
    }
    for (; x < count; ++x) write(x);
}

// The sums of a strip's pixels over both rows.
struct alignas(kCacheLine) ChromaSums {
    uint16_t cb[kStrip] = {}, cr[kStrip] = {};
};

PICTRAL_WIDER void add(const Colours& __restrict colours, int count, ChromaSums& __restrict sums) {
    for (int x = 0; x < count; ++x) {
        const int red = colours.red[x], green = colours.green[x], blue = colours.blue[x];
        // Pure blue would give 128 + 128, hence the upper limit. The lowest value is 1, for yellow
        // here and for cyan below, so there is no lower one.
        sums.cb[x] += std::min(255, 128 + ((blue - (43 * red >> 7) - (85 * green >> 7) + 1) >> 1));
        sums.cr[x] += std::min(255, 128 + ((red - (107 * green >> 7) - (21 * blue >> 7) + 1) >> 1));
    }
}

PICTRAL_WIDER void writeChroma(const ChromaSums& __restrict sums, int count, uint8_t* __restrict chroma) {
    for (int x = 0; x < count; x += 2) {
        // Cr comes first. Four values of at most 255 are summed, and the mean is cut, not rounded.
        // count must be even.
        chroma[x] = (sums.cr[x] + sums.cr[x + 1]) >> 2;
        chroma[x + 1] = (sums.cb[x] + sums.cb[x + 1]) >> 2;
    }
}

}  // namespace

int watermarkToYuv(WatermarkPlanes p, ChannelShifts shifts, bool premultiplied) {
    if (!p.alpha || !p.bitmap || !p.luma || !p.chroma || p.width < 1 || p.height < 1) return InvalidArgument;
    const int width = p.width & ~1, pairs = p.height / 2;
    if (width == 0 || pairs == 0) return Ok;
    // Packed rows have the length of the full width, even if its last odd column is not converted.
    ascendRows(p.bitmap, p.bitmapStride, ptrdiff_t(4) * p.width, p.height);
    ascendRows(p.luma, p.lumaStride, p.width, p.height);
    ascendRows(p.chroma, p.chromaStride, p.width, pairs);
    ascendRows(p.alpha, p.alphaStride, p.width, p.height);
    // Measured by the even width, as no more of a row is touched.
    if (p.bitmapStride < ptrdiff_t(4) * width || std::min({p.lumaStride, p.chromaStride, p.alphaStride}) < width)
        return InvalidArgument;

    for (int pair = 0; pair < pairs; ++pair)
        for (int x = 0; x < width; x += kStrip) {
            const int count = std::min(kStrip, width - x);
            ChromaSums sums;
            for (int y : {2 * pair, 2 * pair + 1}) {
                uint8_t* const alpha = p.alpha + y * p.alphaStride + x;
                Colours colours;
                read(p.bitmap + y * p.bitmapStride + 4 * x, count, shifts, colours, alpha);
                if (premultiplied) takeAlphaBack(colours, count, alpha);
                // The row that this strip needs in the next pair; at the end it stays within the
                // converted rows.
                const int after = std::min(y + 2, 2 * pairs - 1);
                writeLuma(colours, count, p.luma + y * p.lumaStride + x, p.bitmap + after * p.bitmapStride + 4 * x);
                add(colours, count, sums);
            }
            writeChroma(sums, count, p.chroma + pair * p.chromaStride + x);
        }
    return Ok;
}

}  // namespace jov
