// The image from which a quick result is made, and the faces in a frame.

#include "reference/select/VYNRefFrameSelector.h"

#include "base/VYNText.h"
#include "image/CropTags.h"
#include "model/CameraMap.h"
#include "reference/select/BurstNumbers.h"

#include <pictral/PlatformFaceROIInfo.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNCropUtils.h>
#include <pictral/VYNFormatConverter.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VYNMetadata.h>

#include <algorithm>

namespace android {
namespace {

// Parameter key with three states: absent means the source is still open, true means preview
// frames, false means the capture's own input. getImageBuffer reads it and settles it.
constexpr char kFromPreview[] = "ref_frame_from_preview";

BufferRef takePreviewFrame(PictralData* data, const VYNBufferInfo& frame, int index) {
    // The sensor timestamp is what the preview frame is looked up by; the buffer's own timestamp
    // stands in when the tag is missing.
    const auto timestamp = VYNMetadata::getValue(data->logicMetadata[index], vendorTags(data->pVendorTAG),
                                                 "com.kelmar.sensor.timestamp", frame.timestamp);
    void* buffer = VYNRefFrameSelector::pickBuffer(data, timestamp, index);
    VYN_LOG_AS(INFO, LOGIC, "getImageBuffer",
               "data: %p, info.timestamp: %lld, timestamp: %lld, frameIndex: %d, cacheBuffer: %p",
               static_cast<void*>(data), static_cast<long long>(frame.timestamp), static_cast<long long>(timestamp),
               index, buffer);
    if (buffer) VYNCropUtils::dumpQuickJpegRefFrame(data, &buffer, index, "preview");
    return BufferRef(static_cast<AHardwareBuffer*>(buffer));
}

// Room for the rectangles of up to 10 faces; the count falls to 0 when there is none.
GrfRect* allocateRects(GrfFaces& faces, uint32_t count) {
    // The limit is applied while the count is still unsigned, so a huge value becomes kFaces
    // instead of turning negative in the cast.
    faces.count = static_cast<int32_t>(std::min<uint32_t>(count, PlatformFaceROIInfo::kFaces));
    faces.rects = nullptr;
    // The array outlives this call and is not freed here; it stays reachable through faces.rects.
    // With a count of 0 nothing is allocated and null is returned.
    if (faces.count > 0) faces.rects = static_cast<GrfRect*>(VYN_MALLOC(faces.count * sizeof(GrfRect)));
    if (!faces.rects) faces.count = 0;
    return faces.rects;
}

}  // namespace

// Picks the image for one frame and keeps later frames of the capture on the same source. The
// first call tries the preview and stores the outcome. If frame 0 came from the preview and frame
// 1 has none there, frame 1 yields null rather than a raw image of a different kind.
BufferRef VYNRefFrameSelector::getImageBuffer(PictralData* data, const VYNBufferInfo& frame, int index) {
    VYNParamsHolder& params = *data->pParamsHolder;
    // Both values are read before anything is set, because a missing key and a stored false have
    // to be told apart: the first still tries the preview, the second skips it.
    const bool isSettled = params.contains(kFromPreview), wantsPreview = params.get(kFromPreview, false);
    if (wantsPreview || !isSettled) {
        if (BufferRef preview = takePreviewFrame(data, frame, index)) {
            params.set(kFromPreview, true);
            return preview;
        }
    }
    // Reached with wantsPreview true when the preview had no matching buffer. Falling through
    // would mix sources within one capture.
    if (wantsPreview) {
        VYN_LOGI(LOGIC, "QuickJpeg decision single frame YUV.");
        return nullptr;
    }
    params.set(kFromPreview, false);
    const int featureType = params.get("capture_feature_type", 0);
    const bool isQuad = frame.sensorMode == kFullSizeMosaic || featureType == FEATURE_TYPE_TRIZQBC ||
                        featureType == FEATURE_TYPE_TRIZ2DQBC || featureType == FEATURE_TYPE_TRNZSL_IZQBC;
    if (!isQuad) return References::imageOf(*data, index);
    // Mosaic frames are binned first. An empty result is passed on to the caller, and
    // raw_remosaic_done is then left unset.
    BufferRef binned(static_cast<AHardwareBuffer*>(VYNFormatConverter::quad2binning(frame)));
    if (binned) params.set("raw_remosaic_done", true);
    return binned;
}

// Fills faces from the first of two tags that is present. The first tag's rectangles are copied
// unscaled; the second's are scaled from the detector's dimensions to the picture's. When neither
// tag is found, faces keeps what the caller put there.
void VYNRefFrameSelector::getFaceInfo(PictralData* data, GrfFaces* faces, int index) {
    if (!data || !faces) {
        VYN_LOGE(LOGIC, "pParams is %p pFaceInfo is %p NULL!", static_cast<void*>(data), static_cast<void*>(faces));
        return;
    }
    // An index outside the input array gives null metadata instead of a read past the array.
    const camera_metadata* const metadata =
        index >= 0 && index < kMaxInputFrames ? data->logicMetadata[index] : nullptr;
    const VYNVendorTagMap& tags = vendorTags(data->pVendorTAG);
    HalInputFaceROI found;
    if (VYNMetadata::getRecord(metadata, tags, "com.kelmar.vyn.capture.HalInputFaceROI", &found, sizeof(found)) > 0) {
        faces->orientation = static_cast<int32_t>(found.orientation);
        GrfRect* const rects = allocateRects(*faces, found.faceCount);
        if (!rects) VYN_LOGI(LOGIC, "pFaceRects is NULL");
        // A failed allocation has already set the count to 0, so this loop does not touch a null
        // array.
        for (int i = 0; i < faces->count; ++i) {
            const auto& face = found.resultROI[i].faceRect;
            rects[i] = {static_cast<int32_t>(face.left), static_cast<int32_t>(face.top),
                        static_cast<int32_t>(face.left + face.width), static_cast<int32_t>(face.top + face.height)};
            VYN_LOGI(LOGIC,
                     "frame[%d] faceInfo.resultROI[%d].faceRect.left=%d top=%d right=%d bottom=%d fdDimensionW=%d "
                     "fdDimensionH=%d oritation=%d",
                     index, i, rects[i].left, rects[i].top, rects[i].right, rects[i].bottom, found.fdDimensionW,
                     found.fdDimensionH, faces->orientation);
        }
        return;
    }
    VYN_LOGI(LOGIC, "fail to get tag com.kelmar.vyn.capture.HalInputFaceROI");
    VYN_LOGI(LOGIC, "get tag com.kelmar.PlatformFaceROIInfoVYN");
    PlatformFaceROIInfo scaled;
    if (VYNMetadata::getRecord(metadata, tags, "com.kelmar.PlatformFaceROIInfoVYN", &scaled, sizeof(scaled)) == 0) {
        VYN_LOGI(LOGIC, "fail to get com.kelmar.PlatformFaceROIInfoVYN");
        return;
    }
    GrfRect* const rects = allocateRects(*faces, scaled.faceCount);
    if (!rects) {
        VYN_LOGI(LOGIC, "%s", scaled.faceCount == 0 ? "mutiple Frame face num is 0" : "pFaceInfo->pFaceRects == NULL!");
        return;
    }
    faces->orientation = static_cast<int32_t>(scaled.orientation);
    // The rectangles are cleared first because the next check may return early, and the count then
    // still covers them.
    std::fill_n(rects, faces->count, GrfRect{});
    // Guards the two divisions below against detector dimensions of zero or less.
    if (scaled.fdDimensionW < 1 || scaled.fdDimensionH < 1) return;
    const VynBufferDesc desc = inputDesc(*data, 0);
    // Input 0's size is the starting value, handed to readSnapshotSize along with the metadata.
    PictureSize size{desc.width, desc.height};
    readSnapshotSize(metadata, tags, size);
    // A picture 4000 wide over a detector width of 1000 gives sx = 4. A face with left 100 and
    // width 50 then runs from 400 to 600.
    const float sx = static_cast<float>(size.width) / static_cast<float>(scaled.fdDimensionW);
    const float sy = static_cast<float>(size.height) / static_cast<float>(scaled.fdDimensionH);
    for (int i = 0; i < faces->count; ++i) {
        const auto& face = scaled.resultROI[i].faceRect;
        GrfRect& rect = rects[i];
        rect.left = saturate<int32_t>(sx * static_cast<float>(face.left));
        rect.top = saturate<int32_t>(sy * static_cast<float>(face.top));
        // The scaled width is added to the already converted left edge, so right is measured from
        // the edge that is actually stored.
        rect.right = saturate<int32_t>(sx * static_cast<float>(face.width) + static_cast<float>(rect.left));
        rect.bottom = saturate<int32_t>(sy * static_cast<float>(face.height) + static_cast<float>(rect.top));
        VYN_LOGI(LOGIC, "Frame ptr %p face[%d/%d]: [%d %d %d %d], fdDimensionW: %d fdDimensionH: %d oritation: %d",
                 static_cast<void*>(data->vynInputBuff[index].imageBuffer), i, faces->count, rect.left, rect.top,
                 rect.right, rect.bottom, scaled.fdDimensionW, scaled.fdDimensionH, faces->orientation);
    }
}

// Maps a roll in degrees to one of four right angles, turning the other way: 90 gives 270 and 270
// gives 90. The values 0 to 45 and 316 to 359 give 0. The input is not wrapped, so values outside
// 0 to 359 give 0 as well.
int VYNRefFrameSelector::roll2faceOrientation(int roll) {
    int angle = 0;
    if (roll >= 46 && roll <= 135)
        angle = 270;
    else if (roll >= 136 && roll <= 225)
        angle = 180;
    else if (roll >= 226 && roll <= 315)
        angle = 90;
    VYN_LOGI(LOGIC, "get outputAngle: %d", angle);
    return angle;
}

}  // namespace android
