// The base frame of a turbo-fusion burst, which a library chooses.

#include "reference/select/TurboSelection.h"

#include "base/AutoTimeCalculater.h"
#include "base/VYNJsonParser.h"
#include "base/VYNPlatform.h"
#include "base/VYNProperties.h"
#include "base/VYNText.h"
#include "image/CropTags.h"
#include "model/CameraMap.h"
#include "model/CaptureImages.h"
#include "model/CaptureKind.h"
#include "model/InputSlots.h"
#include "reference/process/VYNRefFrameProcessor.h"
#include "reference/select/BurstNumbers.h"
#include "reference/select/SelectingThread.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNCropUtils.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VYNMetadata.h>

#include <algorithm>
#include <string>
#include <utility>

namespace android {
namespace {

using Selection = VYNRefFrameSelector::TurboSelection;

// Parameters of the library.
enum Setting {
    CROP_QUERY = 39,
    INPUT_MODE = 41,
    FAKE_PSL_COUNT = 43,
    FACES_OF_EACH_FRAME = 45,
    FLICKER_MODE = 50,
    INPUT_RECTANGLE = 51,
    FLASH_LIST = 71,
    LIVE_PHOTO_MOTION = 72
};
constexpr size_t kInfoBytes = 20'480;
constexpr char kInfoKey[] = "thdr_grf_info";

// Gives -1 when the property is unset, so a property holding -1 also means no forced base. Any
// other number, such as 3, is returned to the caller as the slot.
int forcedBase() {
    std::string value;
    return vynGetDebugProp("persist.vendor.kelmar.vyn.setbaseframe", value) ? parseNumber(value, -1) : -1;
}

}  // namespace

// A forced base skips both the selection and clearBuffer, though setSensitivityBoost has already
// run. Otherwise the TurboSelection is a temporary that dies at the end of its statement, so its
// faces and inputs are gone before clearBuffer runs. Its initialisers dereference
// data->pParamsHolder, which therefore must not be null.
int VYNRefFrameSelector::getTurboFusionReference(PictralData* data, References& out, rect_info_t* crop) {
    const AutoTimeCalculater timer("VYNRefFrameSelector::getTurboFusionReference", 0, 0);
    setSensitivityBoost(data);
    if (const int forced = forcedBase(); forced != -1) {
        VYN_LOGI(LOGIC, "bypass");
        return forced;
    }
    const int base = TurboSelection{*this, *data, out, crop}.choose();
    clearBuffer(data);
    return base;
}

// Starts from the configured base, with metaIndex as the default, and lets the library replace it.
// Without a library handle or frames that initial value is returned as it is: checkBase, the quick
// result and the releases are all skipped.
int Selection::choose() {
    base = VYNJsonParser::getJsonValue("com.kelmar.vyn.refFrameSelect.baseIdxInit.enable", data.metaIndex, "");
    masterNum = checkMasterNum(&data);
    if (!library.pLibHandle || inputCount(data) == 0) return base;

    readSensorSettings();
    // Has to precede setFixedParameters, which needs both the engine and the fullSize set here.
    prepareEngine();
    decideInputMode();
    readFaces();
    readEvList();
    refFrameDump = vynGetDebugPropInt("com.kelmar.turbo.fusion.refframe.dump");
    yuvDump = vynGetDebugPropInt("com.kelmar.turbo.fusion.refframe.dump.yuv");
    turboHdrDump = vynGetDebugPropInt("persist.vendor.kelmar.turbohdr.dump");

    measureExposures();
    setFixedParameters();
    feed();
    publishInputs();
    readCameraMode();
    {
        // Both objects live to the end of this block, so whatever they apply covers the last
        // parameters, the library call and the crop query, but not the picture work that follows.
        const SelectingCores cores(selector.mBindCpuCores);
        const int priority = VYNJsonParser::getJsonValue("com.kelmar.vyn.refframeselector.thread.priority", 0, "");
        const SelectingPriority thread(priority, "RefFrameSelector");
        setLastParameters();
        // The library counts master frames only, so base becomes an input here and a slot again
        // after the call. If a slave sits in slot 1 of four frames, slot 2 becomes input 1, and
        // input 1 leads back to slot 2. If the library leaves base alone, the round trip restores
        // a master slot; a slave slot turns into -1, which checkBase replaces.
        base = inputOf(data, base);
        if (callLibrary()) getCropInfoFromReflib();
        base = slotOf(data, base);
    }

    checkBase();
    // The binned image of the chosen frame must be moved out before the inputs are cleared, as it
    // would be dropped with them. It stays empty if the base was fed without one or is not among
    // the inputs.
    BufferRef binned;
    for (Input& input : inputs)
        if (input.slot == base) binned = std::move(input.binned);
    // Ends the read locks, which had to last through the library call, before later steps work on
    // or release the frames.
    inputs.clear();
    // The flag is read after the library call because thdrGrfCallback receives the capture data
    // and can run meanwhile, so a result already marked as done is not made twice.
    if (!params.get("ref_frame_process_done", false)) makeQuickResult(std::move(binned));
    // Must come before releaseUseless: it records the depth frame that releaseUseless has to
    // spare, and how many closed images need no further message.
    releaseSlaves();
    releaseUseless();
    return base;
}

// Counts input down at master frames only, since the role test comes first in the condition. A
// negative input, or one beyond the last master frame, gives -1.
int Selection::slotOf(const PictralData& data, int input) {
    const int masterRole = data.param("master_role", 0);
    for (int i = 0; input >= 0 && i < inputCount(data); ++i)
        if (data.vynInputBuff[i].role == masterRole && input-- == 0) return i;
    return -1;
}

// The inverse of slotOf: the number of master frames before the slot is its input. A slot out of
// range or of another role gives -1.
int Selection::inputOf(const PictralData& data, int slot) {
    const int masterRole = data.param("master_role", 0);
    if (slot < 0 || slot >= inputCount(data) || data.vynInputBuff[slot].role != masterRole) return -1;
    return static_cast<int>(std::count_if(data.vynInputBuff, data.vynInputBuff + slot,
                                          [&](const VYNBufferInfo& frame) { return frame.role == masterRole; }));
}

// ---- the engine

// It serves one picture size, and lives on for the next burst. Without it the initial base frame stands.
void Selection::prepareEngine() {
    VynBufferDesc desc;
    camVynBufferDesc(data.vynInputBuff[0].imageBuffer, &desc);
    size = fullSize = {desc.width, desc.height};
    // Only size is handed over for a change; fullSize keeps the dimensions of the first buffer,
    // from which setFixedParameters derives the input rectangle.
    readSnapshotSize(data.logicMetadata[0], vendorTags(data.pVendorTAG), size);
    const auto width = static_cast<int32_t>(size.width), height = static_cast<int32_t>(size.height);
    if (library.engineWidth != width || library.engineHeight != height) {
        // The old engine is torn down and its size zeroed before the new one is made. If pInit
        // then yields nothing, the stored 0x0 matches no real picture size, so the next burst
        // tries again instead of taking the missing engine for a fitting one.
        if (library.engine) library.pUninit(&library.engine);
        library.engine = nullptr;
        library.engineWidth = library.engineHeight = 0;
        constexpr uint64_t kAllModules = INT64_MAX;
        constexpr int kInfoLevel = 2;
        int level = vynGetDebugPropInt("com.kelmar.turbo.fusion.log");
        if (level == 0 && g_vynCoreLogInfo.mask[VYN_LOG_INFO] == kAllModules) level = kInfoLevel;
        library.pInit(&library.engine, width, height, level);
        if (library.engine) {
            library.engineWidth = width;
            library.engineHeight = height;
        } else {
            VYN_LOGE(LOGIC, "no engine to choose the base frame of %dx%d", width, height);
        }
    }

    char now[32]{};
    getFormatTime(now);
    const std::string title = params.get("picture_title");
    // A title with a slash, or one that names a directory itself, would lead elsewhere when used
    // in a path. IMG_1 is kept, a/b gives way to the formatted time, and a title of 250 characters
    // is cut to its first 199.
    const bool isFileName = !title.empty() && title != "." && title != ".." && title.find('/') == std::string::npos;
    settings.identity = isFileName ? title.substr(0, 199) : now;
    if (const GrfVersion* version = library.pGetVersion()) {
        // Only the pointer is kept, so the text has to outlive this selection.
        settings.version = version->text;
        VYN_LOGI(LOGIC, "ARC_TFR_GRF_GetVersion Version = %s\n", version->text ? version->text : "");
    }
}

void Selection::setFixedParameters() {
    int width = static_cast<int>(fullSize.width), height = static_cast<int>(fullSize.height);
    // Takes width and height before the rectangle is built from them, so a correction made here
    // reaches the library.
    updateToRealBufSize(&data, width, height);
    int rectangle[] = {0, 0, width, height};
    // Does nothing without an engine or setter, so the rest of the method still publishes the live
    // photo mode. The library gets addresses, and that of rectangle is valid only until this
    // method returns.
    const auto set = [this](Setting id, void* value) {
        if (library.engine && library.pSetParam) library.pSetParam(library.engine, id, value);
    };
    set(INPUT_MODE, &settings.inputMode);
    set(INPUT_RECTANGLE, rectangle);
    set(FLICKER_MODE, &settings.flickerMode);
    settings.livePhotoMode = livePhotoMotion();
    if (settings.livePhotoMode != 0) set(LIVE_PHOTO_MOTION, &settings.livePhotoMode);
    params.set("thdr_grf_livephoto_mode", settings.livePhotoMode);
    if (bracketMode == kFlashBracket) setFlashList();
}

// 0 without live photo, 2 when something moves, else 1.
int Selection::livePhotoMotion() {
    // With live photo on, motion 0, which is also the default for a missing tag, gives mode 1;
    // motion 3 gives 2; motion 5 counts as still and gives 1 again.
    constexpr int kStill = 5;
    int motion = -1, mode = 0;
    if (params.get("livephoto_enable", 0) != 0) {
        motion = VYNMetadata::getValue(
            data.logicMetadata[0], vendorTags(data.pVendorTAG),
            isMTKPlatform() ? "com.mediatek.3afeature.aishutExistMotion" : "com.qti.stats_control.motion_detected", 0);
        mode = motion != kStill && motion >= 1 ? 2 : 1;
    }
    VYN_LOGI(LOGIC, "motion: %d, set livePhotoMotion %d", motion, mode);
    return mode;
}

void Selection::setFlashList() {
    GrfFlashList list{};
    // Asks for one value per frame but never more than kRecorded, so 6 frames request at most 24
    // bytes. The count comes from the bytes received: 16 bytes make a list of 4.
    const size_t bytes = VYNMetadata::getRecord(data.logicMetadata[0], vendorTags(data.pVendorTAG),
                                                "com.kelmar.flash.snapshot.trigger.list", list.values,
                                                std::min(inputCount(data), kRecorded) * sizeof(int32_t));
    if (bytes == 0 || !library.engine || !library.pSetParam) {
        VYN_LOGW(LOGIC, "get com.kelmar.flash.snapshot.trigger.list fail");
        return;
    }
    list.count = static_cast<int32_t>(bytes / sizeof(int32_t));
    library.pSetParam(library.engine, FLASH_LIST, &list);
}

void Selection::setLastParameters() {
    int fakePslNum = getFakePslNum(&data);
    // Published before the engine test, so the number is recorded even when no library call
    // follows.
    params.set("fake_psl_num", fakePslNum);
    if (!library.engine || !library.pSetParam) return;
    if (const int id = VYNJsonParser::getJsonValue("com.kelmar.turbohdr.grf.setParam", 0, ""); id != 0) {
        GrfCallback callback{thdrGrfCallback, &data};
        library.pSetParam(library.engine, id, &callback);
    }
    // Has to agree with callLibrary, where the same flag decides whether V5 gets the array of
    // faces or the single entry.
    if (faces.ofEachFrame) {
        uint8_t flag = 1;
        VYN_LOGI(LOGIC, "set Mutiple frame face tag is %d", flag);
        library.pSetParam(library.engine, FACES_OF_EACH_FRAME, &flag);
    }
    library.pSetParam(library.engine, FAKE_PSL_COUNT, &fakePslNum);
    VYN_LOGI(LOGIC, "pSetGRFParam when get reference, fakePslNum: %d", fakePslNum);
}

// What the library finds out travels on to the algorithm that merges the frames. The record frees it.
void* Selection::allocateInfo() {
    // The block of an earlier run is freed and its key removed before the new allocation, so a
    // failed allocation leaves no stale address in the record.
    VYN_FREE(reinterpret_cast<void*>(params.get<int64_t>(kInfoKey, 0)));
    params.remove(kInfoKey);
    void* const info = VYN_MALLOC(kInfoBytes);
    if (info) std::fill_n(static_cast<uint8_t*>(info), kInfoBytes, 0);
    return info;
}

// The newest entry that the library has. True when it can also tell a crop.
bool Selection::callLibrary() {
    if (!library.engine) return false;
    const int nightScene = params.get("super_night_scene", 0), scene = settings.sceneMode(), mode = settings.inputMode;
    const int focus = selector.mGrfCameraFocus;
    void* const engine = library.engine;
    const bool needsInfo = library.pGetBaseFrameIndexV5 || library.pGetBaseFrameIndexV4 || library.pGetBaseFrameIndexV3;
    void* const info = needsInfo ? allocateInfo() : nullptr;
    // A failed allocation ends the attempt without trying an older entry point, and base keeps its
    // initial input.
    if (needsInfo && !info) return false;
    if (info) params.set(kInfoKey, addressText(info));

    if (library.pGetBaseFrameIndexV5) {
        // The entry points differ in what counts as night: scene 6 is night for V4 below but not
        // for V5. Both receive the negated value.
        const bool isNight = nightScene == 2 || nightScene == 3;
        library.pGetBaseFrameIndexV5(engine, !isNight, settings.algMode, faces.ofEachFrame ? faces.each : &faces.single,
                                     scene, mode, &base, focus, cameraMode, cameraState, &releaseCount, useless, info,
                                     &isEnhanced);
        // Only V5 gets the address of isEnhanced, so with older entry points it stays 0 and this
        // parameter is not set here.
        params.set("turboraw_resolution_enhance", isEnhanced != 0);
        VYN_LOGI(LOGIC, "GetBaseFrameIndexV5, pGrfInfo:%p, isSNMode:%d, baseIdx:%d, i32AlgMode:%d, bIsDoRE:%ld", info,
                 !isNight, base, settings.algMode, isEnhanced);
        return true;
    }
    if (library.pGetBaseFrameIndexV4) {
        const bool isNight = nightScene == 2 || nightScene == 3 || nightScene == 6;
        library.pGetBaseFrameIndexV4(engine, !isNight, &faces.single, scene, mode, &base, focus, cameraMode,
                                     cameraState, &releaseCount, useless, info);
        VYN_LOGI(LOGIC, "ARC_Turbo_HDR_GRF_GetBaseFrameIndexV4, pGrfInfo: %p, isSNMode:%d", info, !isNight);
        return true;
    }
    if (library.pGetBaseFrameIndexV3) {
        library.pGetBaseFrameIndexV3(engine, &faces.single, scene, mode, &base, focus, cameraMode, cameraState,
                                     &releaseCount, useless, info);
        VYN_LOGI(LOGIC, "ARC_Turbo_HDR_GRF_GetBaseFrameIndexV3, pGrfInfo: %p", info);
    } else if (library.pGetBaseFrameIndexV2) {
        library.pGetBaseFrameIndexV2(engine, &faces.single, scene, mode, &base, focus, cameraMode, cameraState,
                                     &releaseCount, useless);
    } else if (library.pGetBaseFrameIndexHdr) {
        // This entry point and the one below report no useless frames, so releaseCount stays -1
        // and releaseUseless releases none.
        library.pGetBaseFrameIndexHdr(engine, &faces.single, scene, mode, &base, focus);
    } else if (library.pGetBaseFrameIndex) {
        library.pGetBaseFrameIndex(engine, &faces.single, &base, focus);
    }
    // False does not mean that the choice failed: V3 and older entry points may have written base,
    // and choose uses it but skips the crop query.
    return false;
}

// ---- the crop that the library finds

void Selection::getCropInfoFromReflib() {
    const bool isEnabled = isGetCropInfoFromReflib();
    if (isEnhanced != 0 || !library.pSetParam || !isEnabled) {
        VYN_LOGI(LOGIC, "mTFGRFOps.pSetGRFParam=%p bEnable=%d bIsDoRE=%d bRearTR1DOL=%d",
                 reinterpret_cast<void*>(library.pSetParam), isEnabled, isEnhanced != 0, isRearTR1DOL());
        return;
    }
    GrfRect found{};
    // A query in spite of the setter's name: the library writes its answer into found. If it
    // writes nothing, the rectangle stays all zero. The result is checked against the engine's
    // size, not that of the full frames.
    library.pSetParam(library.engine, CROP_QUERY, &found);
    VYN_LOGI(LOGIC, "RefLib output: [%d, %d, %d, %d]", found.left, found.top, found.right, found.bottom);
    const __tag_rect rect{found.left, found.top, found.right, found.bottom};
    if (!VYNCropUtils::isValidCropRect(rect, library.engineWidth, library.engineHeight)) {
        VYN_LOGE(LOGIC, "RefLib output invalid!");
        return;
    }
    const int32_t edges[] = {rect.left, rect.top, rect.right, rect.bottom};
    params.setArray("ref_frame_crop_info", edges, 4);
}

bool Selection::isGetCropInfoFromReflib() const {
    constexpr int kCommonModes = 6;
    const auto modes = VYNJsonParser::getInts("com.kelmar.vyn.tr.reflib.enable", "");
    const auto mode = static_cast<uint32_t>(data.capMode);
    // A configured list decides for the modes it covers, and the constant for the others. With the
    // list 1, 0, 1, mode 1 is off, while mode 3 lies past the end and is on because it is below 6.
    // A negative mode becomes a huge unsigned number and is off.
    return modes.size() > mode ? modes[mode] != 0 : mode < kCommonModes;
}

bool Selection::isRearTR1DOL() const {
    const bool isRear =
        data.capMode == CAP_MODE_COMMON || data.capMode == CAP_MODE_PORTRAIT || data.capMode == CAP_MODE_NIGHT;
    return isRear && !settings.isDualExposure;
}

// ---- what follows from the choice

void Selection::checkBase() {
    constexpr int kFirstFrameScene = 43;
    // Replaces the -1 of slotOf and other slots out of range. The scene test comes second, so it
    // overrides both the library's choice and this fallback.
    if (!isFrame(base)) base = data.metaIndex;
    if (featureType == FEATURE_TYPE_TR && params.get("capture_scene", 0) == kFirstFrameScene) base = 0;
    const VYNBufferInfo& first = data.vynInputBuff[0];
    VYN_LOGI(BLOCK,
             "frameId: %lld, frameNum: %d, timestamp: %lld, imageSize: %dx%d, baseIdx: %d, releaseNum: %d, masterNum: "
             "%d, bIsDoRE: %ld",
             static_cast<long long>(first.frameId), data.frameNum, static_cast<long long>(first.timestamp), size.width,
             size.height, base, releaseCount, masterNum, isEnhanced);
}

void Selection::makeQuickResult(BufferRef binned) {
    if (!isFrame(base)) return;
    publishBase(data, base);
    auto* const processor =
        reinterpret_cast<VYNRefFrameProcessor*>(params.get<int64_t>("reference_frame_processor_ptr", 0));
    // Runs before the conversion and whether or not a quick picture is wanted; process below runs
    // only if one is, and after the conversion has been given out.
    if (processor) processor->preCallback(&data);
    int32_t edges[4]{};
    const bool hasCrop = params.getArray("ref_frame_crop_info", edges, 4) == 4;
    __tag_rect found{edges[0], edges[1], edges[2], edges[3]};
    if (hasCrop && data.capMode == CAP_MODE_PORTRAIT &&
        VYNJsonParser::getJsonValue("com.kelmar.portrait.support.crop", false, ""))
        params.set("bokeh_crop_by_upscale", true);
    // Null stands for no crop, so the zeroed edges are never taken for a real rectangle.
    turboFusionReferenceR2Y(data, base, std::move(binned), out, crop, hasCrop ? &found : nullptr);
    if (processor && isQuickPictureWanted(data))
        processor->process(&data, out.buffers, out.logicMetadata, out.physicMetadata, crop);
}

// Depth is measured with the short exposure of a pair.
void Selection::releaseSlaves() {
    if (data.capMode != CAP_MODE_PORTRAIT) return;
    int partner = base;
    // The long exposure comes first in a pair, so an even base has its short partner in the next
    // slot: with 6 master frames, base 2 gives 3. An odd base is already the short one. With 5
    // master frames, base 4 has no partner and stands for itself.
    if (settings.isDualExposure && base % 2 == 0 && base < masterNum - 1) {
        partner = base + 1;
        params.set("depth_base_frame_index", partner);
    }
    if (!isAlgoEnabled(&data, ALGO_TYPE_TURBO_HDR) && !isAlgoEnabled(&data, ALGO_TYPE_SUPERNIGHT)) return;
    releaseSlaveBuffer(&data, partner, masterNum);
    // Images closed up to here are left out of the comparison at the end of releaseUseless, which
    // then informs the client only if more were closed.
    toldImages = data.appInputImagesClosed.size();
}

void Selection::releaseUseless() {
    // Either dump setting keeps the frames, since a dump may still need their contents.
    const bool isWanted = VYNJsonParser::getJsonValue("com.kelmar.turbohdr.release.useless.buffer", 0, "") == 1 &&
                          refFrameDump == 0 && turboHdrDump == 0 && canReleaseFrames(&data);
    const int depthBase = params.get("depth_base_frame_index", -1);
    // The initial count of -1 means no pass at all, and the upper limit keeps the index within
    // useless.
    for (int i = 0; isWanted && i < std::min(releaseCount, kMaxInputFrames); ++i) {
        const int slot = slotOf(data, useless[i]);
        // The picture slot, the base and the depth frame are still needed later, even if the
        // library lists them as useless.
        if (!isFrame(slot) || slot == kPictureSlot || slot == base || slot == depthBase) continue;
        checkTransferTdatabufferToNext(&data, slot);
        releaseUselessFrame(&data, slot, releasedBytes);
    }
    if (isWanted && releaseCount > 0) logSlots(data, "vynInputBuff", data.frameNum);
    lowerMemorySize(&data, releasedBytes);
    // Keeps the index within the frames that are counted now: 7 becomes 5 when 6 remain. The inner
    // max keeps the upper bound at 0 for an empty capture, as clamp requires bounds in order.
    data.metaIndex = std::clamp(data.metaIndex, 0, std::max(data.frameNum - 1, 0));
    if (data.appInputImagesClosed.size() > toldImages) tellClosedImages(&data);
}

}  // namespace android
