/*
 * Converts between RGB bitmaps and two-plane YUV images of 8 or 10 bits. There are two families:
 * one with float coefficients, which averages chroma over blocks of two by two pixels, and one
 * with whole numbers, which takes it from the first pixel of a block. The public functions
 * complete the strides in their own copies of the descriptions, then walk the image in strips. For
 * 8-bit images the float family has a faster path that marks the pairs whose result lies on a
 * rounding border; the plain strip code then does these again, so both must follow the same rule.
 */
#include "image/YuvRgb.h"

#include "image/kernel/ChannelOrder.h"
#include "image/kernel/VectorTypes.h"
#include "model/PixelFormats.h"

#include <algorithm>

namespace jov {
namespace {

int pixelBytes(const Bitmap& bitmap) { return bitmap.pixels == BitmapPixels::Rgb ? 3 : 4; }

// The bits that the colours are computed with, and how far the results move up in the image's samples.
struct Depth {
    // Ten bits are used only if both sides have them. An 8-bit bitmap for a 10-bit image is
    // computed with 8 bits and a shift of 2, so luma 235 is stored as 940. A 10-bit bitmap for an
    // 8-bit image loses its low bits on reading.
    Depth(const Bitmap& bitmap, const YuvImage& image)
        : bits(image.tenBit && bitmap.pixels == BitmapPixels::Rgba10 ? 10 : 8), shift(image.tenBit ? 10 - bits : 0) {}
    int middle() const { return 1 << (bits - 1); }
    int highest() const { return (1 << bits) - 1; }
    int bits, shift;
};

// ---- any format, some columns at a time: their values stay in the nearest cache

constexpr int kStrip = 64;

// Sixteen bits, because a 10-bit channel does not fit in a byte.
struct Colours {
    uint16_t red[kStrip], green[kStrip], blue[kStrip];
};

// Takes three neighbouring fields of the given width from each word, red lowest, and cuts drop low
// bits off: a 10-bit 1023 with drop 2 becomes 255. What lies above blue is ignored.
template <int bits>
void readWords(const uint8_t* row, int count, int drop, Colours& colours) {
    constexpr uint32_t mask = (1u << bits) - 1;
    for (int x = 0; x < count; ++x) {
        const auto word = load<uint32_t>(row + 4 * x);
        colours.red[x] = (word & mask) >> drop;
        colours.green[x] = (word >> bits & mask) >> drop;
        colours.blue[x] = (word >> 2 * bits & mask) >> drop;
    }
}

void readBytes(const uint8_t* row, int count, Colours& colours) {
    for (int x = 0; x < count; ++x) {
        colours.red[x] = row[3 * x];
        colours.green[x] = row[3 * x + 1];
        colours.blue[x] = row[3 * x + 2];
    }
}

// Only the first count entries are set, and count must not exceed kStrip. bits is the depth
// wanted, not that of the bitmap; it matters for Rgba10 alone.
Colours read(const Bitmap& bitmap, int x, int y, int count, int bits) {
    const uint8_t* pixels = bitmap.row(y) + x * pixelBytes(bitmap);
    Colours colours;
    if (bitmap.pixels == BitmapPixels::Rgba) readWords<8>(pixels, count, 0, colours);
    if (bitmap.pixels == BitmapPixels::Rgba10) readWords<10>(pixels, count, 10 - bits, colours);
    if (bitmap.pixels == BitmapPixels::Rgb) readBytes(pixels, count, colours);
    return colours;
}

// The colour rule. Each product and each sum is rounded by itself, in this order.
inline float lumaOf(float red, float green, float blue) { return (0.299f * red + 0.587f * green) + 0.114f * blue; }
// Centred on 0: the coefficients cancel out for grey, and the middle is added only after the mean
// has been rounded.
float bluenessOf(float red, float green, float blue) {
    return (-0.16873589f * red - 0.33126414f * green) + 0.5f * blue;
}
float rednessOf(float red, float green, float blue) { return (0.5f * red - 0.41868761f * green) - 0.08131241f * blue; }

// The conversion to int cuts towards zero, so the half needs the sign of the value: 2.5 becomes 3
// and -2.5 becomes -3.
int roundAway(float value) { return int(value + (value < 0 ? -0.5f : 0.5f)); }

template <class Sample>
void writeLuma(const Colours& colours, int count, Depth depth, Sample* luma) {
    // Luma is never negative, so adding a half rounds it. Its coefficients add up to 1, which
    // keeps white at the highest value without a clamp.
    for (int x = 0; x < count; ++x)
        luma[x] = int(lumaOf(colours.red[x], colours.green[x], colours.blue[x]) + 0.5f) << depth.shift;
}

template <class Sample>
void writeChroma(const Colours& upper, const Colours& lower, int count, Depth depth, bool cbFirst, Sample* chroma) {
    float cb[kStrip], cr[kStrip];  // of both rows
    for (int x = 0; x < count; ++x) {
        cb[x] = bluenessOf(upper.red[x], upper.green[x], upper.blue[x]) +
                bluenessOf(lower.red[x], lower.green[x], lower.blue[x]);
        cr[x] = rednessOf(upper.red[x], upper.green[x], upper.blue[x]) +
                rednessOf(lower.red[x], lower.green[x], lower.blue[x]);
    }
    auto mean = [depth](const float* pair) {
        // A block of pure blue has a mean of 127.5 in 8 bits, which rounds to 128 and would give
        // 256: hence the upper limit. At the other end -128 + 128 is just 0.
        return std::min(roundAway((pair[0] + pair[1]) * 0.25f) + depth.middle(), depth.highest()) << depth.shift;
    };
    // Works in pairs of columns, so count must be even.
    for (int x = 0; x < count; x += 2) {
        chroma[x] = mean((cbFirst ? cb : cr) + x);
        chroma[x + 1] = mean((cbFirst ? cr : cb) + x);
    }
}

template <class Sample>
void convertStrip(const Bitmap& bitmap, const YuvImage& image, int x, int y, int count) {
    const Depth depth(bitmap, image);
    // y must be even and y + 1 must exist, as the two rows share one row of chroma.
    const Colours upper = read(bitmap, x, y, count, depth.bits), lower = read(bitmap, x, y + 1, count, depth.bits);
    writeLuma(upper, count, depth, image.lumaRow<Sample>(y) + x);
    writeLuma(lower, count, depth, image.lumaRow<Sample>(y + 1) + x);
    // Two columns share two chroma samples, so x is the offset in the chroma row as well as in the
    // luma row.
    writeChroma(upper, lower, count, depth, image.cbFirst, image.chromaRow<Sample>(y / 2) + x);
}

// ---- 8 bits: the same bytes with less work

constexpr int kLongStrip = 4096;  // so that memory is written in long runs

// The words of some pixels as RGBA; those that have another form go to room.
const uint8_t* rgbaOf(const Bitmap& bitmap, int x, int y, int count, uint32_t* room) {
    const uint8_t* pixels = bitmap.row(y) + x * pixelBytes(bitmap);
    auto* const rgba = reinterpret_cast<uint8_t*>(room);
    // No copy is made: the result points into the bitmap, and room stays unused.
    if (bitmap.pixels == BitmapPixels::Rgba) return pixels;
    if (bitmap.pixels == BitmapPixels::Rgb) {
        addAlpha(pixels, rgba, count, 1, 0, 0);
        return rgba;
    }
    for (int i = 0; i < count; ++i) {
        const auto word = load<uint32_t>(pixels + 4 * i);
        // Keeps the upper 8 of each 10 bits, the same ones that readWords keeps with a drop of 2.
        // So a block that is done again starts from equal colours. The top byte stays 0; the
        // functions that take these words ignore it.
        room[i] = (word >> 2 & 255) | (word >> 4 & 0xFF00) | (word >> 6 & 0xFF0000);
    }
    return rgba;
}

// Green and blue stay where they are in the word, so their coefficients are 256 and 65536 times as small: that changes
// the exponents of the floats, not their rounding.
inline uint8_t lumaOf(const uint8_t* rgba) {
    const auto word = load<int32_t>(rgba);
    // The masked values stay below 2 to the 24th, so a float holds them exactly.
    const float red = word & 0xFF, green = word & 0xFF00, blue = word & 0xFF0000;
    return int((0.299f * red + 0.587f / 256 * green) + 0.114f / 65536 * blue + 0.5f);
}

// Meanwhile the pixels that come next, of pixelSize bytes, are on their way from memory.
PICTRAL_WIDER void writeLuma(const uint8_t* __restrict rgba, int count, uint8_t* __restrict luma, const uint8_t* next,
                             int pixelSize) {
    int x = 0;
    for (; x + kStrip <= count; x += kStrip) {
        // kStrip pixels of pixelSize bytes fill pixelSize cache lines, because kStrip and
        // kCacheLine are both 64.
        fetch(next + x * pixelSize, pixelSize);
        for (int i = x; i < x + kStrip; ++i) luma[i] = lumaOf(rgba + 4 * i);
    }
    for (; x < count; ++x) luma[x] = lumaOf(rgba + 4 * x);
}

// The chroma from the sums of each block, a quarter of the work. Its coefficients are 299/886, 587/886, 587/701 and
// 114/701 halves, so a mean lies either exactly between two results or at least 1/7088 away from there. Only in the
// first case does the order of rounding matter: the colour rule itself must decide about such a block. True when there
// are some.
PICTRAL_WIDER bool writeChroma(const uint8_t* __restrict upper, const uint8_t* __restrict lower, int pairs,
                               bool cbFirst, uint8_t* __restrict chroma, uint16_t* __restrict between) {
    constexpr uint64_t everyOther = 0x00FF00FF00FF00FF;
    constexpr float middle = 128.5f + 0.5f / 7088;  // a mean between two results is now just above a whole number
    const int cbShift = cbFirst ? 0 : 8, crShift = 8 - cbShift;
    int any = 0;
    for (int i = 0; i < pairs; ++i) {
        const auto first = load<uint64_t>(upper + 8 * i), second = load<uint64_t>(lower + 8 * i);
        // Each 16-bit lane holds red or blue in turn. The sum of four bytes is at most 1020, so no
        // lane carries into the next, and all channels are added without being unpacked.
        const uint64_t redBlue = (first & everyOther) + (second & everyOther);
        const uint64_t greens = (first >> 8 & everyOther) + (second >> 8 & everyOther);
        const uint32_t sums = uint32_t(redBlue) + uint32_t(redBlue >> 32);
        // The upper half of the green sums is alpha, which the mask removes.
        const int green = (uint32_t(greens) + uint32_t(greens >> 32)) & 0xFFFF, blue = sums >> 16;
        const int overRed = blue - int(sums & 0xFFFF), overGreen = blue - green;
        const float cb = float(299. / 7088) * overRed + float(587. / 7088) * overGreen + middle;
        const float cr = float(587. / 5608) * overGreen - 0.125f * overRed + middle;
        const int wholeCb = int(cb), wholeCr = int(cr);
        // If blue is 4 in one pixel of a black block, overRed and overGreen are both 4 and the
        // mean is 3544 / 7088, exactly a half. cb is then just above 129, and its small fraction
        // sets the flag. Grey gives 128.5 and a little, far from the border.
        any |= between[i] = (cb - wholeCb < 1.0f / 7088) | (cr - wholeCr < 1.0f / 7088);
        // Both bytes are stored as one word; the shifts decide which comes first in memory.
        store(chroma + 2 * i, uint16_t(std::min(wholeCb, 255) << cbShift | std::min(wholeCr, 255) << crShift));
    }
    return any;
}

// Calls function(i) for each of the flags that is set. There are few.
template <class Function>
void eachSet(const uint16_t* flags, int count, Function function) {
    for (int i = 0; i < count; i += 4) {
        // Skips four flags with one comparison. The load may reach up to three flags past count,
        // so the array needs that room, while the loop below stops at count.
        if (load<uint64_t>(flags + i) == 0) continue;
        for (int j = i; j < std::min(i + 4, count); ++j)
            if (flags[j]) function(j);
    }
}

// Converts two rows of at most kLongStrip columns, with y and count even.
void convertBytes(const Bitmap& bitmap, const YuvImage& image, int x, int y, int count) {
    alignas(kCacheLine) uint32_t room[2][kLongStrip];  // vectors across two lines take twice as long
    // The four extra flags are room for the wide loads of eachSet.
    uint16_t between[kLongStrip / 2 + 4] = {};
    const uint8_t *upper = rgbaOf(bitmap, x, y, count, room[0]), *lower = rgbaOf(bitmap, x, y + 1, count, room[1]);
    for (int row = 0; row < 2; ++row) {
        // The rows of the next pair, or of this one at the end of the image, so the prefetched
        // rows always exist.
        const int size = pixelBytes(bitmap), after = std::min(y + 2, image.height - 2) + row;
        writeLuma(row ? lower : upper, count, image.lumaRow<uint8_t>(y + row) + x, bitmap.row(after) + x * size, size);
    }
    uint8_t* const chroma = image.chromaRow<uint8_t>(y / 2) + x;
    if (!writeChroma(upper, lower, count / 2, image.cbFirst, chroma, between)) return;
    eachSet(between, count / 2, [&](int i) {
        // Reads the two by two pixels from the bitmap itself and overwrites the pair that the fast
        // version has just stored.
        writeChroma(read(bitmap, x + 2 * i, y, 2, 8), read(bitmap, x + 2 * i, y + 1, 2, 8), 2, Depth(bitmap, image),
                    image.cbFirst, chroma + 2 * i);
    });
}

// ---- back to colours

// What the chroma adds to the luma of each pixel. Green takes two values, one after the other.
struct ColourShifts {
    float red[kStrip], green[kStrip], green2[kStrip], blue[kStrip];
};

template <class Sample>
void convertStripBack(const YuvImage& image, const Bitmap& bitmap, int x, int y, int count) {
    constexpr int bits = sizeof(Sample) == 2 ? 10 : 8, highest = (1 << bits) - 1, middle = 1 << (bits - 1);
    // Sets all bits above blue: 0xFF000000 with 8 bits for a channel, 0xC0000000 with 10.
    constexpr uint32_t opaque = ~0u << 3 * bits;
    const Sample* chroma = image.chromaRow<Sample>(y / 2) + x;
    ColourShifts shifts;
    for (int i = 0; i < count; i += 2) {
        const float first = chroma[i] - middle, second = chroma[i + 1] - middle;
        const float u = image.cbFirst ? first : second, v = image.cbFirst ? second : first;
        // Both pixels of a pair, in both rows, take the same chroma; nothing is interpolated.
        shifts.red[i] = shifts.red[i + 1] = 1.402f * v;
        shifts.green[i] = shifts.green[i + 1] = 0.714f * v;
        shifts.green2[i] = shifts.green2[i + 1] = 0.344f * u;
        shifts.blue[i] = shifts.blue[i + 1] = 1.772f * u;
    }
    // A negative value is cut towards zero instead of rounded, which does no harm because it ends
    // as 0 anyway.
    auto clamp = [=](float value) { return uint32_t(std::clamp(int(value + 0.5f), 0, highest)); };
    for (int row = y; row < y + 2; ++row) {
        const Sample* luma = image.lumaRow<Sample>(row) + x;
        uint8_t* pixels = bitmap.row(row) + 4 * x;
        for (int i = 0; i < count; ++i)
            store(pixels + 4 * i, clamp(luma[i] + shifts.red[i]) |
                                      clamp((luma[i] - shifts.green[i]) - shifts.green2[i]) << bits |
                                      clamp(luma[i] + shifts.blue[i]) << 2 * bits | opaque);
    }
}

// Blocks of kStrip columns of a pair of rows. The chroma's part is computed first: the luma is a whole number, so it
// can be rounded before it is added, and stands twice in a word, with 256 more, once for each pixel of a pair. Only
// where green lies between two results does the luma decide: true when there are such pairs.
PICTRAL_WIDER bool convertBlocksBack(const uint8_t* __restrict luma, ptrdiff_t lumaStride,
                                     const uint8_t* __restrict chroma, bool cbFirst, int blocks,
                                     uint8_t* __restrict pixels, ptrdiff_t stride, uint16_t* __restrict between) {
    constexpr int pairs = kStrip / 2;
    const int cbShift = cbFirst ? 0 : 8, crShift = 8 - cbShift;
    int any = 0;
    for (int block = 0; block < blocks; ++block) {
        uint32_t reds[pairs], greens[pairs], blues[pairs];
        for (int i = 0; i < pairs; ++i) {
            const int pair = load<uint16_t>(chroma + 2 * i);
            const float u = (pair >> cbShift & 255) - 128, v = (pair >> crShift & 255) - 128;
            const float exactGreen = 256.501f - 0.714f * v - 0.344f * u;  // thousandths of even numbers, and one
            // The extra 256 keeps the numbers positive, so that cutting them rounds down in each
            // case. It is taken off again when luma is added.
            const int red = int(1.402f * v + 256.5f), green = int(exactGreen), blue = int(1.772f * u + 256.5f);
            // With u = 38 and v = 2 green sinks by 13.072 + 1.428 = 14.5, a border case:
            // exactGreen is 242.001 and sets the flag. Other fractions are at least 0.002 higher.
            any |= between[i] = exactGreen - green < 0.002f;
            reds[i] = red | red << 16;
            greens[i] = green | green << 16;
            blues[i] = blue | blue << 16;
        }
        for (int row = 0; row < 2; ++row) {
            const uint8_t* __restrict from = luma + row * lumaStride;
            uint8_t* __restrict to = pixels + row * stride;
            const auto byte = [from](const uint32_t* shifts, int x) {
                // With v = 10 the red entry is 270, so luma 100 gives 100 - 256 + 270 = 114. The
                // sums lie well within 16 bits, also before the clamp.
                const int16_t sum = from[x] - 256 + load<int16_t>(reinterpret_cast<const uint16_t*>(shifts) + x);
                return uint16_t(std::clamp<int16_t>(sum, 0, 255));
            };
            for (int x = 0; x < kStrip; ++x) {
                const uint16_t redGreen = byte(reds, x) | byte(greens, x) << 8;
                const uint16_t blueAlpha = byte(blues, x) | 0xFF00;
                store(to + 4 * x, redGreen | uint32_t{blueAlpha} << 16);
            }
        }
        // All pointers move on by one block. The second rows are found from them by the strides,
        // which must therefore not be added here.
        luma += kStrip, chroma += kStrip, pixels += 4 * kStrip, between += pairs;
    }
    return any;
}

void convertBytesBack(const YuvImage& image, const Bitmap& bitmap, int x, int y, int count) {
    uint16_t between[kLongStrip / 2];
    // Of 150 columns 128 go through the blocks; the other 22 are fewer than kStrip, as
    // convertStripBack needs.
    const int whole = count / kStrip * kStrip;
    if (convertBlocksBack(image.lumaRow<uint8_t>(y) + x, image.lumaStride, image.chromaRow<uint8_t>(y / 2) + x,
                          image.cbFirst, whole / kStrip, bitmap.row(y) + 4 * x, bitmap.stride, between))
        eachSet(between, whole / 2, [&](int i) { convertStripBack<uint8_t>(image, bitmap, x + 2 * i, y, 2); });
    if (whole < count) convertStripBack<uint8_t>(image, bitmap, x + whole, y, count - whole);
}

// ---- whole numbers

void writeLumaInteger(const Colours& colours, int count, Depth depth, uint16_t* luma) {
    for (int x = 0; x < count; ++x) {
        const int red = colours.red[x], green = colours.green[x], blue = colours.blue[x];
        // The two depths have different ranges. With 10 bits the weights add up to 256, and white
        // stays 1023. With 8 bits they add up to 220: white becomes 219 + 16 = 235 and, moved up
        // by 2, 940.
        luma[x] = depth.bits == 10 ? (77 * red + 150 * green + 29 * blue) >> 8
                                   : (((66 * red + 129 * green + 25 * blue + 128) >> 8) + 16) << depth.shift;
    }
}

void writeChromaInteger(const Colours& colours, int count, Depth depth, bool cbFirst, uint16_t* chroma) {
    // Only the left pixel of each pair counts. With an odd count the last pixel still writes two
    // samples, so a chroma row has to hold an even number of them.
    for (int x = 0; x < count; x += 2) {
        const int red = colours.red[x], green = colours.green[x], blue = colours.blue[x];
        // No clamp is needed: with 10 bits the results run from 0 to 1023, with 8 bits from 16 to
        // 240 before the shift.
        const int cb = depth.bits == 10 ? ((-43 * red - 85 * green + 128 * blue) >> 8) + 512
                                        : (((-38 * red - 74 * green + 112 * blue + 128) >> 8) + 128) << depth.shift;
        const int cr = depth.bits == 10 ? ((128 * red - 107 * green - 21 * blue) >> 8) + 512
                                        : (((112 * red - 94 * green - 18 * blue + 128) >> 8) + 128) << depth.shift;
        chroma[x] = cbFirst ? cb : cr;
        chroma[x + 1] = cbFirst ? cr : cb;
    }
}

void convertRowInteger(const Bitmap& bitmap, const YuvImage& image, int y) {
    const Depth depth(bitmap, image);
    for (int x = 0; x < image.width; x += kStrip) {
        const int count = std::min(kStrip, image.width - x);
        const Colours colours = read(bitmap, x, y, count, depth.bits);
        writeLumaInteger(colours, count, depth, image.lumaRow<uint16_t>(y) + x);
        // Chroma comes from the even rows alone. The last row of an odd height is an even one, so
        // it gets its chroma as well.
        if (y % 2 == 0) writeChromaInteger(colours, count, depth, image.cbFirst, image.chromaRow<uint16_t>(y / 2) + x);
    }
}

PICTRAL_WIDER void writeLumaInteger(const uint8_t* __restrict rgba, int count, uint8_t* __restrict luma) {
    for (int x = 0; x < count; ++x) {
        const auto word = load<uint32_t>(rgba + 4 * x);
        luma[x] = ((66 * (word & 255) + 129 * (word >> 8 & 255) + 25 * (word >> 16 & 255) + 128) >> 8) + 16;
    }
}

PICTRAL_WIDER void writeChromaInteger(const uint8_t* __restrict rgba, int pairs, bool cbFirst,
                                      uint8_t* __restrict chroma) {
    const int cbShift = cbFirst ? 0 : 8, crShift = 8 - cbShift;
    for (int i = 0; i < pairs; ++i) {
        // Eight bytes are read for each pair though only the first pixel is used, so both pixels
        // must be readable.
        const auto word = static_cast<uint32_t>(load<uint64_t>(rgba + 8 * i));
        const int red = word & 255, green = word >> 8 & 255, blue = word >> 16 & 255;
        const int cb = ((-38 * red - 74 * green + 112 * blue + 128) >> 8) + 128;
        const int cr = ((112 * red - 94 * green - 18 * blue + 128) >> 8) + 128;
        store(chroma + 2 * i, uint16_t(cb << cbShift | cr << crShift));
    }
}

void convertRowBytesInteger(const Bitmap& bitmap, const YuvImage& image, int y) {
    uint32_t room[kLongStrip];
    for (int x = 0; x < image.width; x += kLongStrip) {
        const int count = std::min(kLongStrip, image.width - x);
        const uint8_t* const rgba = rgbaOf(bitmap, x, y, count, room);
        writeLumaInteger(rgba, count, image.lumaRow<uint8_t>(y) + x);
        if (y % 2 != 0) continue;
        uint8_t* const chroma = image.chromaRow<uint8_t>(y / 2) + x;
        writeChromaInteger(rgba, count / 2, image.cbFirst, chroma);
        if (count % 2 == 0) continue;
        // Widened to 64 bits, the last pixel has zeros for a neighbour, and the load of eight
        // bytes stays inside this variable. With 5 columns its pair goes to chroma + 4, hence the
        // room for 6 samples.
        const uint64_t last = load<uint32_t>(rgba + 4 * (count - 1));  // it has no neighbour
        writeChromaInteger(reinterpret_cast<const uint8_t*>(&last), 1, image.cbFirst, chroma + count - 1);
    }
}

// u and v come with 128 already taken off. Luma up to 16 counts as black; 235 without chroma gives
// 261048, which is 254 after the shift, and from 236 on the limit makes it 255.
inline uint32_t pixelInteger(int luma, int u, int v) {
    const int light = 1192 * std::max(luma - 16, 0);
    const auto byte = [](int value) { return uint32_t(std::min(std::max(value, 0), 262143)) >> 10; };
    return byte(light + 1634 * v) | byte(light - 400 * u - 833 * v) << 8 | byte(light + 2066 * u) << 16 | 0xFF000000;
}

// What the chroma adds to a colour. The rule counts in 1024ths, but all luma has whole eighths of that, so the chroma's
// part may be rounded down to them: 16 bits are enough once the luma is held between what gives black and white.
struct ColourPart {
    static constexpr int kDarkest = 149 * 16, kWhite = kDarkest + 32767;  // of luma in 128ths

