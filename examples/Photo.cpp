#include "Picture.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <memory>

#include <jpeglib.h>

namespace {

// Whatever is wrong with the file is printed behind its name; what makes it useless ends the program.
class PhotoFile {
public:
    explicit PhotoFile(const std::string& path) : mPath(path), mFile(fopen(path.c_str(), "rb"), fclose) {
        if (!mFile) {
            perror(path.c_str());
            exit(EXIT_FAILURE);
        }
        jpeg.err = jpeg_std_error(&mErrors);
        mErrors.output_message = print;
        jpeg.client_data = const_cast<char*>(mPath.c_str());
        jpeg_create_decompress(&jpeg);
        jpeg_stdio_src(&jpeg, mFile.get());
        jpeg_read_header(&jpeg, TRUE);
    }
    ~PhotoFile() { jpeg_destroy_decompress(&jpeg); }
    PhotoFile(const PhotoFile&) = delete;
    PhotoFile& operator=(const PhotoFile&) = delete;

    jpeg_decompress_struct jpeg{};

private:
    static void print(j_common_ptr jpeg) {
        char text[JMSG_LENGTH_MAX];
        jpeg->err->format_message(jpeg, text);
        fprintf(stderr, "%s: %s\n", static_cast<const char*>(jpeg->client_data), text);
    }

    const std::string mPath;
    const std::unique_ptr<FILE, int (*)(FILE*)> mFile;
    jpeg_error_mgr mErrors;
};

}  // namespace

PhotoSize sizeOfPhoto(const std::string& path) {
    const PhotoFile file(path);
    return {static_cast<int>(file.jpeg.image_width), static_cast<int>(file.jpeg.image_height)};
}

Picture readPhoto(const std::string& path) {
    PhotoFile file(path);
    jpeg_decompress_struct& jpeg = file.jpeg;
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
    return photo;
}
