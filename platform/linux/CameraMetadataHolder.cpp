/*
 * Owns the block it is given and frees it at the end; locking only hands out the pointer, which
 * unlocking compares.
 */
#include <camera/CameraMetadata.h>

#include <cerrno>

namespace android {

CameraMetadata::CameraMetadata(camera_metadata_t* block) : mBlock(block) {}

CameraMetadata::~CameraMetadata() { free_camera_metadata(mBlock); }

const camera_metadata_t* CameraMetadata::getAndLock() const { return mBlock; }

int CameraMetadata::unlock(const camera_metadata_t* block) const { return block == mBlock ? 0 : -EINVAL; }

}  // namespace android
