#include "image/YuvRgb.h"

#include "image/kernel/VectorTypes.h"

#include <algorithm>

namespace jov {
namespace {

int pixelBytes(const Bitmap& bitmap) { return bitmap.pixels == BitmapPixels::Rgb ? 3 : 4; }

// The bits that the colours are computed with, and how far the results move up in the image's samples.
struct Depth {
    Depth(const Bitmap& bitmap, const YuvImage& image)
        : bits(image.tenBit && bitmap.pixels == BitmapPixels::Rgba10 ? 10 : 8), shift(image.tenBit ? 10 - bits : 0) {}
    int middle() const { return 1 << (bits - 1); }
    int highest() const { return (1 << bits) - 1; }
    int bits, shift;
};

// ---- any format, some columns at a time: their values stay in the nearest cache

constexpr int kStrip = 64;

struct Colours {
    uint16_t red[kStrip], green[kStrip], blue[kStrip];
};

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

Colours read(const Bitmap& bitmap, int x, int y, int count, int bits) {
    const uint8_t* pixels = bitmap.row(y) + x * pixelBytes(bitmap);
    Colours colours;
    if (bitmap.pixels == BitmapPixels::Rgba) readWords<8>(pixels, count, 0, colours);
    if (bitmap.pixels == BitmapPixels::Rgba10) readWords<10>(pixels, count, 10 - bits, colours);
    if (bitmap.pixels == BitmapPixels::Rgb) readBytes(pixels, count, colours);
    return colours;
}

// The colour rule, for single values and for vectors. Each product and each sum is rounded by itself, in this order.
template <class F>
inline F lumaOf(F red, F green, F blue) {
    return (0.299f * red + 0.587f * green) + 0.114f * blue;
}
float bluenessOf(float red, float green, float blue) {
    return (-0.16873589f * red - 0.33126414f * green) + 0.5f * blue;
}
float rednessOf(float red, float green, float blue) { return (0.5f * red - 0.41868761f * green) - 0.08131241f * blue; }

int roundAway(float value) { return int(value + (value < 0 ? -0.5f : 0.5f)); }

template <class Sample>
void writeLuma(const Colours& colours, int count, Depth depth, Sample* luma) {
    for (int x = 0; x < count; ++x)
        luma[x] = int(lumaOf<float>(colours.red[x], colours.green[x], colours.blue[x]) + 0.5f) << depth.shift;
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
        return std::min(roundAway((pair[0] + pair[1]) * 0.25f) + depth.middle(), depth.highest()) << depth.shift;
    };
    for (int x = 0; x < count; x += 2) {
        chroma[x] = mean((cbFirst ? cb : cr) + x);
        chroma[x + 1] = mean((cbFirst ? cr : cb) + x);
    }
}

template <class Sample>
void convertStrip(const Bitmap& bitmap, const YuvImage& image, int x, int y, int count) {
    const Depth depth(bitmap, image);
    const Colours upper = read(bitmap, x, y, count, depth.bits), lower = read(bitmap, x, y + 1, count, depth.bits);
    writeLuma(upper, count, depth, image.lumaRow<Sample>(y) + x);
    writeLuma(lower, count, depth, image.lumaRow<Sample>(y + 1) + x);
    writeChroma(upper, lower, count, depth, image.cbFirst, image.chromaRow<Sample>(y / 2) + x);
}

// ---- 8 bits, 16 columns at a time

constexpr int kBlock = 16;

struct Bytes {
    U8x16 red, green, blue;
};

// Any four-byte pixels: the colours are the three lower bytes of each word.
inline Bytes separate(const U32x4* pixels) {
    U32x4 sorted[4];  // four bytes of each channel
    for (int i = 0; i < 4; ++i) {
        const auto bytes = U8x16(pixels[i]);
        sorted[i] = U32x4(__builtin_shufflevector(bytes, bytes, 0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15));
    }
    const auto redGreen = U64x2(__builtin_shufflevector(sorted[0], sorted[1], 0, 4, 1, 5));
    const auto redGreen2 = U64x2(__builtin_shufflevector(sorted[2], sorted[3], 0, 4, 1, 5));
    const auto blue = U64x2(__builtin_shufflevector(sorted[0], sorted[1], 2, 6, 3, 7));
    const auto blue2 = U64x2(__builtin_shufflevector(sorted[2], sorted[3], 2, 6, 3, 7));
    return {U8x16(__builtin_shufflevector(redGreen, redGreen2, 0, 2)),
            U8x16(__builtin_shufflevector(redGreen, redGreen2, 1, 3)),
            U8x16(__builtin_shufflevector(blue, blue2, 0, 2))};
}

template <BitmapPixels pixels>
inline Bytes readBlock(const uint8_t* row) {
    U32x4 words[4];
    for (int i = 0; i < 4; ++i) {
        if (pixels == BitmapPixels::Rgb) {
            const U8x16 bytes = load<U8x16>(row + 12 * i - (i == 3 ? 4 : 0));  // the last ones must not pass the row
            words[i] = U32x4(
                i == 3 ? __builtin_shufflevector(bytes, bytes, 4, 5, 6, 0, 7, 8, 9, 0, 10, 11, 12, 0, 13, 14, 15, 0)
                       : __builtin_shufflevector(bytes, bytes, 0, 1, 2, 0, 3, 4, 5, 0, 6, 7, 8, 0, 9, 10, 11, 0));
            continue;
        }
        words[i] = load<U32x4>(row + 16 * i);
        if (pixels == BitmapPixels::Rgba10)
            words[i] = (words[i] >> 2 & 255) | (words[i] >> 4 & 0xFF00) | (words[i] >> 6 & 0xFF0000);
    }
    return separate(words);
}

inline U16x8 lower(U8x16 bytes) { return U16x8(interleaveLow(bytes, U8x16{})); }
inline U16x8 upper(U8x16 bytes) { return U16x8(interleaveHigh(bytes, U8x16{})); }
inline F32x4 lowerFloats(U16x8 words) { return __builtin_convertvector(S32x4(interleaveLow(words, U16x8{})), F32x4); }
inline F32x4 upperFloats(U16x8 words) { return __builtin_convertvector(S32x4(interleaveHigh(words, U16x8{})), F32x4); }
inline U16x8 narrow(S32x4 first, S32x4 second) {
    return __builtin_shufflevector(U16x8(first), U16x8(second), 0, 2, 4, 6, 8, 10, 12, 14);
}
inline U8x16 narrow(U16x8 first, U16x8 second) {
    return __builtin_shufflevector(U8x16(first), U8x16(second), 0, 2, 4, 6, 8, 10, 12, 14, 16, 18, 20, 22, 24, 26, 28,
                                   30);
}

inline U16x8 lumaOfWords(U16x8 red, U16x8 green, U16x8 blue) {
    const F32x4 first = lumaOf(lowerFloats(red), lowerFloats(green), lowerFloats(blue)) + 0.5f;
    const F32x4 second = lumaOf(upperFloats(red), upperFloats(green), upperFloats(blue)) + 0.5f;
    return narrow(__builtin_convertvector(first, S32x4), __builtin_convertvector(second, S32x4));
}

inline void writeLuma(const Bytes& colours, uint8_t* luma) {
    store(luma, narrow(lumaOfWords(lower(colours.red), lower(colours.green), lower(colours.blue)),
                       lumaOfWords(upper(colours.red), upper(colours.green), upper(colours.blue))));
}

// Sums of the four pixels of each block.
inline U16x8 blockSums(U8x16 row, U8x16 next) {
    return (U16x8(row) & 255) + (U16x8(row) >> 8) + (U16x8(next) & 255) + (U16x8(next) >> 8);
}

// The chroma from the mean colours: a quarter of the work, but another order of rounding. That matters only to values
// that nearly lie between two results, whose lanes are set in unsure.
inline U16x8 chromaOf(U16x8 strong, U16x8 weak, U16x8 weaker, float weight, float lesserWeight, S32x4& unsure) {
    auto round = [&](F32x4 up, F32x4 down, F32x4 downToo) {
        const F32x4 value = 128.5f + up * 0.125f - down * (weight / 4) - downToo * (lesserWeight / 4);
        const S32x4 whole = __builtin_convertvector(value, S32x4);
        const F32x4 rest = value - __builtin_convertvector(whole, F32x4);
        unsure |= (rest < 1e-4f) | (rest > 1 - 1e-4f);
        return whole;
    };
    const U16x8 values = narrow(round(lowerFloats(strong), lowerFloats(weak), lowerFloats(weaker)),
                                round(upperFloats(strong), upperFloats(weak), upperFloats(weaker)));
    return values < 255 ? values : U16x8{} + 255;
}

bool any(S32x4 lanes) { return (U64x2(lanes)[0] | U64x2(lanes)[1]) != 0; }

// Two rows of both images from some column on. Copied out of the images: a byte that is written might be part of those.
struct Rows {
    Rows(const Bitmap& bitmap, const YuvImage& image, int y)
        : rgb{bitmap.row(y), bitmap.row(y + 1)},
          luma{image.lumaRow<uint8_t>(y), image.lumaRow<uint8_t>(y + 1)},
          chroma(image.chromaRow<uint8_t>(y / 2)),
          cbFirst(image.cbFirst) {}

