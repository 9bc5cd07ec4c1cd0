#pragma once

#include <pictral/PictralData.h>

#include <cstdint>

namespace android {

// What both capture managers find out about a frame while they fill a record's slots.

// The camera service's number of the pipeline that leads the capture, -1 when the metadata don't tell.
int masterPipelineOf(camera_metadata* logicMetadata, const VYNVendorTagMap& vendorTags);

// The role of the camera that leads the capture.
int masterRoleOf(const PictralData& record, int masterPipeline);

// The same of a capture whose images are all there. The metadata may have named a camera that takes no part: then it is
// that of the first image.
int leadingRoleOf(const std::vector<image_info_t>& images, int namedRole);

// On one of the platforms a frame's tuning data come inside its metadata: in a new buffer, which the caller owns, or
// null.
AHardwareBuffer* ispTuningOf(camera_metadata* physicMetadata, camera_metadata* logicMetadata,
                             const VYNVendorTagMap& vendorTags, uint32_t format);

}  // namespace android
using android::ispTuningOf;
using android::leadingRoleOf;
using android::masterPipelineOf;
using android::masterRoleOf;