    // part rises with the value. No luma reaches the limits of values that are cut off here: those of white below low.
    template <class Part>
    ColourPart(int16_t value, int16_t low, Part part)
        : least(kDarkest - part(std::min<int16_t>(value, 0))),
          most(kWhite - part(std::max(value, low))),
          shift(part(value) - kDarkest) {}

    // shift may be negative and is then stored modulo 65536; the conversion of the result to 16
    // bits undoes that. Luma 128 and v = 64 give 19072 + 13072 - 2384 = 29760, or 232 after the
    // shift by 7, just as in pixelInteger.
    uint16_t addTo(uint16_t luma) const { return std::min(std::max(luma, least), most) + shift; }

    const uint16_t least, most, shift;
};

// Two pixels of each of two rows at a time.
PICTRAL_WIDER void writePairsInteger(const uint8_t* __restrict upper, const uint8_t* __restrict lower,
                                     const uint8_t* __restrict chroma, int pairs, bool cbFirst,
                                     uint8_t* __restrict upperPixels, uint8_t* __restrict lowerPixels) {
    const int cbShift = cbFirst ? 0 : 8, crShift = 8 - cbShift;
    for (int i = 0; i < pairs; ++i) {
        const auto pair = load<uint16_t>(chroma + 2 * i);
        const int16_t u = (pair >> cbShift & 255) - 128, v = (pair >> crShift & 255) - 128;
        // An eighth of the factors in pixelInteger: 400 / 8 is 50, and 833 / 8 is 104 and an
        // eighth, which the shifted term adds. The quarters in the red and blue parts arise
        // likewise.
        const int16_t greenShift = -50 * u - 104 * v + (-v >> 3);
        const ColourPart red(v, -32, [](int16_t value) { return 204 * value + (value >> 2); });
        const ColourPart green(greenShift, -8192, [](int16_t value) { return value; });
        const ColourPart blue(u, -32, [](int16_t value) { return 258 * value + (value >> 2); });
        const auto write = [&](int luma, uint8_t* to) {
            const uint16_t light = 149 * std::max(luma, 16);
            // The colours have 15 bits. Red moves down by 7, while green moves up by 1, which
            // brings its upper 8 bits straight into the second byte.
            store(to, uint16_t(red.addTo(light) >> 7 | (green.addTo(light) << 1 & 0xFF00)));
            store(to + 2, uint16_t(blue.addTo(light) >> 7 | 0xFF00));
        };
        const auto above = load<uint16_t>(upper + 2 * i), below = load<uint16_t>(lower + 2 * i);
        write(above & 255, upperPixels + 8 * i);
        write(above >> 8, upperPixels + 8 * i + 4);
        write(below & 255, lowerPixels + 8 * i);
        write(below >> 8, lowerPixels + 8 * i + 4);
    }
}

// Converts rows y and y + 1, or y alone if it is the last of an odd height; y must be even.
void convertRowsBackInteger(const YuvImage& image, const Bitmap& bitmap, int y) {
    const uint8_t* const chroma = image.chromaRow<uint8_t>(y / 2);
    const bool isPair = y + 1 < image.height;
    // The pair code takes the even part of the width. Without a second row it does nothing, and
    // the loop below converts the whole row.
    const int done = isPair ? image.width & ~1 : 0;
    if (isPair)
        writePairsInteger(image.lumaRow<uint8_t>(y), image.lumaRow<uint8_t>(y + 1), chroma, done / 2, image.cbFirst,
                          bitmap.row(y), bitmap.row(y + 1));
    for (int row = y; row <= y + isPair; ++row)
        for (int x = done; x < image.width; ++x) {
            const uint8_t* const pair = chroma + (x & ~1);
            // pair starts at the even column, so a last odd column uses the pair that begins with
            // it. The two flags serve as indices: with cbFirst, u is sample 0 and v is sample 1.
            store(bitmap.row(row) + 4 * x,
                  pixelInteger(image.lumaRow<uint8_t>(row)[x], pair[!image.cbFirst] - 128, pair[image.cbFirst] - 128));
        }
}

// ---- the images as callers describe them

// Replaces the strides that mean packed rows; false when one is too short.
bool takeStrides(Bitmap& bitmap, YuvImage& image, bool shortIsPacked) {
    const int sample = image.tenBit ? 2 : 1;
    auto take = [shortIsPacked](ptrdiff_t& stride, ptrdiff_t row) {
        if (stride == 0 || (stride < row && shortIsPacked)) stride = row;
        return stride >= row;
    };
    // Chroma rows hold whole pairs: a width of 5 needs 6 samples. With shortIsPacked no stride can
    // fail, so all three are visited; otherwise the first short one ends the chain.
    return take(bitmap.stride, ptrdiff_t(image.width) * pixelBytes(bitmap)) &&
           take(image.lumaStride, ptrdiff_t(image.width) * sample) &&
           take(image.chromaStride, (ptrdiff_t(image.width) + 1) / 2 * 2 * sample);
}

bool hasPixels(const Bitmap& bitmap, const YuvImage& image) {
    return bitmap.data && image.luma && image.chroma && image.width > 0 && image.height > 0;
}

// For the float family, whose blocks need even sizes. It changes the strides of the descriptions
// it is given, so the conversion must go on with the same objects.
int check(Bitmap& bitmap, YuvImage& image) {
    if (!hasPixels(bitmap, image)) return InvalidArgument;
    if (image.width % 2 || image.height % 2) return Unsupported;
    return takeStrides(bitmap, image, false) ? Ok : InvalidArgument;
}

// Some columns of a pair of rows at a time.
template <class Convert>
void eachStrip(const YuvImage& image, Convert convert) {
    // These lengths must not exceed the arrays of the converters: Colours and ColourShifts hold
    // kStrip columns, room and between are made for kLongStrip. Both are even, so with an even
    // width each count is even.
    const int strip = image.tenBit ? kStrip : kLongStrip;
    for (int y = 0; y < image.height; y += 2)
        for (int x = 0; x < image.width; x += strip) convert(x, y, std::min(strip, image.width - x));
}

template <class Sample>
void repeatEdges(const YuvImage& image) {
    const int last = image.width - 1;
    // Columns go first, so that the copied row below already has its last pixel and the corner is
    // filled, too.
    if (image.width % 2)
        for (int y = 0; y < image.height; ++y) image.lumaRow<Sample>(y)[last] = image.lumaRow<Sample>(y)[last - 1];
    if (image.height % 2)
        std::copy_n(image.lumaRow<Sample>(image.height - 2), image.width, image.lumaRow<Sample>(image.height - 1));
}

}  // namespace

BitmapPixels pixelsOf(const android::buffer_info_t& bitmap) {
    constexpr uint32_t kTenBitBitmap = 0x8059;
    // Any other format is taken as Rgba, without an error.
    return bitmap.format == kTenBitBitmap ? BitmapPixels::Rgba10 : BitmapPixels::Rgba;
}

// cbFirst is computed from tenBit, so tenBit must be declared before it in the class: members are
// initialised in the order of their declaration.
YuvImage::YuvImage(const android::VynBufferPlanes& planes)
    : luma(planes.planes[0].data),
      chroma(planes.planes[1].data),
      width(planes.width),
      height(planes.height),
      lumaStride(int32_t(planes.planes[0].rowStride)),
      chromaStride(int32_t(planes.planes[1].rowStride)),
      tenBit(is10Bit(planes.format)),
      cbFirst(tenBit || planes.format == kNv12) {}

int rgbToYuv(Bitmap bitmap, YuvImage image) {
    const int status = check(bitmap, image);
    if (status != Ok) return status;
    // Both converters have the same parameters, so one walk over the image serves either depth.
    auto* convert = image.tenBit ? convertStrip<uint16_t> : convertBytes;
    eachStrip(image, [&](int x, int y, int count) { convert(bitmap, image, x, y, count); });
    return Ok;
}

int rgbToYuvWithEdges(Bitmap bitmap, YuvImage image) {
    // Converts the even part first. A width or height of 1 leaves 0 there and is refused, so
    // repeatEdges always finds a neighbour to copy.
    YuvImage evenPart = image;
    evenPart.width &= ~1;
    evenPart.height &= ~1;
    const int status = rgbToYuv(bitmap, evenPart);
    if (status == Ok) image.tenBit ? repeatEdges<uint16_t>(image) : repeatEdges<uint8_t>(image);
    return status;
}

int yuvToRgb(YuvImage image, Bitmap bitmap) {
    const int status = check(bitmap, image);
    if (status != Ok) return status;
    // There is no change of depth on the way back: 10-bit images need Rgba10 and 8-bit ones Rgba,
    // and Rgb is refused.
    if (bitmap.pixels != (image.tenBit ? BitmapPixels::Rgba10 : BitmapPixels::Rgba)) return Unsupported;
    auto* convert = image.tenBit ? convertStripBack<uint16_t> : convertBytesBack;
    eachStrip(image, [&](int x, int y, int count) { convert(image, bitmap, x, y, count); });
    return Ok;
}

int rgbToYuvInteger(Bitmap bitmap, YuvImage image) {
    if (!hasPixels(bitmap, image)) return InvalidArgument;
    // The result can be ignored: a stride that is too short is replaced by the packed one, so this
    // cannot fail. Odd sizes are accepted, unlike in rgbToYuv.
    takeStrides(bitmap, image, true);
    for (int y = 0; y < image.height; ++y)
        image.tenBit ? convertRowInteger(bitmap, image, y) : convertRowBytesInteger(bitmap, image, y);
    return Ok;
}

int yuvToRgbInteger(YuvImage image, Bitmap bitmap) {
    if (!hasPixels(bitmap, image)) return InvalidArgument;
    if (image.tenBit || bitmap.pixels != BitmapPixels::Rgba) return Unsupported;
    takeStrides(bitmap, image, true);
    // With an odd height the last call gets a single row, which convertRowsBackInteger handles
    // itself.
    for (int y = 0; y < image.height; y += 2) convertRowsBackInteger(image, bitmap, y);
    return Ok;
}

}  // namespace jov
