#pragma once

#include <aidl/vendor/qti/hardware/camera/offlinecamera/IOfflineCameraCallback.h>

namespace aidl::vendor::qti::hardware::camera::offlinecamera {

class BnOfflineCameraCallback : public IOfflineCameraCallback {};  // the side that serves

}  // namespace aidl::vendor::qti::hardware::camera::offlinecamera
