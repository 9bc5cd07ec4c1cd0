// The base frame of a hybrid-raw burst, and what the quick picture is made of.

#include "reference/select/HybridRawSelection.h"

#include "base/AutoTimeCalculater.h"
#include "base/VYNJsonParser.h"
#include "base/VYNPlatform.h"
#include "base/VYNProperties.h"
#include "base/VYNText.h"
#include "image/CropTags.h"
#include "model/CameraMap.h"
#include "model/InputSlots.h"
#include "model/PixelFormats.h"
#include "reference/select/BurstNumbers.h"
#include "reference/select/CoupleHdr.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNCropUtils.h>
#include <pictral/VYNFormatConverter.h>
#include <pictral/VYNMemTrace.h>

#include <algorithm>
#include <utility>

namespace android {
namespace {

using Selection = VYNRefFrameSelector::HybridRawSelection;

// The first flag is set only when the base frame itself was binned for the quick picture; the
// second also when just the darker frame was.
constexpr char kRawIsBinned[] = "raw_remosaic_done", kQuickIsBinned[] = "is_quad_to_binning_done";

// Left and top are rounded down to a multiple of 4, width and height are not. With a factor of 2,
// left 101 becomes 202 and then 200, while width 1001 becomes 2002.
void scale(RECT& rect, float factor) {
    rect = {saturate<int32_t>(static_cast<float>(rect.left) * factor) & ~3,
            saturate<int32_t>(static_cast<float>(rect.top) * factor) & ~3,
            saturate<int32_t>(static_cast<float>(rect.width) * factor),
            saturate<int32_t>(static_cast<float>(rect.height) * factor)};
}

void dump(PictralData& data, const BufferRef& image, int index) {
    // The dump wants the address of a pointer, so a local copy is passed and the reference keeps
    // its buffer.
    void* buffer = image.get();
    VYNCropUtils::dumpQuickJpegRefFrame(&data, &buffer, index, "before_b2y");
}

}  // namespace

// The selection object lives for this one call and works on the caller's data, so its slots, crops
// and locks do not carry over to the next capture. What has to last goes into the selector, params
// or out.
int VYNRefFrameSelector::getHybridRawReference(PictralData* data, References& out, rect_info_t* crop) {
    const AutoTimeCalculater timer("VYNRefFrameSelector::getHybridRawReference", 0, 0);
    return HybridRawSelection{*this, *data, out, crop}.choose();
}

int Selection::choose() {
    const ClarityLibrary& clarity = selector.mZAROps;
    const HybridRawLibrary& hybridRaw = selector.mHRPickFrameOps;
    // Either of the two entry points is enough, as the choice below falls back from one to the
    // other.
    const bool isClarityUsable =
        clarity.pLibHandle && (clarity.pClarityEvaluateRawCrop || clarity.pClarityEvaluateRawPickFrame);
    const bool isPickFrameUsable =
        hybridrawSupportVersion() == kHybridRawPickFrame && hybridRaw.pLibHandle && hybridRaw.pCreateHybridRawPickFrame;
    char now[32]{};
    getFormatTime(now);
    const std::string title = params.get("picture_title");
    VYN_LOGI(LOGIC, "pictureTitle:%s", title.empty() ? now : title.c_str());
    VYN_LOGI(LOGIC,
             "pClarityEvaluateRawCrop:%p, pClarityEvaluateRawPickFrame:%p,pCreateHybridRawPickFrame:%p "
             "isZARHandleEnable:%d isHRPickFrameHandleV3Enable:%d",
             reinterpret_cast<void*>(clarity.pClarityEvaluateRawCrop),
             reinterpret_cast<void*>(clarity.pClarityEvaluateRawPickFrame),
             reinterpret_cast<void*>(hybridRaw.pCreateHybridRawPickFrame), isClarityUsable, isPickFrameUsable);
    // An empty burst has no valid slot at all, hence -1. With frames but no usable library, the
    // base that came with the capture stands and no quick result is made.
    if (inputCount(data) == 0) return -1;
    if (!isClarityUsable && !isPickFrameUsable) return data.metaIndex;

    selector.sensorActiveArrayWidth = 0;  // until a tag of this capture tells it
    const int64_t start = getPresentTime();
    // The hybrid-raw library goes first, then the clarity library's comparison of whole bursts,
    // and its crop function last.
    int base = isPickFrameUsable                      ? getHRRefPickFrameV3()
               : clarity.pClarityEvaluateRawPickFrame ? getHRRefPickFrame()
                                                      : getHRRefRawCrop();
    VYN_LOGI(LOGIC, "getHRRefPickFrameV3_time = %d ms", static_cast<int>(getPresentTime() - start));
    // The comparison is over, so the planes are released before the quick result locks buffers
    // again for binning. The slots and crops are still needed and stay.
    locks.clear();
    // A property of 0 or more overrides the result. It is applied before the range checks, so a
    // value too large is caught as well.
    if (const int forced = vynGetDebugPropInt("persist.vendor.kelmar.vyn.setbaseframe", -1); forced >= 0) base = forced;
    // Too large an index falls back to the capture's own base, whereas a failure of -1 is raised
    // to 0 by the clamp. With eight inputs, 12 becomes metaIndex and -1 becomes 0.
    if (base >= inputCount(data)) base = data.metaIndex;
    base = std::clamp(base, 0, std::max(inputCount(data) - 1, 0));
    data.metaIndex = base;
    // If no tag told the width, it is derived from the base image: 4096 pixels with a factor of 2
    // give 8192. It has to be set before quickCropOf scales by it.
    if (selector.sensorActiveArrayWidth == 0)
        selector.sensorActiveArrayWidth = inputDesc(data, base).width * getQCFAFactor(&data, base);
    const VYNBufferInfo& frame = data.vynInputBuff[base];
    VYN_LOGI(LOGIC, "refframe result frameId: %lld, frameNum: %d, timestamp: %lld, baseIdx: %d",
             static_cast<long long>(frame.frameId), data.frameNum, static_cast<long long>(frame.timestamp), base);

    VYN_LOGI(LOGIC, "featureType:%d, isHybridHQQuadBayer:%d, isHybridQuadBayer:%d", featureType,
             featureType == FEATURE_TYPE_HRQB, featureType != FEATURE_TYPE_HRQB && isShownBinned());
    // These two types can get a quick result through the setting alone; the others need version 2,
    // and a missing version counts as 1.
    const bool isFullSize = featureType == FEATURE_TYPE_HRIZQ || featureType == FEATURE_TYPE_HRIZMQBC;
    if (params.get("quick_jpeg_version", 1) == 2 ||
        (isFullSize && VYNJsonParser::getJsonValue("com.kelmar.vyn.quick.bitmap.support", false, "")))
        makeQuickResult(base);
    return base;
}

// ---- the quick result

bool Selection::isShownBinned() const {
    // Both the crop and the conversion ask this, so the halved rectangle and the binned image stay
    // in step.
    return featureType == FEATURE_TYPE_HRQB || featureType == FEATURE_TYPE_HRIZQ ||
           featureType == FEATURE_TYPE_HRIZMQBC || featureType == FEATURE_TYPE_HR10XQBC ||
           featureType == FEATURE_TYPE_HRIZM2D_QBC;
}

// The crop of the base frame in the sensor's pixels; some captures have it in those of the image. An empty one leaves
// the choice to whoever makes the quick picture.
RECT Selection::quickCropOf(int base) const {
    const VynBufferDesc image = inputDesc(data, base);
    const auto width = static_cast<int32_t>(image.width), height = static_cast<int32_t>(image.height);
    const size_t position = std::find(slots.begin(), slots.end(), base) - slots.begin();
    // A forced base may be a frame that was not compared, and some paths may leave no crops. The
    // whole image is used then.
    RECT rect = position < rects.size() ? rects[position] : RECT{0, 0, width, height};
    VYN_LOGI(LOGIC, "index:%d cropRegion before left:%d, top:%d, width:%d height:%d", base, rect.left, rect.top,
             rect.width, rect.height);
    const auto sensorWidth = static_cast<float>(selector.sensorActiveArrayWidth);
    const bool isZoomedQuad = featureType == FEATURE_TYPE_HR10XQBC;
    // A width below 2 would become 0 once its lowest bit is cleared, and the scale below divides
    // by it.
    if (featureType == FEATURE_TYPE_HRQB || width < 2) return rect;
    // Binning joins two pixels each way, so the rectangle is halved with it: left 200 becomes 100.
    if (!isQcomPlatform() && isShownBinned()) rect = {rect.left >> 1, rect.top >> 1, rect.width >> 1, rect.height >> 1};
    // The zoomed type is scaled on every platform, and off Qualcomm after the halving. With an
    // image 4001 wide, taken as 4000, and a sensor of 8000, the factor is 2 and the left of 100
    // becomes 200.
    if (isQcomPlatform() || isZoomedQuad)
        scale(rect, sensorWidth / static_cast<float>(isZoomedQuad ? width & ~1 : width));
    VYN_LOGI(LOGIC, "index:%d cropRegion after left:%d, top:%d, width:%d height:%d", base, rect.left, rect.top,
             rect.width, rect.height);
    return rect;
}

// Adds the base picture to out and, where the scene calls for it, a darker one. If the darker one
// cannot be had, the base picture stays there alone.
void Selection::makeQuickResult(int base) {
    const VYNBufferInfo& frame = data.vynInputBuff[base];
    const RECT shown = quickCropOf(base);
    BufferRef image;
    if (isShownBinned()) {
        image.reset(static_cast<AHardwareBuffer*>(VYNFormatConverter::quad2binning(frame)));
        if (!image) return;  // the final picture comes without a quick one
        // Set only once the binned image exists, so a failed conversion leaves both flags as they
        // were.
        params.set(kQuickIsBinned, true);
        params.set(kRawIsBinned, true);
    } else {
        image = References::imageOf(data, base);
    }
    // The dump has to come before add, which takes the image over.
    dump(data, image, base);
    VYN_LOGI(LOGIC, "ref cropRegion: left: %d, top: %d, width: %d, height: %d", shown.left, shown.top, shown.width,
             shown.height);
    // The caller may do without the crop. It gets edges instead of sizes: left 8 with width 4000
    // gives right 4008.
    if (crop)
        static_cast<__tag_rect&>(*crop) = {shown.left, shown.top, shown.left + shown.width, shown.top + shown.height};
    out.add(data, base, std::move(image)).evValue = evs[base];

    const int darker = hybridRawNeedChdrDecision(base);
    if (darker < 0 || !data.vynInputBuff[darker].imageBuffer) return;
    BufferRef second = isShownBinned() ? hybridRawReferenceR2Y(darker) : References::imageOf(data, darker);
    if (!second) return;
    dump(data, second, darker);
    out.add(data, darker, std::move(second)).evValue = evs[darker];
    // Set last, so that it is seen only when both pictures are in out.
    params.set("quick_jpeg_need_chdr", true);
}

// The buffer of some captures is larger than the binned image, as the chip wants it.
BufferRef Selection::hybridRawReferenceR2Y(int index) {
    AHardwareBuffer* const source = data.vynInputBuff[index].imageBuffer;
    const PlaneLock from(source, kLockReadWrite);
    if (!from) return nullptr;
    const uint32_t width = from.planes.width / 2, height = from.planes.height / 2;
    const int defaultAlign = isQcomPlatform() ? 128 : 1;
    // At least 1, since the padding divides by it.
    const auto align = static_cast<uint32_t>(
        std::max(1, VYNJsonParser::getJsonValue("com.kelmar.qcom.platform.align", defaultAlign, "")));
    const bool isAligned = featureType == FEATURE_TYPE_HRQB || featureType == FEATURE_TYPE_HRIZM2D_QBC;
    // Rounds up to the next multiple: 2000 with an alignment of 128 gives 2127 / 128 = 16, hence
    // 2048. Other feature types keep the exact half.
    const auto padded = [&](uint32_t size) { return isAligned ? (size + align - 1) / align * align : size; };
    VYN_LOGI(LOGIC, "align:%d, dstBinningWidth:%d, dstBinningHeight:%d", align, padded(width), padded(height));

    AHardwareBuffer* made = nullptr;
    VYNMemTrace::HardwareBuff::allocate(padded(width), padded(height), from.planes.format, &made, kImageUsage,
                                        __FILE_NAME__, __LINE__);
    // Owned before it is locked, so on an early return the lock is undone first and the buffer is
    // released after it.
    BufferRef binned(made);
    const PlaneLock to(binned.get(), kLockReadWrite);
    if (!to) return nullptr;
    const VynBufferPlane &quad = from.planes.planes[0], &plane = to.planes.planes[0];
    const int quadWidth = static_cast<int>(from.planes.width), quadHeight = static_cast<int>(from.planes.height);
    const int binnedWidth = static_cast<int>(width), binnedHeight = static_cast<int>(height);
    // The converters get the unpadded size; the padding shows only in the row stride. The packed
    // format takes strides in bytes, the other one in 16-bit samples, so 8192 bytes are passed as
    // 4096.
    const int status = from.planes.format == kRaw10
                           ? VYNFormatConverter::quad2binningRaw10(quad.data, plane.data, quadWidth, quadHeight,
                                                                   static_cast<int>(quad.rowStride), binnedWidth,
                                                                   binnedHeight, static_cast<int>(plane.rowStride))
                           : VYNFormatConverter::quad2binning(
                                 reinterpret_cast<uint16_t*>(quad.data), reinterpret_cast<uint16_t*>(plane.data),
                                 quadWidth, quadHeight, static_cast<int>(quad.rowStride / 2), binnedWidth, binnedHeight,
                                 static_cast<int>(plane.rowStride / 2));
    if (status != 0) return nullptr;
    VYN_LOGI(LOGIC, "align:%d, quad2binningWithROI, quad size: %dx%d, binning size: %dx%d", align, quadWidth,
             quadHeight, binnedWidth, binnedHeight);
    params.set(kQuickIsBinned, true);
    return binned;
}

// Looks for the darker frame to go with the base and returns its slot, or -1 for a single picture.
// The feature types with a fixed frame order are settled first; the rest depends on the scene and
// the exposures.
int Selection::hybridRawNeedChdrDecision(int baseIndex) {
    if (!VYNJsonParser::getJsonValue("com.kelmar.vyn.quick.bitmap.chdr.support", false, "")) return -1;
    const bool isBurst = params.get("burst_capture_type", -1) == kBurst || params.get("motion_capture_enable", 0) == 1;
    // Bursts and motion captures go without the second picture unless flicker was flagged.
    if (isBurst && params.get("burst_capture_is_flicker", 0) == 0) return -1;

    const int count = inputCount(data), next = baseIndex + 1;
    const bool isPaired = featureType == FEATURE_TYPE_HR2EXP || featureType == FEATURE_TYPE_HRIZM2D ||
                          featureType == FEATURE_TYPE_HRIZM2D_QBC;
    // Pairs start at even slots, so base 2 gets 3. An odd base, or one with nothing after it, goes
    // on to the rules below.
    if (isPaired && baseIndex % 2 == 0 && next < count) return next;
    if (featureType == FEATURE_TYPE_HRQB || featureType == FEATURE_TYPE_HR10XQBC) return count - 1;
    // Here the order alone proves nothing; the next frame counts as the partner only if it has the
    // same frameId.
    if (featureType == FEATURE_TYPE_HR2EXPRE && next < count &&
        data.vynInputBuff[next].frameId == data.vynInputBuff[baseIndex].frameId) {
        VYN_LOGI(LOGIC, "25M case zsl ev0, base idx: %d", baseIndex);
        return next;
    }

    const CoupleHdrScene scene(data, baseIndex);
    const int bracketMode = params.get("decision_bracket_mode", 0);
    const bool isFrontHdr = data.capMode == CAP_MODE_FRONT_COMMON && scene.isHdr && evs[baseIndex] == 0;
    // Slots beyond the inputs are passed over, so the exposure is read only for real frames.
    const auto isDarker = [this, count](int slot) { return slot < count && evs[slot] < 0; };
    if (isFrontHdr && scene.isFaceDark) {
        // A dark face takes the darker frame nearest the end of the burst, the search below the
        // one nearest its start. With exposures 0, -12, -24, 0 in slots 0 to 3, that is slot 2
        // here and slot 1 there.
        const auto last = std::find_if(slots.rbegin(), slots.rend(), isDarker);
        return last == slots.rend() ? -1 : *last;
    }
    const bool isBracket = bracketMode == 28 || bracketMode == 38;
    // Past this line the base has exposure 0 in either case: the bracket modes ask for it
    // directly, and isFrontHdr includes it.
    if (isBracket ? evs[baseIndex] != 0 : !isFrontHdr) return -1;
    const auto first = std::find_if(slots.begin(), slots.end(), isDarker);
    return first == slots.end() ? -1 : *first;
}

}  // namespace android
