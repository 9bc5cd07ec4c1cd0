/*
 * Holds the application's two registered functions and passes requests and transactions to them
 * synchronously, on the caller's thread. The reference helpers build on requestAction and carry
 * object references as decimal text. The last two functions convert between key-value records and
 * flat lists.
 */
#include "base/RequestActions.h"

#include "base/VYNText.h"

#include <pictral/VYNCoreLog.h>

#include <atomic>

static std::atomic<RequestActionFunc> gCallbackRequestAction{nullptr};
static std::atomic<OnTransactFunc> gOnTransactCallback{nullptr};

void setRequestActionCallback(RequestActionFunc function) { gCallbackRequestAction = function; }
void setOnTransactCallback(OnTransactFunc function) { gOnTransactCallback = function; }

namespace android {

bool hasRequestAction() { return gCallbackRequestAction != nullptr; }

bool requestAction(JNIAction action, TransactMap* request, TransactMap* reply) {
    // Loaded once, so that the test and the call use the same pointer even if another thread
    // registers a new one in between.
    const RequestActionFunc function = gCallbackRequestAction;
    if (function) function(action, request, reply);
    return function != nullptr;
}

TransactMap requestAction(JNIAction action, const AppEnvironment& env, TransactMap request) {
    TransactMap reply;
    // Replaces an environment that the request may already hold.
    request["jni_callback_env"] = env;
    // With no function registered the reply just stays empty, and readers fall back to their
    // defaults.
    requestAction(action, &request, &reply);
    return reply;
}

int64_t newGlobalRef(const AppEnvironment& env, int64_t object, int64_t def) {
    const TransactMap reply =
        requestAction(JNI_ACTION_NEW_GLOBAL_REF, env, {{"jni_data_global_reference_object", {std::to_string(object)}}});
    return parseNumber(firstValue(reply, "jni_reply_global_reference"), def);
}

void deleteGlobalRef(const AppEnvironment& env, int64_t reference) {
    if (reference == 0) return;
    TransactMap request{{"jni_callback_env", env}, {"jni_data_global_reference_object", {std::to_string(reference)}}};
    // Nothing is read back, so the reply is null.
    requestAction(JNI_ACTION_DELETE_GLOBAL_REF, &request, nullptr);
}

bool sendTransaction(int code, TransactMap& request, TransactMap& reply) {
    const OnTransactFunc function = gOnTransactCallback;
    if (function) function(code, request, reply);
    return function != nullptr;
}

int parseStrParams(const std::vector<std::string>& flat, KV& params) {
    // Checked before anything is appended, so an odd list leaves params as it was.
    if (flat.size() % 2 != 0) {
        VYN_LOGE(LOGIC, "input size ERROR");
        return 0;
    }
    for (size_t i = 0; i < flat.size(); i += 2) params.push_back({flat[i], flat[i + 1]});
    // Counts earlier entries too: one entry in params and four strings in flat give 3.
    return static_cast<int>(params.size());
}

// The inverse of parseStrParams: two entries become four strings, in the same order.
void convertKVToVector(const KV& params, std::vector<std::string>& flat) {
    for (const auto& [key, value] : params) {
        flat.push_back(key);
        flat.push_back(value);
    }
}

}  // namespace android
