// Super-resolution bursts: a library chooses among frames that are pictures already.

#include "reference/select/VYNRefFrameSelector.h"

#include "base/VYNJsonParser.h"
#include "base/VYNPlatform.h"
#include "base/VYNText.h"
#include "base/VYNUtils.h"
#include "image/CropTags.h"
#include "model/CameraMap.h"
#include "model/InputSlots.h"
#include "model/PixelFormats.h"
#include "reference/select/ExposureTags.h"

#include <pictral/PlatformFaceROIInfo.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include <system/camera_metadata.h>

#include <algorithm>
#include <cstddef>
#include <deque>
#include <iterator>
#include <optional>
#include <vector>

namespace android {
namespace {

// Length of the face arrays below; takeFaces cuts the count to it before a loop uses it as a
// bound.
constexpr int kMostFaces = 5;
// The same number that cameraNumber gives for camera 3, so the two cannot be told apart later.
constexpr int kUnknownCamera = 4;

// A switch of the camera, which may have one byte or more.
std::optional<int32_t> findSwitch(const FrameTags& frame, const char* name) {
    // Cleared first, since a record of one byte fills only the first byte of the four.
    int32_t value = 0;
    if (VYNMetadata::getRecord(frame.metadata, frame.tags, name, &value, sizeof(value)) == 0) return {};
    return value;
}

// The older tag is asked only when the newer one is missing. The remosaic switch comes last and
// can only turn the answer on: mode 0 with remosaic 1 counts as zoomed, while mode 1 with remosaic
// 0 stays zoomed.
bool isZoomedOnMtk(const FrameTags& frame) {
    int32_t isZoomed = 0;
    if (const auto mode = findSwitch(frame, "com.mediatek.control.capture.inSensorZoom.mode")) {
        isZoomed = *mode;
        VYN_LOGD(LOGIC, "superphoto: inSensorZoomEnable=%d", isZoomed);
    } else {
        if (const auto older = findSwitch(frame, "com.kelmar.capture.insensorzoom.en")) {
            isZoomed = *older;
            VYN_LOGD(LOGIC, "MTK isp6s: inSensorZoomEnable=%d", isZoomed);
        } else {
            VYN_LOGI(LOGIC, "com.kelmar.capture.insensorzoom.en vendorTAG is null");
        }
        VYN_LOGE(LOGIC, "com.mediatek.control.capture.inSensorZoom.mode vendorTAG is null");
    }
    const auto remosaic = findSwitch(frame, "com.mediatek.control.capture.seamless.remosaicenable");
    if (!remosaic)
        VYN_LOGE(LOGIC, "com.mediatek.control.capture.seamless.remosaicenable vendorTAG is null");
    else if (*remosaic != 0) {
        isZoomed = 1;
        VYN_LOGD(LOGIC, "superphoto: inSensorZoomEnable=%d", isZoomed);
    }
    return isZoomed != 0;
}

// A missing tag counts as not zoomed.
bool isZoomedOnQcom(const FrameTags& frame) {
    const auto isZoomed = findSwitch(frame, "com.kelmar.IZOOMsnapshot");
    if (isZoomed)
        VYN_LOGD(LOGIC, "superphoto:_IZOOMsnapshot:%d", *isZoomed);
    else
        VYN_LOGI(LOGIC, "state_izoom_snapshot vendorTAG is null,bining snapshot");
    return isZoomed.value_or(0) != 0;
}

// The library's number for the first master camera that it knows.
int cameraNumber(const CameraCrops& cameras, size_t count) {
    // On MTK the count comes out of the record itself, so the size of the array bounds it as well.
    for (size_t i = 0; i < std::min(count, cameras.cameras.size()); ++i) {
        const CameraCrop& camera = cameras.cameras[i];
        if (camera.isMaster() && camera.cameraId == 0) return 2;
        if (camera.isMaster() && camera.cameraId == 2) return 6;
        if (camera.isMaster() && camera.cameraId == 3) return 4;
        VYN_LOGI(LOGIC, "j: %d, camId: %d, cameraId:id: %d,masterCameraId: %d", static_cast<int>(i), kUnknownCamera,
                 camera.cameraId, camera.masterCameraId);
    }
    return kUnknownCamera;
}

struct SuperResCamera {
    int32_t id = kUnknownCamera;
    bool isZoomed = false;  // the frames come from a part of the sensor

