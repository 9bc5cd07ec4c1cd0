#pragma once

#include <pictral/PictralData.h>

#include <cstdint>

namespace android {

// What both capture managers find out about a frame while they fill a record's slots.

// The camera service's number of the pipeline that leads the capture, -1 when the metadata don't tell.
int masterPipelineOf(camera_metadata* logicMetadata, const VYNVendorTagMap& vendorTags);

// The role of the camera that leads the capture.
int masterRoleOf(const PictralData& record, int masterPipeline);

// The role that all images of a capture have in common; -1 for several. Tuning data and debug frames don't count.
int commonRole(const std::vector<image_info_t>& images);

// On one of the platforms a frame's tuning data come inside its metadata: in a new buffer, which the caller owns, or
// null.
AHardwareBuffer* ispTuningOf(camera_metadata* physicMetadata, camera_metadata* logicMetadata,
                             const VYNVendorTagMap& vendorTags, uint32_t format);

}  // namespace android
using android::commonRole;
using android::ispTuningOf;
using android::masterPipelineOf;
using android::masterRoleOf;
