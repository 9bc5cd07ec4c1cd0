// The early picture of a capture, which comes with a preview result: as a bitmap to show, or as a JPEG to keep until
// the final one.

#include "base/AutoTimeCalculater.h"
#include "base/VYNText.h"
#include "callback/VynCallbackExtension.h"
#include "callback/VynCallbackPreview.h"
#include "image/AppBitmap.h"
#include "model/PixelFormats.h"
#include "model/WatermarkDescription.h"

#include <pictral/PictralData.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNFormatConverter.h>
#include <pictral/VYNParamsHolder.h>
#include <pictral/VynBuffer.h>

#include <cstdio>

namespace android {
namespace {

// How the quick picture's processor hands over a gain map.
struct RefGainmap {
    const buffer_info_t* image;  // packed RGB
    const void* unused;
    const GainmapMetadata* metadata;  // or null
};

std::string ratio(float value) {
    char text[48];
    snprintf(text, sizeof text, "%f", value);
    return text;
}

}  // namespace

void VynCallbackPreview::fillRefBitmap(const callback_data_t& result) {
    auto* const buffer =
        reinterpret_cast<AHardwareBuffer*>(VYNParamsHolder::get<int64_t>(result.params, "ref_buffer", 0));
    if (!buffer) return;
    const PlaneLock lock(buffer, kLockReadWrite);
    if (!lock) {
        VYN_LOGE(LOGIC, "the reference picture can't be read: %p", static_cast<void*>(buffer));
        return;
    }
    const int64_t handle = newAppBitmap(env(), lock.planes.width, lock.planes.height);
    if (handle == 0) {
        VYN_LOGE(LOGIC, "error: cmd-jni may need update!");
        return;
    }
    {
        const AppBitmap bitmap(env(), handle, 3);
        if (!bitmap) {
            VYN_LOGE(LOGIC, "error: lock bitmap failed!");
            return;
        }
        bitmap.show(lock.planes, jov::BitmapPixels::Rgba);
    }
    if (VYNParamsHolder::get<int64_t>(result.params, "ref_exif_data_enable", 0) != 0) fillExifData(result);
    const buffer_info_t gainmap = attachGainmap(result, handle);
    setNumber(g_KeyCb_refBitmap, handle);
    VYN_LOGI(LOGIC, "success, bitmap: %dx%d, gainmap: %dx%d", lock.planes.width, lock.planes.height, gainmap.width,
             gainmap.height);
}

// Gives its size; 0 without one.
buffer_info_t VynCallbackPreview::attachGainmap(const callback_data_t& result, int64_t handle) {
    const auto* const gainmap = reinterpret_cast<const RefGainmap*>(
        VYNParamsHolder::get<int64_t>(result.params, "ref_gainmap_buffer", 0));
    if (!gainmap || !gainmap->image) return {};
    const buffer_info_t& image = *gainmap->image;
    const int64_t gainHandle = newAppBitmap(env(), image.width, image.height);
    if (gainHandle == 0) {
        VYN_LOGE(LOGIC, "cant't find jni_reply_bitmap_object in replyData, please check bitmap from app!");
        return {};
    }
    {
        const AppBitmap bitmap(env(), gainHandle, 3);
        if (!bitmap || bitmap.info().width != image.width || bitmap.info().height > image.height) return {};
        VYNFormatConverter::rgb2rgba(image.data, bitmap.info(), 255);
    }
    const GainmapMetadata* const metadata = gainmap->metadata;
    attachAppGainmap(env(), handle, gainHandle,
                     {ratio(metadata ? metadata->ratioMin[0] : 1), ratio(metadata ? metadata->ratioMax[0] : 1),
                      ratio(metadata ? metadata->displayRatioSdr : 1), ratio(metadata ? metadata->displayRatioHdr : 1)});
    return image;
}

void VynCallbackPreview::fillRefJpeg(const callback_data_t& result) {
    VYN_TRACE("fillRefJpeg");
    const AutoTimeCalculater timer("fillRefJpeg", 20, 0);
    VYN_LOGI(LOGIC, "imageBuffer: %p, imageWidth: %d, imageHeight: %d", static_cast<void*>(result.image.imageBuffer),
             result.imageWidth, result.imageHeight);
    const PlaneLock lock(result.image.imageBuffer, kLockReadWrite);
    if (!lock) return;
    const bool isJpeg = lock.planes.format == kBlob;
    const uint32_t size = isJpeg ? result.codecSize : lock.planes.size;
    const bool wantsBuffer = isJpeg && lastValueOf(result.params, "jpeg_callback_hardware_buf") == "true";
    if (!wantsBuffer || !handOver(result, lock.planes, size)) {
        std::vector<std::string> array = makeArray(lock.planes.planes[0].data, static_cast<int>(size));
        VYN_LOGI(LOGIC, "getArrayVector, stol(arrayVector[0]): %ld",
                 array.empty() ? 0L : parseNumber<long>(array.front(), 0));
        mRequest[g_KeyCb_refByteArray] = std::move(array);
    }
    if (VYNParamsHolder::get<int64_t>(result.params, "ref_exif_data_enable", 0) != 0) fillExifData(result);
}

bool VynCallbackPreview::handOver(const callback_data_t& result, const VynBufferPlanes& planes, uint32_t size) {
    const HandOffBuffer made = makeHandOffBuffer(planes.planes[0].data, size, result.params, SideBlocks::OfQuickJpeg);
    if (!made.buffer) return false;
    mRequest.erase(g_KeyCb_hwBuff);
    setNumber(g_KeyCb_refHwBuff, reinterpret_cast<intptr_t>(made.buffer));
    VYN_LOGI(LOGIC, "jpgCpyBuffer: %p, bufferSize: %d, imageWidth: %d, imageHeight: %d",
             static_cast<void*>(made.buffer), size, result.imageWidth, result.imageHeight);
    setHandOffEntries(result, made.dataSize);
    return true;
}

}  // namespace android
