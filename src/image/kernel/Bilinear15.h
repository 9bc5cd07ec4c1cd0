#pragma once

#include "image/kernel/ResizeBilinear.h"

namespace jov {

// Bilinear resizes of 16-bit samples, with weights of 15 bits: pixels of one sample, pixels of three, and mosaics,
// whose four colours are resized each on its own. The sizes of a mosaic are even.
Resize resizeSamples15;
Resize resizeRgb15;
Resize resizeMosaic15;

}  // namespace jov
