/*
 * Opens hardware buffers as separate colour planes and makes new buffers modelled on existing
 * ones. An `Image` holds its lock while `picture` points into the locked memory, without copying
 * pixels. New buffers travel as `BufferRef` until `replaceImage` hands their ownership to a slot.
 */
#include "algos/Images.h"

#include <algorithm>
#include <iterator>

namespace algos {

namespace {

// NV21, in which red comes before blue, NV12, grey, and the two with ten bits.
constexpr uint32_t kNv21 = 17;
constexpr struct {
    uint32_t number;
    Plane::Kind kind;
} kFormats[] = {{kNv21, Plane::BYTES},
                {35, Plane::BYTES},
                {0x20203859, Plane::BYTES},
                {54, Plane::WORDS},
                {0x7FA30C0A, Plane::WORDS}};

}  // namespace

// If the lock fails or the format isn't in the table, `picture.count` isn't set here and the
// object tests as false.
Image::Image(AHardwareBuffer* buffer, uint64_t usage) : mLock(buffer, usage) {
    if (!mLock) return;
    const VynBufferPlanes& planes = mLock.planes;
    const auto* format = std::find_if(std::begin(kFormats), std::end(kFormats),
                                      [&](const auto& known) { return known.number == planes.format; });
    if (format == std::end(kFormats)) return;
    const int sample = format->kind == Plane::BYTES ? 1 : 2;
    const int width = static_cast<int>(planes.width), height = static_cast<int>(planes.height);
    picture.planes[0] = {planes.planes[0].data, width, height, planes.planes[0].rowStride, 1, format->kind};
    picture.count = 1;
    if (planes.planeCount < 2) return;
    // Both colours share one interleaved plane, so each starts at its own sample and steps by two.
    // Plane 1 is red and plane 2 blue in either order: NV21 has red at byte 0, NV12 at byte 1,
    // ten-bit formats at byte 2. Odd sizes round up, so 5 pixels have 3 colour samples.
    for (int i = 0; i < 2; ++i)
        picture.planes[1 + i] = {planes.planes[1].data + (planes.format == kNv21 ? i : 1 - i) * sample,
                                 (width + 1) / 2,
                                 (height + 1) / 2,
                                 planes.planes[1].rowStride,
                                 2,
                                 format->kind};
    picture.count = 3;
}

// Zero for a size or format keeps that of `image`. The usage gains CPU access, so the result can
// be opened as an `Image`. When allocation fails the result holds null, which callers must check.
BufferRef newImageLike(AHardwareBuffer* image, uint32_t width, uint32_t height, uint32_t format) {
    VynBufferDesc desc;
    camVynBufferDesc(image, &desc);
    AHardwareBuffer* result = nullptr;
    VYNMemTrace::HardwareBuff::allocate(width ? width : desc.width, height ? height : desc.height,
                                        format ? format : desc.format, &result, desc.usage | kLockReadWrite,
                                        "algorithm", __FILE_NAME__, __LINE__);
    int dataspace = 0;
    if (result && camVynBufferGetDataspace(image, &dataspace) == 0) camVynBufferSetDataspace(result, dataspace);
    if (result) camVynBufferSetTimestamp(result, desc.timestamp, nullptr);
    return BufferRef(result);
}

// Drops the slot's reference to its old buffer, so pointers into that one mustn't be used
// afterwards.
void replaceImage(VYNBufferInfo& slot, BufferRef image) {
    VYN_BUFFER_RELEASE(slot.imageBuffer);
    slot.imageBuffer = image.release();
}

}  // namespace algos
