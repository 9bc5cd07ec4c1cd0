#include "image/kernel/WatermarkYuv.h"

#include "image/kernel/CopyRect.h"
#include "image/kernel/JovStatus.h"
#include "image/kernel/VectorTypes.h"

#include <algorithm>
#include <array>

namespace jov {
namespace {

constexpr int kStrip = 64;  // columns at a time

struct Colours {
    uint16_t red[kStrip], green[kStrip], blue[kStrip];
};

// 256 * 255 / alpha, rounded; nothing is left of a colour without alpha.
constexpr std::array<uint16_t, 256> kReciprocals = [] {
    std::array<uint16_t, 256> values{};
    for (int alpha = 1; alpha < 256; ++alpha) values[alpha] = (65280 + alpha / 2) / alpha;
    return values;
}();

Colours read(const uint8_t* pixels, int count, ChannelShifts shifts, uint8_t* alpha) {
    Colours colours;
    for (int x = 0; x < count; ++x) {
        const auto word = load<uint32_t>(pixels + 4 * x);
        colours.red[x] = word >> shifts.red & 255;
        colours.green[x] = word >> shifts.green & 255;
        colours.blue[x] = word >> shifts.blue & 255;
        alpha[x] = word >> shifts.alpha;
    }
    return colours;
}

void takeAlphaBack(Colours& colours, int count, const uint8_t* alpha) {
    for (int x = 0; x < count; ++x)
        for (uint16_t* colour : {colours.red, colours.green, colours.blue})
            colour[x] = uint16_t(kReciprocals[alpha[x]] * colour[x]) >> 8;
}

void writeLuma(const Colours& colours, int count, uint8_t* luma) {
    for (int x = 0; x < count; ++x)
        luma[x] = (77 * colours.red[x] + 150 * colours.green[x] + 29 * colours.blue[x] + 128) >> 8;
}

// The sums of a strip's pixels over both rows.
struct ChromaSums {
    void add(const Colours& colours, int count) {
        for (int x = 0; x < count; ++x) {
            const int red = colours.red[x], green = colours.green[x], blue = colours.blue[x];
            cb[x] += std::min(255, 128 + ((blue - 43 * red / 128 - 85 * green / 128 + 1) >> 1));
            cr[x] += std::min(255, 128 + ((red - 107 * green / 128 - 21 * blue / 128 + 1) >> 1));
        }
    }
    void write(int count, uint8_t* chroma) const {
        for (int x = 0; x < count; x += 2) {
            chroma[x] = (cr[x] + cr[x + 1]) >> 2;
            chroma[x + 1] = (cb[x] + cb[x + 1]) >> 2;
        }
    }

    uint16_t cb[kStrip] = {}, cr[kStrip] = {};
};

}  // namespace

int watermarkToYuv(WatermarkPlanes p, ChannelShifts shifts, bool premultiplied) {
    if (!p.alpha || !p.bitmap || !p.luma || !p.chroma || p.width < 1 || p.height < 1) return InvalidArgument;
    const int width = p.width & ~1, pairs = p.height / 2;
    if (width == 0 || pairs == 0) return Ok;
    ascendRows(p.bitmap, p.bitmapStride, ptrdiff_t(4) * p.width, p.height);
    ascendRows(p.luma, p.lumaStride, p.width, p.height);
    ascendRows(p.chroma, p.chromaStride, p.width, pairs);
    ascendRows(p.alpha, p.alphaStride, p.width, p.height);
    if (p.bitmapStride < ptrdiff_t(4) * width || std::min({p.lumaStride, p.chromaStride, p.alphaStride}) < width)
        return InvalidArgument;

    for (int pair = 0; pair < pairs; ++pair)
        for (int x = 0; x < width; x += kStrip) {
            const int count = std::min(kStrip, width - x);
            ChromaSums sums;
            for (int y : {2 * pair, 2 * pair + 1}) {
                uint8_t* const alpha = p.alpha + y * p.alphaStride + x;
                Colours colours = read(p.bitmap + y * p.bitmapStride + 4 * x, count, shifts, alpha);
                if (premultiplied) takeAlphaBack(colours, count, alpha);
                writeLuma(colours, count, p.luma + y * p.lumaStride + x);
                sums.add(colours, count);
            }
            sums.write(count, p.chroma + pair * p.chromaStride + x);
        }
    return Ok;
}

}  // namespace jov
