// Conversions of images of 12 megapixels. Wanted: a ratio of 1.3 at most beside libyuv and OpenCV, of 1.5 beside a
// copy. Colours that are computed in floats may take up to 1.7 times as long as libyuv's, which are rounded more
// coarsely.

#include "Beside.h"

#include <pictral/VYNFormatConverter.h>

#include "image/kernel/Bilinear15.h"
#include "image/kernel/Gauss.h"
#include "image/kernel/Nv21Rgb.h"
#include "standin.h"

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <utility>

#ifdef HAVE_OPENCV
#include <opencv2/imgproc.hpp>
#endif
#ifdef HAVE_LIBYUV
#include <libyuv/convert.h>
#include <libyuv/convert_argb.h>
#include <libyuv/convert_from_argb.h>
#include <libyuv/planar_functions.h>
#include <libyuv/scale.h>
#include <libyuv/scale_uv.h>
#endif

namespace {

constexpr int width = 4000, height = 3000;
// That is 12,000,000 pixels and, with chroma at half the size in both directions, 18,000,000
// samples.
constexpr size_t pixels = size_t(width) * height, samples = pixels * 3 / 2;

// Pixels that begin with a page, as those of hardware buffers do.
template <class T>
struct Pages {
    using value_type = T;
    // aligned_alloc() wants a multiple of the alignment, so the size is rounded up: 10,000 bytes
    // become 12,288.
    T* allocate(size_t count) {
        return static_cast<T*>(std::aligned_alloc(kPage, (count + kPage - 1) / kPage * kPage));
    }
    void deallocate(T* block, size_t) { std::free(block); }
    // There is no state, so any two allocators are equal and a vector may take over the block of
    // another.
    bool operator==(const Pages&) const = default;
    static constexpr size_t kPage = 4096;
};
using Bytes = std::vector<uint8_t, Pages<uint8_t>>;
// benchPixels() returns a vector with the standard allocator, so the bytes are copied into one
// that begins with a page.
Bytes pagesOf(size_t size) {
    const std::vector<uint8_t> made = benchPixels(size);
    return {made.begin(), made.end()};
}

// The words are a view of the bytes, so bytes must be declared first: words is initialised from
// its data.
struct TenBit {
    TenBit() : bytes(benchPixels(2 * samples)), words(reinterpret_cast<uint16_t*>(bytes.data())) {}
    std::vector<uint8_t> bytes;
    uint16_t* const words;
};

// Both read and write the whole image.
void shiftBesideCopy(benchmark::State& state, decltype(VYNFormatConverter::p010MSB2LSB) shift, bool inPlace) {
    // Each image has 36,000,000 bytes, the amount that the copy moves as well. In place, the
    // source is also the target and "other" stays untouched.
    TenBit image, other, from, to;
    runBeside(
        state, [&] { shift(image.words, inPlace ? image.words : other.words, width, height, 2 * width, height); },
        [&] { memcpy(to.words, from.words, 2 * samples); });
}
BENCHMARK_CAPTURE(shiftBesideCopy, down, VYNFormatConverter::p010MSB2LSB, true)->Apply(fortyTimes);
BENCHMARK_CAPTURE(shiftBesideCopy, up, VYNFormatConverter::p010LSB2MSB, true)->Apply(fortyTimes);
BENCHMARK_CAPTURE(shiftBesideCopy, downApart, VYNFormatConverter::p010MSB2LSB, false)->Apply(fortyTimes);

void tenBitBesideCopy(benchmark::State& state, decltype(VYNFormatConverter::p010MSB2NV21) convert) {
    // One list of arguments serves all the conversions: the image of 16-bit samples comes first,
    // with a row stride of 2 * width bytes, then the one of bytes with a stride of width.
    TenBit image, from, to;
    std::vector<uint8_t> yuv = benchPixels(samples);
    runBeside(
        state, [&] { convert(image.words, yuv.data(), width, height, 2 * width, height, width, height); },
        [&] { memcpy(to.words, from.words, 2 * samples); });
}
BENCHMARK_CAPTURE(tenBitBesideCopy, highToNv12, VYNFormatConverter::p010MSB2NV12)->Apply(fortyTimes);
BENCHMARK_CAPTURE(tenBitBesideCopy, highToNv21, VYNFormatConverter::p010MSB2NV21)->Apply(fortyTimes);
BENCHMARK_CAPTURE(tenBitBesideCopy, lowToNv21, VYNFormatConverter::p010LSB2NV21)->Apply(fortyTimes);
BENCHMARK_CAPTURE(tenBitBesideCopy, nv21ToLow, VYNFormatConverter::nv212LSB)->Apply(fortyTimes);

#ifdef HAVE_LIBYUV

// libyuv keeps the order of the chroma here.
void tenBitBesideLibyuv(benchmark::State& state) {
    TenBit image;
    std::vector<uint8_t> yuv(samples);
    // libyuv multiplies by the scale and shifts right by 16, so 256 keeps the upper byte: 0xABCD
    // becomes 0xAB. Luma and chroma are passed as a single plane of 4500 rows, since both are
    // treated alike.
    runBeside(
        state,
        [&] {
            VYNFormatConverter::p010MSB2NV21(image.words, yuv.data(), width, height, 2 * width, height, width, height);
        },
        [&] { libyuv::Convert16To8Plane(image.words, width, yuv.data(), width, 256, width, height * 3 / 2); });
}
BENCHMARK(tenBitBesideLibyuv)->Apply(fortyTimes);

// An NV21 image and a bitmap of the same size.
struct Pictures {
    // The planes and the bitmap only point into yuv and rgba, which therefore have to live as long
    // as they are used.
    Pictures() : yuv(pagesOf(samples)), rgba(pagesOf(4 * pixels)) {
        planes.format = 17;
        planes.width = bitmap.width = width;
        planes.height = bitmap.height = height;
        planes.planes[0] = {yuv.data(), 1, width, height};
        // The chroma follows the luma directly: 6,000,000 bytes after 12,000,000, as pairs in rows
        // of the same length but half as many.
        planes.planes[1] = {yuv.data() + pixels, 2, width, height / 2};
        bitmap.data = rgba.data();
        bitmap.stride = 4 * width;
    }
    uint8_t* chroma() { return yuv.data() + pixels; }
    // libyuv names the channels from the highest byte of a little-endian word, so its ABGR lies in
    // memory as R, G, B, A.
    void toNv21() { libyuv::ABGRToNV21(rgba.data(), 4 * width, yuv.data(), width, chroma(), width, width, height); }

