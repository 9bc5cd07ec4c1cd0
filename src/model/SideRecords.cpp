// How the records beside a capture give back what they own.

#include "base/VYNCaptureUtils.h"

#include <pictral/PictralData.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VynBuffer.h>

#include <cstdlib>
#include <utility>

namespace android {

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

namespace {

// Parameter lists name their blocks by decimal address.
void freeNamedBlock(const KV& list, const char* key) {
    VYN_FREE(reinterpret_cast<void*>(VYNParamsHolder::get<long>(list, key, 0)));
}

}  // namespace

void releaseSloganBlocks(slogan_info_v& watermark) {
    for (auto& element : watermark.sloganInfos) {
        VYN_FREE(element.sloganAddr);
        freeNamedBlock(element.reserveValue, "waterwarkbmpobj");
        freeNamedBlock(element.reserveValue, "watermark_elements");
    }
    for (const char* key : {"watermark.device.addr", "watermark.params.addr", "watermark.custominfo.addr",
                            "watermark.filter.addr", "watermark.director.addr"})
        freeNamedBlock(watermark.reserveValue, key);
    watermark.reset();
}

}  // namespace android
