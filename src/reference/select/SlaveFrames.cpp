// Of a second camera's frames only the one that was taken with the base frame is needed. It ends up behind the first
// camera's: these count as the capture's frames, then come a slot without buffers that describes the base frame, and
// the kept one.

#include "reference/select/VYNRefFrameSelector.h"

#include "base/VYNJsonParser.h"
#include "model/CaptureKind.h"
#include "model/InputSlots.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>

#include <algorithm>
#include <iterator>
#include <string>

namespace android {
namespace {

constexpr int kFramesBehind = 2;

// Slots first to N - 1 with the one that stays. The first frame is always the first camera's.
struct Slaves {
    int first, count, kept;

    // Without a start the roles tell where they begin: a camera may have left some out. Frames of one role are halved.
    Slaves(PictralData& data, int start, int partner) {
        const int frames = inputCount(data);
        if (start < 0) start = VYNRefFrameSelector::checkMasterNum(&data) % std::max(frames, 1);
        first = std::clamp(start > 0 ? start : frames / 2, std::min(frames, 1), frames);
        count = frames - first;
        kept = first + std::clamp(partner, 0, std::max(count - 1, 0));
    }
    template <class F>
    void forOthers(F function) const {
        for (int i = first; i < first + count; ++i)
            if (i != kept) function(i);
    }
};

// Frames that come in pairs have one of the second camera for each pair.
int livePartner(const PictralData& data, int base) {
    constexpr int kPaired[] = {FEATURE_TYPE_TR2D, FEATURE_TYPE_HR2EXP, FEATURE_TYPE_TRIZ2D, FEATURE_TYPE_TRIZ2DQBC,
                               FEATURE_TYPE_HRIZM2D_QBC};
    const int featureType = data.param("capture_feature_type", 0);
    return std::find(std::begin(kPaired), std::end(kPaired), featureType) != std::end(kPaired) ? base / 2 : base;
}
int deferredPartner(const PictralData& data, int base) {
    return is2DolCapture(data.param("capture_feature_type", 0)) ? base / 2 : base;
}

void putBehind(PictralData& data, const Slaves& slaves, int base) {
    const int masters = slaves.first;
    data.frameNum = masters;
    if (slaves.count < 1) return;
    const bool hasRoom = masters + 1 < kMaxInputFrames;
    const int place = hasRoom ? masters + 1 : slaves.kept;
    data.pParamsHolder->set("slave_base_index", place);
    if (!hasRoom) return;
    if (slaves.kept != place) swapSlots(data, place, slaves.kept);
    VYNBufferInfo& description = data.vynInputBuff[masters];
    if (data.inputOwner == OWNS_ALL)
        for (AHardwareBuffer* buffer : {description.imageBuffer, description.tdataBuffer}) VYN_BUFFER_RELEASE(buffer);
    if (base >= 0 && base < masters) description = data.vynInputBuff[base];
    description.imageBuffer = description.tdataBuffer = description.subImageBuffer = nullptr;
    description.nativeBlock = nullptr;
}

bool isOlderForm() {
    constexpr int kOlderForm = 3;
    const auto versions = VYNJsonParser::getInts("com.kelmar.vyn.version", "");
    if (versions.empty())
        VYN_LOGI(ALGO_INTERFACE, "get vynVersion fail");
    else
        VYN_LOGI(ALGO_INTERFACE, "vynVersion = %d", versions[0]);
    return !versions.empty() && versions[0] == kOlderForm;
}

int partnerOf(const PictralData& data, int base) {
    const int half = inputCount(data) / 2;
    return half + std::clamp(base, 0, std::max(half - 1, 0));
}

// An older form keeps the frame itself as the last one, or the last two.
void keepPartnersOnly(PictralData& data, int partner) {
    const int count = inputCount(data), half = count / 2;
    const int wanted = data.param("capture_mfnr_num", 0), masters = std::min(wanted == 0 ? 6 : wanted, count);
    const bool isPair = half == masters;
    const bool isPairWithDarker =
        half == masters + 1 && VYNJsonParser::getJsonValue("com.kelmar.mdhdr.enable", 0, "") == 1;
    if (data.capMode != CAP_MODE_PORTRAIT || half == 0 || !(isPair || isPairWithDarker)) {
        VYN_LOG_AS(INFO, LOGIC, "releaseSlaveBuffer", "NO REAR_BOKEH MD or MDHDR, capMode: %d", data.capMode);
        return;
    }
    const int kept = half + (isPair ? 1 : 2);
    swapSlots(data, half, partner);
    if (isPairWithDarker) swapSlots(data, half + 1, count - 1);
    for (int i = kept; i < count; ++i) data.releaseInputBuffer(i);
    data.frameNum = kept;
}

}  // namespace

void VYNRefFrameSelector::releaseSlaveBuffer(PictralData* data, int baseIndex, int slaveStart) {
    if (data->param("capture_job_type", -1) == 1) return releaseSlaveBufferByDeferJob(data, baseIndex, slaveStart);
    const bool isOlder = isOlderForm();
    logSlots(*data, "before", data->frameNum);
    if (isOlder) {
        keepPartnersOnly(*data, partnerOf(*data, baseIndex));
        return logSlots(*data, "after", data->frameNum);
    }

    const Slaves slaves(*data, slaveStart, livePartner(*data, baseIndex));
    slaves.forOthers([&](int i) {
        const VYNBufferInfo& slot = data->vynInputBuff[i];
        VYN_LOGI(LOGIC, "close_app_input_slaves frameNo:%lld, role:%d, imageBuffer:%p, logicMeta: %p, physicMeta: %p",
                 static_cast<long long>(slot.frameId), slot.role, static_cast<void*>(slot.imageBuffer),
                 static_cast<void*>(data->logicMetadata[i]), static_cast<void*>(data->physicMetadata[i]));
        closeAppInputImages(data, slot, true);
        data->releaseInputBuffer(i);
    });
    VYN_LOGI(LOGIC, "masterRole: %d, appInputImagesClosed.size: %zu", data->param("master_role", 0),
             data->appInputImagesClosed.size());
    tellClosedImages(data);
    putBehind(*data, slaves, baseIndex);
    logSlots(*data, "after", data->frameNum + kFramesBehind);
}

// A capture that is being recorded keeps its order, and the places of the frames that are gone, until it is replayed.
void VYNRefFrameSelector::releaseSlaveBufferByDeferJob(PictralData* data, int baseIndex, int slaveStart) {
    logSlots(*data, "before", data->frameNum);
    if (isOlderForm()) {  // the replay leaves the others out
        data->pParamsHolder->set("pre_proc_slave_idx", partnerOf(*data, baseIndex));
    } else if (data->param<int64_t>("jni_custom_data_callback_ptr", 0) != 0 && canReleaseFrames(data)) {
        const Slaves slaves(*data, slaveStart, deferredPartner(*data, baseIndex));
        slaves.forOthers([&](int i) {
            const VYNBufferInfo& slot = data->vynInputBuff[i];
            VYN_LOGI(LOGIC,
                     "release: pParams->frameNum=%d, index=%d, frameId: %lld, role %d, slaveBaseIdx: %d, imageBuffer: "
                     "%p, tdataBuffer: %p, logicMeta: %p, physicMeta: %p",
                     data->frameNum, i, static_cast<long long>(slot.frameId), slot.role, slaves.kept,
                     static_cast<void*>(slot.imageBuffer), static_cast<void*>(slot.tdataBuffer),
                     static_cast<void*>(data->logicMetadata[i]), static_cast<void*>(data->physicMetadata[i]));
            closeAppInputImages(data, slot, true);
            data->releaseInputBuffer(i);
        });
        data->pParamsHolder->set("pre_proc_slave_idx", slaves.kept);
        tellClosedImages(data);
    }
    logSlots(*data, "after", data->frameNum);
}

// ---- the replay

namespace {

void logReplay(const PictralData& data, const std::string& head, int count) {
    for (int i = 0; i < std::min(count, kMaxInputFrames); ++i) {
        const VYNBufferInfo& slot = data.vynInputBuff[i];
        VYN_LOG_AS(INFO, LOGIC, "updateParamsBeforExecuteDeferJob",
                   "%s, i: %d, vynInputBuff role: %d, frameId: %lld, imageBuffer: %p, tdataBuffer: %p, subImageBuffer: "
                   "%plogicMetadata: %p, physicalcMetadata: %p",
                   head.c_str(), i, slot.role, static_cast<long long>(slot.frameId),
                   static_cast<void*>(slot.imageBuffer), static_cast<void*>(slot.tdataBuffer),
                   static_cast<void*>(slot.subImageBuffer), static_cast<void*>(data.logicMetadata[i]),
                   static_cast<void*>(data.physicMetadata[i]));
    }
}

}  // namespace

void VYNRefFrameSelector::updateParamsBeforExecuteDeferJob(PictralData* data) {
    const int base = data->param("ref_frame_index", 0), count = inputCount(*data);
    logReplay(*data, "before --------- frameNum: " + std::to_string(count) + " baseIdx: " + std::to_string(base),
              count);
    const bool isOlder = isOlderForm();
    const auto released = std::count_if(data->vynInputBuff, data->vynInputBuff + count,
                                        [](const VYNBufferInfo& slot) { return !slot.imageBuffer; });
    VYN_LOGI(LOGIC, "releaseFrameNum=%d, baseIdx=%d, baseFId=%lld", static_cast<int>(released), base,
             base >= 0 && base < count ? static_cast<long long>(data->vynInputBuff[base].frameId) : -1LL);
    if (released > 0) {
        int masters = checkMasterNum(data);
        constexpr int kOneTooMany = 7;
        if (data->param("ais_state", -1) == kOneTooMany) {
            const int redundant = getRedundantPSLFrameIdxIn2dolCase(data);
            VYN_LOGI(LOGIC, "defer job current release useless psl ev-- index: %d", redundant);
            if (redundant < masters && !data->vynInputBuff[redundant].imageBuffer) {
                checkTransferTdatabufferToNext(data, redundant);
                data->releaseInputBuffer(redundant);
                removeSlot(*data, redundant);
                --masters;
            }
        }
        if (!isOlder && shouldSwapSlaveframe(data)) updateFrameWhenReleaseSlaveBuf(data, base, masters);
    }
    if (const int partner = data->param("pre_proc_slave_idx", -1); isOlder && partner >= 0)
        keepPartnersOnly(*data, std::min(partner, std::max(inputCount(*data) - 1, 0)));
    logReplay(*data, "after --------- frameNum: " + std::to_string(data->frameNum), data->frameNum + kFramesBehind);
}

// Pairs of frames share an exposure value. Without a negative one it is the first frame.
int VYNRefFrameSelector::getRedundantPSLFrameIdxIn2dolCase(PictralData* data) {
    int32_t evs[20]{};
    data->pParamsHolder->getArray("input_ev_list:", evs, std::size(evs));
    int32_t* const end = evs + std::min<int>(inputCount(*data) + 1, std::size(evs));
    int32_t* const negative = std::find_if(evs, end, [](int32_t ev) { return ev < 0; });
    return negative == end ? 0 : 2 * static_cast<int>(negative - evs);
}

bool VYNRefFrameSelector::shouldSwapSlaveframe(PictralData* data) {
    const auto runs = [data](AlgoType type) { return isAlgoEnabled(data, type); };
    const char* reason = nullptr;
    if (data->capMode == CAP_MODE_PORTRAIT &&
        (runs(ALGO_TYPE_TURBO_HDR) || runs(ALGO_TYPE_SUPERNIGHT) || runs(ALGO_TYPE_HYBRIDRAW)))
        reason = "bokeh + turbo/hybrid";
    else if (runs(ALGO_TYPE_MFNR) && runs(ALGO_TYPE_BOKEH))
        reason = "mfnr + bokeh";
    else if ((runs(ALGO_TYPE_MFLL) || runs(ALGO_TYPE_AINR)) && runs(ALGO_TYPE_BOKEH))
        reason = " mfll||ainr + bokeh";
    if (reason) VYN_LOGI(LOGIC, "%s", reason);
    return reason != nullptr;
}

void VYNRefFrameSelector::updateFrameWhenReleaseSlaveBuf(PictralData* data, int baseIndex, int slaveStart) {
    putBehind(*data, Slaves(*data, slaveStart, deferredPartner(*data, baseIndex)), baseIndex);
}

}  // namespace android
