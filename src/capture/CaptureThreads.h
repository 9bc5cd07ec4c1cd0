#pragma once

namespace android {

// How many threads a pool gets that runs the pipelines of captures.
unsigned captureThreads();

}  // namespace android
using android::captureThreads;
