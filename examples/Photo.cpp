#include "Picture.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <memory>

#include <jpeglib.h>

Picture readPhoto(const std::string& path) {
    const std::unique_ptr<FILE, int (*)(FILE*)> file(fopen(path.c_str(), "rb"), fclose);
    if (!file) {
        perror(path.c_str());
        exit(EXIT_FAILURE);
    }
    jpeg_decompress_struct jpeg{};
    jpeg_error_mgr errors;
    jpeg.err = jpeg_std_error(&errors);  // prints what is wrong and ends the program
    jpeg_create_decompress(&jpeg);
    jpeg_stdio_src(&jpeg, file.get());
    jpeg_read_header(&jpeg, TRUE);
    jpeg.out_color_space = JCS_RGB;
    jpeg_start_decompress(&jpeg);
    Picture photo(jpeg.output_width, jpeg.output_height);
    std::vector<uint8_t> samples(size_t(3) * photo.width);
    while (jpeg.output_scanline < jpeg.output_height) {
        uint16_t* const out = photo.at(0, jpeg.output_scanline);
        JSAMPROW row = samples.data();
        jpeg_read_scanlines(&jpeg, &row, 1);
        std::transform(samples.begin(), samples.end(), out, [](uint8_t sample) { return sample * Picture::kUnit; });
    }
    jpeg_finish_decompress(&jpeg);
    jpeg_destroy_decompress(&jpeg);
    return photo;
}
