#include "offline/HwSteps.h"

namespace android {

// The camera hardware is not driven yet: callers take their software road.
int hwJpegRegisterImpl(void*) { return -1; }
int hwJpegUnregisterImpl() { return -1; }
int hwJpegEncodec(PictralData*, void*, int, unsigned char, int, int) { return -1; }
int hwR2JEncodec(PictralData*, std::vector<std::pair<void*, int>>&, int, int, unsigned char, int, int) { return -1; }
int ipeProcess(PictralData*) { return -1; }

}  // namespace android
