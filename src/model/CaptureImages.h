#pragma once

// The images of a capture: what they are, their size, a crop.

#include <pictral/PictralData.h>

namespace android {

DataType getDataType(uint32_t format);
int getImageBufferDesc(PictralData* data, VynBufferDesc& desc, int i);
void updateToRealBufSize(PictralData* data, VynBufferDesc& desc);
void updateToRealBufSize(PictralData* data, int& width, int& height);
int doYuvCrop(AHardwareBuffer** image, const VYNRECT& rect);
bool mapPixels(RawImage& image);  // for reading and writing, until its record releases it

}  // namespace android
using android::doYuvCrop;
using android::getDataType;
using android::getImageBufferDesc;
using android::mapPixels;
using android::updateToRealBufSize;
