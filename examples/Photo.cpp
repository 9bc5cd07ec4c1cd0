/*
 * Reads JPEG photos with libjpeg: their size, their colour profile, or all their pixels. Each of
 * these opens the file anew through PhotoFile, whose constructor reads the header and whose
 * destructor frees the decoder. Errors do not come back to the caller but end the process, so a
 * returned value needs no check for them. Only readPhoto decodes pixels, and it scales them by
 * Picture::kUnit.
 */
#include "Picture.h"
#include "Shot.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>

#include <jpeglib.h>

#include <jerror.h>

namespace {

// The library's threads may be at work, so nothing is taken down under them.
[[noreturn]] void giveUp() { quick_exit(EXIT_FAILURE); }

// False for folders, too.
bool canRead(FILE* file) { return file && (ungetc(getc(file), file) != EOF || !ferror(file)); }

// What is wrong with the file is printed behind its name and ends the program: half a photo would spoil the picture.
class PhotoFile {
public:
    explicit PhotoFile(const std::string& path) : mPath(path), mFile(fopen(path.c_str(), "rb"), fclose) {
        if (!canRead(mFile.get())) {
            perror(path.c_str());
            giveUp();
        }
        // The error handlers and the name for their messages must be in place before the decoder
        // is created, since that can already fail. The decoder keeps pointers to mErrors and
        // mPath, which is why a PhotoFile cannot be copied.
        jpeg.err = jpeg_std_error(&mErrors);
        mErrors.error_exit = fail;
        mErrors.emit_message = judge;
        jpeg.client_data = const_cast<char*>(mPath.c_str());
        jpeg_create_decompress(&jpeg);
        jpeg_stdio_src(&jpeg, mFile.get());
        // Markers are dropped unless they are asked for before the header is read.
        jpeg_save_markers(&jpeg, JPEG_APP0 + 2, 0xFFFF);  // its colour profile
        jpeg_read_header(&jpeg, TRUE);
        if (jpeg.num_components == 4) {
            fprintf(stderr, "%s has the four colours of a printer (CMYK): only RGB and grey photos can be used\n",
                    path.c_str());
            giveUp();
        }
    }
    // Destroying is allowed in any state, also when only the header was read.
    ~PhotoFile() { jpeg_destroy_decompress(&jpeg); }
    PhotoFile(const PhotoFile&) = delete;
    PhotoFile& operator=(const PhotoFile&) = delete;

    jpeg_decompress_struct jpeg{};

private:
    // Must not return: libjpeg relies on that after an error.
    static void fail(j_common_ptr jpeg) {
        char text[JMSG_LENGTH_MAX];
        jpeg->err->format_message(jpeg, text);
        fprintf(stderr, "%s: %s\n", static_cast<const char*>(jpeg->client_data), text);
        giveUp();
    }
    // Levels below 0 are damages. Some cameras leave a few bytes between the segments, which harm nothing.
    static void judge(j_common_ptr jpeg, int level) {
        if (level < 0 && jpeg->err->msg_code != JWRN_EXTRANEOUS_DATA) fail(jpeg);
    }

    const std::string mPath;
    const std::unique_ptr<FILE, int (*)(FILE*)> mFile;
    jpeg_error_mgr mErrors;
};

void mirror(Picture& photo) {
    forEachRow(photo.height, [&](int y) {
        // The middle column of an odd width stays: with 5 columns, 0 and 4 change places, then 1
        // and 3.
        for (int left = 0, right = photo.width - 1; left < right; ++left, --right)
            std::swap_ranges(photo.at(left, y), photo.at(left, y) + 3, photo.at(right, y));
    });
}

}  // namespace

PhotoSize sizeOfPhoto(const std::string& path) {
    const PhotoFile file(path);
    return {static_cast<int>(file.jpeg.image_width), static_cast<int>(file.jpeg.image_height)};
}

std::vector<uint8_t> profileOfPhoto(const std::string& path) {
    PhotoFile file(path);
    uint8_t* data = nullptr;
    unsigned size = 0;
    if (!jpeg_read_icc_profile(&file.jpeg, &data, &size)) return {};
    // libjpeg allocates the profile with malloc and leaves it to the caller, so it is freed here
    // on each way out.
    const std::unique_ptr<uint8_t, void (*)(void*)> owned(data, free);
    constexpr size_t kColours = 16;  // grey photos may have a profile of their own
    if (size < kColours + 4 || memcmp(data + kColours, "RGB ", 4) != 0) return {};
    return {data, data + size};
}

// Told by their red.
Colours coloursOf(const std::vector<uint8_t>& profile) {
    // Big-endian, as profiles are. Bytes behind the end count as 0, so a truncated or empty
    // profile is never read out of bounds.
    const auto number = [&](size_t at) {
        uint32_t value = 0;
        for (size_t i = at; i < at + 4; ++i) value = value << 8 | (i < profile.size() ? profile[i] : 0);
        return value;
    };
    constexpr size_t kCount = 128, kTags = 132, kTagSize = 12;
    constexpr uint32_t kRed = 'r' << 24 | 'X' << 16 | 'Y' << 8 | 'Z';
    constexpr double kRedOfP3 = 0.5151, kMostOfSrgb = 0.45;  // Adobe RGB has 0.610, others more
    // The limit keeps a damaged count from causing billions of rounds.
    for (uint32_t i = 0; i < std::min(number(kCount), 100u); ++i) {
        const size_t tag = kTags + kTagSize * i;
        if (number(tag) != kRed) continue;
        // The tag holds the offset of its data, where 8 bytes precede X in 16.16 fixed point:
        // 28578 / 65536 is 0.436, thus sRGB. The offset is widened first so that adding 8 cannot
        // wrap around.
        const double red = number(size_t{number(tag + 4)} + 8) / 65536.;
        if (std::abs(red - kRedOfP3) < 0.01) return Colours::DISPLAY_P3;
        return red < kMostOfSrgb ? Colours::SRGB : Colours::OTHER;
    }
    // Also the answer for photos without a profile, whose count reads as 0.
    return Colours::SRGB;
}

Picture readPhoto(const std::string& path) {
    PhotoFile file(path);
    jpeg_decompress_struct& jpeg = file.jpeg;
    // Has to stand between reading the header, which sets a default, and the start of
    // decompression. Grey photos become RGB too, so there are three samples for each pixel.
    jpeg.out_color_space = JCS_RGB;
    jpeg_start_decompress(&jpeg);
    Picture photo(jpeg.output_width, jpeg.output_height);
    std::vector<uint8_t> samples(size_t(3) * photo.width);
    while (jpeg.output_scanline < jpeg.output_height) {
        // Taken before the read, which moves output_scanline on to the next row.
        uint16_t* const out = photo.at(0, jpeg.output_scanline);
        JSAMPROW row = samples.data();
        jpeg_read_scanlines(&jpeg, &row, 1);
        std::transform(samples.begin(), samples.end(), out, [](uint8_t sample) { return sample * Picture::kUnit; });
    }
    jpeg_finish_decompress(&jpeg);
    if (readShot(path).isMirrored) mirror(photo);
    return photo;
}
