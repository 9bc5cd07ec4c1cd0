// A DNG of 14 megapixels beside one write of as many bytes; wanted: a ratio of 1.5 at most.

#include "Beside.h"
#include "dng/DngCodec.h"

#include <pictral/VYNMetadata.h>
#include <pictral/VYNParamsHolder.h>
#include <pictral/VynBuffer.h>

#include <sys/mman.h>
#include <system/camera_metadata.h>
#include <unistd.h>

#include <initializer_list>

namespace {

// That is 13,996,800 pixels, or 27,993,600 bytes at two bytes each.
constexpr uint32_t width = 4320, height = 3240;

template <class T>
void add(camera_metadata* block, uint32_t tag, std::initializer_list<T> values) {
    // The entry is passed without its type, and the count is in values and not bytes. T must
    // therefore match the type that the tag has, or the values would be read wrongly.
    add_camera_metadata_entry(block, tag, values.begin(), values.size());
}

// What a camera tells at least.
void describe(PictralData& record, camera_metadata* camera) {
    // Nine of these make the identity matrix for the colour transform.
    constexpr camera_metadata_rational_t one{1, 1}, none{0, 1};
    add<uint8_t>(camera, ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT, {0});
    add<int32_t>(camera, ANDROID_SENSOR_INFO_WHITE_LEVEL, {1023});
    add<int32_t>(camera, ANDROID_SENSOR_INFO_SENSITIVITY_RANGE, {50, 6400});
    add<int32_t>(camera, ANDROID_SENSOR_BLACK_LEVEL_PATTERN, {64, 64, 64, 64});
    add<uint8_t>(camera, ANDROID_SENSOR_REFERENCE_ILLUMINANT1, {21});
    add(camera, ANDROID_SENSOR_COLOR_TRANSFORM1, {one, none, none, none, one, none, none, none, one});
    record.staticMetadata = camera;
    record.pParamsHolder = VYN_NEW(VYNParamsHolderImpl);
    // The two numbers are the room for entries and for bytes of data; neither grows, so more
    // entries may need larger ones.
    camera_metadata* const shot = record.logicMetadata[0] = allocate_camera_metadata(16, 256);
    add<int64_t>(shot, ANDROID_SENSOR_EXPOSURE_TIME, {10'000'000});
    add<int32_t>(shot, ANDROID_SENSOR_SENSITIVITY, {100});
    add<int32_t>(shot, ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST, {100});
    add<uint8_t>(shot, ANDROID_CONTROL_SCENE_MODE, {0});
    add<float>(shot, ANDROID_LENS_FOCAL_LENGTH, {5.6f});
    add<float>(shot, ANDROID_LENS_APERTURE, {1.8f});
}

void dng(benchmark::State& state, uint32_t extra) {
    // A row has 8640 bytes, or 8768 with an extra of 128. The extra bytes are no part of the
    // picture, so the plain write leaves them out.
    const uint32_t rowStride = 2 * width + extra;
    std::vector<uint8_t> pixels = benchPixels(size_t(rowStride) * height);
    const std::vector<uint8_t> plain = benchPixels(size_t(2) * width * height);
    camera_metadata* const camera = allocate_camera_metadata(16, 512);
    {
        // The record points to the camera's metadata, so this inner block ends its life before
        // that is freed.
        PictralData record;
        describe(record, camera);
        record.rawImage = VYN_NEW(RawImage);
        *record.rawImage = {nullptr, pixels.data(), RawImage::FORMAT_MOSAIC, width, height, rowStride, 2};
        runBeside(
            state,
            [&] {
                if (dngCodecProcess(memfd_create("dng", 0), width, height, &record, nullptr) != 0)
                    state.SkipWithError("no DNG");
            },
            [&] {
                // A file in memory, as for the DNG, so that no disk has a part in the ratio.
                const int fd = memfd_create("plain", 0);
                if (write(fd, plain.data(), plain.size()) != ssize_t(plain.size())) state.SkipWithError("no file");
                close(fd);
            });
    }
    free_camera_metadata(camera);
}
BENCHMARK_CAPTURE(dng, packed, 0)->Apply(fortyTimes);
BENCHMARK_CAPTURE(dng, longerRows, 128)->Apply(fortyTimes);

}  // namespace

BENCHMARK_MAIN();
