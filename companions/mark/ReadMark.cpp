// read-mark PICTURE: prints the text and the flag that a marked JPEG holds.

#include "mark/Mark.h"

#include <cstdio>
#include <vector>

#include <jpeglib.h>

namespace {

// libjpeg ends the program for a file that is no JPEG.
std::vector<uint8_t> lumaOf(std::FILE* file, int& width, int& height) {
    jpeg_decompress_struct info{};
    jpeg_error_mgr errors;
    // The error handler has to stand before the decompressor is created, which may already report
    // through it.
    info.err = jpeg_std_error(&errors);
    jpeg_create_decompress(&info);
    jpeg_stdio_src(&info, file);
    jpeg_read_header(&info, TRUE);
    // For a JPEG in YCbCr, grey output is the stored luma, the plane that carries the mark.
    info.out_color_space = JCS_GRAYSCALE;
    jpeg_start_decompress(&info);
    width = info.output_width;
    height = info.output_height;
    std::vector<uint8_t> pixels(size_t(width) * height);
    // output_scanline moves on with the rows read, so it gives both the next row's place and the
    // end.
    while (info.output_scanline < info.output_height) {
        JSAMPROW row = pixels.data() + size_t(width) * info.output_scanline;
        jpeg_read_scanlines(&info, &row, 1);
    }
    jpeg_destroy_decompress(&info);
    return pixels;
}

}  // namespace

// Ends with 0 for a mark found, 1 for none and 2 for a wrong call or a file that can't be opened.
int main(int argc, char** argv) {
    std::FILE* const file = argc == 2 ? std::fopen(argv[1], "rb") : nullptr;
    if (!file) {
        std::fprintf(stderr, "usage: read-mark PICTURE\n");
        return 2;
    }
    int width = 0, height = 0;
    std::vector<uint8_t> pixels = lumaOf(file, width, height);
    std::fclose(file);
    mark::Message message;
    if (!mark::read({pixels.data(), width, height, static_cast<size_t>(width)}, message)) {
        std::fprintf(stderr, "no mark\n");
        return 1;
    }
    std::printf("%s %d\n", message.text.c_str(), message.flag);
}
