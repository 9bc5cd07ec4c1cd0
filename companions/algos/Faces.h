#pragma once

#include "algos/Filters.h"

#include <pictral/PictralData.h>

#include <vector>

namespace algos {

// Where the camera has seen faces in a capture's first frame, in places of the given image.
std::vector<Face> facesOf(const PictralData& record, const Plane& luma);

}  // namespace algos
