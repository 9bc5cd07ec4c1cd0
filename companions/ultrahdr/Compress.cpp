/*
 * Turns raw images into JPEG streams in memory with libjpeg. Both entry points choose a colour
 * space and a matching row function and go through compress(), which feeds the encoder row by row
 * in run() and hands the finished block over in give(). Errors inside libjpeg come back as false
 * from run(), and the output is filled only when everything has worked. The caller then owns the
 * block and releases it with free().
 */
#include "ultrahdr/Compress.h"

#include <csetjmp>
#include <cstdio>  // jpeglib.h needs it
#include <cstdlib>
#include <vector>

#include <jpeglib.h>

namespace uhdr {
namespace {

// What libjpeg takes of row y; `room` holds three bytes a pixel.
using RowOf = uint8_t* (*)(const UhdrImage& image, uint64_t y, uint8_t* room);

// Points straight into the image, so nothing is copied. Strides count pixels, and 0 means rows
// without gaps.
uint8_t* rgbRow(const UhdrImage& image, uint64_t y, uint8_t*) {
    return static_cast<uint8_t*>(image.data) + 3 * (image.lumaStride ? image.lumaStride : image.width) * y;
}

// Takes the first of each three bytes, which is right only for images that passed isGray().
uint8_t* grayRow(const UhdrImage& image, uint64_t y, uint8_t* room) {
    const uint8_t* const from = rgbRow(image, y, room);
    for (uint64_t x = 0; x < image.width; ++x) room[x] = from[3 * x];
    return room;
}

// Gives each pixel as Y, Cb, Cr, the order JCS_YCbCr asks for. NV21 stores Cr first, so the second
// byte of a pair is read first. Two by two pixels share one pair.
uint8_t* nv21Row(const UhdrImage& image, uint64_t y, uint8_t* room) {
    const uint64_t lumaStride = image.lumaStride ? image.lumaStride : image.width;
    const uint64_t chromaStride = image.chromaStride ? image.chromaStride : (image.width + 1) & ~uint64_t{1};
    const uint8_t* const luma = static_cast<const uint8_t*>(image.data) + lumaStride * y;
    const uint8_t* const chroma = static_cast<const uint8_t*>(image.chromaData) + chromaStride * (y / 2);
    for (uint64_t x = 0; x < image.width; ++x) {
        room[3 * x] = luma[x];
        room[3 * x + 1] = chroma[x / 2 * 2 + 1];
        room[3 * x + 2] = chroma[x / 2 * 2];
    }
    return room;
}

bool isGray(const UhdrImage& image) {
    for (uint64_t y = 0; y < image.height; ++y) {
        const uint8_t* const row = rgbRow(image, y, nullptr);
        for (uint64_t x = 0; x < 3 * image.width; x += 3)
            if (row[x] != row[x + 1] || row[x] != row[x + 2]) return false;
    }
    return true;
}

// libjpeg reports an error by a call that must not return; it jumps back into run().
class Compression {
public:
    Compression() {
        mInfo.err = jpeg_std_error(&mErrors);
        // Lets the error handler find its way back to this object. jpeg_create_compress clears the
        // rest of the struct but keeps `err` and `client_data`.
        mInfo.client_data = this;
        mErrors.error_exit = [](j_common_ptr info) {
            info->err->output_message(info);
            longjmp(static_cast<Compression*>(info->client_data)->mEscape, 1);
        };
    }
    ~Compression() {
        jpeg_destroy_compress(&mInfo);
        free(mBlock);
    }
    Compression(const Compression&) = delete;
    Compression& operator=(const Compression&) = delete;

    bool run(const UhdrImage& image, J_COLOR_SPACE colours, int quality, RowOf rowOf, uint8_t* room) {
        // Must stand before the first libjpeg call, as each may jump here. Nothing with a
        // destructor is created after it, since a jump would skip that; this is why `room` comes
        // from the caller.
        if (setjmp(mEscape)) return false;
        jpeg_create_compress(&mInfo);
        jpeg_mem_dest(&mInfo, &mBlock, &mSize);
        mInfo.image_width = image.width;
        mInfo.image_height = image.height;
        mInfo.in_color_space = colours;
        mInfo.input_components = colours == JCS_GRAYSCALE ? 1 : 3;
        // The defaults depend on in_color_space and set a quality of their own, so they come after
        // the one and before the other.
        jpeg_set_defaults(&mInfo);
        jpeg_set_quality(&mInfo, quality, TRUE);
        // The default halves the chroma each way. That suits NV21, which has no more, but would
        // blur an RGB map's colours.
        if (colours == JCS_RGB) mInfo.comp_info[0].h_samp_factor = mInfo.comp_info[0].v_samp_factor = 1;
        jpeg_start_compress(&mInfo, TRUE);
        while (mInfo.next_scanline < mInfo.image_height) {
            // jpeg_write_scanlines moves next_scanline on, which ends the loop.
            JSAMPROW row = rowOf(image, mInfo.next_scanline, room);
            jpeg_write_scanlines(&mInfo, &row, 1);
        }
        jpeg_finish_compress(&mInfo);
        return true;
    }

    bool give(int spare, UhdrCompressedImage& out) {
        // Length and maxLength must both fit into 32 signed bits. A stream of 1000 bytes with 200
        // spare gives a length of 1000 and a maxLength of 1200.
        if (mSize > static_cast<unsigned long>(INT32_MAX - spare)) return false;
        void* const block = realloc(mBlock, mSize + spare);
        // A failed realloc leaves the old block alone, and mBlock still owns it.
        if (!block) return false;
        mBlock = nullptr;
        out.data = block;
        out.length = mSize;
        out.maxLength = mSize + spare;
        return true;
    }

private:
    jpeg_compress_struct mInfo{};
    jpeg_error_mgr mErrors{};
    jmp_buf mEscape;
    unsigned char* mBlock = nullptr;
    unsigned long mSize = 0;
};

bool compress(const UhdrImage& image, J_COLOR_SPACE colours, int quality, RowOf rowOf, int spare,
              UhdrCompressedImage& out) {
    std::vector<uint8_t> room(3 * image.width);
    Compression compression;
    return compression.run(image, colours, quality, rowOf, room.data()) && compression.give(spare, out);
}

}  // namespace

bool compressNv21(const UhdrImage& image, int quality, int spare, UhdrCompressedImage& out) {
    return compress(image, JCS_YCbCr, quality, nv21Row, spare, out);
}

bool compressRgb(const UhdrImage& image, int quality, UhdrCompressedImage& out) {
    const bool gray = isGray(image);
    // Colour space and row function belong together: JCS_GRAYSCALE reads one byte a pixel, JCS_RGB
    // three.
    return compress(image, gray ? JCS_GRAYSCALE : JCS_RGB, quality, gray ? grayRow : rgbRow, 0, out);
}

}  // namespace uhdr
