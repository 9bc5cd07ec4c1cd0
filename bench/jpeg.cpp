// A 12-megapixel picture from our encoder beside libjpeg called directly, which gets its chroma already split.

#include "Beside.h"

#include "encode/SoftJpeg.h"

#include <cmath>
#include <memory>

namespace {

// Encodes one synthetic picture with sw_encode_data() and with libjpeg called directly, at the
// same quality, and compares their times. Picture holds the chroma twice, interleaved for our
// encoder and split for libjpeg, with equal samples, so both encode the same content. The run is
// marked as failed if the two results differ in length.
constexpr uint32_t kWidth = 4000, kHeight = 3000, kStride = 4032;
constexpr int kQuality = 95;

// Waves with a little noise, about as large as a photograph once encoded.
struct Picture {
    std::vector<uint8_t> luma = std::vector<uint8_t>(kStride * kHeight);
    std::vector<uint8_t> chroma = std::vector<uint8_t>(kStride * kHeight / 2);
    // Sized from chroma, which therefore has to be declared first: 3,024,000 bytes for each of the
    // two planes.
    std::vector<uint8_t> cb = std::vector<uint8_t>(chroma.size() / 2), cr = cb;

    Picture() {
        const std::vector<uint8_t> noise = benchPixels(luma.size());
        // The remainder is the column and the quotient the row. The values stay between 38 and 225
        // (128 - 90 and 128 + 90 + 7), so none wraps around in a byte.
        for (size_t i = 0; i < luma.size(); ++i)
            luma[i] = 128 + 90 * std::sin(i % kStride / 50.0) * std::cos(i / kStride / 70.0) + noise[i] % 8;
        for (size_t i = 0; i < cb.size(); ++i) {
            // Cr comes first in each interleaved pair, then Cb.
            chroma[2 * i] = cr[i] = 128 + 40 * std::sin(i % (kStride / 2) / 90.0) + noise[i] % 4;
            chroma[2 * i + 1] = cb[i] = 128 + 40 * std::cos(i / (kStride / 2) / 90.0) + noise[i] % 3;
        }
    }
};

size_t encodeDirectly(const Picture& picture, std::vector<uint8_t>& out) {
    jpeg_compress_struct info{};
    jpeg_error_mgr errors;
    info.err = jpeg_std_error(&errors);
    jpeg_create_compress(&info);
    unsigned char* block = out.data();
    unsigned long size = out.size();
    // libjpeg writes into the given buffer while it is large enough. The size becomes that of the
    // picture only when compression finishes, so it is returned after that.
    jpeg_mem_dest(&info, &block, &size);
    info.image_width = kWidth;
    info.image_height = kHeight;
    info.input_components = 3;
    info.in_color_space = JCS_YCbCr;
    jpeg_set_defaults(&info);
    jpeg_set_quality(&info, kQuality, TRUE);
    // Must follow jpeg_set_defaults(), which resets this field and the DCT method. The defaults
    // for YCbCr halve the chroma both ways, hence 16 rows of luma and 8 of each chroma plane per
    // call.
    info.raw_data_in = TRUE;
    info.dct_method = JDCT_IFAST;
    jpeg_start_compress(&info, TRUE);
    for (uint32_t top = 0; top < kHeight; top += 16) {
        JSAMPROW y[16], cb[8], cr[8];
        // 3000 rows are 187 blocks of 16 and 8 rows more. The last block starts at 2992, and its
        // rows from 3000 on repeat row 2999; the chroma repeats row 1499 in the same way.
        for (uint32_t i = 0; i < 16; ++i)
            y[i] = const_cast<JSAMPROW>(&picture.luma[std::min(top + i, kHeight - 1) * kStride]);
        for (uint32_t i = 0; i < 8; ++i) {
            const size_t row = std::min(top / 2 + i, kHeight / 2 - 1) * (kStride / 2);
            cb[i] = const_cast<JSAMPROW>(&picture.cb[row]);
            cr[i] = const_cast<JSAMPROW>(&picture.cr[row]);
        }
        JSAMPARRAY planes[] = {y, cb, cr};
        jpeg_write_raw_data(&info, planes, 16);
    }
    jpeg_finish_compress(&info);
    jpeg_destroy_compress(&info);
    return size;
}

void SoftwareJpeg(benchmark::State& state) {
    const auto picture = std::make_unique<Picture>();
    std::vector<uint8_t> out(kWidth * kHeight * 2);
    VYNJpegInImage image{17, kWidth, kHeight, kStride, picture->luma.data(), kStride, picture->chroma.data()};
    unsigned long size = 0;
    size_t direct = 0;
    runBeside(
        state,
        [&] {
            // Goes in as the room in the buffer and comes back as the picture's length, so it is
            // set anew for each run.
            size = out.size();
            sw_encode_data(&image, out.data(), kQuality, &size, nullptr, VYN_COLOR_BT601_FULL, JCS_UNKNOWN);
        },
        [&] { direct = encodeDirectly(*picture, out); });
    state.counters["MB"] = size / 1e6;
    if (size != direct) state.SkipWithError("the pictures differ");
}
BENCHMARK(SoftwareJpeg)->Apply(fortyTimes);

}  // namespace

BENCHMARK_MAIN();
