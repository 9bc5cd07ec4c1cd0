#pragma once

#include "algos/Plane.h"

#include <vector>

namespace algos {

// One picture of frames with different exposures, as the base shows the scene: each part comes from the frames that
// show it neither too dark nor too bright. False when it was stopped.
bool fuse(const std::vector<Picture>& frames, size_t base, const Picture& out, const Stop& stop);

}  // namespace algos
