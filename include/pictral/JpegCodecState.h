#pragma once

// What companion libraries may know of the JPEG codec.

#include <pictral/VYNRecords.h>

namespace android {

PICTRAL_API extern bool gHWJpegInit;                   // the hardware encoder is registered
PICTRAL_API extern bool gHWB2yInit;                    // the camera hardware is registered without it
PICTRAL_API extern VYNBuffer* gGainMapEncodingBuffer;  // made by the side encoder for the final encode that runs

}  // namespace android
