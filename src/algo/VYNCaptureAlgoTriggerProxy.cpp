#include <pictral/VYNCaptureAlgoTriggerProxy.h>

namespace android {

VYNCaptureAlgoTriggerProxy* VYNCaptureAlgoTriggerProxy::getInstance() {
    static constinit VYNCaptureAlgoTriggerProxy proxy;
    return &proxy;
}

}  // namespace android
