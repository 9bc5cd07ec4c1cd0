// What the quick picture of a turbo-fusion burst is made of: the base frame, and beside it a darker one where the scene
// needs it.

#include "reference/select/TurboSelection.h"

#include "base/VYNJsonParser.h"
#include "base/VYNPlatform.h"
#include "image/CropTags.h"
#include "model/CameraMap.h"
#include "model/InputSlots.h"
#include "reference/process/VYNRefFrameProcessor.h"
#include "reference/select/BurstNumbers.h"
#include "reference/select/CoupleHdr.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNCropUtils.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VYNMetadata.h>

#include <algorithm>
#include <numeric>
#include <utility>

namespace android {
namespace {

using Selection = VYNRefFrameSelector::TurboSelection;

// Length of the EV and gain lists read below. Inputs beyond it have no recorded EV and are treated
// as EV 0.
constexpr int kRecorded = Selection::kRecorded;

// The quick picture is made of the camera's own unless that one's colours are wrong: then it needs the base frame.
void addWhenOutOfRange(PictralData& data, int base, VYNRefFrameSelector::References& out, rect_info_t* refRect) {
    // The flag and the crop are both taken from the last input's metadata, while the image added
    // at the end is that of the base frame.
    const int last = inputCount(data) - 1;
    const VYNVendorTagMap& tags = vendorTags(data.pVendorTAG);
    if (VYNMetadata::getValue(data.logicMetadata[last], tags, "com.kelmar.snapshot.outputshift.outofrange", 0) == 0)
        return;
    VYN_LOG_AS(INFO, HW_JPEG, "turboFusionReferenceR2Y", "outputshift out of range, need do r2y for quick");
    constexpr size_t kTagBytes = 64;
    struct {
        RECT user, withoutMargin;
    } crops;
    void* tag = nullptr;
    size_t bytes = 0;
    VYNMetadata::getMetadata(data.logicMetadata[last], tags, kCropRegionsTag, &tag, &bytes);
    // The tag must have exactly the expected length before its leading two rectangles are copied
    // into crops. Otherwise nothing is added, and out stays as it was.
    if (!tag || bytes != kTagBytes) return;
    VYNMetadata::getRecord(data.logicMetadata[last], tags, kCropRegionsTag, &crops, sizeof(crops));
    const auto& [user, shown] = crops;
    VYN_LOG_AS(DEBUG, LOGIC, "turboFusionReferenceR2Y",
               "get com.qti.cropregions.userCropRegion (%d, %d, %u, %u), dzWindowNoMargin (%d, %d, %u, %u)", user.left,
               user.top, user.width, user.height, shown.left, shown.top, shown.width, shown.height);
    // The tag stores width and height, the result stores edges: left 100 and width 400 become
    // right 500. Callers may pass null when they don't need the rectangle.
    if (refRect)
        static_cast<__tag_rect&>(*refRect) = {shown.left, shown.top, shown.left + shown.width,
                                              shown.top + shown.height};
    out.add(data, base, VYNRefFrameSelector::References::imageOf(data, base));
}

// Inputs of the library, by the exposure that it got.
class DarkerFrame {
public:
    // Takes the base frame as a slot and translates it to an input number, keeping both: EVs and
    // gains go by input, buffers and metadata by slot. evs is kept as a pointer, so the array must
    // outlive this object.
    DarkerFrame(PictralData& data, int base, const int32_t* evs)
        : mData(data), mBase(Selection::inputOf(data, base)), mSlot(base), mEvs(evs) {}

