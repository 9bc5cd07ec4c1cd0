#include "callback/VynCallbackPreview.h"

#include "callback/VynCallbackExtension.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VYNParamsHolder.h>
#include <pictral/VynBuffer.h>

namespace android {
namespace {

const image_info_t* firstInput(const callback_data_t& result) {
    return result.pInputImages && !result.pInputImages->empty() ? &result.pInputImages->front() : nullptr;
}

int64_t entry(const KV& entries, const char* key) { return VYNParamsHolder::get<int64_t>(entries, key, 0); }

// The application goes on using the image that became the result, and the one that is shown beside it.
bool isPassedOn(const image_info_t& image, const callback_data_t& result) {
    if (image.imageObj && image.imageObj == result.image.imageObj) return true;
    const auto* const beside = reinterpret_cast<const AHardwareBuffer*>(entry(result.image.reserveValue, "subHwBuffer"));
    const bool isShown = !image.imageObj && image.imageBuffer == result.image.imageBuffer;
    return image.imageBuffer && (isShown || image.imageBuffer == beside);
}

}  // namespace

void VynCallbackPreview::preProcess(DataCallbackContext*, const CallbackResults& results) {
    const callback_data_t& result = results.front();
    setResultField(result, RESULT_PREVIEW);
    setPicture(result);
    const KV& entries = result.image.reserveValue;
    setSubImage(entries, "subimageobj", "subHwBuffer", "subImageRole", g_KeyCbPrev_subImageObj, g_KeyCbPrev_subHwBuff,
                g_KeyCbPrev_subImageRole);
    setSubImage(entries, "subpresetimageobj", "subPreSetHwBuffer", "subPreSetImageRole", g_KeyCbPrev_subPreSetImageObj,
                g_KeyCbPrev_subPreSetHwBuff, g_KeyCbPrev_subPreSetImageRole);
    if (const image_info_t* first = firstInput(result); first && first->metaObj)
        setNumber(first->metaBuffer ? g_KeyCbPrev_metaImage : g_KeyCbPrev_metadata, first->metaObj);

    if (entry(result.params, "jpeg_callback_for_defer_job") != 0)
        fillRefJpeg(result);
    else
        fillRefBitmap(result);
}

void VynCallbackPreview::setPicture(const callback_data_t& result) {
    if (result.image.imageObj) {
        setNumber(g_KeyCbPrev_imageObj, result.image.imageObj);
        return;
    }
    if (!result.image.imageBuffer) return;
    if (const image_info_t* first = firstInput(result); first && first->imageBuffer) {  // the moment that it shows
        VynBufferDesc desc;
        camVynBufferDesc(first->imageBuffer, &desc);
        camVynBufferSetTimestamp(result.image.imageBuffer, desc.timestamp, nullptr);
    }
    setNumber(g_KeyCb_hwBuff, reinterpret_cast<intptr_t>(result.image.imageBuffer));
}

void VynCallbackPreview::setSubImage(const KV& entries, const char* object, const char* buffer, const char* role,
                                     const char* objectKey, const char* bufferKey, const char* roleKey) {
    const int64_t subObject = entry(entries, object), subBuffer = entry(entries, buffer);
    if (!subObject && !subBuffer) return;
    const auto subRole = static_cast<int32_t>(entry(entries, role));
    if (subObject)
        VYN_LOGD(LOGIC, "callbackPreview subImageObj: %p, subImageRole %d", reinterpret_cast<void*>(subObject), subRole);
    else
        VYN_LOGD(LOGIC, "callbackPreview subImageBuff: %p, subImageRole %d", reinterpret_cast<void*>(subBuffer), subRole);
    setNumber(subObject ? objectKey : bufferKey, subObject ? subObject : subBuffer);
    setNumber(roleKey, subRole);
}

void VynCallbackPreview::callbackToVistrel(DataCallbackContext*, const CallbackResults&) {
    send(TRANSACTION_TO_VISTREL_CALLBACK_PREVIEW);
}

void VynCallbackPreview::postProcess(DataCallbackContext*, const CallbackResults& results) {
    const callback_data_t& result = results.front();
    const image_info_t* const first = firstInput(result);
    if (!first) return;
    int i = -1;
    for (const image_info_t& image : *result.pInputImages) {
        ++i;
        if (!image.imageBufferObj && !image.holdBuffer) continue;
        if (AHardwareBuffer* buffer = image.imageBuffer) VYN_BUFFER_RELEASE(buffer);
        if (!image.imageBufferObj) continue;
        if (!isPassedOn(image, result)) {
            VYN_LOGI(LOGIC,
                     "i: %d, callBackImg[0].pInputImages->at(i).imageBufferObj: %p,"
                     "callBackImg[0].pInputImages->at(i).imageObj: %p, callBackImg[0].image.imageObj: %p,"
                     "callBackImg[0].pInputImages->at(i).imageBuffer: %p",
                     i, reinterpret_cast<void*>(image.imageBufferObj), reinterpret_cast<void*>(image.imageObj),
                     reinterpret_cast<void*>(result.image.imageObj), static_cast<void*>(image.imageBuffer));
            closeObject(image.imageBufferObj);
        }
        deleteGlobalRef(env(), image.imageBufferObj);
        deleteGlobalRef(env(), image.imageObj);
    }
    if (AHardwareBuffer* buffer = first->metaBuffer) VYN_BUFFER_RELEASE(buffer);
    deleteGlobalRef(env(), first->metaObj);
}

}  // namespace android
