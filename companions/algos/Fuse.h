#pragma once

#include "algos/Plane.h"

#include <vector>

namespace algos {

constexpr int kGainBlock = 4;  // pixels of a picture for one of its gains, each way

// One picture of frames with different exposures, as the base shows the scene: each part comes from the frames that
// show it neither too dark nor too bright. `light` is what each frame got of it. `gains` tells how much brighter the
// scene is than the picture, nowhere less than 1. False when it was stopped.
bool fuse(const std::vector<Picture>& frames, const std::vector<float>& light, size_t base, const Picture& out,
          FloatImage& gains, const Stop& stop);

}  // namespace algos
