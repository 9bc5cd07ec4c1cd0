#pragma once

// The frames of a work record in their order: each slot with its two metadata pointers.

#include <pictral/PictralData.h>

namespace android {

struct InputSlot {
    VYNBufferInfo frame;
    camera_metadata *logic = nullptr, *physic = nullptr;
};

int inputCount(const PictralData& data);  // never more than there are slots
InputSlot takeSlot(const PictralData& data, int i);
void putSlot(PictralData& data, int i, const InputSlot& slot);
void swapSlots(PictralData& data, int a, int b);
// Closes the gap of a frame that was released or that somebody has taken over.
void removeSlot(PictralData& data, int i);
void logSlots(const PictralData& data, const char* when, int count);

}  // namespace android
using android::inputCount;
using android::InputSlot;
using android::logSlots;
using android::putSlot;
using android::removeSlot;
using android::swapSlots;
using android::takeSlot;
