/*
 * Describes, copies and crops the images of a capture, and finds a substitute when the picture in
 * slot 0 is lost. The slots of the capture record are the shared state: descriptions are read from
 * them or from the record's list, and the substitute is swapped into slot 0. A crop goes through a
 * format check, an even rectangle inside the image, a new buffer and a copy of both planes, and
 * replaces the caller's image only at the end. Format classification also serves the substitute
 * search, which passes over later slots without a known image format.
 */
#include "model/CaptureImages.h"

#include "base/VYNErrorCode.h"
#include "base/VYNUtils.h"
#include "model/InputSlots.h"
#include "model/PixelFormats.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VynBuffer.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <utility>

namespace android {
namespace {

constexpr uint64_t kCropUsage = 0x33;

// Guards copyCropped, which reads exactly two planes and halves the rows of the second.
bool canCrop(uint32_t format) { return format == kNv21 || format == kNv12 || is10Bit(format); }

// Even in all four values, since two pixels share their chroma samples, and inside the image.
VYNRECT cropInside(const VYNRECT& rect, uint32_t width, uint32_t height) {
    VYNRECT crop{rect.left & ~1u, rect.top & ~1u, 0, 0};
    // A start at or beyond the right edge keeps the width 0. Without this test the unsigned
    // subtraction would wrap, and the copy would read past the row.
    if (crop.left < width) crop.width = std::min(rect.width, width - crop.left) & ~1u;
    if (crop.top < height) crop.height = std::min(rect.height, height - crop.top) & ~1u;
    return crop;
}

// leftBytes and rowBytes are bytes while top and rows count rows; the callers convert the pixels
// first.
void copyRect(const VynBufferPlane& from, const VynBufferPlane& to, size_t leftBytes, size_t top, size_t rowBytes,
              size_t rows) {
    for (size_t row = 0; row < rows; ++row)
        memcpy(to.data + row * to.rowStride, from.data + (top + row) * from.rowStride + leftBytes, rowBytes);
}

bool copyCropped(AHardwareBuffer* image, AHardwareBuffer* cropped, const VYNRECT& crop, size_t sampleBytes) {
    const PlaneLock from(image, kLockRead);
    const PlaneLock to(cropped, kLockReadWrite);
    if (!from || !to) return false;
    // One pair of chroma samples serves two pixels, so a chroma row takes as many bytes as a luma
    // row.
    const size_t left = crop.left * sampleBytes, row = crop.width * sampleBytes;  // alike in both planes
    copyRect(from.planes.planes[0], to.planes.planes[0], left, crop.top, row, crop.height);
    copyRect(from.planes.planes[1], to.planes.planes[1], left, crop.top / 2, row, crop.height / 2);
    return true;
}

}  // namespace

// The result may be null, or the same buffer when no pixels are asked for, so callers must check
// it before they write to it or release the source.
AHardwareBuffer* copyBuffer(AHardwareBuffer* buffer, bool withPixels) {
    auto* copy = static_cast<AHardwareBuffer*>(VYNUtils::copyHardwareBuffer(buffer, nullptr, !withPixels));
    int dataspace = 0;
    // The dataspace tells how the colours are to be read, so a new buffer needs the source's
    // value. A shared buffer has it already.
    if (copy && copy != buffer && camVynBufferGetDataspace(buffer, &dataspace) == 0)
        camVynBufferSetDataspace(copy, dataspace);
    return copy;
}

DataType getDataType(uint32_t format) {
    switch (format) {
        case kNv21:
        case kNv12:
        case kP010:
        case 0x32315659:
        case kVendorP010:
            return DATA_TYPE_YUV;
        case kRaw16:
        case kRaw10:
            return DATA_TYPE_RAW;
        // Also the answer for formats that hold no image, which keeps such slots from becoming the
        // picture in replaceLostPicture.
        default:
            return DATA_TYPE_INVAILD;
    }
}

int getImageBufferDesc(PictralData* data, VynBufferDesc& desc, int i) {
    if (!data || i < 0 || i >= kMaxInputFrames) return -1;
    if (data->param<bool>("is_vyn_parallel_mode", false)) {
        // The list has its own length, so an index within the slots may still lie beyond its end.
        if (static_cast<size_t>(i) >= data->bufferDescs.size()) return -1;
        desc = data->bufferDescs[i];
    } else {
        camVynBufferDesc(data->vynInputBuff[i].imageBuffer, &desc);
    }
    return 0;
}

void updateToRealBufSize(PictralData* data, int& width, int& height) {
    if (!data) return;
    const int realWidth = data->param<int>("inputbuf_real_img_width", 0);
    const int realHeight = data->param<int>("inputbuf_real_img_height", 0);
    // The size changes only as a pair; one missing or non-positive value keeps both as the caller
    // gave them.
    if (realWidth <= 0 || realHeight <= 0) return;
    width = realWidth;
    height = realHeight;
}

void updateToRealBufSize(PictralData* data, VynBufferDesc& desc) {
    // Goes through signed copies because the other overload takes int references; without a real
    // size the same values are written back.
    int width = static_cast<int>(desc.width), height = static_cast<int>(desc.height);
    updateToRealBufSize(data, width, height);
    desc.width = width;
    desc.height = height;
}

bool replaceLostPicture(PictralData& data, BufferRef former) {
    constexpr int kNoPicture = 3;
    VYNBufferInfo& picture = data.vynInputBuff[0];
    // Slot 0 is overwritten without a release, so it must hold no image when this is called. The
    // former picture then competes with the other frames.
    picture.imageBuffer = former.release();
    // Pairs compare their first part first, and false is less than true: a frame of the picture's
    // role beats one of another role whatever its exposure. Within a role the exposure nearest to
    // 0 wins, so 0 beats -6 and 6 beats -12.
    const auto distance = [&](const VYNBufferInfo& slot) {
        return std::pair(slot.role != picture.role, std::abs(slot.evValue));
    };
    int best = -1;
    for (int i = 0; i < kMaxInputFrames; ++i) {
        const VYNBufferInfo& slot = data.vynInputBuff[i];
        VynBufferDesc desc;
        camVynBufferDesc(slot.imageBuffer, &desc);
        // Slot 0 is exempt from the format test, so the former picture is eligible in whatever
        // format it has.
        if (!slot.imageBuffer || (i > 0 && getDataType(desc.format) == DATA_TYPE_INVAILD)) continue;
        // The strict comparison keeps the earlier slot when two are equally near.
        if (best < 0 || distance(slot) < distance(data.vynInputBuff[best])) best = i;
    }
    if (best < 0) return false;
    VYN_LOGE(LOGIC, "no picture is left, identity=%lld, frame %d takes its place",
             static_cast<long long>(data.identity), best);
    VYNErrorCode::setErrorCode(ERROR_MAP_CAPTURE, ALGO_TYPE_POST_PROC, kNoPicture, true);
    // picture refers to slot 0 itself, so from here on it means the chosen frame.
    swapSlots(data, 0, best);
    if (data.param("capture_job_type", 0) == 1) {
        // The delivery works in place, and the job may come again with the same frames.
        if (AHardwareBuffer* const copy = copyBuffer(picture.imageBuffer, true))
            VYN_BUFFER_RELEASE(std::exchange(picture.imageBuffer, copy));
        else
            VYN_LOGE(LOGIC, "no memory for a copy: a later try finds this frame changed");
    }
    // The index moves to the first metadata present; if there are none, it stays as it was.
    const auto known = std::find_if(std::begin(data.logicMetadata), std::end(data.logicMetadata),
                                    [](const camera_metadata* metadata) { return metadata != nullptr; });
    if (known != std::end(data.logicMetadata)) data.metaIndex = static_cast<int>(known - data.logicMetadata);
    return true;
}

// Fails when the lock fails or gives no address; a pointer found earlier is returned at once.
bool mapPixels(RawImage& image) {
    if (image.data) return true;
    VynBufferPlanes planes;
    if (camVynBufferLockPlanes(image.buffer, &planes, kLockReadWrite, -1) != 0) return false;
    image.data = planes.planes[0].data;
    return image.data != nullptr;
}

int doYuvCrop(AHardwareBuffer** image, const VYNRECT& rect) {
    if (!image || !*image) return -1;
    VynBufferDesc desc;
    camVynBufferDesc(*image, &desc);
    if (!canCrop(desc.format)) {
        VYN_LOGE(LOGIC, "not supprot format %u", desc.format);
        return -1;
    }
    const VYNRECT crop = cropInside(rect, desc.width, desc.height);
    if (!crop.width || !crop.height) {
        VYN_LOGE(LOGIC, "crop failed");
        return -1;
    }
    AHardwareBuffer* buffer = nullptr;
    if (VYNMemTrace::HardwareBuff::allocate(crop.width, crop.height, desc.format, &buffer, kCropUsage, __FILE_NAME__,
                                            __LINE__) != 0) {
        VYN_LOGE(LOGIC, "allocate crop buffer failed");
        return -1;
    }
    // Owns the new buffer up to the release() at the end, which passes it to the caller.
    BufferRef cropped(buffer);
    if (!copyCropped(*image, buffer, crop, pixelLayout(desc.format).sampleBytes)) {
        VYN_LOGE(LOGIC, "crop failed");
        return -1;
    }
    // From here nothing can fail, so the caller's image may go.
    VYN_BUFFER_RELEASE(*image);
    *image = cropped.release();
    return 0;
}

}  // namespace android
