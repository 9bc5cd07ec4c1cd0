#pragma once

#include "algos/Plane.h"

#include <pictral/VynBuffer.h>

#include <cstdint>

namespace algos {

// The pixels of a buffer in one of the picture formats, for as long as the object lives. Ten-bit samples lie in the low
// bits here.
class Image {
public:
    Image(AHardwareBuffer* buffer, uint64_t usage);
    explicit operator bool() const { return picture.count > 0; }

    Picture picture;

private:
    PlaneLock mLock;
};

// A buffer of the same kind and, unless told otherwise, the same size; it carries the other's dataspace and time.
BufferRef newImageLike(AHardwareBuffer* image, uint32_t width = 0, uint32_t height = 0, uint32_t format = 0);
void replaceImage(VYNBufferInfo& slot, BufferRef image);

}  // namespace algos
