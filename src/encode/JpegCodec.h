#pragma once

#include <pictral/JpegCodecState.h>
#include <pictral/PictralData.h>

namespace android {

// Who asks for an encode; each has a codec buffer of its own, which stays valid until its next encode.
enum JpegCallerType { JPEG_CALLER_FINAL = 0, JPEG_CALLER_QUICK = 1, JPEG_CALLER_GROUP = 2, JPEG_CALLER_SOURCE = 4 };

int jpegCodecRegister(void* data);
int jpegCodecUnregister();
bool isHWJpegCodec(PictralData* data, int callerType);
// Encodes an input slot. With 0 *jpegBuffer is the codec buffer with the picture and codecSize its length. For group
// photos *jpegBuffer is on entry the buffer to reuse, or null.
int jpegCodecProcess(PictralData* data, void** jpegBuffer, void* algoLibHandle, int inputIndex, int callerType,
                     unsigned char quality, int mirror);

// What the JPEG of an image may take in its codec buffer.
uint32_t jpegSizeLimit(const VynBufferDesc& image, bool isSuperText);

// State of the service. The flags change only while nothing is encoded; the buffers are touched under its lock.
extern AHardwareBuffer* gCodecBuffer;  // the final JPEG

int getOrientationFromExif(PictralData* data);
int swJpegToNv21(PictralData* data);
int parseJpegRealOrientation(PictralData* data);

}  // namespace android
using android::gCodecBuffer;
using android::getOrientationFromExif;
using android::isHWJpegCodec;
using android::JpegCallerType;
using android::jpegCodecProcess;
using android::jpegCodecRegister;
using android::jpegCodecUnregister;
using android::jpegSizeLimit;
using android::parseJpegRealOrientation;
using android::swJpegToNv21;
using enum android::JpegCallerType;
