#pragma once

#include <system/camera_metadata.h>

namespace android {

// The application's holder of one metadata block, which it owns.
class CameraMetadata {
public:
    explicit CameraMetadata(camera_metadata_t* block);
    ~CameraMetadata();
    CameraMetadata(const CameraMetadata&) = delete;
    CameraMetadata& operator=(const CameraMetadata&) = delete;

    // The block stays the holder's; give it back with unlock, which is -22 for any other block.
    const camera_metadata_t* getAndLock() const;
    int unlock(const camera_metadata_t* block) const;

private:
    camera_metadata_t* mBlock;
};

}  // namespace android
