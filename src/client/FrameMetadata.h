#pragma once

#include <pictral/VYNRecords.h>
#include <pictral/VynBuffer.h>

#include <vector>

namespace android {

// The metadata that came with a frame of the application: in holders, or in a hardware buffer with those of the physical
// cameras behind the frame's own. Copies that belong to the library.
struct FrameMetadata {
    MetaRef logic, physic;
};

struct FrameMetadataSources {
    int64_t logicHolder = 0, physicHolder = 0;  // addresses of the application's holders
    AHardwareBuffer* buffer = nullptr;
    int physicalId = -1;
    bool hasOverride = false;
};

FrameMetadata copyFrameMetadata(const FrameMetadataSources& from);

// False when a block of one of them can't be read.
bool haveSoundMetadata(const std::vector<image_info_t>& frames);

}  // namespace android
using android::copyFrameMetadata;
using android::FrameMetadata;
using android::FrameMetadataSources;
using android::haveSoundMetadata;
