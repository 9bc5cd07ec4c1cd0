/*
 * Keeps one function registered by the application in an atomic and forwards each request to it on
 * the calling thread.
 */
#include "base/RequestAction.h"

#include <atomic>

static std::atomic<RequestActionFunc> gCallbackRequestAction{nullptr};

void setRequestActionCallback(RequestActionFunc function) { gCallbackRequestAction = function; }

bool android::requestAction(JNIAction action, TransactMap* request, TransactMap* reply) {
    const RequestActionFunc function = gCallbackRequestAction;
    if (function) function(action, request, reply);
    return function != nullptr;
}
