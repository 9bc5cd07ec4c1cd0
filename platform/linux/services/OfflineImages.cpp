/*
 * Turns camera buffers into images and back. An Image has three planes of 16-bit samples with the
 * value in the high bits, so that 8-bit, 10-bit and raw sources are averaged and scaled alike. A
 * view comes first, from viewOf() or packedViewOf(), which compare it with the buffer's memory;
 * readYuv() or readRaw() fills the image, and resized() brings it to the output's size before
 * writeYuv() rounds it to the buffer's depth. Nothing is kept between calls.
 */
#include "OfflineImages.h"

#include "standin.h"

#include <system/graphics.h>
#include <unistd.h>
#include <vndk/hardware_buffer.h>

#include <algorithm>
#include <cmath>
#include <utility>

namespace standin {
namespace {

constexpr uint32_t kPrivateP010 = 0x7FA30C0A;
constexpr float kBlackLevel = 64;

// Rounded up, so that an odd last column or row has chroma as well: 5 x 3 gives 3 x 2.
Size chromaSize(Size size) { return {(size.width + 1) / 2, (size.height + 1) / 2}; }

Plane planeOf(Size size) { return {size.width, size.height, std::vector<uint16_t>(size_t(size.width) * size.height)}; }

// The end of the first descriptor is the size of the memory behind it. A failed seek gives 0,
// which no view fits into.
size_t memoryOf(const AHardwareBuffer* buffer) {
    const off_t size = lseek(AHardwareBuffer_getNativeHandle(buffer)->data[0], 0, SEEK_END);
    return size < 0 ? 0 : size_t(size);
}

// The planes of a buffer, whose addresses hold as long as it lives.
AHardwareBuffer_Planes planesOf(AHardwareBuffer* buffer) {
    // Stays zeroed if the lock fails; fits() then turns the view down for having no planes.
    AHardwareBuffer_Planes planes{};
    if (AHardwareBuffer_lockPlanes(buffer, AHARDWAREBUFFER_USAGE_CPU_READ_OFTEN, -1, nullptr, &planes) == 0)
        AHardwareBuffer_unlock(buffer, nullptr);
    return planes;
}

bool fits(const BufferView& view, Size size, const void* memory, size_t bytes) {
    // The offset just behind a plane's last sample. The last row counts with its width, not its
    // stride: 1080 rows of 1920 bytes at a stride of 2048 end at 1079 * 2048 + 1920 = 2211712.
    const auto end = [&](const AHardwareBuffer_Plane& plane, Size part, size_t width) {
        return static_cast<const char*>(plane.data) - static_cast<const char*>(memory) +
               size_t(part.height - 1) * plane.rowStride + width;
    };
    if (view.planes.planeCount == 0 || size.width < 1 || size.height < 1) return false;
    const auto* const planes = view.planes.planes;
    // RAW10 packs 4 pixels into 5 bytes, and a started group counts whole: a width of 10 takes 15
    // bytes.
    const size_t row = view.format == HAL_PIXEL_FORMAT_RAW10 ? size_t(size.width + 3) / 4 * 5
                                                             : size_t(size.width) * planes[0].pixelStride;
    if (row > planes[0].rowStride || end(planes[0], size, row) > bytes) return false;
    const Size half = chromaSize(size);
    return view.planes.planeCount < 3 ||
           end(planes[1], half, size_t(half.width - 1) * planes[1].pixelStride + 1) <= bytes;
}

// The shift lifts samples into the high bits: with 8, 0x80 becomes 0x8000. Strides are in bytes,
// so the step is divided by the sample's size; chroma interleaved in bytes has a step of 2.
template <class T>
Plane readPlane(const AHardwareBuffer_Plane& from, Size size, int shift) {
    Plane plane = planeOf(size);
    const size_t step = from.pixelStride / sizeof(T);
    for (int y = 0; y < size.height; ++y) {
        const auto* in =
            reinterpret_cast<const T*>(static_cast<const uint8_t*>(from.data) + size_t(y) * from.rowStride);
        uint16_t* const out = plane.row(y);
        for (int x = 0; x < size.width; ++x) out[x] = uint16_t(in[x * step] << shift);
    }
    return plane;
}

// Rounded to the highest `bits` bits, which then stand high in a sample of T.
template <class T>
void writePlane(const Plane& plane, const AHardwareBuffer_Plane& to, int bits) {
    constexpr int kDrop = 16 - int(sizeof(T)) * 8;
    // For 8 bits these are 128 and a mask that clears the low 8: 0x12C0 becomes 0x1340, then
    // 0x1300, and 0x13 is stored. The cap at 0xFFFF keeps the brightest samples from running over
    // to 0.
    const int half = 1 << (15 - bits), mask = -(1 << (16 - bits));
    const size_t step = to.pixelStride / sizeof(T);
    for (int y = 0; y < plane.height; ++y) {
        const uint16_t* const in = plane.row(y);
        auto* out = reinterpret_cast<T*>(static_cast<uint8_t*>(to.data) + size_t(y) * to.rowStride);
        for (int x = 0; x < plane.width; ++x) out[x * step] = T((std::min(in[x] + half, 0xFFFF) & mask) >> kDrop);
    }
}

// A raw row as numbers.
void readRawRow(const BufferView& view, int y, int width, uint16_t* out) {
    const auto* row =
        static_cast<const uint8_t*>(view.planes.planes[0].data) + size_t(y) * view.planes.planes[0].rowStride;
    if (view.format != HAL_PIXEL_FORMAT_RAW10) {
        std::copy_n(reinterpret_cast<const uint16_t*>(row), width, out);
        return;
    }
    // Four bytes hold the high 8 bits of four pixels, the fifth their low 2 bits, the first pixel
    // lowest. Pixel 6 is in the group at byte 5: its high bits are in byte 7, its low ones in bits
    // 4 and 5 of byte 9.
    for (int x = 0; x < width; ++x) {
        const uint8_t* const group = row + x / 4 * 5;
        out[x] = uint16_t(group[x % 4] << 2 | (group[4] >> x % 4 * 2 & 3));
    }
}

// Where the middle of each output sample lies in the input: the sample before it, and the weight of the next.
struct Tap {
    int at, next;
    int weight;  // of 256
};
std::vector<Tap> tapsOf(int input, double start, double length, int output) {
    std::vector<Tap> taps(output);
    for (int i = 0; i < output; ++i) {
        // Halving 4 samples puts the middles at 0.5 and 2.5, each an even mix of two neighbours.
        // When enlarging, the outermost middles fall outside the input and are held at its edge.
        const double place = std::clamp((start + (i + 0.5) * length / output) * input - 0.5, 0.0, input - 1.0);
        const int at = int(place);
        taps[i] = {at, std::min(at + 1, input - 1), int(std::lround((place - at) * 256))};
    }
    return taps;
}

Plane resizedPlane(Plane from, const Region& region, Size size) {
    const bool isWhole = region.left == 0 && region.top == 0 && region.width == 1 && region.height == 1;
    // Nothing to do, so the samples are handed on without a copy.
    if (isWhole && Size{from.width, from.height} == size) return from;
    const auto columns = tapsOf(from.width, region.left, region.width, size.width);
    const auto rows = tapsOf(from.height, region.top, region.height, size.height);
    Plane plane = planeOf(size);
    for (int y = 0; y < size.height; ++y) {
        const uint16_t *const upper = from.row(rows[y].at), *const lower = from.row(rows[y].next);
        const uint32_t below = uint32_t(rows[y].weight), above = 256 - below;
        uint16_t* const out = plane.row(y);
        for (int x = 0; x < size.width; ++x) {
            const auto [at, next, weight] = columns[x];
            const uint32_t left = upper[at] * above + lower[at] * below,
                           right = upper[next] * above + lower[next] * below;
            // The weights of both directions multiply to 65536 in total, so adding half of that
            // and shifting by 16 gives the rounded mean.
            out[x] =
                uint16_t((uint64_t{left} * uint32_t(256 - weight) + uint64_t{right} * uint32_t(weight) + 32768) >> 16);
        }
    }
    return plane;
}

// The first plane's address is taken as the start of the buffer's memory, from which the view's
// offsets are counted.
std::optional<BufferView> checked(AHardwareBuffer* buffer, BufferView view, Size size) {
    if (!fits(view, size, planesOf(buffer).planes[0].data, memoryOf(buffer))) return std::nullopt;
    return view;
}

uint32_t formatOf(const AHardwareBuffer* buffer) {
    AHardwareBuffer_Desc desc;
    AHardwareBuffer_describe(buffer, &desc);
    return desc.format;
}

}  // namespace

std::optional<BufferView> viewOf(AHardwareBuffer* buffer, Size size) {
    return checked(buffer, {formatOf(buffer), planesOf(buffer)}, size);
}

// Same memory as viewOf(), but with the planes where planesAt() puts them for this size.
std::optional<BufferView> packedViewOf(AHardwareBuffer* buffer, Size size) {
    const uint32_t format = formatOf(buffer);
    void* const memory = planesOf(buffer).planes[0].data;
    return checked(buffer, {format, planesAt(memory, format, size.width, size.height)}, size);
}

// Starts from the crop region in the metadata, or from the whole input if there's no usable one,
// and trims it around its middle to the output's shape. A 4000 x 3000 input for 1600 x 900 keeps
// 2250 rows from row 375 on: top 0.125, height 0.75.
Region cropOf(const camera_metadata* metadata, Size input, Size output) {
    double left = 0, top = 0, width = input.width, height = input.height;
    camera_metadata_ro_entry_t crop;
    if (metadata && find_camera_metadata_ro_entry(metadata, ANDROID_SCALER_CROP_REGION, &crop) == 0 &&
        crop.count == 4 && crop.data.i32[2] > 0 && crop.data.i32[3] > 0) {
        left = std::clamp(crop.data.i32[0], 0, input.width - 1);
        top = std::clamp(crop.data.i32[1], 0, input.height - 1);
        width = std::min<double>(crop.data.i32[2], input.width - left);
        height = std::min<double>(crop.data.i32[3], input.height - top);
    }
    const double wide = height * output.width / output.height, high = width * output.height / output.width;
    if (wide < width) {
        left += (width - wide) / 2;
        width = wide;
    } else if (high < height) {
        top += (height - high) / 2;
        height = high;
    }
    return {left / input.width, top / input.height, width / input.width, height / input.height};
}

bool is10BitFormat(uint32_t format) { return format == HAL_PIXEL_FORMAT_YCBCR_P010 || format == kPrivateP010; }
bool isRawFormat(uint32_t format) { return format == HAL_PIXEL_FORMAT_RAW10 || format == HAL_PIXEL_FORMAT_RAW16; }

Image readYuv(const BufferView& view, Size size) {
    const auto* const planes = view.planes.planes;
    const Size half = chromaSize(size);
    // 10-bit samples stand high in their 16 bits already; 8-bit ones are shifted there.
    if (is10BitFormat(view.format))
        return {readPlane<uint16_t>(planes[0], size, 0), readPlane<uint16_t>(planes[1], half, 0),
                readPlane<uint16_t>(planes[2], half, 0)};
    return {readPlane<uint8_t>(planes[0], size, 8), readPlane<uint8_t>(planes[1], half, 8),
            readPlane<uint8_t>(planes[2], half, 8)};
}

// Each cell of 2 x 2 sensor pixels gives one colour.
Image readRaw(const BufferView& view, Size size, const camera_metadata* metadata, const Sensor& sensor) {
    // An odd last column or row is left out. All three planes get this size, chroma too; resized()
    // halves the chroma later.
    const Size cells{size.width / 2, size.height / 2};
    Image image{planeOf(cells), planeOf(cells), planeOf(cells)};
    const float black = valueOf(metadata, ANDROID_SENSOR_DYNAMIC_BLACK_LEVEL, kBlackLevel);
    // With white at 1023 and black at 64, the scale is 65280 / 959, about 68.07, and white comes
    // out as 0xFF00.
    const float scale = 65280 / (float(sensor.whiteLevel) - black);  // 255 in the highest bits
    const int red = sensor.mosaic & 3;                               // its place in the cell: 0 1 / 2 3
    std::vector<uint16_t> upper(size_t(size.width) + 1), lower(size_t(size.width) + 1);
    const auto sample = [](float value) { return uint16_t(std::clamp(value, 0.0f, 65280.0f) + 0.5f); };
    for (int y = 0; y < cells.height; ++y) {
        readRawRow(view, 2 * y, size.width, upper.data());
        readRawRow(view, 2 * y + 1, size.width, lower.data());
        for (int x = 0; x < cells.width; ++x) {
            const uint16_t cell[] = {upper[2 * x], upper[2 * x + 1], lower[2 * x], lower[2 * x + 1]};
            // Blue is diagonally across from red, and green has the other two places: with red at
            // 1, blue is at 2 and green at 0 and 3.
            const float r = (cell[red] - black) * scale, b = (cell[3 - red] - black) * scale;
            const float g = ((cell[red ^ 1] + cell[red ^ 2]) / 2.0f - black) * scale;
            const float luma = 0.299f * r + 0.587f * g + 0.114f * b;
            image.y.row(y)[x] = sample(luma);
            // 32768 is the middle, so grey, where all colours equal the luma, has no tint.
            image.cb.row(y)[x] = sample(32768 + (b - luma) * 0.564f);
            image.cr.row(y)[x] = sample(32768 + (r - luma) * 0.713f);
        }
    }
    return image;
}

// Needs at least one image, and all of the same size. Half the count is added for rounding: 10, 11
// and 11 give 33 / 3 = 11.
Image meanOf(const std::vector<Image>& images) {
    Image mean = images.front();
    for (Plane Image::*const plane : {&Image::y, &Image::cb, &Image::cr}) {
        auto& samples = (mean.*plane).samples;
        for (size_t i = 0; i < samples.size(); ++i) {
            uint32_t sum = 0;
            for (const Image& image : images) sum += (image.*plane).samples[i];
            samples[i] = uint16_t((sum + images.size() / 2) / images.size());
        }
    }
    return mean;
}

// One region serves all planes because it's in shares, whatever size each plane has before.
Image resized(Image image, const Region& region, Size size) {
    const Size half = chromaSize(size);
    return {resizedPlane(std::move(image.y), region, size), resizedPlane(std::move(image.cb), region, half),
            resizedPlane(std::move(image.cr), region, half)};
}

// Goes by the size of the image's planes, not the view's, so the image must have been resized to
// the view's size.
void writeYuv(const Image& image, const BufferView& view) {
    const auto write = is10BitFormat(view.format) ? writePlane<uint16_t> : writePlane<uint8_t>;
    const int bits = is10BitFormat(view.format) ? 10 : 8;
    write(image.y, view.planes.planes[0], bits);
    write(image.cb, view.planes.planes[1], bits);
    write(image.cr, view.planes.planes[2], bits);
}

// Writes 16-bit samples straight into the buffer and keeps their values, without lifting them to
// the high bits as readRaw() does.
void unpackRaw(const BufferView& from, const BufferView& to, Size size) {
    const AHardwareBuffer_Plane& plane = to.planes.planes[0];
    for (int y = 0; y < size.height; ++y)
        readRawRow(from, y, size.width,
                   reinterpret_cast<uint16_t*>(static_cast<uint8_t*>(plane.data) + size_t(y) * plane.rowStride));
}

}  // namespace standin