    void advance(int pixelBytes) {
        for (int i = 0; i < 2; ++i) {
            rgb[i] += kBlock * pixelBytes;
            luma[i] += kBlock;
        }
        chroma += kBlock;
    }

    uint8_t *rgb[2], *luma[2], *chroma;
    bool cbFirst;
};

// Both write nothing and return false when the colour rule itself must decide.

template <BitmapPixels pixels>
inline bool convertBlock(const Rows& rows) {
    const Bytes upper = readBlock<pixels>(rows.rgb[0]), lower = readBlock<pixels>(rows.rgb[1]);
    const U16x8 red = blockSums(upper.red, lower.red), green = blockSums(upper.green, lower.green),
                blue = blockSums(upper.blue, lower.blue);
    S32x4 unsure{};
    const U16x8 cb = chromaOf(blue, green, red, 0.33126414f, 0.16873589f, unsure);
    const U16x8 cr = chromaOf(red, green, blue, 0.41868761f, 0.08131241f, unsure);
    if (any(unsure)) return false;
    writeLuma(upper, rows.luma[0]);
    writeLuma(lower, rows.luma[1]);
    store(rows.chroma, rows.cbFirst ? cb | cr << 8 : cr | cb << 8);
    return true;
}

// ---- back to colours

// What the chroma adds to the luma of each pixel. Green takes two values, one after the other.
struct ColourShifts {
    float red[kStrip], green[kStrip], green2[kStrip], blue[kStrip];
};

template <class Sample>
void convertStripBack(const YuvImage& image, const Bitmap& bitmap, int x, int y, int count) {
    constexpr int bits = sizeof(Sample) == 2 ? 10 : 8, highest = (1 << bits) - 1, middle = 1 << (bits - 1);
    constexpr uint32_t opaque = ~0u << 3 * bits;
    const Sample* chroma = image.chromaRow<Sample>(y / 2) + x;
    ColourShifts shifts;
    for (int i = 0; i < count; i += 2) {
        const float first = chroma[i] - middle, second = chroma[i + 1] - middle;
        const float u = image.cbFirst ? first : second, v = image.cbFirst ? second : first;
        shifts.red[i] = shifts.red[i + 1] = 1.402f * v;
        shifts.green[i] = shifts.green[i + 1] = 0.714f * v;
        shifts.green2[i] = shifts.green2[i + 1] = 0.344f * u;
        shifts.blue[i] = shifts.blue[i + 1] = 1.772f * u;
    }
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

// Adding the shift of a pixel pair to bytes without leaving their range.
struct ByteShift {
    explicit ByteShift(S16x8 shift) {
        const S16x8 up = shift > 0 ? shift : S16x8{}, down = up - shift;
        lowest = twice(down);
        highest = twice(255 - up);
        step = twice(shift);
    }
    U8x16 operator()(U8x16 luma) const {
        luma = luma > lowest ? luma : lowest;
        return (luma < highest ? luma : highest) + step;
    }
    static U8x16 twice(S16x8 words) {  // their lower bytes
        const auto bytes = U8x16(words);
        return __builtin_shufflevector(bytes, bytes, 0, 0, 2, 2, 4, 4, 6, 6, 8, 8, 10, 10, 12, 12, 14, 14);
    }

    U8x16 lowest, highest, step;
};

// Rounds the floats that make returns for the first and the last four pairs.
template <class Make>
S16x8 rounded(Make make, S32x4* unsure = nullptr) {
    auto round = [unsure](F32x4 value) {
        value += 256.5f;  // above 0, where truncation rounds down
        const S32x4 whole = __builtin_convertvector(value, S32x4);
        const F32x4 rest = value - __builtin_convertvector(whole, F32x4);
        if (unsure) *unsure |= (rest < 5e-4f) | (rest > 1 - 5e-4f);
        return whole;
    };
    return S16x8(narrow(round(make(lowerFloats)), round(make(upperFloats)))) - 256;
}

void storePixels(U8x16 red, U8x16 green, U8x16 blue, uint8_t* pixels) {
    const U8x16 opaque = U8x16{} + 255;
    const auto redGreen = U16x8(interleaveLow(red, green)), redGreen2 = U16x8(interleaveHigh(red, green));
    const auto blueAlpha = U16x8(interleaveLow(blue, opaque)), blueAlpha2 = U16x8(interleaveHigh(blue, opaque));
    store(pixels, interleaveLow(redGreen, blueAlpha));
    store(pixels + 16, interleaveHigh(redGreen, blueAlpha));
    store(pixels + 32, interleaveLow(redGreen2, blueAlpha2));
    store(pixels + 48, interleaveHigh(redGreen2, blueAlpha2));
}

// The luma is a whole number, so the chroma can be rounded before it is added. Only where green lies between two
// results does the luma decide.
inline bool convertBlockBack(const Rows& rows) {
    const auto chroma = load<U16x8>(rows.chroma);
    const U16x8 u = rows.cbFirst ? chroma & 255 : chroma >> 8, v = rows.cbFirst ? chroma >> 8 : chroma & 255;
    S32x4 unsure{};
    const ByteShift red(rounded([v](auto floats) { return 1.402f * (floats(v) - 128); }));
    const ByteShift green(
        rounded([u, v](auto floats) { return -0.714f * (floats(v) - 128) - 0.344f * (floats(u) - 128); }, &unsure));
    const ByteShift blue(rounded([u](auto floats) { return 1.772f * (floats(u) - 128); }));
    if (any(unsure)) return false;
    for (int i = 0; i < 2; ++i) {
        const auto luma = load<U8x16>(rows.luma[i]);
        storePixels(red(luma), green(luma), blue(luma), rows.rgb[i]);
    }
    return true;
}

// ---- whole numbers

template <class Sample>
void writeLumaInteger(const Colours& colours, int count, Depth depth, Sample* luma) {
    for (int x = 0; x < count; ++x) {
        const int red = colours.red[x], green = colours.green[x], blue = colours.blue[x];
        luma[x] = depth.bits == 10 ? (77 * red + 150 * green + 29 * blue) >> 8
                                   : (((66 * red + 129 * green + 25 * blue + 128) >> 8) + 16) << depth.shift;
    }
}

template <class Sample>
void writeChromaInteger(const Colours& colours, int count, Depth depth, bool cbFirst, Sample* chroma) {
    for (int x = 0; x < count; x += 2) {
        const int red = colours.red[x], green = colours.green[x], blue = colours.blue[x];
        const int cb = depth.bits == 10 ? ((-43 * red - 85 * green + 128 * blue) >> 8) + 512
                                        : (((-38 * red - 74 * green + 112 * blue + 128) >> 8) + 128) << depth.shift;
        const int cr = depth.bits == 10 ? ((128 * red - 107 * green - 21 * blue) >> 8) + 512
                                        : (((112 * red - 94 * green - 18 * blue + 128) >> 8) + 128) << depth.shift;
        chroma[x] = cbFirst ? cb : cr;
        chroma[x + 1] = cbFirst ? cr : cb;
    }
}

template <class Sample>
void convertRowInteger(const Bitmap& bitmap, const YuvImage& image, int y) {
    const Depth depth(bitmap, image);
    for (int x = 0; x < image.width; x += kStrip) {
        const int count = std::min(kStrip, image.width - x);
        const Colours colours = read(bitmap, x, y, count, depth.bits);
        writeLumaInteger(colours, count, depth, image.lumaRow<Sample>(y) + x);
        if (y % 2 == 0) writeChromaInteger(colours, count, depth, image.cbFirst, image.chromaRow<Sample>(y / 2) + x);
    }
}

void writePixelsInteger(const uint8_t* luma, const uint8_t* chroma, int width, bool cbFirst, uint8_t* pixels) {
    auto byte = [](int value) { return uint32_t(std::clamp(value, 0, 262143) >> 10); };
    for (int x = 0; x < width; ++x) {
        const int pair = x & ~1;
        const int y = luma[x] < 16 ? 0 : 1192 * (luma[x] - 16);
        const int u = chroma[pair + !cbFirst] - 128, v = chroma[pair + cbFirst] - 128;
        store(pixels + 4 * x,
              byte(y + 1634 * v) | byte(y - 400 * u - 833 * v) << 8 | byte(y + 2066 * u) << 16 | 0xFF000000);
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
    return take(bitmap.stride, ptrdiff_t(image.width) * pixelBytes(bitmap)) &&
           take(image.lumaStride, ptrdiff_t(image.width) * sample) &&
           take(image.chromaStride, (ptrdiff_t(image.width) + 1) / 2 * 2 * sample);
}

bool hasPixels(const Bitmap& bitmap, const YuvImage& image) {
    return bitmap.data && image.luma && image.chroma && image.width > 0 && image.height > 0;
}

int check(Bitmap& bitmap, YuvImage& image) {
    if (!hasPixels(bitmap, image)) return InvalidArgument;
    if (image.width % 2 || image.height % 2) return Unsupported;
    return takeStrides(bitmap, image, false) ? Ok : InvalidArgument;
}

template <class Strip>
void eachStrip(int width, Strip strip) {
    for (int x = 0; x < width; x += kStrip) strip(x, std::min(kStrip, width - x));
}

// Whole blocks with one function, or with the other where that gives up; then what is left of the two rows.
template <class Block, class Strip>
void eachBlock(const Bitmap& bitmap, const YuvImage& image, int y, Block block, Strip strip) {
    const int width = image.width, pixel = pixelBytes(bitmap);
    int x = 0;
    for (Rows rows(bitmap, image, y); x + kBlock <= width; x += kBlock, rows.advance(pixel))
        if (!block(rows)) strip(x, kBlock);
    if (x < width) strip(x, width - x);
}

template <BitmapPixels pixels>
void convertBlocks(const Bitmap& bitmap, const YuvImage& image, int y) {
    eachBlock(bitmap, image, y, convertBlock<pixels>,
              [&](int x, int count) { convertStrip<uint8_t>(bitmap, image, x, y, count); });
}

void convertStrips(const Bitmap& bitmap, const YuvImage& image, int y) {
    eachStrip(image.width, [&](int x, int count) { convertStrip<uint16_t>(bitmap, image, x, y, count); });
}

template <class Sample>
void repeatEdges(const YuvImage& image) {
    const int last = image.width - 1;
    if (image.width % 2)
        for (int y = 0; y < image.height; ++y) image.lumaRow<Sample>(y)[last] = image.lumaRow<Sample>(y)[last - 1];
    if (image.height % 2)
        std::copy_n(image.lumaRow<Sample>(image.height - 2), image.width, image.lumaRow<Sample>(image.height - 1));
}

}  // namespace

BitmapPixels pixelsOf(const android::buffer_info_t& bitmap) {
    constexpr uint32_t kTenBitBitmap = 0x8059;
    return bitmap.format == kTenBitBitmap ? BitmapPixels::Rgba10 : BitmapPixels::Rgba;
}

YuvImage::YuvImage(const android::VynBufferPlanes& planes)
    : luma(planes.planes[0].data),
      chroma(planes.planes[1].data),
      width(planes.width),
      height(planes.height),
      lumaStride(int32_t(planes.planes[0].rowStride)),
      chromaStride(int32_t(planes.planes[1].rowStride)),
      tenBit(planes.format == 54 || planes.format == 0x7FA30C0A),
      cbFirst(tenBit || planes.format == 35) {}

int rgbToYuv(Bitmap bitmap, YuvImage image) {
    const int status = check(bitmap, image);
    if (status != Ok) return status;
    auto* convertRows = image.tenBit                          ? convertStrips
                        : bitmap.pixels == BitmapPixels::Rgb  ? convertBlocks<BitmapPixels::Rgb>
                        : bitmap.pixels == BitmapPixels::Rgba ? convertBlocks<BitmapPixels::Rgba>
                                                              : convertBlocks<BitmapPixels::Rgba10>;
    for (int y = 0; y < image.height; y += 2) convertRows(bitmap, image, y);
    return Ok;
}

int rgbToYuvWithEdges(Bitmap bitmap, YuvImage image) {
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
    if (bitmap.pixels != (image.tenBit ? BitmapPixels::Rgba10 : BitmapPixels::Rgba)) return Unsupported;
    for (int y = 0; y < image.height; y += 2) {
        if (image.tenBit)
            eachStrip(image.width, [&](int x, int count) { convertStripBack<uint16_t>(image, bitmap, x, y, count); });
        else
            eachBlock(bitmap, image, y, convertBlockBack,
                      [&](int x, int count) { convertStripBack<uint8_t>(image, bitmap, x, y, count); });
    }
    return Ok;
}

int rgbToYuvInteger(Bitmap bitmap, YuvImage image) {
    if (!hasPixels(bitmap, image)) return InvalidArgument;
    takeStrides(bitmap, image, true);
    for (int y = 0; y < image.height; ++y)
        image.tenBit ? convertRowInteger<uint16_t>(bitmap, image, y) : convertRowInteger<uint8_t>(bitmap, image, y);
    return Ok;
}

int yuvToRgbInteger(YuvImage image, Bitmap bitmap) {
    if (!hasPixels(bitmap, image)) return InvalidArgument;
    if (image.tenBit || bitmap.pixels != BitmapPixels::Rgba) return Unsupported;
    takeStrides(bitmap, image, true);
    for (int y = 0; y < image.height; ++y)
        writePixelsInteger(image.lumaRow<uint8_t>(y), image.chromaRow<uint8_t>(y / 2), image.width, image.cbFirst,
                           bitmap.row(y));
    return Ok;
}

}  // namespace jov