    // When the crops cannot be read, both members keep their defaults: the burst then counts as
    // unzoomed and from an unknown camera.
    explicit SuperResCamera(const FrameTags& frame) {
        const bool isMtk = isMTKPlatform();
        const char* const platform = isMtk ? "MTK" : "QCOM";
        const auto cameras = readCameraCrops(frame.metadata, frame.tags, isMtk ? kZoomParamTag : kOpticalZoomTag);
        if (!cameras) {
            VYN_LOGI(LOGIC, "%s GetMetaData failed", platform);
            return;
        }
        VYN_LOGI(LOGIC, " %s GetMetaData success", platform);
        isZoomed = isMtk ? isZoomedOnMtk(frame) : isZoomedOnQcom(frame);
        // isZoomed is subtracted as 0 or 1 and therefore has to be set first. Camera 0 gives 2, or
        // 1 when zoomed; camera 2 gives 6 or 5; camera 3 gives 4 or 3. MTK says how many entries
        // are filled; elsewhere the first four are looked at.
        id = cameraNumber(*cameras, isMtk ? cameras->inputs : 4) - isZoomed;
        VYN_LOGI(LOGIC, " camId :%d, inSensorZoomEnable:%d ", id, isZoomed);
    }
};

}  // namespace

// What the library gets of one burst.
struct VYNRefFrameSelector::SuperResBurst {
    // Has to be set before takeFaces, which scales and limits the platform's faces by it.
    int width = 0, height = 0;  // of the frames
    SrRect crop{};
    // SrFaces gets a pointer to this array, not a copy. The burst lives in getYuvsrReference and
    // outlasts the call of pCalcReference there.
    SrRect faces[kMostFaces]{};
    int32_t faceCount = 0, faceAngle = 0;
    SrExposure exposure{};

