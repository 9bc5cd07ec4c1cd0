/*
 * Turns the float gains of a fused picture into an 8-bit logarithmic mask in the record, then has
 * the platform's Ultra HDR code make the gain map from it. The record's buffers, sizes and ratio
 * are set before that call. Records without HDR info and scenes with hardly any gain are left
 * untouched.
 */
#include "algos/GainMap.h"

#include "algos/Images.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNUltraHdr.h>

#include <algorithm>
#include <cmath>
#include <vector>

namespace algos {

namespace {

constexpr uint32_t kBlob = 33;

BufferRef newMap(int width, int height) {
    AHardwareBuffer* map = nullptr;
    VYNMemTrace::HardwareBuff::allocate(width * height, 1, kBlob, &map, kLockReadWrite, "gain map", __FILE_NAME__,
                                        __LINE__);
    return BufferRef(map);
}

// Takes over the reference held by `other`; a null one just empties the slot.
void replace(AHardwareBuffer*& buffer, BufferRef other) {
    VYN_BUFFER_RELEASE(buffer);
    buffer = other.release();
}

// Only a few blocks are brighter, where the frames don't fit together exactly.
float brightest(const FloatImage& gains) {
    constexpr size_t kOneIn = 10'000;
    std::vector<float> all(gains.row(0), gains.row(0) + static_cast<size_t>(gains.width()) * gains.height());
    // With 1,000,000 gains this is the 101st largest; below 10,000 it is the maximum.
    const auto place = all.end() - 1 - static_cast<ptrdiff_t>(all.size() / kOneIn);
    std::nth_element(all.begin(), place, all.end());
    return *place;
}

}  // namespace

void addGainMap(PictralData& record, const FloatImage& gains) {
    constexpr float kNothingBright = 1.1f, kMost = 8;
    const float ratio = std::min(brightest(gains), kMost);
    // A ratio of at least 1.1 also keeps the logarithm that `scale` divides by above zero.
    if (!record.pLocalHDRInfo || ratio < kNothingBright) return;
    android::LocalHDRInfo& info = *record.pLocalHDRInfo;
    const int width = gains.width(), height = gains.height();
    replace(info.linearMaskBuffer, newMap(width, height));
    replace(info.gainMapBuffer, newMap(width, height));
    info.localHdrData.gainMapWidth = width;
    info.localHdrData.gainMapHeight = height;
    info.localHdrData.hdrRatio = ratio;
    {
        const PlaneLock mask(info.linearMaskBuffer, kLockReadWrite);
        // At ratio 4 the scale is 127.5, so gain 2 is stored as 128, and gains of 4 or more as
        // 255.
        const float scale = 255 / std::log2(ratio);
        for (int i = 0; mask && i < width * height; ++i)
            mask.planes.planes[0].data[i] =
                static_cast<uint8_t>(std::clamp(scale * std::log2(gains.row(0)[i]), 0.f, 255.f) + 0.5f);
    }
    if (android::VYNUltraHdr::fetchGainMap(&record) == 0) return;
    VYN_LOGW(ALGO_INTERFACE, "the picture gets no gain map");
    replace(info.gainMapBuffer, nullptr);
}

}  // namespace algos
