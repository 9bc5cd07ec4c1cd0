#pragma once

// The images of a capture: what they are, their size, a crop.

#include <pictral/PictralData.h>
#include <pictral/VynBuffer.h>

namespace android {

DataType getDataType(uint32_t format);
AHardwareBuffer* copyBuffer(AHardwareBuffer* buffer, bool withPixels);  // without them it is shared
int getImageBufferDesc(PictralData* data, VynBufferDesc& desc, int i);
void updateToRealBufSize(PictralData* data, VynBufferDesc& desc);
void updateToRealBufSize(PictralData* data, int& width, int& height);
int doYuvCrop(AHardwareBuffer** image, const VYNRECT& rect);
// The picture stands in the first slot. An algorithm that got no memory for its result may leave none there: then the
// frame with the most usual exposure takes its place, perhaps the one that stood there before, and the client is told.
// False without any frame.
bool replaceLostPicture(PictralData& data, BufferRef former);
bool mapPixels(RawImage& image);  // for reading and writing, until its record releases it

}  // namespace android
using android::copyBuffer;
using android::doYuvCrop;
using android::getDataType;
using android::getImageBufferDesc;
using android::mapPixels;
using android::replaceLostPicture;
using android::updateToRealBufSize;
