// What a capture is, read from its record, and its frames' descriptions.

#include "base/VYNCaptureUtils.h"
#include "base/VYNJsonParser.h"
#include "base/VYNText.h"
#include "model/PixelFormats.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include <algorithm>
#include <cstring>

namespace android {
namespace {

// Goes with the crop's new buffer only; width, height and format come from the crop and the source
// image.
constexpr uint64_t kCropUsage = 0x33;

// Consulted only for modes whose table entry says Configured. The list is read anew with each
// call, and a mode that is not in it counts as not parallel.
bool isConfiguredParallel(VYNCapMode mode) {
    const auto modes = VYNJsonParser::getInts("com.kelmar.vyn.parallelmode.support", "");
    return std::find(modes.begin(), modes.end(), mode) != modes.end();
}

// Needs both the fallback flag and one of the given operation modes. The default 0x8011 is in
// neither list that the callers pass, so parameters without an operation mode are no fallback.
bool isFallback(VYNParamsHolder* params, std::initializer_list<int> operationModes) {
    if (!params || !params->get<bool>("is_portrait_fallback", false)) return false;
    const int mode = params->get<int>("operation_mode", 0x8011);
    return std::find(operationModes.begin(), operationModes.end(), mode) != operationModes.end();
}

// The copy below handles one luma plane and one plane of interleaved chroma, so other layouts must
// be turned away before a buffer is allocated.
bool canCrop(uint32_t format) { return format == kNv21 || format == kNv12 || is10Bit(format); }

// Even in all four values, since two pixels share their chroma samples, and inside the image.
VYNRECT cropInside(const VYNRECT& rect, uint32_t width, uint32_t height) {
    // Clearing the lowest bit rounds down. A rectangle at 101,51 of 301x201 in a 400x300 image
    // starts at 100,50; its width becomes min(301, 300) = 300 and its height min(201, 250) = 201,
    // rounded to 200.
    VYNRECT crop{rect.left & ~1u, rect.top & ~1u, 0, 0};
    // The values are unsigned, so width - left would wrap to a huge number for a rectangle that
    // starts outside the image. The test avoids this and leaves the size 0, which doYuvCrop
    // refuses.
    if (crop.left < width) crop.width = std::min(rect.width, width - crop.left) & ~1u;
    if (crop.top < height) crop.height = std::min(rect.height, height - crop.top) & ~1u;
    return crop;
}

// Goes row by row because the two buffers may have different strides. Only the source is offset;
// the rows land at the upper left corner of the destination.
void copyRect(const VynBufferPlane& from, const VynBufferPlane& to, size_t leftBytes, size_t top, size_t rowBytes,
              size_t rows) {
    for (size_t row = 0; row < rows; ++row)
        memcpy(to.data + row * to.rowStride, from.data + (top + row) * from.rowStride + leftBytes, rowBytes);
}

bool copyCropped(AHardwareBuffer* image, AHardwareBuffer* cropped, const VYNRECT& crop, size_t sampleBytes) {
    const PlaneLock from(image, kLockRead);
    const PlaneLock to(cropped, kLockReadWrite);
    if (!from || !to) return false;
    // Strides count bytes, not pixels: with two-byte samples, a left edge of 100 lies 200 bytes
    // into the row.
    const size_t left = crop.left * sampleBytes, row = crop.width * sampleBytes;  // alike in both planes
    copyRect(from.planes.planes[0], to.planes.planes[0], left, crop.top, row, crop.height);
    // Chroma has half as many rows, so top and height are halved. Both are even by now, and no row
    // is lost: top 50 and height 200 become 25 and 100.
    copyRect(from.planes.planes[1], to.planes.planes[1], left, crop.top / 2, row, crop.height / 2);
    return true;
}

}  // namespace

bool isParallelMode(VYNCapMode mode) {
    // The included list gives one entry for each capture mode, and the macro keeps only its
    // parallel column. The mode's number is the index, so the list must stay in the order of the
    // numbers, from 0 and without gaps.
    static constexpr ParallelMode modes[] = {
#define CAPTURE_MODE(number, enumerator, name, parallel) ParallelMode::parallel,
#include <pictral/names/CaptureModes.def>
    };
    // The negative test must come first, as the cast would turn -1 into a huge index.
    if (mode < 0 || static_cast<size_t>(mode) >= std::size(modes)) return false;
    return modes[mode] == ParallelMode::Always ||
           (modes[mode] == ParallelMode::Configured && isConfiguredParallel(mode));
}

// ALGO_TYPE_NONE counts as enabled even without a record, so a step that needs no algorithm passes
// this test.
bool isAlgoEnabled(PictralData* data, AlgoType type) {
    if (type == ALGO_TYPE_NONE) return true;
    return data && std::find(data->algoFlag.begin(), data->algoFlag.end(), type) != data->algoFlag.end();
}

// Compares whole names between commas, so a name that is merely part of a longer one does not
// match.
bool isAlgoEnabled(const std::string& list, AlgoType type) {
    std::vector<std::string> names;
    splitString(list, names, ",");
    return std::find(names.begin(), names.end(), algoTypeToString(type)) != names.end();
}

// A feature type counts only when it is listed here; a new one gives false until it is added.
bool is2DolCapture(int featureType) {
    switch (featureType) {
        case FEATURE_TYPE_TR2D:
        case FEATURE_TYPE_HR2EXP:
        case FEATURE_TYPE_HRIZM2D:
        case FEATURE_TYPE_TRIZ2D:
        case FEATURE_TYPE_TRFB2D:
        case FEATURE_TYPE_TRIZ2DQBC:
        case FEATURE_TYPE_HR2EXPRE:
        case FEATURE_TYPE_HRIZM2D_QBC:
            return true;
        default:
            return false;
    }
}

bool isPortrait3xFallback(VYNParamsHolder* params) {
    if (!isFallback(params, {0x8036, 0x8010})) return false;
    VYN_LOGI(LOGIC, "operationMode:%d, isPortraitFallback:%d", params->get<int>("operation_mode", 0x8011), 1);
    return true;
}

bool isPortrait6xFallback(VYNParamsHolder* params) { return isFallback(params, {0x8031}); }

int getCropType(PictralData* data) {
    if (!data) return 0;
    // A value of 0 or more in the parameters wins, even 0 over a filled rectangle. The default -1
    // leaves the choice to the rectangle.
    const int type = data->param<int>("crop_type", -1);
    if (type >= 0) return type;
    const rect_info_t& crop = data->cropRect;
    // The comparison becomes the result: 1 for a rectangle with an area, 0 for an empty or
    // reversed one.
    return crop.right > crop.left && crop.bottom > crop.top;
}

DataType getDataType(uint32_t format) {
    switch (format) {
        case kNv21:
        case kNv12:
        case kP010:
        case 0x32315659:
        case kVendorP010:
            return DATA_TYPE_YUV;
        case kRaw16:
        case kRaw10:
            return DATA_TYPE_RAW;
        default:
            return DATA_TYPE_INVAILD;
    }
}

void overrideThermalLevel(std::vector<params_key_value_t>& params, camera_metadata* metadata,
                          const VYNVendorTagMap* map) {
    int32_t level = 0;
    // A record of any other size is taken as no level, and the parameters then stay as they were.
    if (VYNMetadata::getRecord(metadata, vendorTags(map), "com.kelmar.thermal.level", &level, sizeof(level)) !=
        sizeof(level))
        return;
    const auto isLevel = [](const auto& pair) { return pair.key == "thermal_level"; };
    // Makes sure that the key has an entry before the value is set, without adding a second one.
    if (std::none_of(params.begin(), params.end(), isLevel)) params.push_back({"thermal_level", ""});
    VYNParamsHolder::set(params, "thermal_level", level);
}

void convertAsdResult(const ASDPipelineResultOld& from, ASDPipelineResult& to) { to = from; }

// Gives -1 for a missing record or an index outside the slots, and desc is then unchanged.
int getImageBufferDesc(PictralData* data, VynBufferDesc& desc, int i) {
    if (!data || i < 0 || i >= kMaxInputFrames) return -1;
    // In parallel mode the description comes from the record's own list, which may be shorter than
    // the slots and so needs a check of its own. Otherwise the slot's image is asked.
    if (data->param<bool>("is_vyn_parallel_mode", false)) {
        if (static_cast<size_t>(i) >= data->bufferDescs.size()) return -1;
        desc = data->bufferDescs[i];
    } else {
        camVynBufferDesc(data->vynInputBuff[i].imageBuffer, &desc);
    }
    return 0;
}

void updateToRealBufSize(PictralData* data, int& width, int& height) {
    if (!data) return;
    const int realWidth = data->param<int>("inputbuf_real_img_width", 0);
    const int realHeight = data->param<int>("inputbuf_real_img_height", 0);
    // Both sizes must be known, or neither is used: 3968 with a height of 0 leaves width and
    // height alone, so that two sources are never mixed.
    if (realWidth <= 0 || realHeight <= 0) return;
    width = realWidth;
    height = realHeight;
}

void updateToRealBufSize(PictralData* data, VynBufferDesc& desc) {
    int width = static_cast<int>(desc.width), height = static_cast<int>(desc.height);
    updateToRealBufSize(data, width, height);
    desc.width = width;
    desc.height = height;
}

// The pointer is kept in the record, so later calls return it without locking again. Nothing is
// unlocked here, and only the first plane is kept.
bool mapPixels(RawImage& image) {
    if (image.data) return true;
    VynBufferPlanes planes;
    if (camVynBufferLockPlanes(image.buffer, &planes, kLockReadWrite, -1) != 0) return false;
    image.data = planes.planes[0].data;
    return image.data != nullptr;
}

// On success the caller's pointer names the new, smaller image and its reference to the former one
// is gone. On -1 the pointer and the image are as before.
int doYuvCrop(AHardwareBuffer** image, const VYNRECT& rect) {
    if (!image || !*image) return -1;
    VynBufferDesc desc;
    camVynBufferDesc(*image, &desc);
    if (!canCrop(desc.format)) {
        VYN_LOGE(LOGIC, "not supprot format %u", desc.format);
        return -1;
    }
    const VYNRECT crop = cropInside(rect, desc.width, desc.height);
    if (!crop.width || !crop.height) {
        VYN_LOGE(LOGIC, "crop failed");
        return -1;
    }
    AHardwareBuffer* buffer = nullptr;
    if (VYNMemTrace::HardwareBuff::allocate(crop.width, crop.height, desc.format, &buffer, kCropUsage, __FILE_NAME__,
                                            __LINE__) != 0) {
        VYN_LOGE(LOGIC, "allocate crop buffer failed");
        return -1;
    }
    // Holds the new buffer until the copy has worked, so the failing return below need not release
    // it by hand.
    BufferRef cropped(buffer);
    if (!copyCropped(*image, buffer, crop, pixelLayout(desc.format).sampleBytes)) {
        VYN_LOGE(LOGIC, "crop failed");
        return -1;
    }
    // The former image goes only now, after its pixels were copied; any earlier, a failure would
    // leave the caller without a picture.
    VYN_BUFFER_RELEASE(*image);
    *image = cropped.release();
    return 0;
}

}  // namespace android
