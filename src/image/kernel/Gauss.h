#pragma once

#include <pictral/VYNRecords.h>

namespace jov {

// Blurs an image of at least 25 x 25 pixels with a Gaussian kernel of 25 x 25: both planes of NV21 and YCbCr_420_888,
// or packed RGB888. A sigma that is not above 0 counts as 4.1. Both images may be the same. Returns a Status, or -1
// when the images do not match or have another format.
int gaussFilter(const android::VynBufferPlanes& in, const android::VynBufferPlanes& out, double sigma);

}  // namespace jov
