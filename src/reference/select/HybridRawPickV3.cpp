// The frames of a hybrid-raw burst, compared by the library made for them.

#include "reference/select/HybridRawSelection.h"

#include "base/VYNJsonParser.h"
#include "base/VYNText.h"
#include "image/CropTags.h"
#include "model/CameraMap.h"
#include "model/InputSlots.h"
#include "model/PixelFormats.h"
#include "reference/select/BurstNumbers.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMetadata.h>

#include <vndk/hardware_buffer.h>

#include <algorithm>

namespace android {
namespace {

using Selection = VYNRefFrameSelector::HybridRawSelection;

// Twenty entries of evList go into hr_ev_list whatever the input count is, so the array must hold
// at least that many. Entries past the last input are published as they stand.
constexpr int kPublishedEvs = 20;
// kNoFormat is a marker of this code only; prepareImage returns before it could reach the image
// handed to the library.
constexpr int32_t kNoFormat = -1, kPackedRaw = 41;

// The library's own numbers of image formats; it needs none for samples in words.
int32_t formatCode(uint32_t format) {
    // This test stands before the switch, so a format it accepts gets 9 even if a case below would
    // match as well.
    if (is10Bit(format)) return 9;
    switch (format) {
        case kNv21:
            return 5;
        case kNv12:
            return 6;
        case kRaw10:
            return kPackedRaw;
        case kRaw16:
        case kY8:
        case kY16:
            // Zero is a valid answer here, with one plane to describe, and must not be taken for a
            // failure.
            return 0;
        default:
            return kNoFormat;
    }
}

// What the library cut off each edge, within the image.
struct Margins {
    // Each margin is limited on its own, so two opposite ones together can still exceed the image.
    // borderOf turns that into an empty rectangle.
    int32_t left, top, right, bottom;

