/*
 * Plays the phone's part around the library: a window to draw into, and numbers for the metadata
 * tags. The library fills the window, refresh() takes the frames that have come and remembers the
 * newest, and photograph() encodes that one as a JPEG. So a photograph shows the state of the last
 * refresh(), not frames that came later.
 */
#include "Screen.h"

#include <pictral/VynBuffer.h>
#include <pictral/VynWindow.h>

#include "standin.h"

#include <android/native_window.h>
#include <system/camera_metadata.h>

#include <cstdio>
#include <cstdlib>

#include <jpeglib.h>

Screen::Screen() : mWindow(standin::newWindow()) {}

Screen::~Screen() {
    camVynWindowDisconnect(mWindow);  // the library has let go of it only now
    ANativeWindow_release(mWindow);
}

int Screen::refresh() {
    const std::vector<standin::Frame> frames = standin::takeFrames(mWindow);
    // Only the newest frame is kept. When none has come, the earlier picture stays on the screen.
    if (!frames.empty()) mShown = frames.back().buffer;
    return static_cast<int>(frames.size());
}

std::vector<uint8_t> Screen::photograph() const {
    const PlaneLock lock(mShown, kLockRead);
    if (!lock) return {};
    const VynBufferPlanes& image = lock.planes;
    jpeg_compress_struct encoder;
    jpeg_error_mgr errors;
    encoder.err = jpeg_std_error(&errors);
    jpeg_create_compress(&encoder);
    unsigned char* data = nullptr;
    unsigned long size = 0;
    jpeg_mem_dest(&encoder, &data, &size);
    encoder.image_width = image.width;
    encoder.image_height = image.height;
    encoder.input_components = 3;
    encoder.in_color_space = JCS_YCbCr;
    jpeg_set_defaults(&encoder);
    jpeg_set_quality(&encoder, 95, TRUE);
    jpeg_start_compress(&encoder, TRUE);
    std::vector<uint8_t> row(size_t{3} * image.width);
    for (uint32_t y = 0; y < image.height; ++y) {
        const uint8_t* const luma = image.planes[0].data + size_t{y} * image.planes[0].rowStride;
        const uint8_t* const chroma = image.planes[1].data + size_t{y / 2} * image.planes[1].rowStride;
        for (uint32_t x = 0; x < image.width; ++x) {
            row[3 * x] = luma[x];
            // libjpeg wants luma, Cb, Cr: pixel 5 takes Cb from byte 5 and Cr from byte 4 of the
            // chroma row.
            row[3 * x + 1] = chroma[x / 2 * 2 + 1];  // red comes first
            row[3 * x + 2] = chroma[x / 2 * 2];
        }
        JSAMPROW rows = row.data();
        jpeg_write_scanlines(&encoder, &rows, 1);
    }
    jpeg_finish_compress(&encoder);
    jpeg_destroy_compress(&encoder);
    // libjpeg has allocated the data and jpeg_destroy_compress() leaves it alone, so it is copied
    // and then freed here.
    const std::vector<uint8_t> jpeg(data, data + size);
    free(data);
    return jpeg;
}

KV makersTags() {
    constexpr struct {
        const char* name;
        int type;
    } kTags[] = {
#define VENDOR_TAG(name, type) {name, type},
#include <pictral/names/VendorTags.def>
    };
    KV tags;
    // Android keeps the numbers from here on for tags of the makers; they are given out in the
    // order of the list.
    uint32_t id = 0x80000000;
    for (const auto& [name, type] : kTags) {
        // The metadata functions need the type of a tag, so it is made known along with the
        // number.
        standin::tagTypes({{id, type}});
        tags.push_back({name, std::to_string(id++)});
    }
    return tags;
}
