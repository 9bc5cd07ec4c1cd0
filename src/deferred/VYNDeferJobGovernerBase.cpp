/*
 * Stands in where captures cannot be deferred: the factory logs an error and returns null.
 */
#include "deferred/VYNDeferJobGovernerBase.h"

#include <pictral/VYNCoreLog.h>

namespace android {

VYNDeferJobGovernerBase* createGoverner(VYNDataCallback, VYNCaptureManager*, int, void*) {
    VYN_LOGE(LOGIC, "captures can't be deferred yet, all are processed at once");
    return nullptr;
}

}  // namespace android
