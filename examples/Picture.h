#pragma once

// What the camera sees: a drawn scene, or one of the user's photos.

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

struct AHardwareBuffer;

struct Picture {
    static constexpr int kUnit =
        64;  // samples count in parts of those of a JPEG: 255 units are white, more is brighter

    int width = 0, height = 0;
    std::vector<uint16_t> samples;  // red, green and blue of each pixel

    Picture(int width, int height) : width(width), height(height), samples(size_t(3) * width * height) {}
    uint16_t* at(int x, int y) { return &samples[3 * (size_t(y) * width + x)]; }
    const uint16_t* at(int x, int y) const { return &samples[3 * (size_t(y) * width + x)]; }
};

// Fine lines, text, smooth gradients and flat patches, a sun and a lamp; always the same.
Picture drawScene(int width, int height);
// As the sensor saw it, whatever way the camera was held. Both end the program with a message when the file is no
// JPEG or damaged.
struct PhotoSize {
    int width, height;
    bool operator==(const PhotoSize&) const = default;
};
PhotoSize sizeOfPhoto(const std::string& path);
Picture readPhoto(const std::string& path);
// What its colours mean, as an ICC profile; empty: those of sRGB.
std::vector<uint8_t> profileOfPhoto(const std::string& path);
enum class Colours { SRGB, DISPLAY_P3, OTHER };
Colours coloursOf(const std::vector<uint8_t>& profile);

// How a frame differs from what is in front of the camera.
struct Exposure {
    float light = 1;               // as a multiple of the usual
    float scale = 1;               // pixels of the picture for one of the frame
    float x = 0, y = 0, turn = 0;  // where the hand has moved the camera: pixels, radians
    uint32_t noise = 0;            // another number, other noise; 0: none
};
// The frame as the camera delivers it; the caller has its one reference. Null without memory.
AHardwareBuffer* expose(const Picture& picture, const Exposure& exposure);

// Calls the function with each row number, on all processors.
void forEachRow(int rows, const std::function<void(int row)>& function);
