/*
 * Encodes rows of four-byte pixels as a PNG in memory, with colour and alpha, colour alone or
 * grey. rgba2png checks the arguments and owns the buffers, writePicture owns libpng's structures,
 * and writeRows feeds the rows, whose encoded bytes append collects in a vector. An error inside
 * libpng goes through fail back to writePicture, and the caller gets -1 with out unchanged.
 */
#include <pictral/companion/quillpng.h>

#include <png.h>

#include <csetjmp>
#include <cstdint>
#include <cstdio>
#include <exception>
#include <vector>

namespace {

struct Picture {
    const uint8_t* pixels;
    int width, height, stride, level;
    android::ColorType colors;
};

// libpng leaves a failed call by a jump, so nothing between here and writePicture may need a destructor.
void append(png_structp png, png_bytep data, size_t size) {
    auto& stream = *static_cast<std::vector<uint8_t>*>(png_get_io_ptr(png));
    // An exception must not pass through libpng's C code, and the jump must not leave a handler,
    // so the error is raised after the catch.
    bool stored = true;
    try {
        stream.insert(stream.end(), data, data + size);
    } catch (const std::exception&) {
        stored = false;
    }
    if (!stored) png_error(png, "no memory for the stream");
}

void fail(png_structp png, png_const_charp reason) {
    std::fprintf(stderr, "PNG: %s\n", reason);
    png_longjmp(png, 1);
}

// The weights add up to 256, so white stays white: (255 * 256 + 128) >> 8 = 255. Alpha has no part
// in it.
void makeGrey(const uint8_t* rgba, int width, uint8_t* grey) {
    for (int x = 0; x < width; ++x, rgba += 4) grey[x] = (77 * rgba[0] + 150 * rgba[1] + 29 * rgba[2] + 128) >> 8;
}

void writeRows(png_structp png, png_infop info, const Picture& picture, uint8_t* greyRow) {
    const int type = picture.colors == COLOR_TYPE_RGB    ? PNG_COLOR_TYPE_RGB
                     : picture.colors == COLOR_TYPE_GRAY ? PNG_COLOR_TYPE_GRAY
                                                         : PNG_COLOR_TYPE_RGB_ALPHA;
    png_set_compression_level(png, picture.level);
    png_set_IHDR(png, info, picture.width, picture.height, 8, type, PNG_INTERLACE_NONE, PNG_COMPRESSION_TYPE_DEFAULT,
                 PNG_FILTER_TYPE_DEFAULT);
    png_write_info(png, info);
    if (type == PNG_COLOR_TYPE_RGB) png_set_filler(png, 0, PNG_FILLER_AFTER);  // leaves every fourth byte out
    for (int y = 0; y < picture.height; ++y) {
        const uint8_t* row = picture.pixels + ptrdiff_t{picture.stride} * y;
        if (type == PNG_COLOR_TYPE_GRAY) {
            makeGrey(row, picture.width, greyRow);
            row = greyRow;
        }
        png_write_row(png, row);
    }
    png_write_end(png, info);
}

bool writePicture(const Picture& picture, uint8_t* greyRow, std::vector<uint8_t>& stream) {
    png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, fail, nullptr);
    if (!png) return false;
    png_infop info = png_create_info_struct(png);
    if (info) {
        // After a jump from fail the call returns here again with a value other than 0, and the
        // structures are released below. png and info don't change in between, so they keep their
        // values.
        if (setjmp(png_jmpbuf(png)) == 0) {
            png_set_write_fn(png, &stream, append, nullptr);
            writeRows(png, info, picture, greyRow);
            png_destroy_write_struct(&png, &info);
            return true;
        }
    }
    png_destroy_write_struct(&png, &info);
    return false;
}

}  // namespace

int rgba2png(const void* rgba, int width, int height, int stride, int option, android::ColorType colorType,
             android::VYNBuffer* out) try {
    if (!rgba || !out || width < 1 || height < 1) return -1;
    if (stride == 0) stride = 4 * width;
    if (stride < int64_t{4} * width) return -1;
    // Levels outside 0 to 9 become 6.
    const int level = option >= 0 && option <= 9 ? option : 6;
    // The grey row is allocated here, because a jump would skip its destructor inside
    // writePicture.
    std::vector<uint8_t> stream, greyRow(width);
    if (!writePicture({static_cast<const uint8_t*>(rgba), width, height, stride, level, colorType}, greyRow.data(),
                      stream))
        return -1;
    // The size has to be read first: the move may leave the stream empty.
    out->size = stream.size();
    out->data = std::move(stream);
    return 0;
} catch (const std::exception&) {
    return -1;
}
