#pragma once

#include <pictral/companion/quillclarity.h>

// What the base-frame library of turbo-fusion bursts leaves for the algorithm that merges them: the sharpness of each
// input, 0 for none.
struct GrfScores {
    int32_t count;
    float sharpness[kScoredFrames];
};
constexpr size_t kGrfInfoBytes = 20'480;  // the caller's block, which begins with the scores
static_assert(sizeof(GrfScores) <= kGrfInfoBytes);
