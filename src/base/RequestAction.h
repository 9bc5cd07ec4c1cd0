#pragma once

#include <pictral/AppRequests.h>

namespace android {

// Asks the application; false when it has registered no function. Some actions take no request or have no reply: null.
// A reply may lack what was asked for: read it with firstValue.
bool requestAction(JNIAction action, TransactMap* request, TransactMap* reply);

}  // namespace android
using android::requestAction;
