/*
 * Checks what callers hand in and runs the work on gain maps and JPEGs behind functions that
 * return 0 or -1. Each does its work inside guarded(), which turns false and standard exceptions
 * into -1. The encoders cut the finished JPEG into pieces, make or take a gain map, and join both
 * in the caller's buffer. Blocks needed only during a call are held by Block, while those given
 * out through a result come from malloc or realloc and belong to the caller.
 */
#include "ultrahdr/Compress.h"
#include "ultrahdr/Container.h"
#include "ultrahdr/GainMap.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <exception>
#include <memory>

namespace {

using namespace uhdr;

constexpr int kFailed = -1;
constexpr uint64_t kMostPixels = 65'500;  // each way, as JPEGs have it
constexpr int kMapQuality = 97;

struct Free {
    void operator()(void* block) const { free(block); }
};
using Block = std::unique_ptr<void, Free>;

// Keeps exceptions such as a failed vector allocation from leaving the entry points.
template <class Work>
int guarded(const Work& work) {
    try {
        return work() ? 0 : kFailed;
    } catch (const std::exception&) {
        return kFailed;
    }
}

// A stride of 0 stands for rows without gaps; any other must cover the width.
bool isImage(const UhdrImage* image) {
    return image && image->data && image->width > 0 && image->width <= kMostPixels && image->height > 0 &&
           image->height <= kMostPixels && (image->lumaStride == 0 || image->lumaStride >= image->width);
}

bool isYuv(const UhdrImage* image) {
    return isImage(image) && image->chromaData && (image->chromaStride == 0 || image->chromaStride >= image->width);
}

// Both images must cover at least one whole block each way.
bool isPair(const UhdrImage* p010, const UhdrImage* nv21) {
    return isYuv(p010) && isYuv(nv21) && p010->width == nv21->width && p010->height == nv21->height &&
           p010->width >= kBlock && p010->height >= kBlock;
}

bool isSound(const UhdrMetadata* metadata) {
    if (!metadata) return false;
    // Boosts and capacities go through log2, where 0 would give minus infinity. Offsets are only
    // added and subtracted, so they may be 0 or negative.
    for (const float factor : {metadata->minContentBoost, metadata->maxContentBoost, metadata->gamma,
                               metadata->hdrCapacityMin, metadata->hdrCapacityMax})
        if (!std::isfinite(factor) || factor <= 0) return false;
    return std::isfinite(metadata->offsetSdr) && std::isfinite(metadata->offsetHdr);
}

// The length is signed and must be checked before it becomes a size_t, where -1 would turn into a
// huge size. The pieces point into the image's data.
bool cut(const UhdrCompressedImage* image, JpegPieces& pieces) {
    return image && image->data && image->length > 0 && cutJpeg(image->data, image->length, pieces);
}

bool join(const JpegPieces& picture, const UhdrCompressedImage& map, const UhdrMetadata& metadata,
          UhdrCompressedImage* out) {
    JpegPieces mapPieces;
    size_t size = 0;
    if (!cut(&map, mapPieces) || !out || !out->data || out->maxLength <= 0 ||
        !joinJpegs(picture, mapPieces, metadata, static_cast<uint8_t*>(out->data), out->maxLength, size))
        return false;
    // Set only on success; maxLength stays the capacity of the caller's buffer.
    out->length = static_cast<int32_t>(size);
    return true;
}

bool make(UhdrImage* p010, UhdrImage* nv21, UhdrImage& map) {
    if (!isPair(p010, nv21)) return false;
    UhdrImage made;
    // Rounded up so that the edge gets map pixels too: with blocks of 4, a width of 10 would give
    // 3.
    made.width = (nv21->width + kBlock - 1) / kBlock;
    made.height = (nv21->height + kBlock - 1) / kBlock;
    made.data = malloc(3 * made.width * made.height);
    if (!made.data) return false;
    makeGainMap(*p010, *nv21, static_cast<uint8_t*>(made.data));
    // `map` changes only on success, and whoever called then owns its block.
    map = made;
    return true;
}

// Turned clockwise by 90 or 270 degrees.
Block turned(UhdrImage& map, bool threeQuarters) {
    Block block(malloc(3 * map.width * map.height));
    auto* to = static_cast<uint8_t*>(block.get());
    const auto* from = static_cast<const uint8_t*>(map.data);
    // Goes through the result row by row and looks up where each pixel came from. At 90 degrees
    // the first one is the old bottom left, at 270 the old top right. If malloc failed, `to` is
    // null and the loop is skipped.
    for (uint64_t y = 0; to && y < map.width; ++y) {
        for (uint64_t x = 0; x < map.height; ++x) {
            const uint64_t fromX = threeQuarters ? map.width - 1 - y : y,
                           fromY = threeQuarters ? x : map.height - 1 - x;
            to = std::copy_n(from + 3 * (fromY * map.width + fromX), 3, to);
        }
    }
    // Only now, because the loop reads with the old width and height.
    std::swap(map.width, map.height);
    map.data = block.get();
    return block;
}

}  // namespace

