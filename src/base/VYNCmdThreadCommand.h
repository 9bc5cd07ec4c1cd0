#pragma once

#include <pictral/VYNCmdThread.h>

namespace android {

struct VYNCmdThread::Command : VYNCmd {
    bool* handled;    // of the sender that waits; null when none does
    bool inSequence;  // its id stands in the sequence-id queue
};

// A parameter of a stream's record; "" when absent or while the stream has no record operations.
std::string recordParam(VYNStreamType stream, const void* data, const std::string& key);

}  // namespace android