    // Returns an input number, or -1 for no second frame. Paired captures have the partner right
    // after an even base, so base 2 of 6 masters gives 3. An odd base, or one that is the last
    // master, is decided by the scene instead.
    int find() const {
        const int featureType = mData.param("capture_feature_type", 0);
        const bool isPaired = featureType == FEATURE_TYPE_TR2D || featureType == FEATURE_TYPE_TRIZ2D ||
                              featureType == FEATURE_TYPE_TRIZ2DQBC || featureType == FEATURE_TYPE_TRFB2D;
        if (featureType == FEATURE_TYPE_TRFB2D && mData.vynInputBuff[mSlot].sensorMode == kFullSizeMosaic)
            return mBase - 1;
        return isPaired && mBase % 2 == 0 && mBase < mMasters - 1 ? mBase + 1 : findByScene();
    }

private:
    // Checks the cases from the most specific to the most general; the order matters because a
    // front HDR scene with a dark face also fulfils the last condition. With EVs 0, 0, -12, -24
    // that first case returns input 2, the last one input 3.
    int findByScene() const {
        VYN_LOG_AS(INFO, LOGIC, "turboFusionNeedChdrDecision", "fAdrcGain: %s", mData.param("thdr_adrc_gain").c_str());
        const CoupleHdrScene scene(mData, mSlot);
        const int nightScene = mData.param("super_night_scene", 0);
        const bool isNight = nightScene == 2 || nightScene == 3, isUsual = ev(mBase) == 0;
        const bool isFrontHdr = mData.capMode == CAP_MODE_FRONT_COMMON && scene.isHdr && isUsual;
        const bool isBasePsl = isPslFrame(&mData, mData.logicMetadata[mSlot]);
        VYN_LOG_AS(INFO, LOGIC, "turboFusionNeedChdrDecision", "isFrontHDRZSL: %d, isBackLightScene: %d, isBasePsl: %d",
                   isFrontHdr, scene.isFaceDark, isBasePsl);
        // A dark face gets the first input with a negative EV, searched from the front.
        if (isFrontHdr && scene.isFaceDark) {
            for (int i = 0; i < mMasters; ++i)
                if (ev(i) < 0) return i;
            return -1;
        }
        if (isBasePsl && VYNJsonParser::getJsonValue("com.kelmar.vyn.quick.psl0.chdr.enable", false, "") &&
            std::accumulate(mEvs, mEvs + kRecorded, 0) == 0)
            return lastBrightened();
        // Without front HDR, a second frame needs a base at EV 0 and either a night scene or a
        // base that is the last master.
        if (!(isFrontHdr || (isUsual && (isNight || mBase == mMasters - 1)))) return -1;
        // Searches from the end, and runs down to -1 when no input has a negative EV.
        int i = mMasters - 1;
        while (i >= 0 && ev(i) >= 0) --i;
        return i;
    }
    // Before the base frame, and taken after the shot.
    int lastBrightened() const {
        float gains[kRecorded]{};
        mData.pParamsHolder->getArray("thdr_adrc_gain", gains, kRecorded);
        // Starts just before the base and inside the recorded gains: base 3 looks at inputs 2, 1
        // and 0. Base 0 starts at -1 and finds nothing.
        int i = std::min(mBase, kRecorded) - 1;
        while (i >= 0 && (gains[i] <= 1 || isPslFrame(&mData, mData.logicMetadata[Selection::slotOf(mData, i)]))) --i;
        return i;
    }
    // Inputs outside the list count as EV 0, so the searches above do not take them for darker
    // ones.
    int ev(int i) const { return i >= 0 && i < kRecorded ? mEvs[i] : 0; }

