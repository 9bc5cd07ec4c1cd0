#pragma once

#include <pictral/VYNRecords.h>

namespace jov {

// Converts an NV21 image of even size into a packed RGB888 image of any size, resampled bilinearly. A stride of 0 means
// packed rows, a negative one that the plane's address names the last row. Returns a Status, or -1 for other formats.
int nv21ToRgb(const android::VynBufferPlanes& in, const android::VynBufferPlanes& out);

}  // namespace jov
