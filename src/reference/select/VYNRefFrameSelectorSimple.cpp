// Bursts whose base frame the capture itself, or the lens, already names.

#include "reference/select/VYNRefFrameSelector.h"

#include "base/VYNPlatform.h"
#include "image/ClipRect.h"
#include "image/CropTags.h"
#include "model/CameraMap.h"
#include "model/InputSlots.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNCropUtils.h>
#include <pictral/VYNMetadata.h>

#include <system/camera_metadata.h>

#include <algorithm>
#include <functional>
#include <vector>

namespace android {
namespace {

struct FocusedFrame {
    int index;
    float distance;  // in dioptres: the nearest has the most
};

// Adding 1 and clearing the lowest bit takes 5 to 6 and leaves 6 as it is, so every side of the
// result is even and none gets smaller.
VYNRECT evenlyRounded(const VYNRECT& rect) {
    const auto up = [](uint32_t value) { return (value + 1) & ~1u; };
    return {up(rect.left), up(rect.top), up(rect.width), up(rect.height)};
}

}  // namespace

int VYNRefFrameSelector::getSuperRawReference(PictralData* data, References& out) {
    copyReference(data, data->metaIndex, out);
    return data->metaIndex;
}

// The frames come in pairs, one pair for each focus distance, the long exposure first.
int VYNRefFrameSelector::getEdofReference(PictralData* data, References& out) {
    std::vector<FocusedFrame> frames;
    for (int i = 0; i < inputCount(*data); ++i) {
        // A frame without the tag keeps 0 dioptres and so sorts as the farthest.
        float distance = 0;
        if (VYNMetadata::getRecord(data->logicMetadata[i], ANDROID_LENS_FOCUS_DISTANCE, &distance, sizeof(distance)) ==
            0)
            VYN_LOGI(LOGIC, "ANDROID_LENS_FOCUS_DISTANCE is null");
        frames.push_back({i, distance});
    }
    if (frames.empty()) return -1;
    // Nearest first. The sort must be stable: the two frames of a pair share a distance, and only
    // their input order tells the long exposure from the short one.
    std::ranges::stable_sort(frames, std::greater(), &FocusedFrame::distance);
    // Dividing by 4 before doubling always gives an even position, the first of a pair. Six frames
    // give 6 / 4 * 2 = 2, the middle one of three pairs; eight give 4, the third of four.
    const int index = frames[frames.size() / 4 * 2].index;
    VYN_LOGI(LOGIC, "choose middle focus distance and long exp frame as ref frame, index :%d", index);
    copyReference(data, index, out);
    return index;
}

// The quick result shows only the part of the frame that the picture will have.
int VYNRefFrameSelector::getSuperPhotoReference(PictralData* data, References& out) {
    const int index = data->metaIndex;
    // For other versions only the index is returned, and `out` stays untouched.
    if (data->param("quick_jpeg_version", 1) != 2) return index;
    VYNRECT crop;
    VYNCropUtils::getCropRegion(data, crop, index, true);
    VYN_LOGI(LOGIC, "cropRegion (l: %u, t: %u, w: %u, h: %u)", crop.left, crop.top, crop.width, crop.height);
    if (isMTKPlatform()) {
        VYNCropUtils::refineMTKCropRegion(data, crop);
    } else {
        // The factor divides all four values, so anything below 1 is raised to 1. With factor 2 a
        // crop 4000 wide becomes 2000.
        const auto factor = static_cast<uint32_t>(std::max(1, getQCFAFactor(data, 0)));
        crop = {crop.left / factor, crop.top / factor, crop.width / factor, crop.height / factor};
    }
    const VynBufferDesc image = inputDesc(*data, index);
    // Clipping comes after the rounding, because rounding up can push a crop that just fitted past
    // the edge of the image.
    VYNRECT part = clipped(evenlyRounded(crop), image.width, image.height);
    VYN_LOGI(LOGIC, "roi (l: %u, t: %u, w: %u, h: %u)", part.left, part.top, part.width, part.height);
    scaleReference(data, index, out.buffers, out.logicMetadata, out.physicMetadata, &part);
    return index;
}

}  // namespace android
