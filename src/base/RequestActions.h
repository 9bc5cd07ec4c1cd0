#pragma once

#include <pictral/AppRequests.h>
#include <pictral/AppTransactions.h>
#include <pictral/VYNRecords.h>

#include <cstdint>
#include <string>
#include <vector>

namespace android {

bool hasRequestAction();  // the application has registered its function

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

// Sends the application a transaction; false when it has registered no function. The answer is complete on return.
bool sendTransaction(int code, TransactMap& request, TransactMap& reply);

// Parameter lists travel as keys and values in turn.
int parseStrParams(const std::vector<std::string>& flat,
                   KV& params);  // appends; entries in params then, 0 for an odd list
void convertKVToVector(const KV& params, std::vector<std::string>& flat);  // appends

}  // namespace android
using android::AppEnvironment;
using android::convertKVToVector;
using android::deleteGlobalRef;
using android::hasRequestAction;
using android::newGlobalRef;
using android::parseStrParams;
using android::requestAction;
using android::sendTransaction;
