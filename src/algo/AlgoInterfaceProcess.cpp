// An algorithm at work on a capture: its inputs in its format, its watchdog, its times.

#include "algo/AlgoRun.h"
#include "base/AutoTimeCalculater.h"
#include "base/VYNErrorCode.h"
#include "base/VYNMemMonitor.h"
#include "base/VYNPlatform.h"
#include "base/VYNProperties.h"
#include "base/VYNTimer.h"
#include "encode/JpegCodec.h"
#include "image/AlignSamples.h"
#include "model/CaptureImages.h"
#include "model/CaptureKind.h"
#include "model/Names.h"
#include "model/PixelFormats.h"
#include "offline/HwSteps.h"
#include "overlay/VYNDrawAlgoText.h"

#include <pictral/AlgoInterface.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNDump.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include <unistd.h>

#include <algorithm>
#include <optional>

namespace android {
namespace {

// Where the times of a night capture's first stage end in its list; the drawer resets it after the second stage. The
// mutex also covers the drawer.
constinit std::mutex splitMutex;
int gCapAlgoTextCount = 0;

bool isNightAlgo(AlgoType type) {
    return type == ALGO_TYPE_SUPERNIGHT || type == ALGO_TYPE_DARKSIGHT || type == ALGO_TYPE_PORTRAIT_SUPERNIGHT;
}

bool isRaw(AHardwareBuffer* image) {
    VynBufferDesc desc;
    camVynBufferDesc(image, &desc);
    return getDataType(desc.format) == DATA_TYPE_RAW;
}

void addTime(const std::string& name, const std::string& ms) { gReserveValue.push_back({"cb_timer_" + name, ms}); }

}  // namespace

void setProcessType(PictralData& data, int type) {
    if (data.pParamsHolder) data.pParamsHolder->set("process_type" + std::to_string(gettid()), std::to_string(type));
}

int developRaw(AlgoInterface& algos, PictralData& data) {
    const auto process = algos.getWrapperAlgoList()[ALGO_TYPE_PRE_RAW2YUV].process;
    if (!process) return -1;
    const IspUser user(algos, data);
    setProcessType(data, PROCESS_TYPE_R2Y_SEGMENT);
    return process(&data);
}

// One capture on its way through its algorithms.
struct AlgoInterface::ProcessPass {
    AlgoInterface& algos;
    PictralData& data;
    const uint32_t* const userCounts;
    AlgoCaptureProcessDataInfo* const record = algos.getAlgoCaptureProcessDataInfo(&data);
    const bool deferred = data.param("capture_job_type", 0) == 1;
    const bool isParallel = data.param("is_vyn_parallel_mode", false) && isParallelMode(data.capMode);
    AlgoRun& run = *AlgoRun::ofThread();

    uint32_t inputFormat = 0;
    int64_t earlierNightMs = 0;  // of the stage before a night capture is processed again
    bool timesAreDrawn = false;
    bool noiseWasReduced = false;
    std::vector<BufferRef> aligned{};  // 10-bit images of a deferred job, whose backup shares them
    std::optional<StageWatchdog> watchdog{};

