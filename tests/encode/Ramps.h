#pragma once

// JPEGs of every kind, with EXIF data when a test wants them.

#include <cstdint>
#include <cstdio>  // jpeglib.h needs it
#include <cstdlib>
#include <vector>

#include <jpeglib.h>

namespace ramps {

using Bytes = std::vector<uint8_t>;

// A picture whose three components rise slowly in different directions.
inline int sample(int component, int x, int y) {
    const int values[] = {40 + 2 * x + y, 90 + x, 170 - y};
    return values[component];
}

struct Picture {
    int width, height;
    int across = 2, down = 2;  // luma samples for each chroma sample
    J_COLOR_SPACE colors = JCS_YCbCr;
    bool progressive = false;
    Bytes exif = {};
    int (*samples)(int component, int x, int y) = sample;

    Bytes encode() const {
        jpeg_compress_struct info{};
        jpeg_error_mgr errors;
        info.err = jpeg_std_error(&errors);
        jpeg_create_compress(&info);
        unsigned char* out = nullptr;
        unsigned long size = 0;
        jpeg_mem_dest(&info, &out, &size);
        info.image_width = width;
        info.image_height = height;
        info.in_color_space = colors;
        info.input_components = colors == JCS_GRAYSCALE ? 1 : colors == JCS_CMYK ? 4 : 3;
        jpeg_set_defaults(&info);
        if (colors == JCS_RGB) jpeg_set_colorspace(&info, JCS_RGB);  // else it would become luma and chroma
        jpeg_set_quality(&info, 98, TRUE);
        info.comp_info[0].h_samp_factor = across;
        info.comp_info[0].v_samp_factor = down;
        if (progressive) jpeg_simple_progression(&info);
        jpeg_start_compress(&info, TRUE);
        if (!exif.empty()) jpeg_write_marker(&info, JPEG_APP0 + 1, exif.data(), exif.size());
        Bytes row(width * info.input_components);
        for (int y = 0; y < height; ++y) {
            for (size_t i = 0; i < row.size(); ++i)
                row[i] = samples(i % info.input_components % 3, i / info.input_components, y);
            JSAMPROW rows[] = {row.data()};
            jpeg_write_scanlines(&info, rows, 1);
        }
        jpeg_finish_compress(&info);
        jpeg_destroy_compress(&info);
        Bytes jpeg(out, out + size);
        free(out);
        return jpeg;
    }
};

}  // namespace ramps
