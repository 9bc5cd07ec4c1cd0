#pragma once

#include <pictral/PictralData.h>

namespace android {

class VYNUtils {
public:
    static int compareFloat(float a, float b);  // 0 when equal within 2^-23, -1 when a < b, else 1
    static bool isSystemCamera();               // the process is the system's camera application
    // A further reference on the source when readonly; else a pixel copy, into a new buffer when destination is null.
    static void* copyHardwareBuffer(void* source, void* destination, bool readonly);
    // Between images of one size; NV12 and NV21 may change into each other.
    static bool copyPixels(AHardwareBuffer* source, AHardwareBuffer* destination);
    static bool isMasterModeHighResolution(PictralData* data);
    static int getResolutionEnhanceIdx(PictralData* data);
    static bool isBokehNeedCrop(PictralData* data, int slot);
    // Portraits of the rear cameras at one of their fixed focal lengths, by the parameters of a capture or a preview.
    static bool isRearBokeh_1_5X(const VYNParamsHolder* params);
    static bool isRearBokeh_3_7X(const VYNParamsHolder* params);
};

}  // namespace android
using android::VYNUtils;
