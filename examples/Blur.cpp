// Blurs what lies around a part of a photo: a single image goes through the library, without a capture.

#include "Application.h"
#include "Commands.h"
#include "Options.h"
#include "Picture.h"
#include "Shot.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <memory>

#include <jpeglib.h>

using namespace android;

namespace {

constexpr char kUsage[] =
    "pictral-capture blur [-o FILE] photo.jpg LEFT TOP WIDTH HEIGHT\n"
    "Blurs the photo outside the given part, in pixels of the photo as it is shown.\n"
    "The picture is written to pictral-blur.jpg or to the given file.\n";

// Upright, as a viewer shows it. The library wants even sizes: an odd last row or column stands there twice.
Application::Bitmap uprightBitmap(const Picture& photo, int turns, PhotoSize size) {
    const int width = (size.width + 1) / 2 * 2, height = (size.height + 1) / 2 * 2;
    Application::Bitmap bitmap{width, height, std::vector<uint8_t>(size_t{4} * width * height, 255)};
    forEachRow(height, [&](int row) {
        uint8_t* to = &bitmap.pixels[size_t{4} * row * width];
        const int y = std::min(row, size.height - 1);
        for (int column = 0; column < width; ++column, to += 4) {
            const int x = std::min(column, size.width - 1);
            const uint16_t* const from = turns == 1   ? photo.at(y, photo.height - 1 - x)
                                         : turns == 2 ? photo.at(photo.width - 1 - x, photo.height - 1 - y)
                                         : turns == 3 ? photo.at(photo.width - 1 - y, x)
                                                      : photo.at(x, y);
            for (int i = 0; i < 3; ++i) to[i] = static_cast<uint8_t>(std::min(from[i] / Picture::kUnit, 255));
        }
    });
    return bitmap;
}

// With what the photo tells of itself.
std::vector<uint8_t> encode(const Application::Bitmap& bitmap, PhotoSize size, const std::string& photo) {
    constexpr int kQuality = 95;
    jpeg_compress_struct jpeg;
    jpeg_error_mgr errors;
    jpeg.err = jpeg_std_error(&errors);
    jpeg_create_compress(&jpeg);
    unsigned char* out = nullptr;
    unsigned long bytes = 0;
    jpeg_mem_dest(&jpeg, &out, &bytes);
    jpeg.image_width = size.width;
    jpeg.image_height = size.height;
    jpeg.input_components = 4;
    jpeg.in_color_space = JCS_EXT_RGBX;
    jpeg_set_defaults(&jpeg);
    jpeg_set_quality(&jpeg, kQuality, TRUE);
    jpeg_start_compress(&jpeg, TRUE);
    if (const auto exif = exifForUpright(photo, size.width, size.height); !exif.empty())
        jpeg_write_marker(&jpeg, JPEG_APP0 + 1, exif.data(), static_cast<unsigned>(exif.size()));
    if (const auto profile = profileOfPhoto(photo); !profile.empty())
        jpeg_write_icc_profile(&jpeg, profile.data(), static_cast<unsigned>(profile.size()));
    while (jpeg.next_scanline < jpeg.image_height) {
        auto* row = const_cast<uint8_t*>(&bitmap.pixels[size_t{4} * jpeg.next_scanline * bitmap.width]);
        jpeg_write_scanlines(&jpeg, &row, 1);
    }
    jpeg_finish_compress(&jpeg);
    jpeg_destroy_compress(&jpeg);
    const std::unique_ptr<unsigned char, void (*)(void*)> owned(out, free);
    return {out, out + bytes};
}

// The number of the blurred bitmap, 0 without one.
int64_t blurOutside(Application& application, int64_t bitmap, int width, int height, const std::string& part) {
    const auto one = [](const auto& value) { return std::vector<std::string>{value}; };
    TransactMap created = application.send(IPU_CMD_CREATE, {{"package_name", one("com.example.blur")}});
    const std::vector<std::string> handle = created["create_unitptr_LONG_BASIC_"];
    if (handle.empty()) return 0;
    const auto send = [&](AppCommand command, TransactMap in) {
        in["common_unitptr_LONG_BASIC_"] = handle;
        return application.send(command, std::move(in));
    };
    send(IPU_CMD_ALGO_INIT, {{"origin_image_width", one(std::to_string(width))},
                             {"origin_image_height", one(std::to_string(height))},
                             {"origin_image_format", one("5")},
                             {"ipu_init_origin_BITMAP_OBJECT_", one(std::to_string(bitmap))},
                             {"capture_algo_list", one("[vyn_algo_bokeh]")}});
    TransactMap out = send(IPU_CMD_PROCESS_IMAGE, {{"scaleSize", one("1")}, {"focus_rect", one(part)}});
    send(IPU_CMD_ALGO_UNINIT, {});
    send(IPU_CMD_DESTROY, {});
    const std::vector<std::string>& blurred = out["refBitmap_BITMAP_OBJECT_"];
    return blurred.empty() ? 0 : atoll(blurred.front().c_str());
}

}  // namespace

int blur(const std::vector<std::string>& arguments) {
    const std::optional<Options> options = readOutputOption(arguments, "pictral-blur.jpg");
    int part[4];  // left, top, width, height
    const auto isPart = [&] {
        for (int i = 0; i < 4; ++i) {
            char* end = nullptr;
            const std::string& text = options->photos[1 + i];
            const long value = strtol(text.c_str(), &end, 10);
            if (text.empty() || *end || value < (i < 2 ? 0 : 1) || value > 100'000) return false;
            part[i] = static_cast<int>(value);
        }
        return true;
    };
    if (!options || options->photos.size() != 5 || !isPart()) {
        fputs(kUsage, stderr);
        return 2;
    }
    if (!canWrite(options->output)) return EXIT_FAILURE;

    const std::string& path = options->photos.front();
    const Picture photo = readPhoto(path);
    const int turns = readShot(path).orientation / 90;
    const PhotoSize size = turns % 2 ? PhotoSize{photo.height, photo.width} : PhotoSize{photo.width, photo.height};
    if (part[0] + part[2] > size.width || part[1] + part[3] > size.height) {
        fprintf(stderr, "The photo has %d x %d pixels only\n", size.width, size.height);
        return EXIT_FAILURE;
    }
    Application::Bitmap bitmap = uprightBitmap(photo, turns, size);
    const int width = bitmap.width, height = bitmap.height;
    Application application;
    const std::string focus = "[" + std::to_string(part[0]) + ", " + std::to_string(part[1]) + ", " +
                              std::to_string(part[2]) + ", " + std::to_string(part[3]) + "]";
    const int64_t blurred = blurOutside(application, application.add(std::move(bitmap)), width, height, focus);
    if (blurred == 0) {
        fputs("There is no picture\n", stderr);
        return EXIT_FAILURE;
    }
    const Application::Bitmap& picture = application.bitmap(blurred);
    if (!writeFile(options->output, encode(picture, size, path))) return EXIT_FAILURE;
    printf("The picture of %d x %d is in %s\n", size.width, size.height, options->output.c_str());
    return EXIT_SUCCESS;
}
