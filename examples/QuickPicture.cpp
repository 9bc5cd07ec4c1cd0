/*
 * Catches the early picture of a single frame during a capture and saves it as a JPEG of its own.
 * quickParams() asks the library for it, and onQuickAndWholePicture() then serves as the data
 * callback: it hands preview results to keep(), notes when the whole picture came and passes the
 * other messages on to onResult(). Once the capture is over, reportQuickPicture() encodes what was
 * kept. Callback and report may run on different threads, so the picture and the time are shared
 * under one mutex.
 */
#include "QuickPicture.h"

#include "Result.h"

#include <pictral/VYNParamsHolder.h>
#include <pictral/VynBuffer.h>

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include <jpeglib.h>

namespace {

using Clock = std::chrono::steady_clock;

struct QuickPicture {
    int width, height;
    std::vector<uint8_t> pixels;  // luma, Cb and Cr of each
    int64_t timestamp;            // of the frame
    Clock::time_point came;
};

std::mutex g_mutex;  // over both
// Holds the first quick picture that came; keep() ignores later ones, and nothing empties it.
std::optional<QuickPicture> g_picture;
Clock::time_point g_wholeCame;

// Turns an image with one chroma pair for each block of two by two pixels into three bytes for
// each pixel, without gaps between rows, as encode() expects.
void copyPixels(const VynBufferPlanes& image, std::vector<uint8_t>& out) {
    constexpr uint32_t kCrFirst = 17;  // the format with Cr before Cb
    const VynBufferPlane &luma = image.planes[0], &chroma = image.planes[1];
    // Where Cb stands in a pair, 0 or 1; Cr is at the other place.
    const int cb = image.format == kCrFirst ? 1 : 0;
    out.reserve(size_t{3} * image.width * image.height);
    for (size_t y = 0; y < image.height; ++y)
        for (size_t x = 0; x < image.width; ++x) {
            // Pixel 5 of row 3 takes its pair from chroma row 1, bytes 4 and 5. Rows are found by
            // their stride, which may be larger than the width.
            const uint8_t* const pair = chroma.data + y / 2 * chroma.rowStride + x / 2 * 2;
            out.insert(out.end(), {luma.data[y * luma.rowStride + x], pair[cb], pair[1 - cb]});
        }
}

// The image is only there until the callback returns.
void keep(const callback_data_t& result) {
    const auto image =
        reinterpret_cast<AHardwareBuffer*>(VYNParamsHolder::get<int64_t>(result.params, "ref_buffer", 0));
    if (!image) return;
    const PlaneLock lock(image, kLockRead);
    const std::lock_guard guard(g_mutex);
    // Two planes are needed, as copyPixels() reads luma from the first and chroma from the second.
    if (!lock || lock.planes.planeCount < 2 || g_picture) return;
    // Stored with no pixels at first, and filled in place below to spare a second copy. The mutex
    // is held throughout, so nobody sees it half done.
    g_picture = QuickPicture{static_cast<int>(lock.planes.width),
                             static_cast<int>(lock.planes.height),
                             {},
                             result.refTimestamp,
                             Clock::now()};
    copyPixels(lock.planes, g_picture->pixels);
}

// An EXIF segment that only tells how to turn the picture.
std::vector<uint8_t> exifWith(int degrees) {
    // The values EXIF has for a turn: 6 for 90 degrees, 3 for 180, 8 for 270. Any other angle
    // counts as upright, 1.
    const uint8_t orientation = degrees == 90 ? 6 : degrees == 180 ? 3 : degrees == 270 ? 8 : 1;
    return {'E', 'x', 'i', 'f', 0, 0, 'M', 'M', 0, 42,          0, 0, 0, 8, 0, 1,
            1,   18,  0,   3,   0, 0, 0,   1,   0, orientation, 0, 0, 0, 0, 0, 0};
}

std::vector<uint8_t> encode(const QuickPicture& picture, int degrees, const std::vector<uint8_t>& profile) {
    constexpr int kQuality = 90;
    jpeg_compress_struct jpeg{};
    jpeg_error_mgr errors;
    jpeg.err = jpeg_std_error(&errors);
    jpeg_create_compress(&jpeg);
    unsigned char* bytes = nullptr;
    unsigned long size = 0;
    // With a null pointer libjpeg allocates the memory itself and enlarges it as needed. It then
    // belongs to the caller, hence the free() below.
    jpeg_mem_dest(&jpeg, &bytes, &size);
    jpeg.image_width = static_cast<JDIMENSION>(picture.width);
    jpeg.image_height = static_cast<JDIMENSION>(picture.height);
    jpeg.input_components = 3;
    // Has to be set before jpeg_set_defaults(), which chooses the colours of the file by it. As
    // the file holds YCbCr too, nothing is converted.
    jpeg.in_color_space = JCS_YCbCr;
    jpeg_set_defaults(&jpeg);
    jpeg_set_quality(&jpeg, kQuality, TRUE);
    jpeg_start_compress(&jpeg, TRUE);
    const std::vector<uint8_t> exif = exifWith(degrees);
    // libjpeg takes extra markers only after the start and before the first row. The same holds
    // for the profile below.
    jpeg_write_marker(&jpeg, JPEG_APP0 + 1, exif.data(), static_cast<unsigned>(exif.size()));
    if (!profile.empty()) jpeg_write_icc_profile(&jpeg, profile.data(), static_cast<unsigned>(profile.size()));
    while (jpeg.next_scanline < jpeg.image_height) {
        // libjpeg wants a pointer to bytes it could change, but only reads them when it
        // compresses.
        auto* row = const_cast<uint8_t*>(&picture.pixels[size_t{3} * jpeg.next_scanline * jpeg.image_width]);
        jpeg_write_scanlines(&jpeg, &row, 1);
    }
    jpeg_finish_compress(&jpeg);
    // Pointer and size are final only after jpeg_finish_compress().
    std::vector<uint8_t> result(bytes, bytes + size);
    jpeg_destroy_compress(&jpeg);
    free(bytes);
    return result;
}

// "picture.jpg" becomes "picture-quick.jpg".
std::string quickName(const std::string& name) {
    const std::filesystem::path path = name;
    return path.parent_path() / (path.stem().string() + "-quick" + path.extension().string());
}

}  // namespace

