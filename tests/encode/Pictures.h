/*
 * Fills buffers with ramps whose value at any pixel a test can compute again, and decodes JPEGs
 * into packed rows to compare with them. sample() is the link between the two: picture() writes it
 * and a test expects it back, within the loss of the encoding.
 */
#pragma once

// Pictures to encode, and what comes back from a JPEG.

#include <pictral/VynBuffer.h>

#include <gtest/gtest.h>

#include <cstdint>
#include <cstdio>  // jpeglib.h needs it
#include <cstdlib>
#include <cstring>
#include <vector>

#include <jpeglib.h>

namespace pictures {

using Bytes = std::vector<uint8_t>;

constexpr uint32_t kNv21 = 17, kYuv420 = 35, kP010 = 54, kBlob = 33;

// Pictures whose luma, Cb and Cr rise slowly in different directions.
inline int sample(int component, int x, int y) {
    // At (20, 10) this gives 85, 100 and 175. Pictures must stay small enough for 0 to 255, as
    // larger values would wrap when stored.
    const int values[] = {60 + x + y / 2, 90 + x / 2, 180 - y / 2};
    return values[component];
}

inline BufferRef buffer(uint32_t width, uint32_t height, uint32_t format) {
    AHardwareBuffer* made = nullptr;
    EXPECT_EQ(0, camVynBufferAllocate(width, height, format, &made, 0x33, nullptr));
    return BufferRef(made);
}

inline BufferRef picture(int width, int height, uint32_t format) {
    BufferRef made = buffer(width, height, format);
    const PlaneLock lock(made.get(), kLockReadWrite);
    const VynBufferPlane &luma = lock.planes.planes[0], &chroma = lock.planes.planes[1];
    const auto put = [&](const VynBufferPlane& plane, int x, int y, int value) {
        // P010 keeps its ten bits at the top of 16, so 85 is stored as 0x5500. The row stride
        // counts bytes and is applied before the cast.
        if (format == kP010)
            reinterpret_cast<uint16_t*>(plane.data + y * plane.rowStride)[x] = value << 8;
        else
            plane.data[y * plane.rowStride + x] = value;
    };
    memset(luma.data, 255, lock.planes.size);  // what stands beside the picture must not reach the JPEG
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) put(luma, x, y, sample(0, x, y));
    // NV21 has Cr first and the other formats Cb: the comparison adds 1 to x for Cb in NV21 and
    // for Cr elsewhere.
    for (int y = 0; y < height; y += 2)
        for (int x = 0; x < width; x += 2)
            for (const int component : {1, 2})
                put(chroma, x + ((component == 1) == (format == kNv21)), y / 2, sample(component, x, y));
    return made;
}

struct Decoded {
    int width = 0, height = 0, components = 0;
    Bytes pixels;
};

inline Decoded decode(const uint8_t* jpeg, size_t size) {
    jpeg_decompress_struct info{};
    jpeg_error_mgr errors;
    info.err = jpeg_std_error(&errors);
    // libjpeg requires that this handler never returns. It is set after jpeg_std_error(), which
    // fills in the defaults.
    errors.error_exit = [](j_common_ptr common) {
        common->err->output_message(common);
        abort();
    };
    jpeg_create_decompress(&info);
    jpeg_mem_src(&info, jpeg, size);
    jpeg_read_header(&info, TRUE);
    // Keeps luma and chroma as stored, so that pixels compare directly with sample().
    info.out_color_space = info.num_components == 1 ? JCS_GRAYSCALE : JCS_YCbCr;
    jpeg_start_decompress(&info);
    Decoded out{static_cast<int>(info.output_width), static_cast<int>(info.output_height), info.output_components, {}};
    out.pixels.resize(size_t(out.width) * out.height * out.components);
    while (info.output_scanline < info.output_height) {
        JSAMPROW row = out.pixels.data() + size_t(info.output_scanline) * out.width * out.components;
        jpeg_read_scanlines(&info, &row, 1);
    }
    // libjpeg only counts damaged data as warnings and decodes on.
    EXPECT_EQ(0, errors.num_warnings);
    jpeg_finish_decompress(&info);
    jpeg_destroy_decompress(&info);
    return out;
}

}  // namespace pictures