    Bytes yuv, rgba;
    VynBufferPlanes planes;
    buffer_info_t bitmap;
};

// libyuv's colours have the limited range.
void bitmapBesideLibyuv(benchmark::State& state, decltype(VYNFormatConverter::rgba2yuv420sp) convert) {
    // Two sets with the same contents, so that neither side finds its image in the cache because
    // of the other.
    Pictures ours, other;
    runBeside(
        state, [&] { convert(ours.bitmap, ours.planes); }, [&] { other.toNv21(); });
}
BENCHMARK_CAPTURE(bitmapBesideLibyuv, inFloats, VYNFormatConverter::rgba2yuv420spNeon)->Apply(fortyTimes);
BENCHMARK_CAPTURE(bitmapBesideLibyuv, inWholeNumbers, VYNFormatConverter::rgba2yuv420sp)->Apply(fortyTimes);

void toBitmapBesideLibyuv(benchmark::State& state, decltype(VYNFormatConverter::yuv420sp2rgba) convert) {
    Pictures ours, other;
    runBeside(
        state, [&] { convert(ours.planes, ours.bitmap); },
        [&] {
            libyuv::NV21ToABGR(other.yuv.data(), width, other.chroma(), width, other.rgba.data(), 4 * width, width,
                               height);
        });
}
BENCHMARK_CAPTURE(toBitmapBesideLibyuv, inFloats, VYNFormatConverter::yuv420sp2rgbaNeon)->Apply(fortyTimes);
BENCHMARK_CAPTURE(toBitmapBesideLibyuv, inWholeNumbers, VYNFormatConverter::yuv420sp2rgba)->Apply(fortyTimes);

// A pair of rows at a time stays in the cache when colours must be divided by their alpha first.
void watermarkBesideLibyuv(benchmark::State& state, bool premultiplied) {
    Pictures ours, other;
    // The last buffer holds two rows of four bytes a pixel, 32,000 bytes in all: the least from
    // which a row of chroma can be made.
    Bytes alpha(pixels), otherAlpha(pixels), straight(8 * width);
    runBeside(
        state,
        [&] {
            VYNFormatConverter::rgba2yuvWithAlphaInfo(ours.bitmap, ours.planes, alpha.data(), width, RGBA_FORMAT_RGBA,
                                                      premultiplied);
        },
        [&] {
            // Does nothing for straight colours, which are converted in one call below. For y = 2
            // the luma goes to byte 8000 and the chroma to byte 4000 of its plane, which is its
            // second row.
            for (int y = 0; premultiplied && y < height; y += 2) {
                // The function is named for another order of colours, but alpha is the fourth byte
                // in both and the three colours are treated alike. The same holds for the
                // extraction of alpha below.
                libyuv::ARGBUnattenuate(&other.rgba[4 * width * y], 4 * width, straight.data(), 4 * width, width, 2);
                libyuv::ABGRToNV21(straight.data(), 4 * width, &other.yuv[width * y], width,
                                   other.chroma() + width * y / 2, width, width, 2);
            }
            if (!premultiplied) other.toNv21();
            libyuv::ARGBExtractAlpha(other.rgba.data(), 4 * width, otherAlpha.data(), width, width, height);
        });
}
BENCHMARK_CAPTURE(watermarkBesideLibyuv, straight, false)->Apply(fortyTimes);
BENCHMARK_CAPTURE(watermarkBesideLibyuv, premultiplied, true)->Apply(fortyTimes);

void rgbToRgbaBesideLibyuv(benchmark::State& state) {
    Pictures ours, other;
    // libyuv's RGB24 and ARGB both begin with blue in memory, so its conversion keeps the order of
    // the three bytes and appends an alpha of 255, which is what ours is asked for.
    const Bytes rgb = pagesOf(3 * pixels);
    runBeside(
        state, [&] { VYNFormatConverter::rgb2rgba(rgb.data(), ours.bitmap, 255); },
        [&] { libyuv::RGB24ToARGB(rgb.data(), 3 * width, other.rgba.data(), 4 * width, width, height); });
}
BENCHMARK(rgbToRgbaBesideLibyuv)->Apply(fortyTimes);

void rgbToNv21BesideLibyuv(benchmark::State& state) {
    Pictures ours, other;
    Bytes rgb = pagesOf(3 * pixels);
    // The other side writes I420, with two chroma planes of 3,000,000 bytes each in place of the
    // pairs. It fills the same 18,000,000 bytes, though in another layout.
    VynBufferPlanes source;
    source.planes[0] = {rgb.data(), 3, 3 * width, height};
    runBeside(
        state, [&] { VYNFormatConverter::rgb2yuv420spNeon(source, ours.planes); },
        [&] {
            libyuv::RAWToI420(rgb.data(), 3 * width, other.yuv.data(), width, other.chroma(), width / 2,
                              other.chroma() + pixels / 4, width / 2, width, height);
        });
}
BENCHMARK(rgbToNv21BesideLibyuv)->Apply(fortyTimes);

// ---- to exactly half the size

void nv21ToHalfRgbBesideLibyuv(benchmark::State& state) {
    Pictures ours, other, small;
    // A picture of 2000 x 1500 with three bytes a pixel takes 9,000,000 bytes, in rows of 6000.
    Bytes rgb(3 * pixels / 4);
    VynBufferPlanes out;
    out.format = 3;
    out.width = width / 2;
    out.height = height / 2;
    out.planes[0] = {rgb.data(), 3, 3 * width / 2, height / 2};
    runBeside(
        state, [&] { jov::nv21ToRgb(ours.planes, out); },
        [&] {
            // libyuv needs two steps here: it scales into small and then converts. Scaling as NV12
            // is fine for NV21, since the two chroma bytes of a pair are treated alike, and
            // other.rgba is more than large enough for the result.
            constexpr int w = width / 2, h = height / 2;
            libyuv::NV12Scale(other.yuv.data(), width, other.chroma(), width, width, height, small.yuv.data(), w,
                              small.chroma(), w, w, h, libyuv::kFilterBilinear);
            libyuv::NV21ToRAW(small.yuv.data(), w, small.chroma(), w, other.rgba.data(), 3 * w, w, h);
        });
}
BENCHMARK(nv21ToHalfRgbBesideLibyuv)->Apply(fortyTimes);

void halfSamplesBesideLibyuv(benchmark::State& state, jov::Resize* resize) {
    const Bytes image = pagesOf(2 * pixels), other = pagesOf(2 * pixels);
    // The samples have 16 bits: a quarter of 12,000,000 samples takes 6,000,000 bytes. Our strides
    // are in bytes, 8000 and 4000, while those of libyuv count samples, 4000 and 2000.
    Bytes half(pixels / 2), otherHalf(pixels / 2);
    runBeside(
        state, [&] { resize(image.data(), half.data(), width, height, width / 2, height / 2, 2 * width, width); },
        [&] {
            libyuv::ScalePlane_16(reinterpret_cast<const uint16_t*>(other.data()), width, width, height,
                                  reinterpret_cast<uint16_t*>(otherHalf.data()), width / 2, width / 2, height / 2,
                                  libyuv::kFilterBox);
        });
}
BENCHMARK_CAPTURE(halfSamplesBesideLibyuv, plane, jov::resizeSamples15)->Apply(fortyTimes);
BENCHMARK_CAPTURE(halfSamplesBesideLibyuv, mosaic, jov::resizeMosaic15)->Apply(fortyTimes);

void scalingBesideLibyuv(benchmark::State& state) {
    const standin::Phone phone;
    // The companion is looked up from the place of the running program, not from the working
    // directory: a program in /b/bench finds it in /b/companions.
    const auto programs = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    phone.library("/odm/lib64/libquillyuv.so", (programs.parent_path() / "companions/libquillyuv.so").c_str());
    Pictures ours, other, small, otherSmall;
    // Only the size shrinks; the rows stay 4000 bytes apart and the chroma stays where it was. So
    // libyuv gets the full width as its target stride too.
    small.planes.width = state.range(0);
    small.planes.height = state.range(1);
    const int w = state.range(0), h = state.range(1);
    // Tried once before measuring, so that a failure is reported and not timed.
    if (VYNFormatConverter::scale(ours.planes, small.planes, nullptr, false) != 0)
        return state.SkipWithError("no scaling");
    runBeside(
        state, [&] { VYNFormatConverter::scale(ours.planes, small.planes, nullptr, false); },
        [&] {
            libyuv::ScalePlane(other.yuv.data(), width, width, height, otherSmall.yuv.data(), width, w, h,
                               libyuv::kFilterBox);
            // Widths count pairs of chroma here, so both are halved, while the strides remain in
            // bytes.
            libyuv::UVScale(other.chroma(), width, width / 2, height / 2, otherSmall.chroma(), width, w / 2, h / 2,
                            libyuv::kFilterBox);
        });
}
// The first size is exactly half; the second is a step of about 2.78, which no whole factor
// covers.
BENCHMARK(scalingBesideLibyuv)->Args({2000, 1500})->Args({1440, 1080})->Apply(fortyTimes);

#endif

#ifdef HAVE_OPENCV

void halfRgb16BesideOpenCv(benchmark::State& state) {
    constexpr int w = width / 2, h = height / 2;
    // Three samples of 16 bits make 6 bytes a pixel, so an image of 2000 x 1500 has 18,000,000
    // bytes and its half in both directions 4,500,000.
    Bytes image = pagesOf(6 * size_t{w} * h), other = image, half(image.size() / 4), otherHalf(image.size() / 4);
    const cv::Mat from(h, w, CV_16UC3, other.data());
    // It already has the size and type of the result, so OpenCV writes into otherHalf and
    // allocates nothing.
    cv::Mat to(h / 2, w / 2, CV_16UC3, otherHalf.data());
    // Keeps OpenCV to one thread, so that the ratio does not depend on the number of cores.
    cv::setNumThreads(1);
    runBeside(
        state, [&] { jov::resizeRgb15(image.data(), half.data(), w, h, w / 2, h / 2, 6 * w, 3 * w); },
        [&] { cv::resize(from, to, to.size(), 0, 0, cv::INTER_LINEAR); });
}
BENCHMARK(halfRgb16BesideOpenCv)->Apply(fortyTimes);

// OpenCV blurs across and down. Ours must give the bytes of one sum of 625 products.
void blurBesideOpenCv(benchmark::State& state) {
    constexpr int size = 1000;
    Bytes image = pagesOf(size * size * 3 / 2), out(image.size());
    VynBufferPlanes from, to;
    // Describes both images alike: 1000 rows of luma, then 500 rows of chroma pairs. OpenCV sees
    // the same memory as one image of a single channel and one of two.
    for (auto [planes, data] : {std::pair{&from, image.data()}, {&to, out.data()}}) {
        planes->format = 17;
        planes->width = planes->height = size;
        planes->planes[0] = {data, 1, size, size};
        planes->planes[1] = {data + size * size, 2, size, size / 2};
    }
    const cv::Mat luma(size, size, CV_8UC1, image.data()), chroma(size / 2, size / 2, CV_8UC2, &image[size * size]);
    cv::Mat blurred[2];
    cv::setNumThreads(1);
    runBeside(
        state, [&] { jov::gaussFilter(from, to, 4.1); },
        [&] {
            // A window of 25 x 25 covers the 625 products mentioned above.
            cv::GaussianBlur(luma, blurred[0], {25, 25}, 4.1);
            cv::GaussianBlur(chroma, blurred[1], {25, 25}, 4.1);
        });
}
BENCHMARK(blurBesideOpenCv)->Apply(fortyTimes);

#endif

}  // namespace

BENCHMARK_MAIN();
