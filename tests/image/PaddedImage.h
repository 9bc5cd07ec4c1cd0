#pragma once

#include "image/Pixels.h"

#include <algorithm>

// An image whose rows lie apart, with random samples. Its block ends with the last row, and what lies between the rows
// is random as well, so that any change there shows.
template <class Sample = uint16_t>
class PaddedImage {
public:
    PaddedImage(int width, int height, int gap = 64 / sizeof(Sample), unsigned seed = 1)
        : width(width),
          height(height),
          stride(width + gap),
          mSamples(randomPixels<Sample>(height ? size_t(height - 1) * stride + width : 1, seed)),
          mBefore(mSamples) {}

    Sample* data() { return mSamples.data(); }
    uint8_t* bytes() { return reinterpret_cast<uint8_t*>(mSamples.data()); }
    int strideBytes() const { return stride * int(sizeof(Sample)); }
    Sample& at(int x, int y) { return mSamples[size_t(y) * stride + x]; }
    Sample before(int x, int y) const { return mBefore[size_t(y) * stride + x]; }

    // Whether only samples in the first columns and rows have changed.
    bool changedOnlyWithin(int columns, int rows) const {
        for (size_t i = 0; i < mSamples.size(); ++i)
            if (mSamples[i] != mBefore[i] && (int(i % stride) >= columns || int(i / stride) >= rows)) return false;
        return true;
    }
    bool isUntouched() const { return mSamples == mBefore; }

    const int width, height, stride;  // in samples

private:
    std::vector<Sample> mSamples;
    const std::vector<Sample> mBefore;
};
