#include "image/AlignSamples.h"

#include <pictral/VYNFormatConverter.h>
#include <pictral/VynBuffer.h>

namespace android {

bool alignSamples(AHardwareBuffer* image, bool high) {
    constexpr uint32_t kP010 = 54, kVendorP010 = 0x7FA30C0A;
    const PlaneLock lock(image, kLockReadWrite);
    const VynBufferPlanes& planes = lock.planes;
    if (!lock || (planes.format != kP010 && planes.format != kVendorP010)) return false;
    const VynBufferPlane& luma = planes.planes[0];
    auto* const samples = reinterpret_cast<uint16_t*>(luma.data);
    const auto align = high ? VYNFormatConverter::p010LSB2MSB : VYNFormatConverter::p010MSB2LSB;
    align(samples, samples, planes.width, planes.height, luma.rowStride, luma.scanline);
    return true;
}

}  // namespace android
