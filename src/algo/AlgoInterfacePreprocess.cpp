// The request's first step: the base frame is chosen, the quick picture starts, algorithms prepare themselves.

#include "base/VYNJsonParser.h"
#include "base/VYNPlatform.h"
#include "base/VYNText.h"
#include "base/VYNUtils.h"
#include "manager/VYNManagerBase.h"
#include "model/CameraMap.h"
#include "model/CaptureKind.h"
#include "model/InputSlots.h"
#include "reference/process/VYNRefFrameProcessor.h"
#include "reference/select/VYNRefFrameSelector.h"

#include <pictral/AlgoInterface.h>
#include <pictral/AlgoUnitStatusMgr.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include <algorithm>
#include <map>
#include <mutex>
#include <utility>

namespace android {
namespace {

using Done = void (*)(PictralData*);

constexpr int kRole3ASync = 200;
constexpr int kHybridRawPickFrame = 3;

const VYNVendorTagMap& vendorTags(const PictralData& data) {
    static const VYNVendorTagMap none;
    return data.pVendorTAG ? *data.pVendorTAG : none;
}

// ---- the end of an algorithm's own pre-processing

// The capture goes on, and its record may be gone, as soon as the manager hears of the end. So an algorithm that ends
// early is kept waiting until the record is no longer needed here.
class PendingEnds {
public:
    static PendingEnds& get() {
        static auto* ends = new PendingEnds;
        return *ends;
    }
    void expect(PictralData* data, Done done) {
        std::lock_guard lock(mMutex);
        mEnds[data] = {done, true, false};
    }
    // For the algorithm to call.
    static void ended(PictralData* data) { get().end(data, false); }
    // The record is no longer needed here.
    void release(PictralData* data) { end(data, true); }

private:
    struct End {
        Done done;
        bool isHeldBack, isDue;
    };
    void end(PictralData* data, bool isReleased) {
        Done done;
        {
            std::lock_guard lock(mMutex);
            const auto found = mEnds.find(data);
            if (found == mEnds.end()) return;  // told before
            End& end = found->second;
            (isReleased ? end.isHeldBack : end.isDue) = !isReleased;
            if (end.isHeldBack || !end.isDue) return;
            done = end.done;
            mEnds.erase(found);
        }
        done(data);
    }

    std::mutex mMutex;  // over mEnds
    std::map<PictralData*, End> mEnds;
};

}  // namespace

// The choice of one capture's base frame.
struct AlgoInterface::PreprocessPass {
    AlgoInterface& algos;
    PictralData& data;
    const Done callback;  // null for a capture that is only stored
    IRefFrameProcessorObserver* observer = nullptr;
    std::function<void(PictralData*)> selected{};
    VYNParamsHolder& params = *data.pParamsHolder;
    VYNRefFrameSelector* const selector = algos.mRefFrameSelector;
    VYNRefFrameProcessor* const processor = algos.mRefFrameProcessor;
    const bool isParallel = params.get("is_vyn_parallel_mode", false);

    bool hasGoldenIndex = false;
    int base = -1;
    bool algoTellsEnd = false;
    std::vector<VYNBufferInfo> buffers{};  // for the quick result, as are the next ones
    std::vector<void*> logicMetadata{}, physicMetadata{};
    rect_info_t crop{};

