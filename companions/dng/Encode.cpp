/*
 * Writes a raw picture as a DNG of losslessly packed tiles, with a JPEG preview if there is one.
 * DngSdkWrapperEncode owns the file and empties it on failure; encode maps the buffers and settles
 * the sample layout; write packs the tiles, collects the fields and puts out the directories, the
 * preview and the tiles in that order. The offsets in the directories are computed from this
 * order, so the two must change together. The mapped buffers have to stay locked until write
 * returns.
 */
#include "dng/LosslessJpeg.h"
#include "dng/Tags.h"

#include <pictral/Strips.h>
#include <pictral/VynBuffer.h>
#include <pictral/companion/quilldng.h>

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <exception>
#include <map>
#include <numeric>
#include <optional>
#include <thread>

using android::RawImage;

namespace dng {
namespace {

constexpr int kTileHeight = 512;

struct Pixels {
    const uint16_t* first;
    size_t stride;               // samples
    int width, height, samples;  // of a pixel
    bool isMosaic;
    // Some readers want no tile to be wider than the image.
    int tileWidth() const { return std::clamp(width / 16 * 16, 16, 512); }
};

// A tile at the border goes on with the last cell of the mosaic.
std::vector<uint8_t> encodeTile(const Pixels& image, int left, int top) {
    const int cell = image.isMosaic ? 2 : 1, width = image.tileWidth(), rowSamples = width * image.samples;
    std::vector<uint16_t> tile(size_t(rowSamples) * kTileHeight);
    // Steps back by whole cells so that the filter colours stay in phase. With size 10 and cell 2,
    // 10 becomes 8, 11 becomes 9 and 13 becomes 9.
    const auto inside = [cell](int at, int size) { return at < size ? at : size - cell + (at - size) % cell; };
    const int whole = std::min(width, image.width - left);
    for (int y = 0; y < kTileHeight; ++y) {
        const uint16_t* const row = image.first + inside(top + y, image.height) * image.stride;
        uint16_t* const out = &tile[size_t(y) * rowSamples];
        std::copy_n(row + left * image.samples, whole * image.samples, out);
        for (int x = whole; x < width; ++x)
            std::copy_n(row + inside(left + x, image.width) * image.samples, image.samples, out + x * image.samples);
    }
    // A mosaic row is told as half as many pixels of two components, so 512 samples become 256
    // pixels.
    const int components = image.isMosaic ? 2 : image.samples;
    return encodeLossless({tile.data(), size_t(rowSamples), rowSamples / components, kTileHeight, components});
}

// By rows, on all processors.
std::vector<std::vector<uint8_t>> encodeTiles(const Pixels& image) {
    const int width = image.tileWidth(), across = (image.width + width - 1) / width;
    const int down = (image.height + kTileHeight - 1) / kTileHeight;
    std::vector<std::vector<uint8_t>> tiles(size_t(across) * down);
    // Each index is handed out once, so the threads fill different entries without a lock. The
    // entries stand row by row, the order in which the offsets are listed.
    std::atomic<size_t> next = 0;
    onThreads(std::min<size_t>(std::thread::hardware_concurrency(), tiles.size()), [&] {
        for (size_t i; (i = next++) < tiles.size();)
            tiles[i] = encodeTile(image, int(i) % across * width, int(i) / across * kTileHeight);
    });
    return tiles;
}

struct Preview {
    const uint8_t* bytes = nullptr;
    uint32_t size = 0, width = 0, height = 0;
};

// The JPEG's own words tell its size.
Preview previewOf(const android::PlaneLock& jpeg, uint32_t size) {
    if (!jpeg || size > jpeg.planes.size) return {};
    const uint8_t* const bytes = jpeg.planes.planes[0].data;
    // Starts behind the two bytes of the start marker and goes from segment to segment. The bound
    // keeps the size words at 5 to 8 readable; without a frame header the preview is left out.
    for (size_t at = 2; at + 9 < size && bytes[at] == 0xFF;) {
        const int marker = bytes[at + 1];
        if (marker >= 0xC0 && marker <= 0xC2)
            return {bytes, size, uint32_t(bytes[at + 7] << 8 | bytes[at + 8]),
                    uint32_t(bytes[at + 5] << 8 | bytes[at + 6])};
        // A segment's length counts its own two bytes but not the marker's.
        at += 2 + (bytes[at + 2] << 8 | bytes[at + 3]);
    }
    return {};
}

bool write(FILE* file, const android::PictralData& record, const Pixels& image, const Preview& preview) {
    constexpr uint32_t kHeadSize = 8;
    constexpr uint16_t kPreview = 330, kExif = 34'665, kGps = 34'853;
    const auto tiles = encodeTiles(image);
    Directory main;
    // The map's order by field decides both the addresses and the writing below, so they agree.
    std::map<uint16_t, Directory> others;  // by the field that leads there
    if (!describe(record, *record.rawImage, main, others[kExif])) return false;
    if (preview.size > 0) {
        describePreview(preview.width, preview.height, preview.size, others[kPreview]);
        describePlace(preview.bytes, preview.size, others[kGps]);
    }
    std::erase_if(others, [](const auto& other) { return other.second.isEmpty(); });
    std::vector<uint32_t> sizes, offsets(tiles.size());
    for (const auto& tile : tiles) sizes.push_back(uint32_t(tile.size()));
    main.set(322, std::vector<uint32_t>{uint32_t(image.tileWidth())});
    main.set(323, std::vector<uint32_t>{kTileHeight});
    main.set(325, sizes);

    // The places are known once every field is there.
    const std::vector<uint32_t> unknown{0};
    // Fields take up room, so the placeholders must be set before sizes are summed. The real
    // values have the same type and count.
    main.set(324, offsets);
    for (const auto& [field, other] : others) main.set(field, unknown);
    if (preview.size > 0) others[kPreview].set(273, unknown);
    auto at = uint32_t(kHeadSize + main.size());
    for (const auto& [field, other] : others) {
        main.set(field, std::vector<uint32_t>{at});
        at += uint32_t(other.size());
    }
    if (preview.size > 0) others[kPreview].set(273, std::vector<uint32_t>{at});
    // Tiles of 100, 250 and 80 bytes, the first at 5000, get 5000, 5100 and 5350.
    std::exclusive_scan(sizes.begin(), sizes.end(), offsets.begin(), at + preview.size);
    main.set(324, offsets);

    std::vector<uint8_t> head{'I', 'I', 42, 0, kHeadSize, 0, 0, 0};
    main.write(head);
    for (const auto& [field, other] : others) other.write(head);
    const auto put = [file](const void* bytes, size_t size) { return fwrite(bytes, 1, size, file) == size; };
    return put(head.data(), head.size()) && (preview.size == 0 || put(preview.bytes, preview.size)) &&
           std::all_of(tiles.begin(), tiles.end(), [&](const auto& tile) { return put(tile.data(), tile.size()); });
}

bool encode(FILE* file, const android::PictralData& record, AHardwareBuffer* picture) {
    const RawImage* const raw = record.rawImage;
    // A mosaic needs one whole cell to repeat at the borders.
    if (!raw || raw->width < 2 || raw->height < 2) return false;
    std::optional<android::PlaneLock> mapped;  // unless it is mapped already
    if (!raw->data) mapped.emplace(raw->buffer, android::kLockRead);
    // mapped is looked into only when raw->data is null, which is when it was filled.
    const void* const data = raw->data ? raw->data : *mapped ? mapped->planes.planes[0].data : nullptr;
    if (!data) return false;
    const int samples = raw->format == RawImage::FORMAT_THREE_CHANNELS ? 3 : 1;
    // A stride smaller than the packed row, such as zero, gives way to it: 4000 single samples
    // take 8000 bytes.
    const size_t rowBytes = std::max<size_t>(raw->rowStride, 2 * samples * raw->width);
    const android::PlaneLock jpeg(picture, android::kLockRead);
    return write(file, record,
                 {static_cast<const uint16_t*>(data), rowBytes / 2, int(raw->width), int(raw->height), samples,
                  sensorImageOf(record, *raw).isMosaic},
                 previewOf(jpeg, record.codecSize));
}

}  // namespace
}  // namespace dng

void DngSdkWrapperEncode(const int& fd, const android::PictralData* record, void* codecBuffer) {
    // On success the FILE owns fd and fclose closes it; on failure it must be closed here.
    FILE* const file = fdopen(fd, "wb");
    if (!file) {
        close(fd);
        return;
    }
    setvbuf(file, nullptr, _IONBF, 0);  // the pieces are large, and a broken file stays empty
    bool isWhole = false;
    try {
        isWhole = record && dng::encode(file, *record, static_cast<AHardwareBuffer*>(codecBuffer));
    } catch (const std::exception&) {  // no memory
    }
    // Must come before fclose, while fd is still open. A null record also ends here.
    if (!isWhole && ftruncate(fd, 0) != 0) perror("quilldng");
    fclose(file);
}
