#pragma once

// How a frame was taken, as the camera tells it to the library and the picture then to its viewers.

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

struct camera_metadata;

// 0: not known.
struct Shot {
    int64_t time = 0;          // ms since 1970
    std::string offset;        // of the local time from UTC, like +01:00
    int64_t exposureTime = 0;  // ns
    int32_t iso = 0;
    int32_t compensation = 0;  // of the exposure, in sixths: 6 is twice the light
    float aperture = 0;        // f-number
    float focalLength = 0;     // mm
    int32_t boost = 200;       // percent: the camera doubles the light behind the sensor, and half of that is the ISO
    int32_t orientation = 0;   // degrees to the right that put the picture upright
    bool isMirrored = false;   // the photo's file; readPhoto puts that right
    bool hasFlash = false, hasOwnWhiteBalance = false;
    std::optional<std::array<double, 3>> place;  // latitude, longitude, altitude in metres
    int64_t placeTime = 0;                       // s since 1970
};

Shot shotNow();
// From the photo's EXIF data.
Shot readShot(const std::string& path);
// The photo's EXIF data for a picture of this size that was made of it and needs no turning.
std::vector<uint8_t> exifForUpright(const std::string& path, int width, int height);

// Blocks for the library, which takes over those of frames; the caller frees the camera's.
camera_metadata* describeFrame(const Shot& shot);
camera_metadata* describeCamera();
