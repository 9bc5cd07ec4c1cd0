#pragma once

#include <vndk/hardware_buffer.h>

namespace android {

// Moves the samples of a 10-bit image to the high bits of their words, where cameras, encoders and clients have them,
// or to the low ones, where algorithms do. False for other images, and for one that can't be locked.
bool alignSamples(AHardwareBuffer* image, bool high);
bool is10Bit(AHardwareBuffer* image);

// An image of the algorithms while an encoder or a client has it.
class HighSamples {
public:
    explicit HighSamples(AHardwareBuffer* image) : mRaised(alignSamples(image, true) ? image : nullptr) {}
    ~HighSamples() {
        if (mRaised) alignSamples(mRaised, false);
    }
    HighSamples(const HighSamples&) = delete;
    HighSamples& operator=(const HighSamples&) = delete;

private:
    AHardwareBuffer* const mRaised;
};

}  // namespace android
using android::alignSamples;
using android::HighSamples;
