#pragma once

#include "algos/Plane.h"

#include <array>

namespace algos {

// Takes the noise out of channels of one size, one or two, which are compared together: each pixel becomes the mean of
// those around it whose surroundings look alike. It works on a copy of the planes.
class Cleaner {
public:
    static constexpr int kSpan = 256;  // the most pixels at once, so that all they need stays near

    // Differences up to that of the given variance count as noise even in a picture without any.
    // Pixels up to `reach` away, in each direction, may be like a pixel.
    Cleaner(const Plane* planes, int count, float leastVariance = 1e-3f, int reach = 2);
    void clean(int y, int x, int count, float* const* out) const;  // a row of each channel

private:
    static constexpr int kMostChannels = 2;
    static constexpr size_t kShades = 64;

    const float* source(int channel, int y, int x) const;

    const int mCount, mReach;
    FloatImage mSources[kMostChannels];
    float mShadesPerSample;
    std::array<float, kShades> mScales[kMostChannels];  // by brightness: 1 / variance
};

// They work in place and are never left half done.

// Takes the noise out of plain areas and keeps edges and textures.
void denoise(const Picture& picture);

// Takes spots and shadows out of a face and leaves its outlines and the finest texture. Nothing changes outside.
struct Face {
    int left, top, right, bottom;
};
void smoothSkin(const Picture& picture, Face face);

// Makes soft edges steeper. No pixel gets darker or brighter than its neighbours, and noise stays as it is.
void sharpen(const Picture& picture);

}  // namespace algos
