#pragma once

#include <pictral/VYNRecords.h>

#include <vector>

namespace android {

// One call of a recorded capture as the reference-frame entry keeps it. A plain value: a copy shares the images, their
// metadata and the blocks of watermark and depth map.
struct DeferItemData {
    KV params;
    std::vector<image_info_t> imageInfos;
    slogan_info_v sloganInfo;
    depth_map_data depthmapInfo;

    void reset() { *this = DeferItemData(); }  // frees nothing that images, elements or the depth map name
};

// What a capture that is to be processed later consists of.
struct CaptureData {
    DeferItemData startItem;
    std::vector<DeferItemData> frameItems;  // one for each call that brought frames, in their order
    DeferItemData processItem;              // the request, with watermark and depth map
};

}  // namespace android
using android::CaptureData;
using android::DeferItemData;
