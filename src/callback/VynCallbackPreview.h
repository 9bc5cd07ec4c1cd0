#pragma once

#include "callback/VynCallbackBase.h"

namespace android {

// The result of a preview frame.
class VynCallbackPreview : public VynCallbackBase {};

}  // namespace android
using android::VynCallbackPreview;
