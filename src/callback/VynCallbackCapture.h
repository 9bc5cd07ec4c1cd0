#pragma once

#include "callback/VynCallbackBase.h"

#include <pictral/VynBuffer.h>

namespace android {

// The result of a capture: its picture as a byte array, in a buffer of its own or written into the application's file,
// with its side data; then the capture's images go back.
class VynCallbackCapture : public VynCallbackBase {
protected:
    void preProcess(DataCallbackContext* ctx, const CallbackResults& results) override;
    void callbackToVistrel(DataCallbackContext* ctx, const CallbackResults& results) override;
    void postProcess(DataCallbackContext* ctx, const CallbackResults& results) override;

private:
    bool sendPicture(DataCallbackContext* ctx, const CallbackResults& results, const VynBufferPlanes& planes);
    void writeHeif(DataCallbackContext* ctx, const CallbackResults& results, const VynBufferPlanes& planes);
    void writeHeifFile(const callback_data_t& result, const VynBufferPlanes& planes);
    bool letAppEncode(DataCallbackContext* ctx, const CallbackResults& results, const VynBufferPlanes& planes);
    void setHeifRequest(const callback_data_t& result, const VynBufferPlanes& planes);
    bool handOver(const callback_data_t& result, const VynBufferPlanes& planes, uint32_t size);
    void setExtensionArrays(const KV& params);
    void setCaptureError();
};

}  // namespace android
using android::VynCallbackCapture;
