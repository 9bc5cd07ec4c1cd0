/*
 * Works out which camera leads a capture and gets a frame's tuning data out of its metadata. The
 * pipeline number read by masterPipelineOf goes into masterRoleOf, whose answer leadingRoleOf then
 * checks against the images that really came.
 */
#include "manager/FrameSlots.h"

#include "model/CameraMap.h"
#include "model/PixelFormats.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include <cstring>
#include <iterator>

namespace android {

namespace {
constexpr uint64_t kTuningUsage = 0x20003, kLockWrite = 0x30;
}

int masterPipelineOf(camera_metadata* logicMetadata, const VYNVendorTagMap& vendorTags) {
    int32_t pipeline = -1;
    // A record of another size than four bytes is treated like a missing one.
    if (VYNMetadata::getRecord(logicMetadata, vendorTags, "com.kelmar.vyn.sat.snapshot.master.pipeline", &pipeline,
                               sizeof pipeline) == sizeof pipeline) {
        VYN_LOGI(LOGIC, "get master pipeline: %d", pipeline);
        return pipeline;
    }
    VYN_LOGI(LOGIC, "get master pipeline null");
    return -1;
}

// The two portrait modes fix the role whatever the pipeline. Otherwise pipeline 0 gives the sub
// camera, 1 the main and 2 the third; -1 or 3 is outside the table, and the camera id decides.
int masterRoleOf(const PictralData& record, int masterPipeline) {
    constexpr int kRoleOfPipeline[] = {IMAGE_ROLE_SUB, IMAGE_ROLE_MAIN, IMAGE_ROLE_THIRD};
    if (record.capMode == CAP_MODE_PORTRAIT) return IMAGE_ROLE_MAIN;
    if (record.capMode == CAP_MODE_FRONT_PORTRAIT) return IMAGE_ROLE_FRONT;
    if (masterPipeline >= 0 && masterPipeline < static_cast<int>(std::size(kRoleOfPipeline)))
        return kRoleOfPipeline[masterPipeline];
    return record.cameraId == 1 ? IMAGE_ROLE_FRONT : IMAGE_ROLE_MAIN;
}

// If THIRD is named but the images are a companion and then MAIN, the result is MAIN. With nothing
// but companion and debug images the named role stands.
int leadingRoleOf(const std::vector<image_info_t>& images, int namedRole) {
    int first = -1;
    for (const image_info_t& image : images) {
        if (image.role == namedRole) return namedRole;
        if (first < 0 && !isCompanionRole(image.role) && image.role != IMAGE_ROLE_SYNC_DEBUG) first = image.role;
    }
    return first < 0 ? namedRole : first;
}

AHardwareBuffer* ispTuningOf(camera_metadata* physicMetadata, camera_metadata* logicMetadata,
                             const VYNVendorTagMap& vendorTags, uint32_t format) {
    const char* tag = format == kRaw16 ? "com.mediatek.control.capture.ispTuningDataRaw"
                                       : "com.mediatek.control.capture.ispTuningDataYuv";
    void* data = nullptr;
    size_t size = 0;
    VYNMetadata::getMetadata(physicMetadata, vendorTags, tag, &data, &size);
    // The physical camera's own data take precedence; the logical camera's serve when those are
    // missing or empty.
    if (!data || size == 0) VYNMetadata::getMetadata(logicMetadata, vendorTags, tag, &data, &size);
    if (!data || size == 0) return nullptr;

    AHardwareBuffer* buffer = nullptr;
    // A blob is one row high, so its width is the number of bytes.
    if (VYNMemTrace::HardwareBuff::allocate(size, 1, kBlob, &buffer, kTuningUsage, __FILE_NAME__, __LINE__) != 0)
        return nullptr;
    const PlaneLock lock(buffer, kLockWrite);
    if (lock) memcpy(lock.planes.planes[0].data, data, size);
    return buffer;
}

}  // namespace android
