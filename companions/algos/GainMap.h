#pragma once

#include "algos/Plane.h"

#include <pictral/PictralData.h>

namespace algos {

// Gives the record a gain map, which brightens its picture on screens that can show it. Scenes without anything bright
// need none.
void addGainMap(PictralData& record, const FloatImage& gains);

}  // namespace algos
