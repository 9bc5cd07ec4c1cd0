#pragma once

#include "callback/VynCallbackBase.h"

namespace android {

// The result of a preview frame: its picture, metadata and findings, and the picture of a capture that is shown before
// it is done. Afterwards the frame's images go back.
class VynCallbackPreview : public VynCallbackBase {
protected:
    void preProcess(DataCallbackContext* ctx, const CallbackResults& results) override;
    void callbackToVistrel(DataCallbackContext* ctx, const CallbackResults& results) override;
    void postProcess(DataCallbackContext* ctx, const CallbackResults& results) override;

private:
    void setPicture(const callback_data_t& result);
    void setSubImage(const KV& entries, const char* object, const char* buffer, const char* role,
                     const char* objectKey, const char* bufferKey, const char* roleKey);
    void fillRefBitmap(const callback_data_t& result);
    buffer_info_t attachGainmap(const callback_data_t& result, int64_t bitmap);
    void fillRefJpeg(const callback_data_t& result);
    bool handOver(const callback_data_t& result, const VynBufferPlanes& planes, uint32_t size);
};

}  // namespace android
using android::VynCallbackPreview;
