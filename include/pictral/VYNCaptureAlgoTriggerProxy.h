#pragma once

#include <pictral/companion/quillalgos.h>

#include <atomic>

namespace android {

// Where the companion library's trigger object stands while the capture-mode manager is set up. It does not own it.
class PICTRAL_API VYNCaptureAlgoTriggerProxy {
public:
    static VYNCaptureAlgoTriggerProxy* getInstance();
    void setAlgoTriggerInterface(VYNCaptureAlgoTriggerInterfaceBase* trigger) { mTrigger = trigger; }
    VYNCaptureAlgoTriggerInterfaceBase* getAlgoTriggerInterface() { return mTrigger; }
    void removeAlgoTriggerInterface() { mTrigger = nullptr; }

private:
    std::atomic<VYNCaptureAlgoTriggerInterfaceBase*> mTrigger{nullptr};
};

}  // namespace android
using android::VYNCaptureAlgoTriggerProxy;
