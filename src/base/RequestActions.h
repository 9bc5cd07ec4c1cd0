#pragma once

#include <pictral/AppRequests.h>

#include <cstdint>
#include <string>
#include <vector>

namespace android {

// Asks the application; false when it has registered no function. Some actions take no request or have no reply: null.
// A reply may lack what was asked for: read it with firstValue.
bool requestAction(JNIAction action, TransactMap* request, TransactMap* reply);

// The application's own text for the calling thread, which goes back to it with every request about its objects.
using AppEnvironment = std::vector<std::string>;
TransactMap requestAction(JNIAction action, const AppEnvironment& env, TransactMap request);

// A reference that keeps an object of the application alive beyond the call that brought it, until it is deleted.
// Without an answer the result is the default.
int64_t newGlobalRef(const AppEnvironment& env, int64_t object, int64_t def = 0);
void deleteGlobalRef(const AppEnvironment& env, int64_t reference);  // nothing for 0

}  // namespace android
using android::AppEnvironment;
using android::deleteGlobalRef;
using android::newGlobalRef;
using android::requestAction;
