#pragma once

#include "callback/VynCallbackBase.h"

namespace android {

// Makes the object for an action; null for an action without one. The caller deletes it with VYN_DELETE.
VynCallbackBase* makeSmallCallback(int action);

}  // namespace android
