#pragma once

#include "algos/Plane.h"

#include <vector>

namespace algos {

// The mean of several frames of one scene, as the base shows it: the others are laid on it, and what moved in them is
// left out. All have the size of the output. False when it was stopped; the output is unfinished then.
bool merge(const std::vector<Picture>& frames, size_t base, const Picture& out, const Stop& stop);

}  // namespace algos
