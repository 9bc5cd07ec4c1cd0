#include "callback/VynCallbackCapture.h"

#include "base/VYNErrorCode.h"
#include "base/VYNText.h"
#include "callback/AppState.h"
#include "callback/VynCallbackExtension.h"
#include "model/ExtensionBlocks.h"
#include "model/PixelFormats.h"
#include "model/WatermarkDescription.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNParamsHolder.h>
#include <pictral/names/Names.h>

#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <utility>

namespace android {
namespace {

constexpr uint64_t kHeif = 1;

uint32_t sizeOfPicture(const callback_data_t& result, const VynBufferPlanes& planes) {
    return planes.format == kBlob ? result.codecSize : planes.size;
}

// As text up to its end.
std::string textOf(const uint8_t* data, uint32_t size) {
    const auto* text = reinterpret_cast<const char*>(data);
    return data ? std::string(text, strnlen(text, size)) : std::string();
}

}  // namespace

void VynCallbackCapture::preProcess(DataCallbackContext* ctx, const CallbackResults& results) {
    const callback_data_t& result = results.front();
    setResultField(result, RESULT_CAPTURE);
    bool isComplete = false;
    {
        const PlaneLock lock(result.image.imageBuffer, kLockReadWrite);
        if (lock)
            isComplete = sendPicture(ctx, results, lock.planes);
        else if (VYNParamsHolder::get<bool>(result.params, "send_exif_tag_flags", false))
            setNumber(g_KeyCbCap_exifTagFlags, VYNParamsHolder::get<int>(result.params, "exif_tag_flags"));
    }
    if (!isComplete) setExtensionArrays(result.params);
}

void VynCallbackCapture::callbackToVistrel(DataCallbackContext*, const CallbackResults&) {
    send(TRANSACTION_TO_VISTREL_CALLBACK_CAPTURE);
}

void VynCallbackCapture::postProcess(DataCallbackContext* ctx, const CallbackResults& results) {
    doCallback(ACTION_RELEASE_IMAGES, env().front(), ctx, results);
}

// True when the side data have gone with it.
bool VynCallbackCapture::sendPicture(DataCallbackContext* ctx, const CallbackResults& results,
                                     const VynBufferPlanes& planes) {
    const callback_data_t& result = results.front();
    const bool isHeif = result.outputFormat == kHeif;
    if (isHeif && result.heifInfo.fd >= 1) {
        if (planes.format != kRaw16) writeHeif(ctx, results, planes);
        return false;
    }
    const uint32_t size = sizeOfPicture(result, planes);
    const bool wantsBuffer = planes.format == kBlob && lastValueOf(result.params, "jpeg_callback_hardware_buf") == "true";
    if (wantsBuffer && !isHeif && handOver(result, planes, size)) return true;

    std::vector<std::string> array = makeArray(planes.planes[0].data, static_cast<int>(size));
    VYN_LOGI(LOGIC, "getArrayVector, stol(arrayVector[0]): %ld",
             array.empty() ? 0L : parseNumber<long>(array.front(), 0));
    mRequest[g_KeyCbCap_buffPlanesData] = std::move(array);
    if (isHeif && planes.format != kRaw16) {  // the application encodes it
        fillExifData(result);
        const VYNExifData& exif = result.exifData;
        setNumber(g_KeyExif_vynSizeDataTypeSize, exif.debugDataSize);
        mRequest[g_KeyExif_vynSizeDataTypeBuff] = makeArray(exif.debugData, static_cast<int>(exif.debugDataSize));
    }
    return false;
}

bool VynCallbackCapture::handOver(const callback_data_t& result, const VynBufferPlanes& planes, uint32_t size) {
    const HandOffBuffer made = makeHandOffBuffer(planes.planes[0].data, size, result.params, SideBlocks::OfCapture);
    if (!made.buffer) return false;
    setNumber(g_KeyCb_hwBuff, reinterpret_cast<intptr_t>(made.buffer));
    setHandOffEntries(result, made.dataSize);
    if (const std::string flash = lastValueOf(result.params, "flash_status"); !flash.empty())
        set("exifData_flashValue_INT_BASIC_", flash);
    if (const std::string time = lastValueOf(result.params, "picture_date_time"); !time.empty())
        set("exifData_exifDateTime_STRING_BASIC_", time);
    return true;
}

void VynCallbackCapture::setExtensionArrays(const KV& params) {
    for (const ExtensionBlockId id : kExtensionArrays) {
        const ExtensionBlock& block = kExtensionBlocks[id];
        const auto size = VYNParamsHolder::get<int64_t>(params, block.sizeKey, 0);
        const auto address = VYNParamsHolder::get<int64_t>(params, block.addressKey, 0);
        if (static_cast<int32_t>(size) < 1 || address == 0) continue;
        mRequest[block.arrayKey] = makeArray(reinterpret_cast<const void*>(address), static_cast<int>(size));
    }
}

// ---- HEIF pictures for a file of the application

void VynCallbackCapture::writeHeif(DataCallbackContext* ctx, const CallbackResults& results,
                                   const VynBufferPlanes& planes) {
    const callback_data_t& result = results.front();
    if (planes.format == kBlob) {
        writeHeifFile(result, planes);
        return;
    }
    if (!letAppEncode(ctx, results, planes)) {
        VYN_LOGE(LOGIC, "gVYNOps.pfnVYNHeifProcess is NULL");
        setCaptureError();
    }
    close(std::exchange(result.heifInfo.fd, -1));
    free(std::exchange(result.heifInfo.exifBuffer, nullptr));
}

// Half a picture would pass for a good one.
void VynCallbackCapture::writeHeifFile(const callback_data_t& result, const VynBufferPlanes& planes) {
    const int fd = std::exchange(result.heifInfo.fd, -1);
    const bool isWritten = writeAll(fd, planes.planes[0].data, result.codecSize);
    VYN_LOGI(LOGIC, "write HEIF file, fd: %d, len: %zu", fd, isWritten ? size_t(result.codecSize) : size_t(0));
    if (!isWritten) {
        VYN_LOGE(LOGIC, "the HEIF file could not be written, fd: %d", fd);
        if (ftruncate(fd, 0) != 0) VYN_LOGE(LOGIC, "... and not be emptied");
        setCaptureError();
    }
    close(fd);
}

bool VynCallbackCapture::letAppEncode(DataCallbackContext* ctx, const CallbackResults& results,
                                      const VynBufferPlanes& planes) {
    if (g_appState.heifEncoderByCallback) {
        doCallback(ACTION_HEIF_CODEC, env().front(), ctx, results);
        return true;
    }
    if (!g_appState.heifEncoderInApp) return false;
    VYN_LOGI(LOGIC, "do JNI_ACTION_DO_HEIFPROCESS");
    setHeifRequest(results.front(), planes);
    return requestAction(JNI_ACTION_DO_HEIFPROCESS, &mRequest, &mReply);
}

void VynCallbackCapture::setHeifRequest(const callback_data_t& result, const VynBufferPlanes& planes) {
    const VynBufferPlane& first = planes.planes[0];
    const VYNHeifInfo& heif = result.heifInfo;
    const uint32_t stride = is10Bit(planes.format) ? first.rowStride / 2 : first.rowStride;
    const int format = heifEncodeFormat(planes.format);
    setNumber(g_KeyExif_bufPlanesWidth, planes.width);
    setNumber(g_KeyExif_bufPlanesHeight, planes.height);
    setNumber(g_KeyExif_bufPlanesRowStride, stride);
    setNumber(g_KeyExif_bufPlanesColStride, first.pixelStride);
    setNumber(g_KeyExif_heifEncodeFmt, format);
    setNumber(g_KeyExif_cbImgRotation, result.rotation);
    setNumber(g_KeyExif_bufPlanesData, reinterpret_cast<intptr_t>(first.data));
    set(g_KeyExif_cbImgHeifExifBuf, textOf(heif.exifBuffer, heif.exifSize));
    setNumber(g_KeyExif_cbImgHeifExifSize, heif.exifSize);
    if (heif.debugData) set(g_KeyExif_cbImgHeifDebugData, textOf(heif.debugData, heif.debugSize));
    setNumber(g_KeyExif_cbImgHeifDebugSize, heif.debugSize);
    setNumber(g_KeyExif_cbImgHeifFd, heif.fd);
    VYN_LOGI(LOGIC,
             "[HeifProcess Params]: width: %d, height: %d, stride: %d, scanline: %d, heifEncodeFormat: %d, rotation: "
             "%d, buffer: %p, exifBuffer: %p, exifSize: %d, debugData: %p, debugSize: %d, fd: %d",
             planes.width, planes.height, stride, first.pixelStride, format, result.rotation, first.data, heif.exifBuffer,
             heif.exifSize, heif.debugData, heif.debugSize, heif.fd);
}

// The list of the result is made already: what goes wrong later is added to it.
void VynCallbackCapture::setCaptureError() {
    VYNErrorCode::setErrorCode(ERROR_MAP_CAPTURE, ALGO_TYPE_POST_PROC, -1, true);
    KV errors;
    bool trigger = false;
    VYNErrorCode::getErrorCodeList(errors, trigger);
    errors.push_back({"vyn_log_trigger", trigger ? "1" : "0"});
    convertKVToVector(errors, mRequest[g_KeyCb_result]);
}

}  // namespace android