    int64_t execute();

private:
    void prepareRecord();
    void setBase(int index);
    bool isFrame(int index) const { return index >= 0 && index < inputCount(data); }
    bool hasQuickResult() const { return params.get("quick_jpeg", false) && !params.get("need_clear_pipeline", false); }
    bool isBokehBurst() const;
    int64_t runDeferredJob();
    void findGoldenIndex();
    int64_t runWithoutQuickResult();
    void chooseForQuickResult();
    void askAlgo(AlgoType first);
    void copyBaseFrame();
    int64_t noteTimestamp();
    void tellManager();
};

int64_t AlgoInterface::preprocessStored(PictralData* data, IRefFrameProcessorObserver* observer,
                                        const std::function<void(PictralData*)>& selected) {
    VYN_TRACE("AlgoInterface::preprocessStored");
    if (!mRefFrameProcessor) {
        VYN_LOGE(ALGO_INTERFACE, "mRefFrameProcessor is null");
        return -1;
    }
    return PreprocessPass{*this, *data, nullptr, observer, selected}.execute();
}

int64_t AlgoInterface::preprocess(void* data, void (*callback)(PictralData*)) {
    VYN_TRACE("AlgoInterface::preprocess");
    auto* const record = static_cast<PictralData*>(data);
    if (!record || !record->pParamsHolder) {
        VYN_LOGE(ALGO_INTERFACE, "no record or no parameters: %p", data);
        if (record) callback(record);
        return -1;
    }
    return PreprocessPass{*this, *record, callback}.execute();
}

// The record belongs to the callback's receiver from the call on.
int64_t AlgoInterface::PreprocessPass::execute() {
    const bool isStored = !callback, isDeferredJob = !isStored && params.get("capture_job_type", -1) == 1;
    if (processor && !isDeferredJob) processor->init(&data, VYN_INIT, isStored);
    prepareRecord();
    const auto hasOtherRole = [&](const VYNBufferInfo& slot) { return slot.role != data.vynInputBuff[0].role; };
    if (!isParallel && std::any_of(data.vynInputBuff, data.vynInputBuff + inputCount(data), hasOtherRole))
        algos.adjustInputSeq(&data);
    if (isDeferredJob) return runDeferredJob();

    findGoldenIndex();
    if (!hasQuickResult()) return runWithoutQuickResult();
    chooseForQuickResult();
    const int64_t timestamp = isFrame(base) ? noteTimestamp() : -1;
    if (!isStored) algos.debug3ASyncProcess(&data, timestamp);  // the stored frames are the job's: its replay does it
    tellManager();
    if (processor) processor->process(&data, buffers, logicMetadata, physicMetadata, &crop);
    params.remove("raw_remosaic_done");  // only the quick result's image was binned
    if (algoTellsEnd)
        PendingEnds::get().release(&data);
    else if (callback)
        callback(&data);
    return timestamp;
}

void AlgoInterface::PreprocessPass::prepareRecord() {
    int index = 0;
    while (index < kMaxInputFrames - 1 && !data.vynInputBuff[index].imageBuffer) ++index;
    if (!data.vynInputBuff[index].imageBuffer) index = 0;
    VynBufferDesc desc;
    camVynBufferDesc(data.vynInputBuff[index].imageBuffer, &desc);
    VYN_LOGI(ALGO_INTERFACE, "index: %d, role: %d, buffer width: %d, height: %d", index, data.vynInputBuff[index].role,
             desc.width, desc.height);
    static_cast<__tag_rect&>(data.cropRect) = {0, 0, static_cast<int32_t>(desc.width),
                                               static_cast<int32_t>(desc.height)};
    data.ispDeviceMgr = algos.mIspDeviceMgr;

    params.set("jni_custom_data_callback_ptr", addressText(reinterpret_cast<void*>(algos.mDataCallback)));
    params.set("reference_frame_selector_ptr", addressText(selector));
    params.set("reference_frame_processor_ptr", addressText(processor));
    params.set("preprocess_start", std::to_string(getPresentTime()));
}

void AlgoInterface::PreprocessPass::setBase(int index) {
    base = index;
    params.set("ref_frame_index", std::to_string(base));
}

bool AlgoInterface::PreprocessPass::isBokehBurst() const {
    return (isAlgoEnabled(&data, ALGO_TYPE_MFLL) || isAlgoEnabled(&data, ALGO_TYPE_AINR)) &&
           isAlgoEnabled(&data, ALGO_TYPE_BOKEH);
}

void AlgoInterface::PreprocessPass::tellManager() {
    if (auto* const manager = reinterpret_cast<VYNManagerBase*>(params.get<int64_t>("vynmanager_ptr", 0)))
        manager->afterCapture(&data);
}

int64_t AlgoInterface::PreprocessPass::runDeferredJob() {
    if (selector) selector->updateParamsBeforExecuteDeferJob(&data);
    const int64_t timestamp = params.get<int64_t>("ref_frame_timestamp", -1);
    if (hasQuickResult()) algos.debug3ASyncProcess(&data, timestamp);
    tellManager();
    VYN_LOGI(LOGIC, "execute defer job, refTimestamp=%lld", static_cast<long long>(timestamp));
    callback(&data);
    return timestamp;
}

// Some cameras say themselves which frame of a burst is the best.
void AlgoInterface::PreprocessPass::findGoldenIndex() {
    base = data.metaIndex;
    int count = params.get("capture_mfnr_num", 0);
    if (count == 0) count = std::min(data.frameNum, 6);
    if (count < 1 || count > kMaxInputFrames) return;

    constexpr char kTag[] = "com.mediatek.mfnrfeature.goldenindex";
    const auto read = [&](const camera_metadata* metadata) {
        const int index = VYNMetadata::getValue(metadata, vendorTags(data), kTag, int32_t{-1});
        hasGoldenIndex = isFrame(index);
        if (hasGoldenIndex) base = index;
        return hasGoldenIndex;
    };
    const camera_metadata *logic = data.logicMetadata[count - 1], *physic = data.physicMetadata[count - 1];
    if (!logic) VYN_LOGI(ALGO_INTERFACE, "mfnrNum: %d, logicMetadata is null!", count);
    if (logic && read(logic)) return;
    if (!physic)
        VYN_LOGI(ALGO_INTERFACE, "mfnrNum: %d, physicMetadata is null!", count);
    else if (read(physic))
        VYN_LOGI(ALGO_INTERFACE, "get goldenindex from physical is %d", base);
}

int64_t AlgoInterface::PreprocessPass::runWithoutQuickResult() {
    AlgoUnitStatusMgr::getInstance()->setAllowRefUninitLocked(true);
    if (processor) processor->cancelProcess();
    tellManager();
    const AlgoType first = data.algoFlag.empty() ? ALGO_TYPE_NONE : data.algoFlag.front();
    const bool isSelected =
        first == ALGO_TYPE_TURBO_HDR || first == ALGO_TYPE_MFNR ||
        (first == ALGO_TYPE_HYBRIDRAW && VYNRefFrameSelector::hybridrawSupportVersion() == kHybridRawPickFrame);
    if (isSelected && selector) {
        const int index = selector->getReference(&data);
        setBase(isFrame(index) ? index : -1);
        if (selected) selected(&data);
    } else {
        if (isBokehBurst()) {
            base = std::max(base, 0);
            if (selector) selector->releaseSlaveBuffer(&data, base, -1);
        }
        setBase(base);
    }
    VYN_LOGI(LOGIC, "isQuickJpegSupport is false");
    if (callback) callback(&data);
    return -1;
}

void AlgoInterface::PreprocessPass::chooseForQuickResult() {
    if (observer) observer->setQuickTaskBlock(true);
    const AlgoType first = data.algoFlag.empty() ? ALGO_TYPE_NONE : data.algoFlag.front();
    if (data.algoFlag.empty() || first >= kAlgoTableSize || !algos.mAlgoTable[first].preprocess) {
        if (selector) base = selector->getReference(&data, buffers, logicMetadata, physicMetadata, &crop);
        setBase(isFrame(base) ? base : -1);
        if (selected) selected(&data);
        return;
    }

    if (hasGoldenIndex) {
        setBase(base);
        VYN_LOGI(ALGO_INTERFACE, "get goldenindex : %d, bypass preprocess", base);
    } else if (isParallel) {
        VYN_LOGI(ALGO_INTERFACE, "get goldenindex fail, force set 'baseIdx = -1' in parallel mode");
        base = -1;
    } else if (!callback || algos.ispUsers() != 0) {
        askAlgo(first);
    } else {
        VYN_LOGI(ALGO_INTERFACE, "get goldenindex fail, force set 'baseIdx = -1' while 'mInitFlag == 0'");
        base = -1;
    }
    if (isBokehBurst()) {
        if (!hasGoldenIndex) {
            VYN_LOGE(ALGO_INTERFACE, "bokeh not get baseIdx from meta");
            setBase(0);
        }
        VYN_LOGI(ALGO_INTERFACE, "bokeh mode release slavebuffer baseIdx: %d", base);
        if (selector) selector->releaseSlaveBuffer(&data, base, -1);
    }
    copyBaseFrame();
}

void AlgoInterface::PreprocessPass::askAlgo(AlgoType first) {
    algoTellsEnd = callback != nullptr;
    if (algoTellsEnd) PendingEnds::get().expect(&data, callback);
    base = algos.mAlgoTable[first].preprocess(&data, algoTellsEnd ? PendingEnds::ended : nullptr);
    VYN_LOGI(ALGO_INTERFACE, "get goldenindex fail, do preprocess get baseIdx: %d", base);
    if (!isFrame(base))
        base = -1;
    else if (!params.contains("ref_frame_index"))
        setBase(base);
}

// The second kind of quick result is made from the base frame itself.
void AlgoInterface::PreprocessPass::copyBaseFrame() {
    if (!processor || params.get("quick_jpeg_version", 1) != 2 || !isFrame(base) ||
        !(isAlgoEnabled(&data, ALGO_TYPE_MFLL) || isAlgoEnabled(&data, ALGO_TYPE_AINR)))
        return;
    const bool readonly = !VYNJsonParser::getJsonValue("com.kelmar.vyn.quick.bitmap.r2y.parallel", false, "");
    const auto copy = [&](AHardwareBuffer* buffer) {
        return static_cast<AHardwareBuffer*>(VYNUtils::copyHardwareBuffer(buffer, nullptr, readonly));
    };
    VYNBufferInfo frame = data.vynInputBuff[base];
    frame.imageBuffer = copy(frame.imageBuffer);
    frame.tdataBuffer = copy(frame.tdataBuffer);
    frame.subImageBuffer = nullptr;
    frame.nativeBlock = nullptr;
    buffers.push_back(frame);
    logicMetadata.push_back(VYNMetadata::copyMetadata(data.logicMetadata[base]));
    physicMetadata.push_back(VYNMetadata::copyMetadata(data.physicMetadata[base]));
}

int64_t AlgoInterface::PreprocessPass::noteTimestamp() {
    const int64_t ofImage = data.vynInputBuff[base].timestamp;
    const int64_t ofSensor =
        VYNMetadata::getValue(data.logicMetadata[base], vendorTags(data), "com.kelmar.sensor.timestamp", ofImage);
    params.set("ref_frame_timestamp", std::to_string(ofSensor));
    if (processor) processor->preCallback(&data);
    VYN_LOGI(ALGO_INTERFACE, "baseIdx: %d, image timestamp: %lld, sensor timestamp: %lld, data: %p", base,
             static_cast<long long>(ofImage), static_cast<long long>(ofSensor), static_cast<void*>(&data));
    return ofSensor;
}

// ---- order of the input frames

void AlgoInterface::adjustInputSeq(PictralData* data) {
    if (!data) return;
    const int masterRole = data->param("master_role", 0);
    VYN_LOGI(LOGIC, "masterRole : %d ", masterRole);
    logSlots(*data, "before", data->frameNum);
    std::vector<InputSlot> slots;
    for (int i = 0; i < inputCount(*data); ++i) slots.push_back(takeSlot(*data, i));
    const auto others = std::stable_partition(slots.begin(), slots.end(),
                                              [&](const InputSlot& slot) { return slot.frame.role == masterRole; });
    for (size_t i = 0; i < slots.size(); ++i) putSlot(*data, static_cast<int>(i), slots[i]);
    const int masters = static_cast<int>(others - slots.begin());
    quickSortFrameId(data, 0, masters - 1);
    quickSortFrameId(data, masters, static_cast<int>(slots.size()) - 1);
    logSlots(*data, "after", data->frameNum);
}

void AlgoInterface::quickSortFrameId(PictralData* data, int low, int high) {
    if (!data || low < 0 || high >= kMaxInputFrames || low >= high) return;
    std::vector<InputSlot> slots;
    for (int i = low; i <= high; ++i) slots.push_back(takeSlot(*data, i));
    // The exposures of one frame keep their order.
    std::stable_sort(slots.begin(), slots.end(),
                     [](const InputSlot& a, const InputSlot& b) { return a.frame.frameId < b.frame.frameId; });
    for (int i = low; i <= high; ++i) putSlot(*data, i, slots[i - low]);
}

// ---- frames that only serve to judge exposure, focus and white balance

namespace {

// Takes these frames out of the capture, so that the others stand without gaps. The one of the given time becomes a
// capture of its own; the others are released.
PictralData* takeOut3ASyncFrames(PictralData& data, long long timestamp) {
    PictralData* single = nullptr;
    std::vector<InputSlot> others;
    int base = data.param("ref_frame_index", -1), meta = data.metaIndex;
    for (int i = 0; i < kMaxInputFrames; ++i) {
        const InputSlot slot = takeSlot(data, i);
        if (slot.frame.role != kRole3ASync) {
            others.push_back(slot);
            continue;
        }
        data.frameNum = std::max(data.frameNum - 1, 0);
        base -= i < data.param("ref_frame_index", -1);
        meta -= i < data.metaIndex;
        if (single || slot.frame.timestamp != timestamp) {
            data.releaseInputBuffer(i);
            continue;
        }
        VYN_LOGI(ALGO_INTERFACE, "debug3ASyncProcess, debug3ASyncIndex: %d", i);
        single = VYN_NEW(PictralData);
        single->vynInputBuff[0] = slot.frame;
        single->logicMetadata[0] = VYNMetadata::copyMetadata(slot.physic);
        single->physicMetadata[0] = VYNMetadata::copyMetadata(slot.physic);
        VYN_FREE(slot.logic);
        VYN_FREE(slot.physic);
    }
    if (others.size() == kMaxInputFrames) return nullptr;
    others.resize(kMaxInputFrames);
    for (int i = 0; i < kMaxInputFrames; ++i) putSlot(data, i, others[i]);
    data.metaIndex = meta;
    if (data.pParamsHolder && data.pParamsHolder->contains("ref_frame_index"))
        data.pParamsHolder->set("ref_frame_index", std::to_string(base));
    return single;
}

}  // namespace

void AlgoInterface::debug3ASyncProcess(PictralData* data, long long timestamp) {
    PictralData* single = data ? takeOut3ASyncFrames(*data, timestamp) : nullptr;
    if (!single) return;
    VynBufferDesc desc;
    camVynBufferDesc(single->vynInputBuff[0].imageBuffer, &desc);
    single->frameNum = 1;
    single->identity = data->identity;
    single->ispDeviceMgr = data->ispDeviceMgr;
    single->pVendorTAG = data->pVendorTAG;
    static_cast<__tag_rect&>(single->cropRect) = {0, 0, static_cast<int32_t>(desc.width),
                                                  static_cast<int32_t>(desc.height)};
    single->pParamsHolder = data->pParamsHolder ? data->pParamsHolder->copy() : VYN_NEW(VYNParamsHolderImpl);
    const KV params = {{"crop_width", std::to_string(desc.width)},
                       {"crop_height", std::to_string(desc.height)},
                       {"crop_type", std::to_string(CROP_TYPE_UPSCALE)},
                       {"thdr_grf_info", "0"},
                       {"aicutparambmpobj", "0"}};
    for (const auto& [key, value] : params) single->pParamsHolder->set(key, value);

    for (const AlgoType type : {ALGO_TYPE_RAW2YUV, ALGO_TYPE_ROTATE_MIRROR})
        if (const auto process = word(type, &AlgoInterfaceFunc::process)) process(single);
    debug3ASyncPost(single);
    VYN_DELETE(single);
}

}  // namespace android
