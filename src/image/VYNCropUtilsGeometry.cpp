#include <pictral/VYNCropUtils.h>
#include "base/VYNPlatform.h"
#include "base/VYNText.h"
#include "image/ClipRect.h"
#include "image/CropTags.h"
#include "model/CameraMap.h"

#include <pictral/VYNCoreLog.h>

#include <algorithm>
#include <string>

namespace android {
namespace {

// Cuts a length to the wanted one, if that is shorter, on both sides alike.
void cutCentred(uint32_t& start, uint32_t& length, uint32_t wanted) {
    if (length <= wanted) return;
    start += (length - wanted) / 2;
    length = wanted;
}

// The rectangle without what lies beyond the right and the lower edge; one that begins beyond them is empty there.
void clip(VYNRECT& rect, const VynBufferDesc& image) {
    rect = clipped(rect, image.width, image.height);
    rect.left = std::min(rect.left, image.width);
    rect.top = std::min(rect.top, image.height);
}

constexpr VYNRECT kDefaultActiveArray{0, 0, 4096, 3072};
constexpr size_t kBokehRecord = 111192;

}  // namespace

float VYNCropUtils::getRearRealZoomRatio(PictralData* data, int index) {
    if (!data) return 1;
    const camera_metadata* const metadata = logicMetadataOf(*data, index);
    const VYNVendorTagMap& tags = vendorTags(data->pVendorTAG);
    auto ratio = [](int64_t full, int32_t crop) { return full > 0 && crop > 0 ? float(full) / float(crop) : 1.0f; };
    if (isMTKPlatform()) {
        const auto cameras = readCameraCrops(metadata, tags, kOpticalZoomTag);
        const CameraCrop* master = cameras ? cameras->lastMaster() : nullptr;
        return master ? ratio(master->activeArray.width, master->crop.width) : 1;
    }
    const auto regions = readCropRegions(metadata, tags);
    if (!regions) return 1;
    const RECT &crop = regions->crop, &active = regions->activeArray;
    VYN_LOGI(LOGIC, "crop_regions Crop left/top - width/height: (%d/%d,%d/%d), sensorActiveArray: (%d/%d,%d/%d)",
             crop.left, crop.top, crop.width, crop.height, active.left, active.top, active.width, active.height);
    return ratio(regions->fullWidth(), crop.width);
}

void VYNCropUtils::getActiveArray(PictralData* data, VYNRECT& out, int index) {
    out = kDefaultActiveArray;
    if (!data) return;
    const bool isMtk = isMTKPlatform();
    const char* const tag = isMtk ? kOpticalZoomTag : kBokehTag;
    const auto cameras = readCameraCrops(logicMetadataOf(*data, index), vendorTags(data->pVendorTAG), tag);
    if (!cameras || (!isMtk && cameras->bytes != kBokehRecord)) {
        VYN_LOGE(LOGIC, "%s not found", isMtk ? "'com.kelmar.InputMetadataOpticalZoomVYN'" : tag);
        return;
    }
    out = {};
    if (isMtk) {
        for (int i = 0; i < cameras->inputs; ++i) {
            const CameraCrop& camera = cameras->cameras[i];
            out = edgesOf(camera.activeArray).rect();
            VYN_LOGI(LOGIC,
                     "frameId: %d, numInputs: %d, cameraId: %d, masterCameraId: %d, activeArraySize: "
                     "<%d, %d, %d, %d>",
                     cameras->frameId, cameras->inputs, camera.cameraId, camera.masterCameraId, out.left, out.top,
                     out.width, out.height);
        }
        return;
    }
    const bool isSecondFrame = index - 1 == data->param<int>("copied_base_frame_index", data->frameNum);
    const int selected = isSecondFrame != !cameras->cameras[0].isMaster();
    const RECT& fov = cameras->cameras[selected].fov;
    out = {uint32_t(fov.left) >> 1, uint32_t(fov.top) >> 1, uint32_t(fov.width) >> 1, uint32_t(fov.height) >> 1};
    VYN_LOGI(LOGIC, "selectIdx:%d, fovRectIFE :[%d, %d, %d, %d]", selected, fov.left, fov.top, fov.width, fov.height);
}

// ---- fitting to an aspect

void VYNCropUtils::refineMTKCropRegion(PictralData* data, VYNRECT& rect) {
    if (!data) return;
    clip(rect, inputDesc(*data, 0));
    const int64_t width = data->param<int>("output_width", 0), height = data->param<int>("output_height", 0);
    if (width > 0 && height > 0) {
        auto fitted = [](int64_t length, int64_t to, int64_t from) {
            return uint32_t((length * to + from / 2) / from);
        };
        if (rect.width * height > rect.height * width)
            cutCentred(rect.left, rect.width, fitted(rect.height, width, height));
        else
            cutCentred(rect.top, rect.height, fitted(rect.width, height, width));
    }
    VYN_LOGI(LOGIC, "InputCropRegion (l: %u, t: %u, w: %u, h: %u)", rect.left, rect.top, rect.width, rect.height);
}

void VYNCropUtils::getISPCropEvaluate(int ratioWidth, int ratioHeight, VYNRECT& rect) {
    VYN_LOGI(LOGIC, "srcCrop: (%d, %d)(%d x %d)", rect.left, rect.top, rect.width, rect.height);
    if (ratioWidth < 1 || ratioHeight < 1) return;
    auto fitted = [](uint64_t length, uint64_t to, uint64_t from) { return uint32_t((length * to + from / 2) / from); };
    if (uint64_t{rect.width} * ratioHeight <= uint64_t{rect.height} * ratioWidth)
        cutCentred(rect.top, rect.height, fitted(rect.width, ratioHeight, ratioWidth));
    else
        cutCentred(rect.left, rect.width, fitted(rect.height, ratioWidth, ratioHeight));
    rect.width &= ~1u;
    rect.height &= ~1u;
    VYN_LOGI(LOGIC, "evaluated srcCrop: (%d, %d)(%d x %d)", rect.left, rect.top, rect.width, rect.height);
}

int VYNCropUtils::adjustFrameRatio(PictralData* data, VYNRECT& rect) {
    if (!data) return -1;
    const int64_t factor = getQCFAFactor(data, 0);
    const int64_t cropWidth = data->param<int>("crop_width", 0) * factor;
    const int64_t cropHeight = data->param<int>("crop_height", 0) * factor;
    VYN_LOGI(LOGIC, "cropWidth: %d, cropHeight: %d", int(cropWidth), int(cropHeight));
    if (cropWidth < 1 || cropHeight < 1) {
        VYN_LOGE(LOGIC, "crop size not found");
        return -1;
    }
    const double aspect = double(cropWidth) / double(cropHeight), cropAspect = double(rect.width) / rect.height;
    const bool tooHigh = aspect > cropAspect;
    const char* const side = tooHigh ? "adjHeight" : "adjWidth";
    const auto adjusted = saturate<uint32_t>(tooHigh ? rect.width / aspect : aspect * rect.height);
    uint32_t &start = tooHigh ? rect.top : rect.left, &length = tooHigh ? rect.height : rect.width;
    auto log = [&](const char* when) {
        VYN_LOG_AS(INFO, LOGIC, "adjustFrameRatio", "%s adjust Crop left/top - wight/height: (%d/%d,%d/%d), %s: %d",
                   when, rect.left, rect.top, rect.width, rect.height, side, adjusted);
    };
    log("before");
    if (length > adjusted) {
        cutCentred(start, length, adjusted);
        log("after");
    }
    VYN_LOGI(LOGIC, "aspectRatio:%6f, cropAspectRatio: %6f, out width/height: %d/%d", aspect, cropAspect, rect.width,
             rect.height);
    return 0;
}

void VYNCropUtils::getImageCropWidth(PictralData* data, int& width, int& height) {
    if (!data) return;
    const double cropWidth = data->param<int>("crop_width", 0), cropHeight = data->param<int>("crop_height", 0);
    if (cropWidth == 0 || cropHeight == 0 || width == 0 || height == 0) return;
    const double aspect = cropWidth / cropHeight;
    double fittedWidth = 0, fittedHeight = 0;
    if (aspect < double(width) / height) {
        fittedWidth = cropWidth * height / cropHeight;
        width = saturate<int>(fittedWidth) & ~1;
    } else {
        fittedHeight = cropHeight * width / cropWidth;
        height = saturate<int>(fittedHeight) & ~1;
    }
    VYN_LOGI(LOGIC,
             "aspectRatio:%f, [tempOutputWidth:%f, tempOutputHeight:%f], [outputCropWidth:%d, outputCropHeight:%d]",
             aspect, fittedWidth, fittedHeight, width, height);
}

// ---- other crops

int VYNCropUtils::getCropRegionLongExposure(PictralData* data, VYNRECT& out, int index) {
    out = {};
    if (!data) return 0;
    auto value = [data](const char* side) {
        return data->param<int>("long_exposure_crop_region_" + std::string(side), 0);
    };
    out = edgesOf(RECT{value("left"), value("top"), value("width"), value("height")}).rect();
    const VynBufferDesc image = inputDesc(*data, index);
    if (out.left == 0 && out.top == 0)
        out = {0, 0, image.width, image.height};
    else
        clip(out, image);
    VYN_LOGI(ALGO_ISPDEVICE, "cropRegion: [%d %d %d %d]", out.left, out.top, out.width, out.height);
    return 0;
}

bool VYNCropUtils::isValidCropRect(const __tag_rect& rect, int width, int height) {
    return 0 <= rect.left && rect.left < rect.right && rect.right <= width && 0 <= rect.top && rect.top < rect.bottom &&
           rect.bottom <= height;
}

}  // namespace android
