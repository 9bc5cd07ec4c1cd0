#pragma once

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
// The parts of a HEIF picture, which the client encodes.
int heifCodecProcess(PictralData* data, void** out, VYNExifData& exif, VYNHeifInfo& heif);

int getOrientationFromExif(PictralData* data);
int swJpegToNv21(PictralData* data);
int parseJpegRealOrientation(PictralData* data);

int fillJpegExifData(PictralData* data, VYNExifData* exif);
void releaseExifDataMem(VYNExifData* exif);

}  // namespace android
using android::fillJpegExifData;
using android::getOrientationFromExif;
using android::heifCodecProcess;
using android::isHWJpegCodec;
using android::JpegCallerType;
using android::jpegCodecProcess;
using android::jpegCodecRegister;
using android::jpegCodecUnregister;
using android::parseJpegRealOrientation;
using android::releaseExifDataMem;
using android::swJpegToNv21;
using enum android::JpegCallerType;
