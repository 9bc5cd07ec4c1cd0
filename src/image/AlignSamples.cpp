#include "image/AlignSamples.h"

#include "model/PixelFormats.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNFormatConverter.h>
#include <pictral/VynBuffer.h>

#include <chrono>
#include <thread>

namespace android {

namespace {

bool tryToAlign(AHardwareBuffer* image, bool high) {
    const PlaneLock lock(image, kLockReadWrite);
    if (!lock) return false;
    const VynBufferPlanes& planes = lock.planes;
    const VynBufferPlane& luma = planes.planes[0];
    auto* const samples = reinterpret_cast<uint16_t*>(luma.data);
    const auto align = high ? VYNFormatConverter::p010LSB2MSB : VYNFormatConverter::p010MSB2LSB;
    align(samples, samples, planes.width, planes.height, luma.rowStride, luma.scanline);
    return true;
}

}  // namespace

// Left as they are, the samples would make the picture black or white: a phone that is short of memory gets more time.
bool alignSamples(AHardwareBuffer* image, bool high) {
    if (!is10Bit(image)) return false;
    for (int tries = 0; tries < 3; ++tries) {
        if (tries > 0) std::this_thread::sleep_for(std::chrono::milliseconds(5));
        if (tryToAlign(image, high)) return true;
    }
    VYN_LOGE(LOGIC, "the samples of %p can't be moved", static_cast<void*>(image));
    return false;
}

bool is10Bit(AHardwareBuffer* image) {
    VynBufferDesc desc;
    camVynBufferDesc(image, &desc);
    return is10Bit(desc.format);
}

}  // namespace android
