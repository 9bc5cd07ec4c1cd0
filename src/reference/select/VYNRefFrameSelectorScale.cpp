// The second kind of quick result is made from a scaled copy of the base frame.

#include "reference/select/VYNRefFrameSelector.h"

#include <pictral/VYNCropUtils.h>
#include "base/AutoTimeCalculater.h"
#include "model/CaptureKind.h"
#include "model/PixelFormats.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNFormatConverter.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include <algorithm>
#include <utility>

namespace android {
namespace {

// Makes a scaled copy of the chosen base frame and adds it to the caller's lists, only when
// quick_jpeg_version is 2. scaleReference checks the index, turns a 10-bit image into NV21, then
// scales it into a new buffer of the size that VYNCropUtils asks for. Each helper gives back a
// null BufferRef when it fails, and the call then ends with the lists unchanged. Until the last
// step BufferRef owns the new buffers, so an early return frees them.
BufferRef allocate(uint32_t width, uint32_t height, uint32_t format) {
    AHardwareBuffer* buffer = nullptr;
    if (width == 0 || height == 0 ||
        VYNMemTrace::HardwareBuff::allocate(width, height, format, &buffer, kImageUsage, __FILE_NAME__, __LINE__) !=
            0) {
        VYN_LOGE(LOGIC, "alloc buffer error, return");
        return nullptr;
    }
    return BufferRef(buffer);
}

// Algorithms of parallel modes have the frames already, with their 10-bit samples in the low bits.
BufferRef toNv21(AHardwareBuffer* p010, bool isLow) {
    const PlaneLock from(p010, kLockRead);
    if (!from) return nullptr;
    const VynBufferPlane& luma = from.planes.planes[0];
    VYN_LOGI(LOGIC, "p010Planes width: %d, height: %d, stride %d, scanline %d", from.planes.width, from.planes.height,
             luma.rowStride, luma.scanline);
    BufferRef nv21 = allocate(from.planes.width, from.planes.height, kNv21);
    const PlaneLock to(nv21.get(), kLockReadWrite);
    if (!to) return nullptr;
    const VynBufferPlane& out = to.planes.planes[0];
    VYN_LOGI(LOGIC, "nv21 stride %d, scanline %d", out.rowStride, out.scanline);
    // The two converters differ in where the 16-bit word keeps its 10 bits: a sample of 512 is
    // 0x0200 in the low bits and 0x8000 in the high ones.
    const auto convert = isLow ? VYNFormatConverter::p010LSB2NV21 : VYNFormatConverter::p010MSB2NV21;
    // Only the first plane's address is passed; stride and scanline tell where the chroma follows.
    convert(reinterpret_cast<uint16_t*>(luma.data), out.data, from.planes.width, from.planes.height, luma.rowStride,
            luma.scanline, out.rowStride, out.scanline);
    return nv21;
}

BufferRef scaled(AHardwareBuffer* image, uint32_t width, uint32_t height, VYNRECT* crop) {
    PlaneLock from(image, kLockRead);
    if (!from) return nullptr;
    BufferRef target = allocate(width, height, from.planes.format);
    // Declared after target, so when scaling fails the buffer is unlocked before it is freed.
    PlaneLock to(target.get(), kLockReadWrite);
    if (!to) return nullptr;
    VYN_LOGI(LOGIC,
             "inputBuffer: %p, width: %d, height: %d, format: %d, outputBuffer: %p, width: %d, height: %d, format: %d",
             static_cast<void*>(image), from.planes.width, from.planes.height, from.planes.format,
             static_cast<void*>(target.get()), to.planes.width, to.planes.height, to.planes.format);
    // std::move is needed, as a conditional expression doesn't move a local by itself.
    return VYNFormatConverter::scale(from.planes, to.planes, crop, false) == 0 ? std::move(target) : nullptr;
}

}  // namespace

void VYNRefFrameSelector::scaleReference(PictralData* data, int index, std::vector<VYNBufferInfo>& buffers,
                                         std::vector<void*>& logicMetadata, std::vector<void*>& physicMetadata,
                                         VYNRECT* crop) {
    if (data->param("quick_jpeg_version", 1) != 2) return;
    const AutoTimeCalculater timer("VYNRefFrameSelector::scaleReference", 0, 0);
    // Keeps the index within vynInputBuff, even if frameNum exceeds its capacity.
    if (index < 0 || index >= std::min(data->frameNum, kMaxInputFrames)) {
        VYN_LOGE(LOGIC, "no frame %d of %d", index, data->frameNum);
        return;
    }
    AHardwareBuffer* image = data->vynInputBuff[index].imageBuffer;
    VynBufferDesc desc;
    camVynBufferDesc(image, &desc);
    // Lives outside the block because image may point to its buffer until the scaling is done.
    BufferRef nv21;
    if (is10Bit(desc.format)) {
        // Both conditions must hold for the samples to be read from the low bits.
        nv21 = toNv21(image, data->param("is_vyn_parallel_mode", false) && isParallelMode(data->capMode));
        if (!nv21) return;
        image = nv21.get();
    }
    const uint64_t size = VYNCropUtils::getRefBufferSize(data, nullptr);
    // The size comes packed, width in the low 32 bits and height in the high ones: 1920x1080 is
    // 1080 * 2^32 + 1920.
    BufferRef target = scaled(image, static_cast<uint32_t>(size), static_cast<uint32_t>(size >> 32), crop);
    if (!target) return;
    // release gives the buffer up, so from here on it belongs to the lists and whoever empties
    // them.
    References{buffers, logicMetadata, physicMetadata}.add(*data, index, target.release(), nullptr);
    VYN_LOGI(LOGIC, "scale successed!");
}

// Fills the lists that out refers to, with no crop given.
void VYNRefFrameSelector::scaleReference(PictralData* data, int index, References& out) {
    scaleReference(data, index, out.buffers, out.logicMetadata, out.physicMetadata, nullptr);
}

}  // namespace android
