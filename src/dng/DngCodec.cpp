#include "dng/DngCodec.h"

#include <pictral/VYNCoreLog.h>

#include <unistd.h>

namespace android {

void dngCodecRegister(void*) {}
void dngCodecUnRegister() {}

// DNG files are not written yet; the descriptor is closed all the same, since nobody else does.
int dngCodecProcess(const int& fd, const unsigned&, const unsigned&, const PictralData*, void*) {
    VYN_LOGE(ALGO_DNG, "DNG output is not supported");
    if (fd >= 0) close(fd);
    return -1;
}

}  // namespace android