    void takeFaces(const FrameTags& frame, bool isZoomed, float zoom);

private:
    void takeFace(int i, const HalInputFaceROI& found, const SrRect& face);
    void takePlatformFaces(const FrameTags& frame, const HalInputFaceROI& found, bool isZoomed, float zoom);
};

void VYNRefFrameSelector::SuperResBurst::takeFace(int i, const HalInputFaceROI& found, const SrRect& face) {
    faces[i] = face;
    // There is one angle for the whole burst: each face overwrites it, so the last one decides.
    faceAngle = roll2faceOrientation(saturate<int32_t>(found.rollAngles[i]));
    VYN_LOGD(LOGIC, "[face %d], num: %d, left: %d, top: %d, W: %d, H: %d, inputWidth:%d, inputHeight %d", i, faceCount,
             face.left, face.top, face.width, face.height, width, height);
}

// Tries two tags in turn. The rectangles of the first are taken as they stand; the second supplies
// only count and angles, and takePlatformFaces finds the places. faceCount is set before takeFace
// runs, as its log line prints it.
void VYNRefFrameSelector::SuperResBurst::takeFaces(const FrameTags& frame, bool isZoomed, float zoom) {
    HalInputFaceROI found;
    const auto read = [&](const char* name) {
        const size_t bytes = VYNMetadata::getRecord(frame.metadata, frame.tags, name, &found, sizeof(found));
        // Cut while still unsigned: 8 faces become 5, and a count with all bits set also becomes 5
        // instead of turning into -1.
        faceCount = static_cast<int32_t>(std::min<uint32_t>(found.faceCount, kMostFaces));
        return bytes > 0;
    };
    if (read("com.kelmar.vyn.capture.HalInputFaceROI")) {
        for (int i = 0; i < faceCount; ++i) {
            const auto& face = found.resultROI[i].faceRect;
            takeFace(i, found,
                     {static_cast<int32_t>(face.left), static_cast<int32_t>(face.top), static_cast<int32_t>(face.width),
                      static_cast<int32_t>(face.height)});
        }
        return;
    }
    VYN_LOGW(LOGIC, "get new face tag com.kelmar.vyn.capture.HalInputFaceROI fail");
    if (read("com.kelmar.PlatformFaceROIInfoVYN"))
        takePlatformFaces(frame, found, isZoomed, zoom);
    else
        VYN_LOGI(LOGIC, "get face from meta data fail");
}

// This record only counts the faces; the platform's own tag tells where they are on the whole sensor.
void VYNRefFrameSelector::SuperResBurst::takePlatformFaces(const FrameTags& frame, const HalInputFaceROI& found,
                                                           bool isZoomed, float zoom) {
    __tag_rect places[kMostFaces];
    const size_t bytes =
        VYNMetadata::getRecord(frame.metadata, ANDROID_STATISTICS_FACE_RECTANGLES, places, sizeof(places));
    if (bytes == 0) VYN_LOGI(LOGIC, "ANDROID_STATISTICS_FACE_RECTANGLES is null");
    // The array is not initialised, so only rectangles that were really read may count. A record
    // that counts 3 faces beside 2 rectangles leaves 2, and a missing tag leaves none.
    faceCount = std::min(faceCount, static_cast<int32_t>(bytes / sizeof(__tag_rect)));
    // Maps a position on the whole sensor to the frame, which shows the middle 1/zoom of it
    // enlarged to full size. With zoom 2 and size 4000 the margin is 1000, so 1500 becomes (1500 -
    // 1000) * 2 = 1000. Positions before the margin come out negative. Without zoom the position
    // is kept.
    const auto place = [isZoomed, zoom](int32_t at, int size) {
        const float margin = (1 - 1 / zoom) * static_cast<float>(size) * 0.5f;
        return isZoomed ? saturate<int32_t>((static_cast<float>(at) - margin) * zoom) : at;
    };
    // Subtracts in 64 bits, because two saturated ends can lie further apart than 32 bits hold. A
    // face as long as the frame or longer gets one less than its size: 4000 of 4000 becomes 3999.
    const auto length = [](int32_t from, int32_t to, int size) {
        const int64_t length = int64_t{to} - from;
        return static_cast<int32_t>(length >= size ? size - 1 : length);
    };
    for (int i = 0; i < faceCount; ++i) {
        const int32_t left = place(places[i].left, width), top = place(places[i].top, height);
        takeFace(i, found,
                 {std::max(0, left), std::max(0, top), length(left, place(places[i].right, width), width),
                  length(top, place(places[i].bottom, height), height)});
    }
}

// Gathers what the library needs besides the pixels. Directory, camera and faces go to it here,
// through its extensions; crop and exposure stay in the burst and go along with pCalcReference, so
// this must run before that call. The caller has already set the burst's width and height.
void VYNRefFrameSelector::getYuvsrReferenceParams(PictralData* data, SuperResBurst& burst) {
    char directory[64] = "/odm/etc/camera/config/";
    mSRRefOps.pSetExtention(mSRRefOps.reference, kSrDirectory, directory);

    RECT crop;
    getMetaCropRect(data, 0, crop);
    burst.crop = {crop.left, crop.top, crop.width, crop.height};
    VYN_LOGI(LOGIC, " CropRect x,y,width,height: [%d, %d, %d, %d]", crop.left, crop.top, crop.width, crop.height);

    // The first input speaks for the whole burst: camera, faces and gains are read from its
    // metadata, whichever frame is chosen later.
    const FrameTags frame{data->logicMetadata[0], vendorTags(data->pVendorTAG)};
    const SuperResCamera found(frame);
    SrCamera camera{};
    camera.id = found.id;
    mSRRefOps.pSetExtention(mSRRefOps.reference, kSrCamera, &camera);

    const float ratio = VYNJsonParser::getJsonValue("com.kelmar.yuvsr.insensorzoombasicratio", 0.f, "");
    // The default of 0 must not get into the member, because takePlatformFaces divides by it.
    // Without a usable value the ratio already held stays in force, also one set by an earlier
    // burst.
    if (ratio > 0) mInSensorZoomRatio = ratio;
    VYN_LOGI(LOGIC, "%s insensorzoombasicratio = %f", ratio > 0 ? "get" : "current", mInSensorZoomRatio);
    burst.takeFaces(frame, found.isZoomed, mInSensorZoomRatio);
    SrFaces faces{burst.faces, burst.faceCount, burst.faceAngle};
    mSRRefOps.pSetExtentionPtr(mSRRefOps.reference, 1003, 0, 16, 131, &faces, 1, nullptr);

    const auto sensorGain = frame.sensorGain(), ispGain = frame.ispGain();
    if (!sensorGain) VYN_LOGI(LOGIC, "prepareInputInfo  ANDROID_SENSOR_SENSITIVITY null");
    if (!ispGain) VYN_LOGI(LOGIC, "prepareInputInfo ISP digital gain vendorTAG is null, use default value");
    // Gains of 2.0 and 1.5 make ISO 300; if either is missing, the product is 0. drcGain takes the
    // number of faces, so takeFaces must have run before this.
    burst.exposure = {saturate<int32_t>(sensorGain.value_or(0) * ispGain.value_or(0) * 100),
                      frame.drcGain(burst.faceCount)};
    if (!frame.find<float>("com.qti.stats_control.drc_gain"))
        VYN_LOGI(LOGIC, "get 'com.qti.stats_control.drc_gain' vendorTAG is null!");
    VYN_LOGD(LOGIC, "get aDrcGain: %f", burst.exposure.drcGain);
    VYN_LOGD(LOGIC, "get fSensorGain: %f", sensorGain.value_or(0));
    VYN_LOGD(LOGIC, "get fISPGain: %f", ispGain.value_or(0));
    VYN_LOGI(LOGIC, "get ISO: %d", burst.exposure.iso);
}

namespace {

// The quick picture's own. On some phones it must be NV12, though the burst is not.
BufferRef copyForQuickPicture(AHardwareBuffer* frame) {
    VynBufferDesc desc;
    camVynBufferDesc(frame, &desc);
    // The format changes only if all three hold: the frame is NV21, the platform is Qualcomm, and
    // the setting is 1. Otherwise a plain copy is enough.
    if (desc.format != kNv21 || !isQcomPlatform() ||
        VYNJsonParser::getJsonValue<int>("com.kelmar.vyn.params.yuvsr.forceNV12", 0, "") != 1)
        return BufferRef(static_cast<AHardwareBuffer*>(VYNUtils::copyHardwareBuffer(frame, nullptr, false)));
    AHardwareBuffer* made = nullptr;
    if (VYNMemTrace::HardwareBuff::allocate(desc.width, desc.height, kNv12, &made, kImageUsage, __FILE_NAME__,
                                            __LINE__) != 0)
        return nullptr;
    // Takes over the new buffer before the pixels are copied, so a failed copy can simply return
    // null.
    BufferRef copy(made);
    return VYNUtils::copyPixels(frame, made) ? std::move(copy) : nullptr;
}

}  // namespace

// Locks the inputs, packs the usable ones together for the library, and turns its answer back into
// an input index. Returns -1 if the library cannot be opened, no input is usable, or the answer
// names no usable frame. `crop` may be null; it and `out` are filled only for version 2 of the
// quick picture.
int VYNRefFrameSelector::getYuvsrReference(PictralData* data, References& out, rect_info_t* crop) {
    if (!mSRRefOps.open()) return -1;
    const int count = inputCount(*data);
    // The locks keep the plane pointers in `frames` usable until the library is done. A deque
    // leaves its elements where they are while others are added or removed at its end, so no lock
    // is ever moved.
    std::deque<PlaneLock> locks;
    std::vector<SrFrame> frames(count);  // those that can be compared come first, the others stay empty
    std::vector<int> slots;
    for (int i = 0; i < count; ++i) {
        const VYNBufferInfo& info = data->vynInputBuff[i];
        const VynBufferPlanes& image = locks.emplace_back(info.imageBuffer, kLockReadWrite).planes;
        const VynBufferPlane &luma = image.planes[0], &chroma = image.planes[1];
        const bool isP010 = image.format == kP010;
        if (!locks.back() || (image.format != kNv21 && !isP010)) {
            VYN_LOGE(LOGIC, "[%d/%d] frameId: %lld, timestamp: %lld, role: %d, unsupported format: %d", i, count,
                     static_cast<long long>(info.frameId), static_cast<long long>(info.timestamp), info.role,
                     image.format);
            // Dropped only after the log line, since `image` refers into this lock.
            locks.pop_back();
            continue;
        }
        VYN_LOGD(LOGIC, "[%d/%d] frameId: %lld, timestamp: %lld, role: %d, rowStride: %d", i, count,
                 static_cast<long long>(info.frameId), static_cast<long long>(info.timestamp), info.role,
                 luma.rowStride);
        // The next free place is the number of usable inputs so far. If input 1 of three is
        // unusable, inputs 0 and 2 fill frames 0 and 1, and slots becomes {0, 2}.
        SrFrame& frame = frames[slots.size()];
        frame.luma = luma.data;
        frame.chroma = chroma.data;
        frame.chromaPlus1 = chroma.data + 1;
        frame.format = isP010 ? kSrP010 : kSrNv21;
        frame.width = static_cast<int32_t>(image.width);
        frame.height = static_cast<int32_t>(image.height);
        // Counted in samples, not bytes: P010 has two bytes for each, so a row of 8192 bytes has a
        // stride of 4096.
        frame.stride = static_cast<int32_t>(isP010 ? luma.rowStride / 2 : luma.rowStride);
        slots.push_back(i);
    }
    if (slots.empty()) return -1;

    // The first usable frame gives the size for the whole burst; it need not be input 0.
    SuperResBurst burst{.width = frames[0].width, .height = frames[0].height};
    getYuvsrReferenceParams(data, burst);
    // Stays -1, and so means no choice, if the library writes nothing here. Its return value is
    // only logged; the position alone decides.
    int position = -1;
    const int result =
        mSRRefOps.pCalcReference(mSRRefOps.reference, frames.data(), count, &position, &burst.crop, &burst.exposure);
    // The pointers in `frames` must not be used from here on.
    locks.clear();
    // A position past the usable frames would name one of the empty ones. With slots {0, 2},
    // position 1 means input 2, while position 2 counts as no choice.
    const bool isChosen = position >= 0 && position < static_cast<int>(slots.size());
    const int index = isChosen ? slots[position] : -1;
    // Set for a failed choice too, as -1, but not on the early returns above.
    data->pParamsHolder->set("sr_ref_frame_index", index);
    VYN_LOGI(LOGIC, "ret: %d,baseIdx: %d timestamp: %lld", result, index,
             static_cast<long long>(isChosen ? data->vynInputBuff[index].timestamp : 0));
    if (!isChosen || data->param("quick_jpeg_version", 1) != 2) return index;

    RECT shown;
    // Turns width and height into right and bottom: left 100 with width 400 gives right 500. If
    // the region cannot be read, the caller's rectangle stays as it was.
    if (getMetaCropRect(data, index, shown) == 0 && crop)
        static_cast<__tag_rect&>(*crop) = {shown.left, shown.top, shown.left + shown.width, shown.top + shown.height};
    out.add(*data, index, copyForQuickPicture(data->vynInputBuff[index].imageBuffer));
    return index;
}

}  // namespace android
