#pragma once

#include "encode/JpegCodec.h"

#include <pictral/VynBuffer.h>

#include <cstdint>

namespace android {

// The picture as a new NV21 buffer; null when it is damaged, cut off or of a kind that cannot be decoded.
BufferRef decodeJpeg(const uint8_t* jpeg, size_t size);

int getOrientationFromExifRaw(const unsigned char* bytes, unsigned size);  // EXIF orientation; 0: none
int exifTagOrientationToAngle(int orientation);
int parseJpegOrientationByDefault(PictralData* data);

// What the codec service reads back from a JPEG that it has just encoded: the flash state as parameter "flash_status",
// and the ISO of a group photo. size is the length of the JPEG in the buffer.
void decodeInfoFromExif(AHardwareBuffer* jpeg, unsigned size, VYNParamsHolder* params);
void fillGroupInfoFromExif(AHardwareBuffer* jpeg, PictralData* data);

}  // namespace android
using android::decodeInfoFromExif;
using android::decodeJpeg;
using android::exifTagOrientationToAngle;
using android::fillGroupInfoFromExif;
using android::getOrientationFromExifRaw;
using android::parseJpegOrientationByDefault;
