/*
 * Feeds the rows of an image to libjpeg in the three forms JpegStream::encode chooses from: planar
 * YCbCr in bands of 16 rows, a single channel in bands of 8, and RGBA scanlines. The first two
 * bypass libjpeg's own preparation, so they must deliver whole blocks and full bands, which they
 * get by repeating the last samples and rows. The RGBA way converts pixels with BT.709 and leaves
 * padding and subsampling to libjpeg. Working rows come from libjpeg's image pool, so they are
 * freed with the encoder even after an error jumps out.
 */
#include "encode/SoftJpeg.h"
#include "image/kernel/VectorTypes.h"
#include "model/PixelFormats.h"

#include <pictral/VYNCoreLog.h>

#include <algorithm>
#include <cstring>
#include <thread>

namespace android {
namespace {

constexpr uint32_t kBlock = 8, kBand = 16;

void logImage(const VYNJpegInImage& image) {
    VYN_LOGI(SW_JPEG, "image width: %d,image height:%d, image format: %d, stride: %d", image.width, image.height,
             image.format, image.stride);
}

JSAMPARRAY allocateRows(j_compress_ptr cinfo, uint32_t samples, uint32_t count) {
    return cinfo->mem->alloc_sarray(reinterpret_cast<j_common_ptr>(cinfo), JPOOL_IMAGE, samples, count);
}

// 100 becomes 104, and 104 stays.
uint32_t wholeBlocks(uint32_t samples) { return (samples + kBlock - 1) / kBlock * kBlock; }

// Needs at least one sample, and padded must not be below samples.
void repeatLast(uint8_t* row, uint32_t samples, uint32_t padded) {
    memset(row + samples, row[samples - 1], padded - samples);
}

// The rows of a plane as raw data: whole blocks of samples, with the last sample repeated, and the last row below the
// image. They are the plane's own rows where these are whole.
class BlockRows {
public:
    BlockRows(j_compress_ptr cinfo, const uint8_t* plane, size_t stride, uint32_t width, uint32_t height)
        : mPlane(plane), mStride(stride), mWidth(width), mHeight(height), mPadded(wholeBlocks(width)) {
        // Only a width that isn't a multiple of 8 needs copies. They have room for one band, so
        // get() may be asked for at most 16 rows.
        if (mPadded != width) mCopies = allocateRows(cinfo, mPadded, kBand);
    }

    // The pointers hold until the next call, which reuses the copies. With 50 rows, a band from 48
    // gets rows 48 and 49 and then 49 fourteen more times.
    void get(uint32_t top, uint32_t count, JSAMPROW* rows) {
        for (uint32_t i = 0; i < count; ++i) {
            const uint8_t* row = mPlane + std::min(top + i, mHeight - 1) * mStride;
            // libjpeg's row type isn't const, but a compression only reads the rows.
            rows[i] = mCopies ? mCopies[i] : const_cast<JSAMPROW>(row);
            if (!mCopies) continue;
            memcpy(rows[i], row, mWidth);
            repeatLast(rows[i], mWidth, mPadded);
        }
    }

private:
    const uint8_t* const mPlane;
    const size_t mStride;
    const uint32_t mWidth, mHeight, mPadded;
    JSAMPARRAY mCopies = nullptr;
};

// Takes 16 pairs at a time, even bytes to first and odd ones to second. The remainder goes pair by
// pair, so nothing behind the last pair is read.
void splitPairs(const uint8_t* pairs, uint32_t count, uint8_t* first, uint8_t* second) {
    uint32_t i = 0;
    for (; i + 16 <= count; i += 16) {
        const auto low = jov::load<jov::U8x16>(pairs + 2 * i), high = jov::load<jov::U8x16>(pairs + 2 * i + 16);
        jov::store(first + i,
                   __builtin_shufflevector(low, high, 0, 2, 4, 6, 8, 10, 12, 14, 16, 18, 20, 22, 24, 26, 28, 30));
        jov::store(second + i,
                   __builtin_shufflevector(low, high, 1, 3, 5, 7, 9, 11, 13, 15, 17, 19, 21, 23, 25, 27, 29, 31));
    }
    for (; i < count; ++i) {
        first[i] = pairs[2 * i];
        second[i] = pairs[2 * i + 1];
    }
}

// The interleaved chroma rows of an image.
struct ChromaRows {
    const VYNJpegInImage& image;
    const bool cbFirst = image.format == kNv12;
    // A packed plane of odd width lacks the last pair.
    const uint32_t pairs = std::max(std::min((image.width + 1) / 2, image.uvStride / 2), 1u);