// The library makes it as large as the preview, whose place it takes on the screen. A bracket begins with the frame
// that suits, of others the sharpest is taken. Empty when there is none: of a very high photo it would fit in no file.
KV quickParams(const Burst& burst, const Options& options) {
    if (options.isRaw) return {};
    constexpr int kPreviewWidth = 1280;
    const PhotoSize size = burst.size();
    // Keeps the shape of the photo and rounds down to an even number, as chroma rows serve two
    // rows each: 1000 x 667 gives 853, then 852. A very wide photo still gets 2 rows. The product
    // is formed in 64 bits so that it can't overflow.
    const int previewHeight = std::max(2, static_cast<int>(int64_t{kPreviewWidth} * size.height / size.width / 2 * 2));
    if (previewHeight > JPEG_MAX_DIMENSION) return {};
    return {{"quick_jpeg", "true"},
            {"quick_jpeg_version", "2"},
            {"capture_feature_type", std::to_string(burst.isBracket() ? FEATURE_TYPE_HDR : FEATURE_TYPE_Y_SR)},
            {"preview_width", std::to_string(kPreviewWidth)},
            {"preview_height", std::to_string(previewHeight)},
            {"crop_width", std::to_string(size.width)},
            {"crop_height", std::to_string(size.height)}};
}

void onQuickAndWholePicture(int type, const std::vector<callback_data_t>& results, void* context, const KV& params) {
    if (type == CALLBACK_MSG_PREVIEW_RESULT && !results.empty()) return keep(results.front());
    if (type == CALLBACK_MSG_CAPTURE_RESULT) {
        const std::lock_guard lock(g_mutex);
        // Noted before onResult() runs, because that wakes the waiting thread, which then reads
        // this time. The lock ends with the block and is not held during that call.
        g_wholeCame = Clock::now();
    }
    onResult(type, results, context, params);
}

void reportQuickPicture(const Burst& burst, const Options& options) {
    const std::lock_guard lock(g_mutex);
    if (!g_picture) return;
    const std::string name = quickName(options.output);
    if (!writeFile(name, encode(*g_picture, burst.shot().orientation, burst.profile()))) return;
    // Negative when the quick picture came after the whole one; 0.0 is printed then.
    const std::chrono::duration<double> ahead = g_wholeCame - g_picture->came;
    printf("A quick picture of frame %d came %.1f s ahead, it is in %s\n", frameAt(g_picture->timestamp),
           std::max(ahead.count(), 0.0), name.c_str());
}