int generateGainMapExternalAPI2(UhdrImage* p010, UhdrImage* nv21, UhdrAuxData*, int, UhdrMetadata* out,
                                UhdrImage* map) {
    return guarded([&] {
        // The pointers are checked before make(), so no map is allocated that couldn't be handed
        // over.
        if (!out || !map || !make(p010, nv21, *map)) return false;
        *out = metadataOfMadeMaps();
        return true;
    });
}

int compressGainMapExternal(UhdrImage* map, UhdrCompressedImage* out) {
    return guarded([&] { return isImage(map) && out && compressRgb(*map, kMapQuality, *out); });
}

int compressNV21External(UhdrImage* nv21, UhdrCompressedImage* out, int quality, int exifBytes) {
    return guarded([&] {
        // The bytes for EXIF are left free behind the stream, so the block can take them without
        // growing. A quality of 0 counts as 1, and 150 as 100.
        return isYuv(nv21) && out && exifBytes >= 0 &&
               compressNv21(*nv21, std::clamp(quality, 1, 100), exifBytes, *out);
    });
}

// The pixels of the JPEG are turned against the images only where its size says so; else its EXIF data turn it.
int encodeJPEGRExternalAPI2(UhdrImage* p010, UhdrImage* nv21, UhdrCompressedImage* sdr, UhdrInfo* info, int,
                            UhdrCompressedImage* out) {
    return guarded([&] {
        JpegPieces picture;
        UhdrImage map;
        if (!cut(sdr, picture) || !make(p010, nv21, map)) return false;
        // Takes the map over at once, so each way out from here frees it.
        Block pixels(map.data);
        const bool quarter = info && (info->orientation == 90 || info->orientation == 270);
        // For images of 4000 by 3000 and an extent of 4000, a JPEG 3000 wide and 4000 high is
        // already turned, and the map must follow. Assigning the turned block frees the old one,
        // which has been read by then.
        if (quarter && picture.height == info->extent && picture.width == static_cast<int>(nv21->height))
            pixels = turned(map, info->orientation == 270);
        UhdrCompressedImage stream;
        // No pixels means that turned() got no memory.
        if (!pixels || !compressRgb(map, kMapQuality, stream)) return false;
        // join() copies the stream into `out`, so its block can go when this returns.
        const Block block(stream.data);
        return join(picture, stream, metadataOfMadeMaps(), out);
    });
}

int encodeJPEGRExternalAPI4(UhdrCompressedImage* sdr, UhdrCompressedImage* map, UhdrMetadata* metadata,
                            UhdrCompressedImage* out) {
    return guarded([&] {
        JpegPieces picture;
        // The metadata is checked before joining, because its logarithms are written into the
        // file.
        return map && isSound(metadata) && cut(sdr, picture) && join(picture, *map, *metadata, out);
    });
}

int applyGainmapExternalAPI(UhdrImage* sdr, UhdrImage* map, UhdrMetadata* metadata, int outputFormat, float maxBoost,
                            UhdrImage* out) {
    return guarded([&] {
        // Written as !(maxBoost >= 1) so that NaN is refused as well. The map must be RGBA because
        // applyGainMap() steps through it four bytes at a time.
        if (!isYuv(sdr) || !isImage(map) || map->formatCode != UHDR_FORMAT_RGBA || !isSound(metadata) || !out ||
            !out->data || out->formatCode != UHDR_FORMAT_RGBA10 || outputFormat != kUhdrOutputHlg || !(maxBoost >= 1))
            return false;
        applyGainMap(*sdr, *map, *metadata, maxBoost, static_cast<uint32_t*>(out->data));
        return true;
    });
}