    Margins(const uint32_t (&offset)[4], int32_t width, int32_t height)
        : left(within(offset[0], width)),
          top(within(offset[1], height)),
          right(within(offset[2], width)),
          bottom(within(offset[3], height)) {}

private:
    // The comparison is made unsigned, before the cast. An offset of 0xFFFFFFFF in an image 4000
    // wide becomes 4000; cast first, it would be -1 and win the minimum. The size must not be
    // negative.
    static int32_t within(uint32_t offset, int32_t size) {
        return static_cast<int32_t>(std::min(offset, static_cast<uint32_t>(size)));
    }
};

// Turns margins into a rectangle of edges: right and bottom are coordinates, not sizes, while
// shown carries a width and a height.
RectBase borderOf(const Margins& cut, const RECT& shown, VYNCapMode mode, int32_t width, int32_t height) {
    // Crossed edges collapse to zero size instead of wrapping when subtracted as unsigned. With a
    // width of 100 and 60 cut on both sides, left is 60 and right would be 40, so right becomes
    // 60. Left and top are at least a margin, hence not negative when cast.
    const auto edges = [](int32_t left, int32_t top, int32_t right, int32_t bottom) {
        return RectBase{static_cast<uint32_t>(left), static_cast<uint32_t>(top),
                        static_cast<uint32_t>(std::max(right, left)), static_cast<uint32_t>(std::max(bottom, top))};
    };
    // The common mode keeps what is both shown and uncut. In an image 4000 wide, shown from 100
    // with width 3800 and cut by 120 and 50, the result runs from 120 to min(3900, 3950) = 3900.
    if (mode == CAP_MODE_COMMON)
        return edges(std::max(shown.left, cut.left), std::max(shown.top, cut.top),
                     std::min(shown.left + shown.width, width - cut.right),
                     std::min(shown.top + shown.height, height - cut.bottom));
    // The other modes take the larger margin for both sides of an axis, which keeps the crop
    // centred: cuts of 16 and 40 in 4000 give 40 to 3960.
    const int32_t x = std::max(cut.left, cut.right), y = std::max(cut.top, cut.bottom);
    // A portrait ignores small cuts and keeps the whole image, but only if both axes are below the
    // limit. For a width of 4000 the limit is 40 + 20 = 60, so 59 is ignored and 60 is not.
    if (mode == CAP_MODE_PORTRAIT && x < width / 100 + 20 && y < height / 100 + 20) return edges(0, 0, width, height);
    return edges(x, y, width - x, height - y);
}

// Copies a tag with its full count of values. If the source lacks it, the destination keeps
// whatever it had.
void copyTag(camera_metadata* to, const camera_metadata* from, const VYNVendorTagMap& tags, const char* name) {
    void* values = nullptr;
    size_t count = 0;
    if (VYNMetadata::getMetadata(from, tags, name, &values, &count) == 0 && values)
        VYNMetadata::setMetadata(to, tags, name, values, static_cast<int>(count));
}

}  // namespace

// Describes locked planes in the library's own layout. The image only borrows the pixel pointers,
// so the lock has to last until the library has answered.
int Selection::prepareImage(const VynBufferPlanes* planes, HrImageRef* image) {
    if (!planes || !image) {
        VYN_LOGE(LOGIC, "bufferPlanes %p image %p", static_cast<const void*>(planes), static_cast<void*>(image));
        return -1;
    }
    image->width = planes->width;
    image->height = planes->height;
    image->planeCount = planes->planeCount;
    image->pixels = planes->width * planes->height;
    image->one = 1;
    const int32_t code = formatCode(planes->format);
    if (code == kNoFormat) {
        VYN_LOGE(LOGIC, "err: the format bufferPlanes->format %d not find", planes->format);
        return 0;
    }
    image->format = static_cast<uint32_t>(code);
    // The raw and grey formats have a single plane; the others have luma followed by chroma.
    const int described = code == 0 || code == kPackedRaw ? 1 : 2;
    for (int i = 0; i < described; ++i) {
        const VynBufferPlane& plane = planes->planes[i];
        const uint32_t size = plane.rowStride * plane.scanline;
        // The shift halves the height for the second plane, 3000 rows becoming 1500. The width
        // stays, since the two chroma samples are interleaved in one row.
        image->plane[i] = {planes->width, planes->height >> i, plane.rowStride, plane.scanline, size, 0, plane.data};
        // The size is added to what is there, so the image must come in fresh; the burst loop
        // passes one it has just appended.
        image->bytes += size;
    }
    return 0;
}

// Fills in one buffer entry for the library. A null buffer leaves the entry untouched.
int Selection::hybridrawGetHardwareBufferInfo(void* hardwareBuffer, HrBufferInfo& info) {
    if (!hardwareBuffer) {
        VYN_LOGE(LOGIC, "hardwareBuffer:%p is nullptr", hardwareBuffer);
        return -1;
    }
    auto* const buffer = static_cast<AHardwareBuffer*>(hardwareBuffer);
    info.buffer = hardwareBuffer;
    // The native handle still belongs to the buffer and is valid only as long as the buffer lives;
    // it must not be closed here.
    info.nativeHandle = AHardwareBuffer_getNativeHandle(buffer);
    info.fd = camVynBufferGetFd(buffer);
    VYN_LOGI(LOGIC, "hardwareBuffer:%p, nativeHandle:%p, fd:%d", hardwareBuffer, info.nativeHandle, info.fd);
    return 0;
}

// Gathers the master frames into parallel lists, asks the library once for the whole burst and
// stores its findings in params and rects. The result is an input slot, or -1 if the library
// cannot be used, which choose() later turns into slot 0.
int Selection::getHRRefPickFrameV3() {
    HybridRawLibrary& library = selector.mHRPickFrameOps;
    if (!library.pCreateHybridRawPickFrame) {
        VYN_LOGE(LOGIC, "pParams :%p, mHRPickFrameOps.pCreateHybridRawPickFrame: %p", static_cast<void*>(&data),
                 reinterpret_cast<void*>(library.pCreateHybridRawPickFrame));
        return -1;
    }
    if (library.init() != 0) {  // the first capture may come before the manager's worker has done it
        VYN_LOGE(LOGIC, "isInit :%d pPickFrameHandle:%p", library.isInit, static_cast<void*>(library.pPickFrameHandle));
        return -1;
    }
    setSensitivityBoost(&data);
    // The default of -1 tells a missing setting from one that is 0. Both end up as 0 in params, so
    // later readers see no negative value.
    const int cropSetting = VYNJsonParser::getJsonValue("com.kelmar.get.crop.from.HR.reference.lib", -1, "");
    if (cropSetting == -1) VYN_LOGE(LOGIC, "get com.kelmar.get.crop.from.HR.reference.lib fail");
    const int isCropWanted = std::max(cropSetting, 0);
    params.set("is_get_crop_from_hr_ref_lib", isCropWanted);
    tellsTuningOfLastFrame = true;
    entryName = "pClarityEvaluateRawPickFrameV3";
    prepareBurst({FEATURE_TYPE_HR2EXP, FEATURE_TYPE_HRIZM2D, FEATURE_TYPE_HR2EXPRE, FEATURE_TYPE_HRIZM2D_QBC});
    VYN_LOGE(LOGIC, "getHRRefPickFrameV3 masterNum:%d", masterNum);
    const PictureSize output = outputSize();
    // The exposures must be final before the loop, which passes evList into each frame's record.
    prepareEvs();

    // The input holds plain pointers to these records, so they have to outlive the call to the
    // library.
    std::vector<Record<HybridRawMetadataV3>> records;
    std::vector<HrImageRef> images;
    const auto input = std::make_unique<HrPickInputV3>();
    for (int i = 0; i < inputCount(data); ++i) {
        // Skipped frames make slots and list positions differ: if slot 1 is skipped, slot 2 has
        // position 1.
        if (!isMaster(i)) {
            VYN_LOGE(LOGIC, "i:%d, role:%d masterRole:%d", i, data.vynInputBuff[i].role, params.get("master_role", 0));
            continue;
        }
        const VynBufferPlanes* const planes = lock(i, false);
        if (!planes) continue;
        // Taken before anything is appended, so that the image, buffer, metadata and crop of one
        // frame share the index k.
        const size_t k = records.size();
        prepareImage(planes, &images.emplace_back());
        hybridrawGetHardwareBufferInfo(data.vynInputBuff[i].imageBuffer, input->buffers[k]);
        VYN_LOGI(LOGIC, "in frame [%d]: width: %d, height: %d, ptr:%p hwptr:%p nativeHandle:%p", i, planes->width,
                 planes->height, static_cast<void*>(planes->planes[0].data), input->buffers[k].buffer,
                 input->buffers[k].nativeHandle);
        HybridRawMetadataV3* const record = records.emplace_back(makeRecord<HybridRawMetadataV3>()).get();
        if (!record) {
            VYN_LOGE(LOGIC, "index:%d meta data is nullptr!", i);
            // Without its record a frame cannot be compared, so the whole comparison is given up
            // and the base that came with the capture is settled with empty findings.
            settle(data.metaIndex, depthFrameOf(data.metaIndex), {});
            return data.metaIndex;
        }
        input->metadata[k] = record;
        prepareHrPickFrameInputParamsV3(i, *record, evList, input->shutterTimestamp);
        // The crop is kept in a member because quickCropOf reads it again after this method has
        // returned.
        getMetaCropRectPickFrameV3(i, rects.emplace_back(), record->frame);
        const HybridRawFrame& frame = record->frame;
        VYN_LOGI(LOGIC,
                 "index:%d ev:%d sensorMode:%d cameraMode:%d, sensorGain:%f, shutter:%f, adrgrain:%f face num:%d "
                 "inputMode:%d shutterTimestamp:%llu",
                 i, frame.ev, frame.sensorMode, frame.cameraMode, frame.sensorGain, frame.shutterMs, frame.drcGain,
                 frame.faceCount, frame.inputMode, static_cast<unsigned long long>(input->shutterTimestamp));
    }

    HrPickOutput found{};
    // A base alone does not show that the library ran. Only the callback sets this flag, and the
    // crop and findings below depend on it.
    bool isAsked = false;
    const int base = ask(
        [&](HrPickOutput& answer) {
            isAsked = true;
            input->count = static_cast<uint32_t>(images.size());
            // The first frame's size stands for the whole burst, so at least one image must have
            // been prepared.
            input->width = images.front().width;
            input->height = images.front().height;
            input->aiScene = aiScene();
            input->thermalLevel = params.get("capture_thermal_level", -1);
            VYN_LOGI(LOGIC, "getHRRefPickFrameV3, thermal level:%d", input->thermalLevel);
            // The list points into the vector. It is built only after the loop, as a growing
            // vector would move its elements.
            HrImageList list{images.data(), input->count};
            return library.pPickFrameHandle->pick(&list, nullptr, input.get(), &answer);
        },
        found);
    if (isAsked && base >= 0) {
        // The base is a slot, but records and rects go by position among the kept frames: with
        // slots {0, 2}, base 2 is found at position 1.
        const auto position = std::find(slots.begin(), slots.end(), base) - slots.begin();
        params.set("hybridraw_preprocess_sensorgain", records[position]->frame.sensorGain);
        // The crop is passed by reference, so an adjustment made to it also reaches the quick
        // picture.
        if (isCropWanted != 0) takeCrop(found, rects[position], output, {input->width, input->height});
        publishFindings(found);
    }

    int depthFrame = depthFrameOf(base);
    const auto position = std::find(slots.begin(), slots.end(), depthFrame) - slots.begin();
    // A depth frame that is not among the slots gives a position past their end; the size test
    // stops it before records is read.
    const bool isCropped =
        position < static_cast<int>(records.size()) && records[position]->frame.cameraMode != kFrontCamera;
    // The library's own choice replaces the depth frame only outside portrait mode, for a kept
    // frame not from the front camera, and when it maps to a real slot.
    if (data.capMode != CAP_MODE_PORTRAIT && isCropped && slotOf(found.ev12Base) >= 0)
        depthFrame = slotOf(found.ev12Base);
    settle(base, depthFrame, found);
    return base;
}

// The size asked for in params wins over that of the first input. For the one feature type with
// its own preferred size, that size is written back, so that later readers of crop_width and
// crop_height agree with the value returned.
PictureSize Selection::outputSize() {
    const VynBufferDesc image = inputDesc(data, 0);
    PictureSize size{params.get("crop_width", image.width), params.get("crop_height", image.height)};
    if (featureType == FEATURE_TYPE_HR2EXPRE && params.get("full_bining_qbc_open", false)) {
        size = {params.get("pref_output_width", size.width), params.get("pref_output_height", size.height)};
        params.set("crop_width", size.width);
        params.set("crop_height", size.height);
    }
    VYN_LOGI(LOGIC, "getHRRefPickFrameV3 outputWidth:%d outputHeight:%d", size.width, size.height);
    return size;
}

// In a burst of pairs only a frame without a partner has an exposure of its own.
void Selection::prepareEvs() {
    constexpr int kBrackets[] = {28, 38};
    for (int i = 0; i < inputCount(data); ++i) VYN_LOGI(LOGIC, "evlist from app[%d]: %d", i, evList[i]);
    const int bracketMode = params.get("decision_bracket_mode", 0);
    // The two bracket modes keep the exposures the app sent.
    if (isRematchWanted() && bracketMode != kBrackets[0] && bracketMode != kBrackets[1])
        rematchFrameEV(&data, evList, 0);
    if (isHR2Dol) {
        // Frames behind the masters keep their values.
        const int count = std::min(masterNum, inputCount(data));
        const int32_t* const darker = std::find_if(evList, evList + count, [](int32_t ev) { return ev < 0; });
        // Read before the loop, which overwrites the list it comes from. Without a negative entry
        // it is 0, and so is the whole result.
        const int32_t darkerEv = darker < evList + count ? *darker : 0;
        if (darkerEv < 0) VYN_LOGI(LOGIC, "current capture psl ev-- val:%d", darkerEv);
        const VYNBufferInfo* const frames = data.vynInputBuff;
        for (int i = 0; i < count; ++i) {
            // Partners are recognised by an equal frameId in a neighbouring slot. Ids 7, 7, 8, 8,
            // 9 with exposures 0, -12, 0, 0, 0 become 0, 0, 0, 0, -12, unless the last frame is a
            // full-size mosaic, which gets 0 too.
            const bool isPaired = (i > 0 && frames[i - 1].frameId == frames[i].frameId) ||
                                  (i + 1 < count && frames[i + 1].frameId == frames[i].frameId);
            evList[i] = isPaired || frames[i].sensorMode == kFullSizeMosaic ? 0 : darkerEv;
        }
    }
    params.setArray("hr_ev_list", evList, kPublishedEvs);
    for (int i = 0; i < inputCount(data); ++i)
        VYN_LOGI(LOGIC, "decision evlist during refframe select[%d]: %d", i, evList[i]);
}

// Where the frames overlap.
void Selection::takeCrop(const HrPickOutput& found, RECT& shown, const PictureSize& output, const PictureSize& image) {
    int32_t offsets[4];
    std::copy(found.cropOffset, found.cropOffset + 4, offsets);
    // Published as the library gave them, before they are limited to the image.
    params.setArray("original_ref_lib_offset", offsets, 4);
    VYN_LOGI(LOGIC, "ref lib output crop rect:%u %u %u %u", found.cropOffset[0], found.cropOffset[1],
             found.cropOffset[2], found.cropOffset[3]);
    VYN_LOGI(LOGIC, "buffer plane size[%u %u]", image.width, image.height);
    const auto width = static_cast<int32_t>(image.width), height = static_cast<int32_t>(image.height);
    RectBase crop = borderOf(Margins(found.cropOffset, width, height), shown, data.capMode, width, height);
    // This step works on both rectangles, so the region is stored only after it.
    hybridrawAdjustCrop(crop, shown, output, image);
    params.set("is_ref_frame_align_failed", found.alignFailed);
    VYN_LOGI(LOGIC,
             "after adjust crop info [left, top, width, height]: [%d, %d, %d, %d], output crop info [left, top, right, "
             "bottom]: [%d, %d, %d, %d], isPicFrameAlignFailed:%d, picture:%s",
             shown.left, shown.top, shown.width, shown.height, crop.left, crop.top, crop.right, crop.bottom,
             found.alignFailed, params.get("picture_title").c_str());
    updateHRRefCropRegion(crop);
}

// Reached only after the library has answered; otherwise these params keep their earlier values.
void Selection::publishFindings(const HrPickOutput& found) {
    params.set("hybridraw_gyro_drop_ev0", found.gyroDropEv0);
    params.set("hybridraw_ref_ev0_sbaseId", found.ev0BaseDeflicker);
    params.set("hybridraw_ref_burst_motion_type", found.burstMotionType);
    params.set("hybridraw_ref_motion_type_model", found.motionModel);
}

// The camera tells some tuning of the picture with the last frame only. A second camera's frames stand behind that one
// while a capture is stored, most of them empty.
void Selection::lastFrameMetaCopyToBaseFrame(int baseIndex) {
    // Walks back over the second camera's frames: with five masters and three others, it goes from
    // 7 to 4. It stops at slot 0 at the latest.
    int last = inputCount(data) - 1;
    while (last > 0 && !isMaster(last)) --last;
    const camera_metadata* const from = data.logicMetadata[last];
    camera_metadata* const to = data.logicMetadata[baseIndex];
    VYN_LOGI(LOGIC, " lastidx:%d  baseIdx: %d", last, baseIndex);
    if (!from || !to) {
        VYN_LOGE(LOGIC, " pLastMetadata:%p  pBaseMetadata: %p return", static_cast<const void*>(from),
                 static_cast<void*>(to));
        return;
    }
    // The pointers are compared, not the slots, so this also covers two slots that share one
    // metadata block.
    if (from == to) return;
    const VYNVendorTagMap& tags = vendorTags(data.pVendorTAG);
    constexpr char kLocalGain[] = "com.kelmar.local.gain.to.lsc";
    constexpr int32_t kIsOwn = 2;
    copyTag(to, from, tags, "com.kelmar.custom.awb.burial.info");
    // This must be asked before the gain is copied: a 2 brought over from the last frame would
    // look like the base's own and the debug tag would be left out. The burial info above is
    // copied in either case.
    if (VYNMetadata::getValue(to, tags, kLocalGain, 0) == kIsOwn) return;
    copyTag(to, from, tags, kLocalGain);
    copyTag(to, from, tags, "com.kelmar.localAWB.debug");
}

}  // namespace android
