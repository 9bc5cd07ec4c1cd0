#pragma once

#include <pictral/PictralData.h>

#include <utility>
#include <vector>

namespace android {

// Steps that the phone's camera hardware does for the library. Each answers -1 where the hardware is missing.
int hwJpegRegisterImpl(void* data);
int hwJpegUnregisterImpl();
int hwJpegEncodec(PictralData* data, void* buffer, int inputIndex, unsigned char quality, int mirror, int callerType);
// One JPEG for each raw frame from `first` up to `last`, with its length. The buffers are the caller's, also on
// failure.
int hwR2JEncodec(PictralData* data, std::vector<std::pair<void*, int>>& jpegs, int first, int last,
                 unsigned char quality, int mirror, int feature);
int ipeProcess(PictralData* data);

}  // namespace android
using android::hwJpegEncodec;
using android::hwJpegRegisterImpl;
using android::hwJpegUnregisterImpl;
using android::hwR2JEncodec;
using android::ipeProcess;
