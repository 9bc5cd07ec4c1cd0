#include "Picture.h"

#include <cstdio>
#include <cstdlib>
#include <memory>

#include <jpeglib.h>
#include <libexif/exif-data.h>

namespace {

// Quarter turns to the right that put the photo upright.
int turnsOf(const std::string& path) {
    const std::unique_ptr<ExifData, void (*)(ExifData*)> data(exif_data_new_from_file(path.c_str()), exif_data_unref);
    const ExifEntry* entry = data ? exif_content_get_entry(data->ifd[EXIF_IFD_0], EXIF_TAG_ORIENTATION) : nullptr;
    if (!entry || entry->size < 2) return 0;
    switch (exif_get_short(entry->data, exif_data_get_byte_order(data.get()))) {
        case 6:
            return 1;
        case 3:
            return 2;
        case 8:
            return 3;
        default:
            return 0;
    }
}

Picture turnRight(const Picture& picture) {
    Picture turned(picture.height, picture.width);
    forEachRow(turned.height, [&](int y) {
        for (int x = 0; x < turned.width; ++x) std::copy_n(picture.at(y, picture.height - 1 - x), 3, turned.at(x, y));
    });
    return turned;
}

}  // namespace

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
    while (jpeg.output_scanline < jpeg.output_height) {
        JSAMPROW row = photo.at(0, jpeg.output_scanline);
        jpeg_read_scanlines(&jpeg, &row, 1);
    }
    jpeg_finish_decompress(&jpeg);
    jpeg_destroy_decompress(&jpeg);
    for (int turns = turnsOf(path); turns > 0; --turns) photo = turnRight(photo);
    return photo;
}
