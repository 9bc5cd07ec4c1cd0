#pragma once

#include <pictral/PictralData.h>

namespace android {

// Steps that the phone's camera hardware does for the library. Each answers -1 where the hardware is missing.
int hwJpegRegisterImpl(void* data);
int hwJpegUnregisterImpl();
int hwJpegEncodec(PictralData* data, void* buffer, int inputIndex, unsigned char quality, int mirror, int callerType);
int ipeProcess(PictralData* data);

}  // namespace android
using android::hwJpegEncodec;
using android::hwJpegRegisterImpl;
using android::hwJpegUnregisterImpl;
using android::ipeProcess;
