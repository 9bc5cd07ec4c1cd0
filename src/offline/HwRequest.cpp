/*
 * Prepares what an offline request to the camera hardware needs and reads back what the encoder
 * left. Tags are written into the request's metadata first; SentMetadata then makes a filtered
 * copy, so a tag set later isn't in it. The session is reopened and its streams configured when
 * the client finds that the new sizes, formats, rotation or camera don't fit. The list of withheld
 * tags is shared by all requests and guarded by a mutex. An encoded picture's length stands in the
 * last four bytes of its buffer, which forgetEncoded clears and encodedSize reads and checks.
 */
#include "offline/HwRequest.h"

#include "base/VYNJsonParser.h"
#include "base/VYNProperties.h"
#include "base/VYNText.h"
#include "base/VYNUtils.h"
#include "encode/JpegExif.h"
#include "image/CropTags.h"
#include "model/CameraMap.h"
#include "model/CaptureKind.h"
#include "model/PixelFormats.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNDump.h>
#include <pictral/VYNMetadata.h>

#include <system/camera_metadata.h>

#include <algorithm>
#include <cstring>
#include <mutex>
#include <string>
#include <vector>

namespace android {

namespace {

// The list starts with one tag and only grows. Hold the mutex for every access, reading included.
struct Withheld {
    std::mutex mutex;
    std::vector<std::string> tags{"com.kelmar.motionmap.info"};
};
Withheld& withheld() {
    // Never destroyed, so that requests still running while the process ends can use it.
    static Withheld& forEver = *new Withheld;
    return forEver;
}

}  // namespace

// ---- tags

void HwRequest::set(const char* name, int32_t value) {
    if (VYNMetadata::setMetadata(metadata, vendorTags(data.pVendorTAG), name, &value, 1) == 0)
        VYN_LOGI(HW_JPEG, "set metadata %s value = [%d] ", name, value);
    else
        VYN_LOGI(HW_JPEG, "failed to set metadata: %s value = [%d] ", name, value);
}

// Speaks up only on failure, with the caller's text. As with set(), the caller isn't told and the
// request goes on without the tag.
void HwRequest::setQuietly(const char* name, int32_t value, const char* failure) {
    if (VYNMetadata::setMetadata(metadata, vendorTags(data.pVendorTAG), name, &value, 1) != 0)
        VYN_LOGE(HW_JPEG, "%s", failure);
}

void HwRequest::setNoiseReduction(uint8_t mode, const char* missing) {
    // Only a mode that is already there is replaced; the null pointer merely asks for its
    // presence.
    if (VYNMetadata::getMetadata(metadata, ANDROID_NOISE_REDUCTION_MODE, nullptr) != 0) {
        VYN_LOGE(HW_JPEG, "%s", missing);
        return;
    }
    VYNMetadata::setMetadata(metadata, ANDROID_NOISE_REDUCTION_MODE, &mode, 1);
}

void HwRequest::setCrop(const VYNRECT& crop) {
    // The tag holds position and size, not the far edges.
    const uint32_t values[] = {crop.left, crop.top, crop.width, crop.height};
    if (VYNMetadata::setMetadata(metadata, ANDROID_SCALER_CROP_REGION, values, 4) == 0)
        VYN_LOGI(HW_JPEG, "set ANDROID_SCALER_CROP_REGION cropszie: (%d, %d, %d, %d)", crop.left, crop.top, crop.width,
                 crop.height);
    else
        VYN_LOGE(HW_JPEG, "failed to set tag: ANDROID_SCALER_CROP_REGION");
}

void HwRequest::mark(bool withScaleProfile) {
    setQuietly("com.kelmar.isAIDLsnapshot", 1, "set com.kelmar.isAIDLsnapshot failed");
    if (withScaleProfile)
        setQuietly("org.quic.camera.overrideIPEScaleProfile.OverrideIPEScaleProfile", 1,
                   "set OverrideIPEScaleProfile failed");
}

int HwRequest::orientation() const {
    // Zero unless the tag says otherwise, so a request without it isn't rotated.
    int32_t degrees = 0;
    if (VYNMetadata::getRecord(metadata, ANDROID_JPEG_ORIENTATION, &degrees, sizeof(degrees)) == sizeof(degrees))
        VYN_LOGI(HW_JPEG, "orientation : %d", degrees);
    else
        VYN_LOGE(HW_JPEG, "get angle is null!");
    return degrees;
}

void HwRequest::logLongShot() const {
    int32_t isLongShot = 0;
    if (VYNMetadata::getRecord(metadata, vendorTags(data.pVendorTAG), "org.quic.camera.BurstFPS.burstfps", &isLongShot,
                               sizeof(isLongShot)) == sizeof(isLongShot))
        VYN_LOGI(HW_JPEG, "isLongshot : %d", isLongShot);
    else
        VYN_LOGE(HW_JPEG, "get burstfps is null!");
}

SentMetadata::SentMetadata(const HwRequest& request, const char* filter) : mWhole(request.metadata) {
    std::vector<std::string> tags;
    {
        // The list is copied under the lock and used after it, so other threads needn't wait while
        // the metadata is filtered.
        std::lock_guard lock(withheld().mutex);
        tags = withheld().tags;
    }
    mCopy.reset(VYNMetadata::copyMetadataWithFilter(mWhole, vendorTags(request.data.pVendorTAG), filter, tags));
}

// Acts on copies made from now on, for every request. Naming a tag twice adds it once.
void SentMetadata::withhold(const char* tag) {
    std::lock_guard lock(withheld().mutex);
    std::vector<std::string>& tags = withheld().tags;
    if (std::find(tags.begin(), tags.end(), tag) == tags.end()) tags.emplace_back(tag);
}

// ---- sessions

int configure(offline::OfflineCameraClient& client, const offline::ConfigureInfo& info,
              const camera_metadata* metadata) {
    // Does nothing while the present session fits, so it can be called before each request. The
    // session has to be open before its streams are configured.
    if (!client.needReConfigure(info)) return 0;
    const int result = client.openOfflineSession();
    return result != 0 ? result : client.configureOfflineStreams(info, metadata);
}

offline::ConfigureInfo configureInfo(const PictralData& data, const OfflineBufferInfos& infos, int orientation) {
    offline::ConfigureInfo info;
    info.inputWidth = static_cast<int32_t>(infos.inWidth);
    info.inputHeight = static_cast<int32_t>(infos.inHeight);
    info.inputFormat = static_cast<int32_t>(infos.inFormat);
    info.outputWidth = static_cast<int32_t>(infos.outWidth);
    info.outputHeight = static_cast<int32_t>(infos.outHeight);
    info.outputFormat = static_cast<int32_t>(infos.outFormat);
    info.rotation = orientation;
    info.cameraId = physic2Logic(data.physicCameraId);
    return info;
}

// ---- sizes

VYNRECT binned(const VYNRECT& rect, PictralData* data, int index) {
    // A negative factor is made 0 first, as it would turn into a huge number when unsigned. A
    // factor of 2 takes 8000 x 6000 to 4000 x 3000.
    const auto factor = static_cast<uint32_t>(std::max(getQCFAFactor(data, index), 0));
    return {divOrZero(rect.left, factor), divOrZero(rect.top, factor), divOrZero(rect.width, factor),
            divOrZero(rect.height, factor)};
}

// Starts at the origin and has the full reference size reduced by the binning of slot 0. The
// fallback is the size of the image in that slot, which isn't divided again.
VYNRECT referenceCrop(const HwRequest& request) {
    const auto size =
        readPair(request.metadata, vendorTags(request.data.pVendorTAG), "org.quic.camera2.ref.cropsize.RefCropSize");
    if (size && size->first >= 0 && size->second >= 0)
        return binned({0, 0, uint32_t(size->first), uint32_t(size->second)}, &request.data, 0);
    VYN_LOGE(HW_JPEG, "getHDRAlgoMetaData ainight.snapshot.size is null, use the size of input image");
    const VynBufferDesc image = inputDesc(request.data, 0);
    return {0, 0, image.width, image.height};
}

bool isResized(const OfflineBufferInfos& infos) {
    return infos.inWidth != infos.outWidth || infos.inHeight != infos.outHeight;
}

bool isYuv(uint32_t format) { return pixelLayout(format).chroma == Chroma::Pairs; }

// Works for any unit, not just powers of two: 1080 to 64 gives 1143 / 64 = 17, so 1088. A unit of
// 0 leaves the value alone.
uint32_t roundUp(uint32_t value, uint32_t unit) { return unit ? (value + unit - 1) / unit * unit : value; }

// Ten-bit images need less padding: 1050 rows become 1056 instead of 1088.
uint32_t alignedRows(uint32_t height, uint32_t format) { return roundUp(height, is10Bit(format) ? 32 : 64); }

// Sensor mode 0 alone counts here, while realZoomRatio also accepts 3. An unset mode is -1 and
// gives false.
bool isBinnedBokeh(const PictralData& data) {
    return VYNJsonParser::getJsonValue("com.kelmar.vyn.support.bokeh2x.binning", 0, "") == 1 &&
           data.param("previewdecision_sensor_mode", -1) == 0;
}

bool isBokehCropped(PictralData* data, int index) {
    return VYNUtils::isRearBokeh_1_5X(data->pParamsHolder) || VYNUtils::isRearBokeh_3_7X(data->pParamsHolder) ||
           VYNUtils::isBokehNeedCrop(data, index);
}

bool isPortraitZoomed(const PictralData& data) {
    return data.param("portrait_support_zoom_crop", false) || isPortrait6xFallback(data.pParamsHolder) ||
           isPortrait3xFallback(data.pParamsHolder);
}

// Call this before a buffer is encoded into again; otherwise the length of the former picture
// could pass for that of the new one. If the buffer can't be locked, it stays as it is.
void forgetEncoded(AHardwareBuffer* jpeg) {
    const PlaneLock lock(jpeg, kLockReadWrite);
    if (!lock) return;
    const VynBufferPlane& plane = lock.planes.planes[0];
    // A blob is a single row, so rowStride is its whole length. The test also keeps the
    // subtraction from wrapping.
    if (plane.rowStride > sizeof(uint32_t))
        memset(plane.data + plane.rowStride - sizeof(uint32_t), 0, sizeof(uint32_t));
}

// In a blob of 18,000,000 bytes the length is read at 17,999,996, and the picture may fill at most
// the bytes before it. Nothing is returned if the lock fails, the blob is too short or no JPEG is
// found.
std::optional<uint32_t> encodedSize(AHardwareBuffer* jpeg) {
    const PlaneLock lock(jpeg, kLockReadWrite);
    if (!lock) return std::nullopt;
    const VynBufferPlane& plane = lock.planes.planes[0];
    uint32_t size = 0;
    if (plane.rowStride <= sizeof(size)) return std::nullopt;
    memcpy(&size, plane.data + plane.rowStride - sizeof(size), sizeof(size));
    // The range is checked first, so that hasJpegPicture isn't given a length that reaches beyond
    // the picture's part of the buffer.
    if (size == 0 || size > plane.rowStride - sizeof(size) || !hasJpegPicture(plane.data, size)) {
        VYN_LOGE(HW_JPEG, "no JPEG of %u bytes in %u", size, plane.rowStride);
        return std::nullopt;
    }
    return size;
}

// ---- dumps

bool isDumped(const char* property) { return vynGetDebugPropInt(property) != 0; }

void dumpBuffer(AHardwareBuffer* buffer, const char* name, int first, int second) {
    // A buffer that can't be locked is passed over without a dump.
    if (const PlaneLock lock(buffer, kLockReadWrite); lock) VYNDump::dumpImage(&lock.planes, first, second, name, "");
}

}  // namespace android
