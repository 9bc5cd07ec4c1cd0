#pragma once

#include "algos/Plane.h"

namespace algos {

// Both work in place and are never left half done.

// Takes the noise out of plain areas and keeps edges and textures: each pixel becomes the mean of those around it whose
// surroundings look alike.
void denoise(const Picture& picture);

// Makes edges steeper. No pixel gets much darker or brighter than what lies around it, and noise stays as it is.
void sharpen(const Picture& picture);

}  // namespace algos
