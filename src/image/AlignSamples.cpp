#include "image/AlignSamples.h"

#include "model/PixelFormats.h"

#include <pictral/VYNFormatConverter.h>
#include <pictral/VynBuffer.h>

namespace android {

bool alignSamples(AHardwareBuffer* image, bool high) {
    const PlaneLock lock(image, kLockReadWrite);
    const VynBufferPlanes& planes = lock.planes;
    if (!lock || !is10Bit(planes.format)) return false;
    const VynBufferPlane& luma = planes.planes[0];
    auto* const samples = reinterpret_cast<uint16_t*>(luma.data);
    const auto align = high ? VYNFormatConverter::p010LSB2MSB : VYNFormatConverter::p010MSB2LSB;
    align(samples, samples, planes.width, planes.height, luma.rowStride, luma.scanline);
    return true;
}

}  // namespace android
