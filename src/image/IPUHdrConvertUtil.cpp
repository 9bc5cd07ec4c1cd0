/*
 * Passes HDR conversion on to three functions that the constructor looks up in a library already
 * loaded by the caller. Calls of init and uninit are counted, so that the library is registered
 * once and unregistered by the last user. A function that wasn't found leaves its step without
 * effect, and process then fails.
 */
#include <pictral/IPUHdrConvertUtil.h>

#include "base/VYNLibrary.h"

#include <pictral/VYNCoreLog.h>

namespace android {
namespace {

template <class Entry>
void find(void* library, const char* name, Entry& entry, const char* loggedName) {
    if (!vynFindEntry(library, name, entry))
        VYN_LOGE(ALGO_FB_HDR_CONVERT, "Get %s failed, no function %s in libquillalgos.so!", loggedName, loggedName);
}

}  // namespace

IPUHdrConvertUtil::IPUHdrConvertUtil(VYNNotifyCallback, VYNDataCallback, void* libHandle) {
    if (!libHandle) return;
    find(libHandle, "ipuHdrConvertRegister", mRegister, "ipuHdrConvertRegister");
    find(libHandle, "ipuHdrConvertUnregister", mUnregister, "ipuHdrConvertUnregister");
    find(libHandle, "ipuHdrConvertProcess", mProcess, "hdrConvertProcessFun");
}

void IPUHdrConvertUtil::init(std::shared_ptr<VYNParamsHolder> params) {
    if (!mRegister) return;
    // Registers on the change from 0 to 1 only; further users just raise the count.
    if (m_initFlag++ == 0) mRegister(params);
    VYN_LOGD(ALGO_FB_HDR_CONVERT, "m_initFlag: %d", m_initFlag);
}

void IPUHdrConvertUtil::uninit(std::shared_ptr<VYNParamsHolder> params) {
    // A surplus call must not take the count below 0, or the next init would not register.
    if (!mUnregister || m_initFlag == 0) return;
    if (--m_initFlag == 0) mUnregister(params);
    VYN_LOGD(ALGO_FB_HDR_CONVERT, "m_initFlag: %d", m_initFlag);
}

bool IPUHdrConvertUtil::process(std::shared_ptr<VYNParamsHolder> params, void*& image) {
    if (!mProcess) {
        VYN_LOGE(ALGO_FB_HDR_CONVERT, "error, hdrConvertProcess is nullptr !");
        return false;
    }
    if (mProcess(params, image) != 0) {
        VYN_LOGE(ALGO_FB_HDR_CONVERT, "process failed !");
        return false;
    }
    // The library may have replaced the image pointer, so for this type its address goes back
    // through the parameters too.
    if (params->get("ipu_hdrconvert_type", 0) != 1) return true;
    params->set("output_image_addr", reinterpret_cast<long>(image));
    params->set("output_image_update", 1);
    return true;
}

}  // namespace android
