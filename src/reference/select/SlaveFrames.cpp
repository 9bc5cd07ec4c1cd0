#include "reference/select/VYNRefFrameSelector.h"

namespace android {

// Every frame of a capture is kept until its end: what a processing could do without isn't released ahead yet.
void VYNRefFrameSelector::releaseSlaveBuffer(PictralData*, int, int) {}
void VYNRefFrameSelector::updateParamsBeforExecuteDeferJob(PictralData*) {}

}  // namespace android
