#pragma once

// The image steps of the offline camera.

#include <android/hardware_buffer.h>
#include <system/camera_metadata.h>

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace standin {

// Samples of 16 bits, whatever depth they came in: the highest bits count.
struct Plane {
    int width = 0, height = 0;
    std::vector<uint16_t> samples;

    const uint16_t* row(int y) const { return &samples[size_t(y) * width]; }
    uint16_t* row(int y) { return &samples[size_t(y) * width]; }
};
// Full range; the planes show the same picture and may differ in size.
struct Image {
    Plane y, cb, cr;
};

struct Size {
    int width = 0, height = 0;
    bool operator==(const Size&) const = default;
};
struct Region {
    double left = 0, top = 0, width = 1, height = 1;  // parts of an image
};
struct Sensor {
    int whiteLevel = 1023;
    int mosaic = 0;  // 0 RGGB, 1 GRBG, 2 GBRG, 3 BGGR
};

// The planes of an image in a buffer's memory, and the buffer's own format.
struct BufferView {
    uint32_t format = 0;
    AHardwareBuffer_Planes planes{};
};
// As the buffer itself has them; nothing when an image of this size doesn't fit in.
std::optional<BufferView> viewOf(AHardwareBuffer* buffer, Size size);
// As a buffer of just this size would have them, in the memory of a larger one.
std::optional<BufferView> packedViewOf(AHardwareBuffer* buffer, Size size);

// What the crop tag leaves of an image, cut to the shape of the output.
Region cropOf(const camera_metadata* metadata, Size input, Size output);

bool is10BitFormat(uint32_t format);
bool isRawFormat(uint32_t format);
Image readYuv(const BufferView& view, Size size);
Image readRaw(const BufferView& view, Size size, const camera_metadata* metadata, const Sensor& sensor);
Image meanOf(const std::vector<Image>& images);
Image resized(Image image, const Region& region, Size size);
void writeYuv(const Image& image, const BufferView& view);
void unpackRaw(const BufferView& from, const BufferView& to, Size size);

// A JPEG with the EXIF and profile segments that cameras write, or nothing when it doesn't fit. Its length.
size_t writeJpeg(const Image& image, const camera_metadata* metadata, bool isDisplayP3, std::span<uint8_t> to);

template <class T>
T valueOf(const camera_metadata* metadata, uint32_t tag, T def) {
    camera_metadata_ro_entry_t entry;
    if (!metadata || find_camera_metadata_ro_entry(metadata, tag, &entry) != 0 || entry.count == 0) return def;
    return *reinterpret_cast<const T*>(entry.data.u8);
}

}  // namespace standin
