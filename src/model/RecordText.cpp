// The records' text forms for log lines.

#include "model/PixelFormats.h"

#include <pictral/VYNRecords.h>

#include <cstdint>
#include <cstdio>

namespace android {

namespace {

std::string planeText(const VynBufferPlane& plane) {
    char text[64];
    snprintf(text, sizeof(text), "pixelStride=%u %u %u", plane.pixelStride, plane.rowStride, plane.scanline);
    return text;
}

std::string addressText(const void* address) { return std::to_string(reinterpret_cast<uintptr_t>(address)); }

std::string reserveText(const KV& list) {
    std::string text = "], reserve value: [";
    for (const auto& [key, value] : list) text += "{key:" + key + ",value:" + value + "},";
    return text + "]";
}

}  // namespace

std::string VynBufferPlanes::toStr() const {
    char text[256];
    snprintf(text, sizeof(text), "[%ux%u %s] [size=%u planeCount=%u alloc=%u sub=%u] [%s] [%s]", width, height,
             pixelLayout(format).name, size, planeCount, alloc, sub, planeText(planes[0]).c_str(),
             planeText(planes[1]).c_str());
    return text;
}

std::string VynBufferDesc::toStr() const {
    char text[128];
    snprintf(text, sizeof(text), "[%dx%d %s] [rowStride=%d sizeNoPadding=%d alloc=%d sub=%d]", width, height,
             pixelLayout(format).name, rowStride, sizeNoPadding, alloc, sub);
    return text;
}

std::string slogan_info_t::toStr() const {
    std::string text = "refWidth: " + std::to_string(refWidth) + ", sloganHeight: " + std::to_string(sloganHeight) +
                       ", sloganWidth: " + std::to_string(sloganWidth) + ", sloganAddr: " + addressText(sloganAddr);
    for (const auto& [key, value] : reserveValue) text += ", KV: " + key + " - " + value;
    return text;
}

std::string slogan_info_v::toStr() const {
    std::string text = "slogan: [";
    for (const auto& element : sloganInfos) text += "{" + element.toStr() + "},";
    return text + reserveText(reserveValue);
}

std::string depth_map_data::toStr() const {
    return "depthWidth: " + std::to_string(depthWidth) + ", depthHeight: " + std::to_string(depthHeight) +
           ", depthBufferLen: " + std::to_string(depthBufferLen) + ", depthBuffer: " + addressText(depthBuffer) +
           reserveText(reserveValue);
}

}  // namespace android
