#pragma once

#include "offline/OfflineCameraClient.h"

#include <pictral/IspInterface.h>

#include <memory>
#include <mutex>

namespace android {

// The kinds of steps, each with a client of its own. Quick JPEGs have two of theirs, so that they never wait for a
// burst.
enum HwStep { HW_ENCODE, HW_IPE, HW_B2Y, HW_R2R, HW_MFNR, HW_B2YHDR, HW_R2J, HW_REF_B2Y, HW_REF_IPE, HW_STEP_COUNT };

struct HwClient {
    const offline::ClientOpMode mode;
    const offline::OfflineCameraClient::ResultCallback takeResult = nullptr;  // of frames that nobody waits for
    const bool isQuickJpeg = false;
    // Held from a step's first look at the client to the end of its wait, for a burst over all frames. Only the
    // outermost functions take it: those of IspInterface.h, hwJpegRegisterImpl and hwJpegUnregisterImpl.
    std::mutex use{};
    offline::OfflineCameraClient* client = nullptr;

    int create(PictralData* data);  // 0 with a client in a living connection; else -1
    void end();
};
HwClient& hwClient(HwStep step);

// Finds the service and the phone's mapper, or finds the service again after its death. One thread at a time; the
// others wait. 0 or -1; never longer than 5 seconds.
int hwConnect(PictralData* data);

}  // namespace android
