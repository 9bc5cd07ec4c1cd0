#pragma once

// What companion libraries may use of the JPEG codec.

#include <pictral/VYNRecords.h>

namespace android {

PICTRAL_API extern bool gHWJpegInit;                   // the hardware encoder is registered
PICTRAL_API extern bool gHWB2yInit;                    // the camera hardware is registered without it
PICTRAL_API extern VYNBuffer* gGainMapEncodingBuffer;  // made by the side encoder for the final encode that runs

// The source image of a record as a JPEG, ahead of the final encode.
PICTRAL_API int jpegSrcCodec(PictralData* data);
// The group-photo pack of a record: one JPEG for each frame of its range, from processed or from raw frames.
PICTRAL_API int jpegCodecGroupProcess(PictralData* data);
PICTRAL_API int rtojGroupProcess(PictralData* data);

}  // namespace android
using android::gGainMapEncodingBuffer;
using android::gHWB2yInit;
using android::gHWJpegInit;
using android::jpegCodecGroupProcess;
using android::jpegSrcCodec;
using android::rtojGroupProcess;
