#pragma once

#include <pictral/VYNParamsHolder.h>
#include <pictral/companion/quillalgos.h>

#include <cstdint>
#include <memory>

namespace android {

// The companion library's conversion of images with a gain map, registered while somebody uses it.
class PICTRAL_API IPUHdrConvertUtil {
public:
    IPUHdrConvertUtil(VYNNotifyCallback unused1, VYNDataCallback unused2, void* libHandle);
    void init(std::shared_ptr<VYNParamsHolder> params);
    void uninit(std::shared_ptr<VYNParamsHolder> params);
    bool process(std::shared_ptr<VYNParamsHolder> params, void*& image);  // false: it failed, or there is none

private:
    uint32_t m_initFlag = 0;  // init calls without their uninit
    quillalgos::ipuHdrConvertRegister* mRegister = nullptr;
    quillalgos::ipuHdrConvertUnregister* mUnregister = nullptr;
    quillalgos::ipuHdrConvertProcess* mProcess = nullptr;
};

}  // namespace android
using android::IPUHdrConvertUtil;