    // Rows below the image repeat the last one: 51 rows of luma have 26 of chroma, the last at
    // index 25.
    const uint8_t* row(uint32_t y) const {
        return image.uvData + size_t{std::min(y, (image.height - 1) / 2)} * image.uvStride;
    }
};

// ---- BT.709 with 10 fractional bits

uint8_t toByte(int value) { return static_cast<uint8_t>(std::clamp(value, 0, 262143) >> 10); }

void yuvToRgba(const ChromaRows& chroma, uint32_t y, uint8_t* out) {
    const VYNJpegInImage& image = chroma.image;
    const uint8_t *luma = image.yData + size_t{y} * image.stride, *pairs = chroma.row(y / 2);
    for (uint32_t x = 0; x < image.width; ++x, out += 4) {
        const uint8_t* pair = pairs + 2 * std::min(x / 2, chroma.pairs - 1);
        // The flag serves as an index: with Cb first, u is byte 0 and v byte 1, otherwise the
        // other way round.
        const int u = pair[!chroma.cbFirst] - 128, v = pair[chroma.cbFirst] - 128;
        // 19072 is 16 * 1192, so luma up to 16 gives 0. Luma 128 gives 133504, and with v = 50 red
        // becomes (133504 + 91750) >> 10 = 219.
        const int scaled = 1192 * std::max<int>(luma[x], 16) - 19072;
        out[0] = toByte(scaled + 1835 * v);
        out[1] = toByte(scaled - 218 * u - 547 * v);
        out[2] = toByte(scaled + 2165 * u);
        // libjpeg ignores the fourth byte when it compresses.
        out[3] = 0;
    }
}

}  // namespace

void swJpegWriteYUVData(j_compress_ptr cinfo, const VYNJpegInImage* image) {
    logImage(*image);
    const ChromaRows chroma{*image};
    // A packed plane of width 101 has 50 pairs for 51 columns; each row is still filled up to 56
    // samples.
    const uint32_t padded = std::max(wholeBlocks((image->width + 1) / 2), wholeBlocks(chroma.pairs));
    BlockRows luma(cinfo, image->yData, image->stride, image->width, image->height);
    JSAMPROW rows[kBand];
    const JSAMPARRAY cb = allocateRows(cinfo, padded, kBand / 2), cr = allocateRows(cinfo, padded, kBand / 2);
    JSAMPARRAY planes[] = {rows, cb, cr};

    for (uint32_t top = 0; top < image->height; top += kBand) {
        luma.get(top, kBand, rows);
        for (uint32_t i = 0; i < kBand / 2; ++i) {
            uint8_t *const first = chroma.cbFirst ? cb[i] : cr[i], *const second = chroma.cbFirst ? cr[i] : cb[i];
            splitPairs(chroma.row(top / 2 + i), chroma.pairs, first, second);
            repeatLast(first, chroma.pairs, padded);
            repeatLast(second, chroma.pairs, padded);
        }
        // With 4:2:0 a call takes 16 rows of luma and 8 of each chroma plane, in the order Y, Cb,
        // Cr. The last band has to be full as well.
        jpeg_write_raw_data(cinfo, planes, kBand);
        if (top % (10 * kBand) == 0) std::this_thread::yield();
    }
}

// The rows are packed, whatever the stride says.
void compressSingleChannel(j_compress_ptr cinfo, const VYNJpegInImage* image) {
    logImage(*image);
    BlockRows source(cinfo, image->yData, image->width, image->width, image->height);
    JSAMPROW rows[kBlock];
    JSAMPARRAY planes[] = {rows};
    while (cinfo->next_scanline < image->height) {
        source.get(cinfo->next_scanline, kBlock, rows);
        const JDIMENSION done = jpeg_write_raw_data(cinfo, planes, kBlock);
        // Each full call moves next_scanline on by 8. After a short one rows are missing, which
        // jpeg_finish_compress treats as an error, so the encode fails.
        if (done == kBlock) continue;
        VYN_LOGE(ALGO_JPEGCODEC, "compressSingleChannel processed:%d.", done);
        return;
    }
}

void swJpegWriteRGBData(j_compress_ptr cinfo, const VYNJpegInImage* image) {
    logImage(*image);
    const ChromaRows chroma{*image};
    const JSAMPARRAY rows = allocateRows(cinfo, image->width * 4, kBand);
    while (cinfo->next_scanline < image->height) {
        // Scanlines need no full band, so the last call passes just the rows that are left.
        const uint32_t top = cinfo->next_scanline, count = std::min(kBand, image->height - top);
        for (uint32_t i = 0; i < count; ++i) yuvToRgba(chroma, top + i, rows[i]);
        jpeg_write_scanlines(cinfo, rows, count);
    }
}

}  // namespace android
