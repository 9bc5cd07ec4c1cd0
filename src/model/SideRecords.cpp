// How the records beside a capture give back what they own.

#include "model/SloganBlocks.h"

#include <pictral/PictralData.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VynBuffer.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <utility>

namespace android {
namespace {

// Where a part of a row or column of pixels begins, and how many there are: at least one.
struct Span {
    Span(float begin, float end, int size)
        : first(std::clamp(static_cast<int>(std::lround(begin * size)), 0, size - 1)),
          count(std::clamp(static_cast<int>(std::lround(end * size)) - first, 1, size - first)) {}
    int first, count;
};

// Of a map with packed rows. Null without memory, or when the map is smaller than it should be.
BufferRef croppedMap(AHardwareBuffer* map, int width, const Span& columns, const Span& rows) {
    constexpr uint32_t kBlob = 33;
    AHardwareBuffer* buffer = nullptr;
    VYNMemTrace::HardwareBuff::allocate(columns.count * rows.count, 1, kBlob, &buffer, kLockReadWrite, "gain map",
                                        __FILE_NAME__, __LINE__);
    BufferRef cropped(buffer);
    const PlaneLock from(map, kLockRead), to(buffer, kLockReadWrite);
    if (!from || !to || size_t(width) * (rows.first + rows.count) > from.planes.size) return nullptr;
    for (int row = 0; row < rows.count; ++row)
        memcpy(to.planes.planes[0].data + size_t(row) * columns.count,
               from.planes.planes[0].data + size_t(rows.first + row) * width + columns.first, columns.count);
    return cropped;
}

}  // namespace

void LocalHDRInfo::reset() {
    for (auto* buffer : {&linearMaskBuffer, &gainMapBuffer, &srcLinearMaskBuffer})
        VYN_BUFFER_RELEASE(std::exchange(*buffer, nullptr));
    VYN_DELETE(linearMaskEncodingBuffer);
    VYN_DELETE(srcLinearMaskEncodingBuffer);
    localHdrValid = asUltraHdr = 0;
    localHdrData = {};
    processResult = state = 0;
    gainMapRatio = 0;
    cropRect = {};
}

// A map that cannot be cropped goes: it would brighten the wrong places.
void LocalHDRInfo::cropMaps(float left, float top, float right, float bottom) {
    int32_t &width = localHdrData.gainMapWidth, &height = localHdrData.gainMapHeight;
    if (width <= 0 || height <= 0) return;
    const Span columns(left, right, width), rows(top, bottom, height);
    for (auto* map : {&linearMaskBuffer, &gainMapBuffer}) {
        if (!*map) continue;
        BufferRef cropped = croppedMap(*map, width, columns, rows);
        VYN_BUFFER_RELEASE(std::exchange(*map, cropped.release()));
    }
    width = columns.count;
    height = rows.count;
}

RearDepthInfo::~RearDepthInfo() {
    VYN_FREE(depth);
    VYN_FREE(spotlight);
}

FrontDepthInfo::~FrontDepthInfo() {
    for (const auto& block : {depth, segment, hairMask, matteInfo, negEvImage}) VYN_FREE(block.data);
}

UltraHDRGainmap::UltraHDRGainmap(UltraHDRGainmap&& other) noexcept
    : image(std::exchange(other.image, nullptr)),
      pEncodedBuffer(std::exchange(other.pEncodedBuffer, nullptr)),
      metadata(std::exchange(other.metadata, nullptr)) {}

UltraHDRGainmap& UltraHDRGainmap::operator=(UltraHDRGainmap&& other) noexcept {
    UltraHDRGainmap taken(std::move(other));
    std::swap(image, taken.image);
    std::swap(pEncodedBuffer, taken.pEncodedBuffer);
    std::swap(metadata, taken.metadata);
    return *this;
}

UltraHDRGainmap::~UltraHDRGainmap() {
    if (image) std::free(image->data);
    VYN_DELETE(image);
    if (pEncodedBuffer) VYN_FREE(pEncodedBuffer->pData);
    VYN_DELETE(pEncodedBuffer);
    VYN_FREE(metadata);
}

UltraHDRInfo::~UltraHDRInfo() {
    VYN_BUFFER_RELEASE(nv21Image);
    VYN_BUFFER_RELEASE(p010Image);
    VYN_FREE(jpegrData.pData);
    VYN_DELETE(pGainmap);
    VYN_FREE(hdrTransformData);
}

void slogan_info_v::reset() {
    *this = slogan_info_v();
    sloganInfos.clear();
}

}  // namespace android