    bool execute();
    void addWaitingTimes();
    void printMetadata();
    void alignInputs();
    void restoreInputs();
    void decodeJpeg();
    void startWatchdog();
    void unpackRaw();
    bool runAlgo(size_t i);
    bool waitForTurn(AlgoType type, const std::string& name);
    bool takeStop(const std::string& name);
    void call(AlgoType type, const std::string& name, size_t i, int64_t start);
    void reduceNoise(AlgoType type);
    void markNightSplit(AlgoType type);
    void leave();
    void developLeftRaw();
    void drawTimes();
};

int AlgoInterface::process(void* data) {
    uint32_t userCounts[kAlgoTypeCount];
    std::copy(std::begin(m_initFlag), std::end(m_initFlag), userCounts);
    return processWith(static_cast<PictralData*>(data), userCounts);
}

int AlgoInterface::processWith(PictralData* data, const uint32_t* userCounts) {
    VYN_TRACE("AlgoInterface::process");
    VYN_LOGI(ALGO_INTERFACE, "AlgoInterface::process start");
    if (!data) {
        VYN_LOGI(ALGO_INTERFACE, "AlgoInterface::process params is NULL");
        return 1;
    }
    m_curThreadId = gettid();
    gReserveValue.clear();
    ProcessPass pass{*this, *data, userCounts};
    if (!pass.execute()) return 0;
    VYN_LOGI(ALGO_INTERFACE, "AlgoInterface::process end, frameIndex: %d", data->frameIndex);
    return 1;
}

bool AlgoInterface::ProcessPass::execute() {
    AHardwareBuffer*& picture = data.vynInputBuff[0].imageBuffer;
    if (isParallel && !picture) {
        VYN_LOGE(ALGO_INTERFACE, "no picture to deliver, the end of the capture finds another");
        return true;
    }
    addWaitingTimes();
    printMetadata();
    alignInputs();
    if (data.param("is_single_jpeg_from_3rd_app", false)) decodeJpeg();

    const VYNBufferInfo& first = data.vynInputBuff[0];
    VYN_LOGI(ALGO_INTERFACE, "mode: %d, process frameIndex: %d, frameId: %lld, timestamp: %lld", data.capMode,
             data.frameIndex, static_cast<long long>(first.frameId), static_cast<long long>(first.timestamp));
    VYN_TRACE_COUNTER("INTERFACE_FRM", data.frameNum);
    startWatchdog();
    if (data.param("quick_jpeg", false) && !data.algoFlag.empty())
        addTime("pre_" + algoTypeToString(data.algoFlag.front()).substr(sizeof("vyn_algo_") - 1),
                data.param("cb_timer_preprocess"));
    if (inputFormat != kRaw16) AutoTimeCalculater::clear(0);
    timesAreDrawn = VYNDrawAlgoText::getCapAlgoVisualFlag(&data);

    unpackRaw();
    if (picture) VYN_BUFFER_ACQUIRE(picture);
    BufferRef former(picture);  // the algorithms may lose it
    size_t done = 0;
    while (done < data.algoFlag.size() && runAlgo(done)) ++done;
    // What a stop interrupted is no picture, also in the last algorithm.
    if (done < data.algoFlag.size() || (deferred && takeStop("delivery"))) {
        watchdog.reset();
        restoreInputs();
        return false;
    }
    if (!picture) replaceLostPicture(data, std::move(former));
    former.reset();
    developLeftRaw();
    drawTimes();
    algos.postProcess(&data);  // ends the watchdog before it delivers
    return true;
}

void AlgoInterface::ProcessPass::addWaitingTimes() {
    int64_t waited = getPresentTime() - static_cast<int64_t>(data.param<uint64_t>("preprocess_end", 0));
    const VYNParamsHolder* params = data.pParamsHolder;
    if (params && params->contains("night_algo_process_time") && params->contains("reprocess_time")) {
        earlierNightMs = params->get<uint32_t>("night_algo_process_time", 0);
        waited += params->get<uint32_t>("proc_queue_wait", 0);
        addTime("reprocess_time", params->get("reprocess_time"));
    }
    addTime("proc_queue_wait", std::to_string(waited));
}

void AlgoInterface::ProcessPass::printMetadata() {
    if (vynGetDebugPropInt("vendor.vyn.logic.snapshot.metadata.debug") == 0) return;
    for (int i = 0; i < std::min(data.frameNum, kMaxInputFrames); ++i) {
        VYN_LOGI(ALGO_INTERFACE, "[snapshot] print meta info[%d/%d] for camera %d, frameIdx: %d", i, data.frameNum,
                 data.cameraId, data.frameIndex);
        VYNMetadata::debugMetadataInfo(nullptr, data.logicMetadata[i], data.physicMetadata[i]);
    }
}

// Captures of parallel modes had their samples moved when the frames came.
void AlgoInterface::ProcessPass::alignInputs() {
    VynBufferDesc desc;
    camVynBufferDesc(data.vynInputBuff[0].imageBuffer, &desc);
    inputFormat = desc.format;
    if (!is10Bit(inputFormat) || isParallel) return;
    std::vector<AHardwareBuffer*> done;
    for (int i = 0; i < std::min(data.frameNum, kMaxInputFrames); ++i) {
        AHardwareBuffer* const image = data.vynInputBuff[i].imageBuffer;
        if (!image || std::find(done.begin(), done.end(), image) != done.end()) continue;
        done.push_back(image);
        if (!alignSamples(image, false) || !deferred) continue;
        VYN_BUFFER_ACQUIRE(image);
        aligned.emplace_back(image);
    }
    VYN_LOGI(LOGIC, "convert 10bit MSB to LSB for pictral");
}

// The job will come again with the same images.
void AlgoInterface::ProcessPass::restoreInputs() {
    for (const BufferRef& image : aligned) alignSamples(image.get(), true);
}

// A picture that can't be decoded goes back as it came.
void AlgoInterface::ProcessPass::decodeJpeg() {
    getOrientationFromExif(&data);
    if (swJpegToNv21(&data) != 0) data.algoFlag.clear();
    parseJpegRealOrientation(&data);
}

void AlgoInterface::ProcessPass::startWatchdog() {
    const bool isHot = data.param("thermal_level", -1) > 8;
    watchdog.emplace(algos, isHot ? VYN_TIMER_PROCESS_HOT : VYN_TIMER_PROCESS);
    run.begin();
}

void AlgoInterface::ProcessPass::unpackRaw() {
    const auto unpack = std::find(data.algoFlag.begin(), data.algoFlag.end(), ALGO_TYPE_UNPACK_MIPI_RAW);
    if (unpack == data.algoFlag.end()) return;
    VYN_LOGI(LOGIC, "unpack before process");
    run.currentAlgo = ALGO_TYPE_UNPACK_MIPI_RAW;
    if (const auto process = algos.word(ALGO_TYPE_UNPACK_MIPI_RAW, &AlgoInterfaceFunc::process)) process(&data);
    data.algoFlag.erase(unpack);
}

// False when the job was stopped before this algorithm.
bool AlgoInterface::ProcessPass::runAlgo(size_t i) {
    const int64_t start = steadyMs();
    const AlgoType type = data.algoFlag[i];
    const std::string name = algoTypeToString(type), stage = name + "_proc";
    const uint32_t users = type < kAlgoTypeCount ? userCounts[type] : 0;
    run.currentAlgo = type;
    VYN_LOGI(ALGO_INTERFACE, "process_size: %d, procFlag: %s %d, m_initFlag: %d noiseReductionFlag %d",
             static_cast<int>(data.algoFlag.size()), name.c_str(), type, users, data.noiseReductionFlag);

    if (deferred && !waitForTurn(type, name)) return false;
    VYNMemMonitor::getInstance().beforePictral(&data, stage);
    if (users > 0 && algos.word(type, &AlgoInterfaceFunc::process)) call(type, name, i, start);
    reduceNoise(type);
    markNightSplit(type);
    VYNMemMonitor::getInstance().afterPictral(&data, stage);
    if (deferred) leave();
    return true;
}

// A pause may last for hours, so no watchdog runs meanwhile.
bool AlgoInterface::ProcessPass::waitForTurn(AlgoType type, const std::string& name) {
    std::unique_lock lock(algos.mDeferJobMutex);
    if (algos.mDeferJobPaused) {
        watchdog->disarm();
        algos.mDeferJobResumed.wait(lock, [&] { return !algos.mDeferJobPaused; });
        watchdog->arm();
    }
    if (takeStop(name)) return false;
    if (!record) return true;
    if (record->mRunningAlgos.empty()) record->mRunningAlgos.resize(1);
    record->mRunningAlgos.front() = type;
    return true;
}

bool AlgoInterface::ProcessPass::takeStop(const std::string& name) {
    if (!record || !record->mStopped.exchange(false)) return false;
    VYN_LOGI(LOGIC, "Stop %s!", name.c_str());
    return true;
}

void AlgoInterface::ProcessPass::call(AlgoType type, const std::string& name, size_t i, int64_t start) {
    VYNDump::dumpProcess(type, "before", &data, i);
    int status;
    {
        const AutoTimeCalculater time(name, -1, 0);
        VYN_TRACE("%s_proc", name.c_str());
        algos.openIspDev(&data);
        status = algos.word(type, &AlgoInterfaceFunc::process)(&data);
        algos.closeIspDev();
    }
    if (status != 0) {
        data.algoErrors.push_back({std::to_string(type), std::to_string(status)});
        if (!deferred) VYNErrorCode::setErrorCode(ERROR_MAP_CAPTURE, type, status, false);
    }
    VYNDump::dumpProcess(type, "after", &data, i);
    const int64_t ms = steadyMs() - start;
    run.returned(type, ms);
    addTime(VYNDrawAlgoText::capAlgoToShortString(name), std::to_string(ms + (i == 0 ? earlierNightMs : 0)));
}

// Once, after the first algorithm of the list.
void AlgoInterface::ProcessPass::reduceNoise(AlgoType type) {
    if (data.noiseReductionFlag == 0 || std::exchange(noiseWasReduced, true) || !isQcomPlatform()) return;
    const int64_t start = steadyMs();
    if (data.pParamsHolder) data.pParamsHolder->set("need_roi_crop", "1");
    algos.openIspDev(&data);
    ipeProcess(&data);
    algos.closeIspDev();
    const int64_t ms = steadyMs() - start;
    if (type < kAlgoTableSize) run.cost[type] += ms;
    addTime("ipeNR", std::to_string(ms));
}

void AlgoInterface::ProcessPass::markNightSplit(AlgoType type) {
    if (!timesAreDrawn || data.ispDeviceMgr || !isNightAlgo(type)) return;
    std::lock_guard lock(splitMutex);
    if (gCapAlgoTextCount == 0) gCapAlgoTextCount = static_cast<int>(gReserveValue.size());
}

// The algorithm that a stop interrupted must run again for the next capture.
void AlgoInterface::ProcessPass::leave() {
    std::lock_guard lock(algos.mDeferJobMutex);
    if (!record || record->mRunningAlgos.empty()) return;
    AlgoType& running = record->mRunningAlgos.front();
    if (record->mStopped && algos.word(running, &AlgoInterfaceFunc::cancel))
        algos.sendCancelStatusToAlgo(record->mPictralData, {running}, false);
    running = ALGO_TYPE_NONE;
}

// Its merge failed, or a frame was missing. No encoder takes a raw image.
void AlgoInterface::ProcessPass::developLeftRaw() {
    if (data.rawImage || !isRaw(data.vynInputBuff[0].imageBuffer)) return;
    run.currentAlgo = ALGO_TYPE_PRE_RAW2YUV;
    const int status = developRaw(algos, data);
    VYN_LOGE(ALGO_INTERFACE, "the picture was still raw, developed: %d", status);
}

void AlgoInterface::ProcessPass::drawTimes() {
    // The chart of a parallel capture is drawn in the same place, and holds more.
    const bool hasChart =
        data.param("picture_visualization_enable", false) && data.param("key_all_algos_proc_time", 0) != 0;
    if (timesAreDrawn && !hasChart) {
        std::lock_guard lock(splitMutex);
        VYNDrawAlgoText::drawCaptureAlogInfos(&data, data.logicMetadata[0], gReserveValue, gCapAlgoTextCount);
    }
    AutoTimeCalculater::printDebugInfoToYUV(data.vynInputBuff[0].imageBuffer, 0);
    if (inputFormat != kRaw16) AutoTimeCalculater::clear(0);
}

}  // namespace android
