#include "image/YuvRgb.h"

#include "image/kernel/VectorTypes.h"

#include <algorithm>

namespace jov {
namespace {

constexpr int kStrip = 128;  // columns that are converted at once: their values stay in the nearest cache

// The colours of one row's strip.
struct Colours {
    uint16_t red[kStrip], green[kStrip], blue[kStrip];
};

int pixelBytes(const Bitmap& bitmap) { return bitmap.pixels == BitmapPixels::Rgb ? 3 : 4; }

// The bits that the colours are computed with, and how far the results move up in the image's samples.
struct Depth {
    Depth(const Bitmap& bitmap, const YuvImage& image)
        : bits(image.tenBit && bitmap.pixels == BitmapPixels::Rgba10 ? 10 : 8), shift(image.tenBit ? 10 - bits : 0) {}
    int bits, shift;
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

void read(BitmapPixels pixels, const uint8_t* row, int count, int bits, Colours& colours) {
    if (pixels == BitmapPixels::Rgba) readWords<8>(row, count, 0, colours);
    if (pixels == BitmapPixels::Rgba10) readWords<10>(row, count, 10 - bits, colours);
    if (pixels == BitmapPixels::Rgb) readBytes(row, count, colours);
}

template <class Sample>
void writeLuma(const Colours& colours, int count, int shift, Sample* luma) {
    for (int x = 0; x < count; ++x) {
        const float y = (0.299f * colours.red[x] + 0.587f * colours.green[x]) + 0.114f * colours.blue[x];
        luma[x] = int(y + 0.5f) << shift;
    }
}

int roundAway(float value) { return int(value + (value < 0 ? -0.5f : 0.5f)); }

template <class Sample>
void writeChroma(const Colours& upper, const Colours& lower, int count, Depth depth, bool cbFirst, Sample* chroma) {
    float cb[kStrip], cr[kStrip];  // of both rows
    for (int x = 0; x < count; ++x) {
        auto blueness = [x](const Colours& c) {
            return (-0.16873589f * c.red[x] - 0.33126414f * c.green[x]) + 0.5f * c.blue[x];
        };
        auto redness = [x](const Colours& c) {
            return (0.5f * c.red[x] - 0.41868761f * c.green[x]) - 0.08131241f * c.blue[x];
        };
        cb[x] = blueness(upper) + blueness(lower);
        cr[x] = redness(upper) + redness(lower);
    }
    const float *first = cbFirst ? cb : cr, *second = cbFirst ? cr : cb;
    const int middle = 1 << (depth.bits - 1), highest = (1 << depth.bits) - 1;
    for (int x = 0; x < count; x += 2) {
        chroma[x] = std::min(roundAway((first[x] + first[x + 1]) * 0.25f) + middle, highest) << depth.shift;
        chroma[x + 1] = std::min(roundAway((second[x] + second[x + 1]) * 0.25f) + middle, highest) << depth.shift;
    }
}

template <class Sample>
void convertRows(const Bitmap& bitmap, const YuvImage& image, int y) {
    const Depth depth(bitmap, image);
    const auto *rgb = bitmap.row(y), *nextRgb = bitmap.row(y + 1);
    auto *luma = image.lumaRow<Sample>(y), *nextLuma = image.lumaRow<Sample>(y + 1);
    auto* chroma = image.chromaRow<Sample>(y / 2);
    for (int x = 0; x < image.width; x += kStrip) {
        const int count = std::min(kStrip, image.width - x);
        Colours upper, lower;
        read(bitmap.pixels, rgb + x * pixelBytes(bitmap), count, depth.bits, upper);
        read(bitmap.pixels, nextRgb + x * pixelBytes(bitmap), count, depth.bits, lower);
        writeLuma(upper, count, depth.shift, luma + x);
        writeLuma(lower, count, depth.shift, nextLuma + x);
        writeChroma(upper, lower, count, depth, image.cbFirst, chroma + x);
    }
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
        Colours colours;
        read(bitmap.pixels, bitmap.row(y) + x * pixelBytes(bitmap), count, depth.bits, colours);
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

uint32_t clamped(float value, int highest) { return uint32_t(std::clamp(value + 0.5f, 0.0f, float(highest))); }

template <class Sample>
void writePixels(const Sample* luma, const Sample* chroma, int width, bool cbFirst, uint8_t* pixels) {
    constexpr int bits = sizeof(Sample) == 2 ? 10 : 8, highest = (1 << bits) - 1, middle = 1 << (bits - 1);
    constexpr uint32_t opaque = ~0u << 3 * bits;
    for (int x = 0; x < width; ++x) {
        const int pair = x & ~1;
        const float y = luma[x], u = chroma[pair + !cbFirst] - middle, v = chroma[pair + cbFirst] - middle;
        store(pixels + 4 * x, clamped(y + 1.402f * v, highest) |
                                  clamped((y - 0.714f * v) - 0.344f * u, highest) << bits |
                                  clamped(y + 1.772f * u, highest) << 2 * bits | opaque);
    }
}

}  // namespace

YuvImage::YuvImage(const android::VynBufferPlanes& planes)
    : luma(planes.planes[0].data),
      chroma(planes.planes[1].data),
      width(planes.width),
      height(planes.height),
      lumaStride(int32_t(planes.planes[0].rowStride)),
      chromaStride(int32_t(planes.planes[1].rowStride)),
      tenBit(planes.format == 54 || planes.format == 0x7FA30C0A),
      cbFirst(tenBit || planes.format == 35) {}

int rgbToYuv(const Bitmap& from, const YuvImage& to) {
    Bitmap bitmap = from;
    YuvImage image = to;
    const int status = check(bitmap, image);
    if (status != Ok) return status;
    for (int y = 0; y < image.height; y += 2)
        image.tenBit ? convertRows<uint16_t>(bitmap, image, y) : convertRows<uint8_t>(bitmap, image, y);
    return Ok;
}

int yuvToRgb(const YuvImage& from, const Bitmap& to) {
    Bitmap bitmap = to;
    YuvImage image = from;
    const int status = check(bitmap, image);
    if (status != Ok) return status;
    if (bitmap.pixels != (image.tenBit ? BitmapPixels::Rgba10 : BitmapPixels::Rgba)) return Unsupported;
    for (int y = 0; y < image.height; ++y) {
        uint8_t* const pixels = bitmap.row(y);
        if (image.tenBit)
            writePixels(image.lumaRow<uint16_t>(y), image.chromaRow<uint16_t>(y / 2), image.width, image.cbFirst,
                        pixels);
        else
            writePixels(image.lumaRow<uint8_t>(y), image.chromaRow<uint8_t>(y / 2), image.width, image.cbFirst, pixels);
    }
    return Ok;
}

int rgbToYuvInteger(const Bitmap& from, const YuvImage& to) {
    Bitmap bitmap = from;
    YuvImage image = to;
    if (!hasPixels(bitmap, image)) return InvalidArgument;
    takeStrides(bitmap, image, true);
    for (int y = 0; y < image.height; ++y)
        image.tenBit ? convertRowInteger<uint16_t>(bitmap, image, y) : convertRowInteger<uint8_t>(bitmap, image, y);
    return Ok;
}

int yuvToRgbInteger(const YuvImage& from, const Bitmap& to) {
    Bitmap bitmap = to;
    YuvImage image = from;
    if (!hasPixels(bitmap, image)) return InvalidArgument;
    if (image.tenBit || bitmap.pixels != BitmapPixels::Rgba) return Unsupported;
    takeStrides(bitmap, image, true);
    for (int y = 0; y < image.height; ++y)
        writePixelsInteger(image.lumaRow<uint8_t>(y), image.chromaRow<uint8_t>(y / 2), image.width, image.cbFirst,
                           bitmap.row(y));
    return Ok;
}

}  // namespace jov