    // Must stay the first member: mMasters is initialised from it, and members are initialised in
    // the order of declaration.
    PictralData& mData;
    const int mBase, mSlot;
    const int32_t* const mEvs;
    const int mMasters = VYNRefFrameSelector::checkMasterNum(&mData);
};

}  // namespace

// Fills out with the base frame and possibly a darker one. Quick version 2 builds both here; other
// versions go through addWhenOutOfRange. The base is added first, and quick_jpeg_need_chdr is set
// after the second image is really there, so the flag stands for two entries. A missing base image
// ends the method with out unchanged.
void Selection::turboFusionReferenceR2Y(PictralData& data, int base, BufferRef image, References& out,
                                        rect_info_t* refRect, __tag_rect* crop) {
    VYN_LOGI(LOGIC, "baseIdx: %d, refBuffer: %p", base, static_cast<void*>(image.get()));
    if (data.param("quick_jpeg_version", 1) != 2) return addWhenOutOfRange(data, base, out, refRect);

    VYNCropUtils::updateTurboHdrCropRegion(&data, crop, -1, -1);
    // Copied after updateTurboHdrCropRegion has been given data, so that the published edges are
    // those valid after that call.
    const int32_t edges[] = {data.cropRect.left, data.cropRect.top, data.cropRect.right, data.cropRect.bottom};
    data.pParamsHolder->setArray("ref_frame_origin_crop_info", edges, 4);
    int32_t evs[kRecorded]{};
    data.pParamsHolder->getArray("thdr_ev_list", evs, kRecorded);
    // The EV list is ordered by input, but frames arrive here by slot, hence the translation.
    // Inputs outside the list get EV 0.
    const auto add = [&](int slot, BufferRef source) {
        const int input = inputOf(data, slot);
        out.add(data, slot, std::move(source)).evValue = input >= 0 && input < kRecorded ? evs[input] : 0;
    };
    // The callback passes no image, so it is fetched here. This call may settle the source for the
    // capture, and the darker frame below then follows the same choice.
    if (!image) image = getImageBuffer(&data, data.vynInputBuff[base], base);
    if (!image) return;
    add(base, std::move(image));
    // Has to happen before the darker frame is added, because back() must still be the base
    // frame's metadata.
    if (data.vynInputBuff[base].sensorMode == kFullSizeMosaic) {
        constexpr int32_t kBinned = 1;
        if (isQcomPlatform() &&
            VYNMetadata::setMetadata(static_cast<camera_metadata*>(out.logicMetadata.back()),
                                     vendorTags(data.pVendorTAG), "com.qti.sensorbps.mode_index", &kBinned, 1) == 0)
            VYN_LOGI(LOGIC, "set com.qti.sensorbps.mode_index success");
        data.pParamsHolder->set("raw_remosaic_done", true);
    }

    // The answer is a slot, not an input number, and can be used directly as an index into the
    // burst.
    const int darker = turboFusionNeedChdrDecision(data, base, evs);
    if (darker < 0) return;
    BufferRef second = getImageBuffer(&data, data.vynInputBuff[darker], darker);
    VYN_LOGI(LOGIC, "select sub baseIdx: %d, imageBuffer: %p", darker, static_cast<void*>(second.get()));
    // Without the second image the quick picture is made of the base frame alone.
    if (!second) return;
    add(darker, std::move(second));
    data.pParamsHolder->set("quick_jpeg_need_chdr", true);
}

// Rules out a second frame for bursts and where the configuration does not support it. Otherwise
// DarkerFrame's input number is turned into a slot for the caller.
int Selection::turboFusionNeedChdrDecision(PictralData& data, int base, const int32_t* evs) {
    if (!VYNJsonParser::getJsonValue("com.kelmar.vyn.quick.bitmap.chdr.support", false, "") ||
        data.param("burst_capture_type", -1) == kBurst)
        return -1;
    return slotOf(data, DarkerFrame(data, base, evs).find());
}

// Not when only the index counts, nor for a capture that ends here.
bool Selection::isQuickPictureWanted(const PictralData& data) {
    return data.param("quick_jpeg", false) && !data.param("need_clear_pipeline", false);
}

// Publishes the base frame as a slot and a time. The sensor timestamp is preferred, the same tag
// that takePreviewFrame looks up by, and the image's own timestamp replaces it when missing.
void Selection::publishBase(PictralData& data, int base) {
    const int64_t ofImage = data.vynInputBuff[base].timestamp;
    const int64_t ofSensor = VYNMetadata::getValue(data.logicMetadata[base], vendorTags(data.pVendorTAG),
                                                   "com.kelmar.sensor.timestamp", ofImage);
    data.pParamsHolder->set("ref_frame_timestamp", ofSensor);
    data.pParamsHolder->set("ref_frame_index", base);
    VYN_LOGI(BLOCK, "baseIdx: %d, image timestamp: %lld, sensor timestamp: %lld, data: %p", base,
             static_cast<long long>(ofImage), static_cast<long long>(ofSensor), static_cast<void*>(&data));
}

// The library may know the base frame long before it is done, and the quick picture need not wait.
long Selection::thdrGrfCallback(long progress, long status, void* user) {
    // The one status that is acted on; progress is then read as the number of the chosen input.
    // Other calls return 0 at once.
    constexpr long kFound = 1001;
    VYN_LOGI(LOGIC, "THDR GRF callback lProgress: %ld, lStatus: %ld", progress, status);
    auto* const data = static_cast<PictralData*>(user);
    // The range is checked while progress is still a long, before the cast to int could cut it
    // off.
    if (status != kFound || !data || progress < 0 || progress >= kMaxInputFrames) return 0;
    const int base = slotOf(*data, static_cast<int>(progress));
    if (base < 0) return 0;
    // Done before the checks below, so the base frame is published even if no quick picture is
    // made from here.
    publishBase(*data, base);
    // The processor travels through the parameters as an integer, with 0 for none. It has to stay
    // alive for as long as the library may call back.
    auto* const processor =
        reinterpret_cast<VYNRefFrameProcessor*>(data->param<int64_t>("reference_frame_processor_ptr", 0));
    if (!processor || !isQuickPictureWanted(*data)) return 0;
    std::vector<VYNBufferInfo> buffers;
    std::vector<void*> logicMetadata, physicMetadata;
    // out writes into these three local vectors, which process() then reads. They end with this
    // call.
    References out{buffers, logicMetadata, physicMetadata};
    rect_info_t refRect;
    turboFusionReferenceR2Y(*data, base, nullptr, out, &refRect, nullptr);
    // Called even if nothing was added, as with quick versions other than 2 when the output shift
    // is in range. The processor then gets empty vectors.
    processor->process(data, buffers, logicMetadata, physicMetadata, &refRect);
    return 0;
}

}  // namespace android
