// Where the quick picture of a capture is cut out of its reference frame.

#include "base/VYNJsonParser.h"
#include "base/VYNPlatform.h"
#include "base/VYNProperties.h"
#include "base/VYNText.h"
#include "base/VYNUtils.h"
#include "image/CropTags.h"
#include "model/CameraMap.h"
#include "model/CaptureKind.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNCropUtils.h>
#include <pictral/VYNDump.h>
#include <pictral/VynBuffer.h>

#include <algorithm>
#include <cstdio>
#include <iterator>

namespace android {
namespace {

constexpr int kOperationModeDefault = 32785, kOperationModeCropped = 32816;

enum CropStage { STAGE_NONE = 0, STAGE_ISP = 1, STAGE_UPSCALE = 16, STAGE_OWN = 256 };

bool isRemosaiced(PictralData* data) {
    return VYNCropUtils::isNeedQuadToBinning(data) && data->param<bool>("raw_remosaic_done", false);
}

VYNRECT halved(const VYNRECT& rect) { return {rect.left >> 1, rect.top >> 1, rect.width >> 1, rect.height >> 1}; }

rect_info_t rectInfo(const VYNRECT& rect) {
    const CropEdges edges = edgesOf(rect);
    rect_info_t info;
    static_cast<__tag_rect&>(info) = {saturate<int32_t>(edges.left), saturate<int32_t>(edges.top),
                                      saturate<int32_t>(edges.right), saturate<int32_t>(edges.bottom)};
    return info;
}

VYNRECT turboHdrRect(PictralData* data) {
    const __tag_rect& turbo = data->cropRect;
    VYN_LOG_AS(INFO, LOGIC, "getRefCropRegion",
               "crop_regions failed, use default crop regions, left/top - width/height: (%d/%d,%d/%d)", turbo.left,
               turbo.top, turbo.right, turbo.bottom);
    const int64_t factor = getQCFAFactor(data, 0);
    const CropEdges edges = edgesOf(turbo);
    return CropEdges{edges.left * factor, edges.top * factor, edges.right * factor, edges.bottom * factor}.rect();
}

VYNRECT ispRect(PictralData* data, int refIndex, int stage) {
    VYNRECT rect;
    if (stage == STAGE_ISP) {
        if (VYNCropUtils::getCropRegion(data, rect, refIndex, true) != 0) rect = turboHdrRect(data);
        return isMTKPlatform() && isRemosaiced(data) ? halved(rect) : rect;
    }
    if (!isRemosaiced(data) || data->param<int>("operation_mode", kOperationModeDefault) != kOperationModeCropped)
        return rect;
    const VynBufferDesc desc = inputDesc(*data, refIndex);
    return isMTKPlatform() ? VYNRECT{0, 0, desc.width / 2, desc.height / 2}
                           : VYNRECT{0, 0, 2 * desc.width, 2 * desc.height};
}

bool isFrontZoomedHere(const PictralData& data) {
    const bool isFront =
        data.capMode == CAP_MODE_FRONT_COMMON || (data.capMode == CAP_MODE_COMMON_VIDEO && data.cameraId == 1);
    return isFront && VYNJsonParser::getJsonValue<int>("com.kelmar.vyn.upscale.frontzoomsupport", 0, "") == 1;
}

// The middle of the picture, on even pixels.
void setZoomRect(__tag_rect& rect, int width, int height, float zoom) {
    auto margin = [zoom](int size) { return ((size - saturate<int>(float(size) / zoom)) / 2 + 1) & ~1; };
    const int left = margin(width), top = margin(height);
    rect = {left, top, width - left, height - top};
    VYN_LOG_AS(INFO, LOGIC, "getCropInfo",
               "crop by upscale, input: width_%d, height_%d, CropRegion: [%d, %d, %d, %d], zoomRatio: %f", width,
               height, rect.left, rect.top, rect.right, rect.bottom, zoom);
}

// Tells the later steps which part of the application's zoomed picture the camera has already cut.
void handOverZoomCrop(PictralData& data) {
    int zoomed[4]{};  // left, top, width, height
    data.pParamsHolder->getArray("current_zoom_crop_info", zoomed, 4);
    const __tag_rect& turbo = data.cropRect;
    const CropEdges edges = edgesOf(turbo);
    if (zoomed[2] <= edges.width() || zoomed[3] <= edges.height()) return;
    const auto left = saturate<int>(edges.left - zoomed[0]), top = saturate<int>(edges.top - zoomed[1]);
    const int isp[] = {left, top, saturate<int>(left + edges.width()), saturate<int>(top + edges.height())};
    const std::string size = std::to_string(zoomed[2]) + "x" + std::to_string(zoomed[3]);
    data.pParamsHolder->setArray("ref_frame_origin_crop_info", isp, 4);
    data.pParamsHolder->set("current_zoom_size", size);
    VYN_LOG_AS(INFO, LOGIC, "getCropInfo", "set ISP crop region: [%d, %d, %d, %d], , zoomsize: %s", isp[0], isp[1],
               isp[2], isp[3], size.c_str());
}

}  // namespace

rect_info_t VYNCropUtils::getRefCropRegion(void* procData, int refIndex, rect_info_t* upscaleRect, void* refBuffer) {
    VYN_LOGI(LOGIC, "Enter getRefCropRegion");
    if (!procData || !upscaleRect) return {};
    auto* const data = static_cast<PictralData*>(procData);
    getCropInfo(data, upscaleRect, refBuffer, refIndex);
    const int stage = getRefCropStage(data, refIndex);
    const rect_info_t isp = rectInfo(ispRect(data, refIndex, stage));
    VYN_LOGI(LOGIC, "final isp rect:(%u %u %u %u), upscale rect(%u %u %u %u), cropStage:%d", isp.left, isp.top,
             isp.right, isp.bottom, upscaleRect->left, upscaleRect->top, upscaleRect->right, upscaleRect->bottom,
             stage);
    return isp;
}

void VYNCropUtils::getCropInfo(void* procData, rect_info_t* upscaleRect, void* refBuffer, int refIndex) {
    if (!procData || !upscaleRect) return;
    PictralData& data = *static_cast<PictralData*>(procData);
    __tag_rect& edges = *upscaleRect;
    if (data.param<int>("rearSelfMode", 0) == 1) {
        VYNRECT rect;
        getRearSelfCropRegion(&data, rect);
        edges = rectInfo(rect);
        return;
    }
    const uint64_t size = getRefBufferSize(&data, refBuffer);
    const int stage = getRefCropStage(&data, refIndex);
    const float zoom = zoomRatio(data);
    if (stage == STAGE_UPSCALE && zoom > 1 && isFrontZoomedHere(data))
        setZoomRect(edges, int(uint32_t(size)), int(size >> 32), zoom);
    if (data.capMode == CAP_MODE_FRONT_COMMON && data.pParamsHolder &&
        data.pParamsHolder->contains("current_zoom_crop_info"))
        handOverZoomCrop(data);
}

int VYNCropUtils::getRefCropStage(PictralData* data, int refIndex) {
    if (!data) return STAGE_NONE;
    const VynBufferDesc desc = inputDesc(*data, refIndex);
    PictureSize size{desc.width, desc.height};
    if (readSnapshotSize(data->logicMetadata[0], vendorTags(data->pVendorTAG), size))
        VYN_LOGI(LOGIC, "iWidth = %d iHeight = %d", size.width, size.height);
    const float zoom = zoomRatio(*data);
    const int width = saturate<int>(float(size.width) / zoom), height = saturate<int>(float(size.height) / zoom);
    const __tag_rect& turbo = data->cropRect;
    int type = getCropType(data);
    VYN_LOGI(LOGIC, "zoomCropWidth: %d, zoomCropHeight: %d, param->cropRect[%d, %d, %d, %d]", width, height, turbo.left,
             turbo.top, turbo.right, turbo.bottom);

    int stage = STAGE_ISP;
    if (data->param<int>("capture_feature_type", 0) == FEATURE_TYPE_RMSCMFF && isAlgoEnabled(data, ALGO_TYPE_MFLL)) {
        type = CROP_TYPE_NONE;
        stage = STAGE_NONE;
    } else if (data->capMode == CAP_MODE_PORTRAIT && data->pParamsHolder &&
               data->pParamsHolder->contains("ref_frame_crop_info")) {
        type = 2;
    } else if (type == CROP_TYPE_NONE) {
        stage = STAGE_NONE;
    } else if (type == CROP_TYPE_UPSCALE ||
               (type == CROP_TYPE_REGION && (edgesOf(turbo).width() > width || edgesOf(turbo).height() > height))) {
        stage = STAGE_UPSCALE;
    } else if (type == CROP_TYPE_OWN) {
        stage = STAGE_OWN;
    }
    VYN_LOGI(LOGIC, "cropType: %d, cropStage: %d, zoomRatio: %f", type, stage, zoom);
    return stage;
}

void VYNCropUtils::getRearSelfCropRegion(PictralData* data, VYNRECT& out) {
    out = {};
    if (!data) return;
    getCropRegion(data, out, 0, true);
    const int width = data->param<int>("crop_width", 0), height = data->param<int>("crop_height", 0);
    int activeWidth = 0, activeHeight = 0;
    if (const auto cameras = readCameraCrops(data->logicMetadata[0], vendorTags(data->pVendorTAG), kOpticalZoomTag)) {
        const auto end = cameras->cameras.begin() + cameras->inputs;
        const auto master =
            std::find_if(cameras->cameras.begin(), end, [](const auto& each) { return each.isMaster(); });
        if (master != end) {
            activeWidth = master->activeArray.width;
            activeHeight = master->activeArray.height;
        }
    }
    if (activeWidth == width && activeHeight == height) {
        VYN_LOGI(LOGIC, "For rearself 4:3 size, using userCropRegion directly");
    } else if (width < 1 || height < 1 || activeWidth < 1 || activeHeight < 1) {
        VYN_LOGE(LOGIC, "unexpected imageWidth: %d, imageHeight: %d", activeWidth, activeHeight);
    } else {
        getISPCropEvaluate(width, height, out);
        out.left = uint32_t(std::max<int64_t>(0, out.left - (int64_t{activeWidth} - width) / 2));
        out.top = uint32_t(std::max<int64_t>(0, out.top - (int64_t{activeHeight} - height) / 2));
    }
    out.left &= ~1u;
    out.top &= ~1u;
    VYN_LOGI(LOGIC, "rearSelf cropRegion left: %d, top: %d, width: %d, height: %d", out.left, out.top, out.width,
             out.height);
}

// ---- sizes

uint64_t VYNCropUtils::getRefBufferSize(PictralData* data, void* refBuffer) {
    auto joined = [](uint32_t width, uint32_t height) { return width | uint64_t{height} << 32; };
    if (!data) return 0;
    if (refBuffer && data->param<bool>("ref_frame_from_preview", false)) {
        VynBufferDesc desc;
        camVynBufferDesc(static_cast<AHardwareBuffer*>(refBuffer), &desc);
        return joined(desc.width, desc.height);
    }
    auto previewSide = [data](const char* key, int def) {
        const int size = data->param<int>(key, def);
        return size > 0 ? size : def;
    };
    const int64_t previewWidth = previewSide("preview_width", 1280), previewHeight = previewSide("preview_height", 960);
    const int64_t cropWidth = data->param<int>("crop_width", 0), cropHeight = data->param<int>("crop_height", 0);
    const bool isStrata = data->capMode == CAP_MODE_STRATA, isParallel = data->capMode == CAP_MODE_STRATA_PARALLEL;

    int64_t width = !isStrata && !isParallel && previewWidth > 1280 ? 1280 : previewWidth & ~127;
    const bool asCrop =
        !isStrata && !isParallel && cropWidth >= 1 && cropHeight >= 1 &&
        VYNUtils::compareFloat(float(cropHeight) / float(cropWidth), float(previewHeight) / float(previewWidth)) != 0;
    int64_t height = asCrop ? width * cropHeight / cropWidth : width * previewHeight / previewWidth;
    height = (height + 1) & ~1;
    if ((isStrata || isParallel) && data->param<bool>("quick_jpeg_watermark_process_in_vyn", false)) {
        width = 1848;
        height = 684;
    } else if (data->capMode == CAP_MODE_PORTRAIT) {
        width = previewWidth;
        height = previewHeight;
    }
    VYN_LOGI(ALGO_ISPDEVICE, "refPreviewWidth: %d, refPreviewHeight: %d, refBufferWidth: %d, refBufferHeight: %d",
             int(previewWidth), int(previewHeight), int(width), int(height));
    return joined(uint32_t(width), uint32_t(height));
}

bool VYNCropUtils::getUWOutputBySizeMode(PictralData* data, int& width, int& height) {
    if (!data) return false;
    if (data->param<bool>("turboraw_resolution_enhance", false) && data->param<bool>("full_bining_qbc_open", false)) {
        width = data->param<int>("pref_output_width", 0);
        height = data->param<int>("pref_output_height", 0);
        VYN_LOGI(LOGIC, "TR high definition scene, outputWidth: %d, outputHeight: %d", width, height);
        return true;
    }
    // A role, then width and height for each size mode.
    int32_t sizes[] = {2, 4096, 3072, 4096, 2304, 3072, 3072, 0, 0, 0, 0, 4096, 1832, 0, 0, 0, 0, 0, 0};
    const auto configured = VYNJsonParser::getInts("com.kelmar.vyn.params.sizemode.size", "");
    if (configured.empty()) return false;
    const auto mode = uint32_t(data->param<int>("size_mode", -1));
    const int highSize = data->param<int>("high_pic_size_enable", 0);
    const int role = data->vynInputBuff[0].role;
    if (mode > 8 || data->param<bool>("video_snapshot", false)) return false;
    if (role != configured[0] && (highSize != 0 || data->physicCameraId != 2)) return false;

    std::copy_n(configured.begin(), std::min(configured.size(), std::size(sizes)), sizes);
    if (sizes[2 * mode + 1] >= 1) {
        width = sizes[2 * mode + 1];
        height = sizes[2 * mode + 2];
    }
    VYN_LOGI(LOGIC, "photo sizeMode: %d, higPicEnable: %d, role: %d, logicCameraId: %d", mode, highSize, role,
             data->logicCameraId);
    return true;
}

int VYNCropUtils::hybridrawGetOutputImgSize4_3(PictureSize& size, int sizeMode) {
    VYN_LOGI(LOGIC, "sizeMode :%d w:%d h:%d", sizeMode, size.width, size.height);
    if (sizeMode == 2)
        size.width = scaled(size.height, 4, 3);
    else if (sizeMode == 1 || sizeMode == 5)
        size.height = scaled(size.width, 3, 4);
    else
        VYN_LOGI(LOGIC, "use default value!");
    VYN_LOGI(LOGIC, " after sizeMode :%d w:%d h:%d", sizeMode, size.width, size.height);
    return 0;
}

bool VYNCropUtils::isNeedQuadToBinning(PictralData* data) {
    constexpr int kNameless = 58;
    static constexpr int quadFeatures[] = {FEATURE_TYPE_HRIZQ,      kNameless,
                                           FEATURE_TYPE_HRQB,       FEATURE_TYPE_HRIZMQBC,
                                           FEATURE_TYPE_TRIZQBC,    FEATURE_TYPE_HR10XQBC,
                                           FEATURE_TYPE_TRIZ2DQBC,  FEATURE_TYPE_TRNZSL_IZQBC,
                                           FEATURE_TYPE_HRIZM2D_QBC};
    return data && std::ranges::count(quadFeatures, data->param<int>("capture_feature_type", 0)) > 0;
}

// ---- debugging

void VYNCropUtils::dumpQuickJpegRefFrame(PictralData* data, void** buffer, int index, std::string name) {
    if (!data || !buffer || !*buffer || vynGetDebugPropInt("com.kelmar.quick.jpeg.refframe.dump") == 0) return;
    const PlaneLock lock(static_cast<AHardwareBuffer*>(*buffer), kLockRead);
    if (!lock) return;
    std::string title = fileNamePart(data->param("picture_title"));
    if (title.empty()) {
        char now[32]{};
        getFormatTime(now);
        title = now;
    }
    const VynBufferPlanes& image = lock.planes;
    const std::string folder = VYNDump::getDumpPath() + std::string("quickjpeg/");
    char file[512];
    snprintf(file, sizeof(file), "%s_refframe_%s_%ux%u_%ux%u_idx_%02d.%s", title.c_str(), fileNamePart(name).c_str(),
             image.width, image.height, image.planes[0].rowStride, image.planes[0].scanline, index,
             VYNDump::fileExtension(image.format));
    VYNDump::createDumpDirectory(folder);
    VYNDump::dumpImage((folder + file).c_str(), image.planes[0].data, image.size);
}

}  // namespace android
