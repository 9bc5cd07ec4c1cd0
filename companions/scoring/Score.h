#pragma once

#include <cstdint>
#include <vector>

// How the samples of one colour stand in memory. Rows are stride bytes apart.
struct Samples {
    const uint8_t* data;
    int width, height, stride;
    enum Kind { BYTES, WORDS, PACKED_10, PACKED_12 } kind = BYTES;
    int step = 1;  // 2: every other sample of every other row, as one colour of a mosaic; 4: of a mosaic of fours
};

struct Area {
    int left, top, width, height;
};

// Sharpness: the mean squared Laplacian divided by the squared mean, so that a darker frame of the same scene scores
// the same. Brightness: the mean. Both are 0 for areas without an inner sample.
struct Score {
    float sharpness = 0, brightness = 0;
};
Score scoreOf(const Samples& samples, Area area);

// Among the frames of the usual exposure (EV 0; all of them when there is none): the sharpest, and those with less than
// a quarter of its score, which nobody needs.
struct Ranking {
    int best = 0;
    std::vector<int> useless;
};
Ranking rank(const float* sharpness, const std::vector<int>& evs);
