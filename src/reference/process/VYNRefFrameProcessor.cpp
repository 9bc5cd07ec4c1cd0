/*
 * Runs the algorithms for quick pictures on a main worker, and hands records that also need a
 * full-size picture to an optional second one. Clients' calls become commands in a worker's queue;
 * serve takes them out one by one, and handleInstruction or handleProcess acts on them. Algorithms
 * stay initialised between pictures and are released some seconds after the last one, by a timer
 * that sends the main worker a command. A flag in AlgoUnitStatusMgr, the count of deferred records
 * and the timer together decide whether a release may go ahead. Records are counted from newRecord
 * to their end, and stop waits for that count to reach zero.
 */
#include "reference/process/VYNRefFrameProcessor.h"

#include "base/AutoTimeCalculater.h"
#include "base/VYNJsonParser.h"
#include "base/VYNProperties.h"
#include "base/VYNText.h"
#include "model/CaptureImages.h"
#include "model/ExtensionBlocks.h"
#include "model/Names.h"
#include "reference/process/QuickGl.h"

#include <pictral/AlgoInterface.h>
#include <pictral/AlgoUnitStatusMgr.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VynBuffer.h>

#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>

namespace android {
namespace {

constexpr int kIdleSeconds = 5, kIdleTimer = 5;  // the timer's number in the log
constexpr int kWorkerNice = -20;

// Needed once only: a worker that runs serves every capture.
bool wantsQuickPicture(const PictralData& data) {
    // A missing version counts as 1, so without the device's setting a capture has to ask for
    // version 2.
    return VYNJsonParser::getJsonValue("com.kelmar.vyn.quick.bitmap.support", false, "") ||
           data.param("quick_jpeg_version", 1) == 2;
}

// A deferred capture also gets a picture of the full size, unless the algorithms left no image to make it of.
bool hasDeferredPicture(const PictralData& record) {
    VynBufferDesc image;
    camVynBufferDesc(record.vynInputBuff[0].imageBuffer, &image);
    return record.param("capture_job_type", -1) == 1 && record.param("quick_jpeg_version", 1) == 2 &&
           getDataType(image.format) == DATA_TYPE_YUV;
}

void allowUninit(bool isAllowed) { AlgoUnitStatusMgr::getInstance()->setAllowRefUninitLocked(isAllowed); }
bool isUninitAllowed() { return AlgoUnitStatusMgr::getInstance()->getAllowRefUninitLocked(); }

}  // namespace

// A command thread that knows its processor and which of the processor's methods to run, so that
// one start routine serves both workers.
struct VYNRefFrameProcessor::Worker : VYNCmdThread {
    Worker(VYNRefFrameProcessor& processor, Body threadBody) : owner(processor), body(threadBody) {}

    VYNRefFrameProcessor& owner;
    const Body body;
};

// ---- life

VYNRefFrameProcessor::VYNRefFrameProcessor(AlgoInterface* algoInterface)
    : mAlgoInterface(algoInterface), mQuickJpegDebug(vynGetDebugPropInt("vendor.vyn.logic.quick.jpeg.debug")) {}

VYNRefFrameProcessor::~VYNRefFrameProcessor() {
    // Has to come first: the workers' threads use the objects that are deleted below.
    stop();
    for (std::atomic<Worker*>* worker : {&mMainWorker, &mDeferredWorker}) {
        Worker* gone = worker->exchange(nullptr);
        VYN_DELETE(gone);
    }
}

// The main worker hands its last records to the second one and leaves that one's algorithms alone. Both may arm the
// timer until they have ended; its callback takes mMutex, so nothing is waited for with it.
void VYNRefFrameProcessor::stop() {
    {
        const std::lock_guard lock(mMutex);
        // A second call, such as the destructor's after a client's, returns at once. The flag also
        // keeps startWorker from making workers and the timer's callback from sending commands.
        if (std::exchange(mIsClosing, true)) return;
    }
    for (Worker* worker : {mMainWorker.load(), mDeferredWorker.load()})
        if (worker) worker->exit();
    // On its way out the main worker kept the second one's algorithms initialised. With both
    // ended, nobody uses them any more.
    if (mDeferredWorker) doUninit();
    mIdleTimer.destroy(true);
    std::unique_lock lock(mWorkMutex);
    // Records may outlive the workers, and their end calls endWork on this object, so it has to
    // last until the count is zero.
    mWorkDone.wait(lock, [this] { return mWork == 0; });
}

void VYNRefFrameProcessor::setRefProcessObserver(IRefFrameProcessorObserver* observer) {
    // Exclusive, while notices hold the lock shared: once this returns, no notice is still running
    // on the former observer. An observer must not call this from within a notice, as it would
    // wait for itself.
    const std::lock_guard lock(mObserverMutex);
    mObserver = observer;
}

void VYNRefFrameProcessor::setQuickTaskBlock(bool isBlocked) {
    const std::shared_lock lock(mObserverMutex);
    if (mObserver) mObserver->setQuickTaskBlock(isBlocked);
}

// ---- records and notices that are not finished yet

void VYNRefFrameProcessor::beginWork() {
    const std::lock_guard lock(mWorkMutex);
    ++mWork;
}

void VYNRefFrameProcessor::endWork() {
    const std::lock_guard lock(mWorkMutex);
    // Notified with the lock held, so that stop can't return, and the condition be destroyed,
    // before the call is over.
    if (--mWork == 0) mWorkDone.notify_all();
}

bool VYNRefFrameProcessor::hasWork() {
    const std::lock_guard lock(mWorkMutex);
    return mWork != 0;
}

VYNRefFrameProcessor::Record VYNRefFrameProcessor::newRecord() {
    // Counted before the record exists; from then on its deleter, which holds this processor,
    // takes the count back.
    beginWork();
    Record record(VYN_NEW(PictralData), {this});
    record->pAlgoInterface = mAlgoInterface;  // the records of captures don't always name them
    record->ispDeviceMgr = mAlgoInterface->getIspDeviceMgr();
    return record;
}

void VYNRefFrameProcessor::RecordEnd::operator()(PictralData* record) const {
    if (record->pParamsHolder) freeExtensionBlocks(takeExtensionBlocks(*record->pParamsHolder));
    VYN_DELETE(record);
    // Comes last, because stop may return right after it and the processor be destroyed.
    owner->endWork();
}

// ---- what clients ask for

int VYNRefFrameProcessor::init(PictralData* data, VYNCmdType type, bool withDeferredWorker) {
    // Zero also stands for having nothing to do: no data, a capture from a camera extension, or no
    // worker for it.
    if (!data || !data->pParamsHolder || data->param("is_from_camera_extension", false)) return 0;
    Worker* const worker = startWorker(mMainWorker, &VYNRefFrameProcessor::workingThread, *data);
    if (!worker) return 0;
    // The result isn't needed: without a second worker handleProcess ends the records itself.
    if (withDeferredWorker) startWorker(mDeferredWorker, &VYNRefFrameProcessor::phase2WorkingThread, *data);
    VYN_LOGI(LOGIC, "KEY_CAPTURE_JOB_TYPE: %d, type: %s", data->param("capture_job_type", -1), vynCmdName(type));
    Record record = makeInitRecord(*data);
    VYN_LOGI(LOGIC, "sendCmd: %s, pVendorTAG=%p", vynCmdName(type), static_cast<void*>(record->pVendorTAG));
    return send(*worker, type, std::move(record));
}

int VYNRefFrameProcessor::uninit() {
    // Without a worker nothing was initialised through it. With one, the release happens on its
    // thread, behind the checks in handleInstruction.
    Worker* const worker = mMainWorker;
    return worker ? send(*worker, VYN_UNINIT, nullptr) : 0;
}

// An empty command ends what the start has begun.
void VYNRefFrameProcessor::cancelProcess() {
    if (Worker* const worker = mMainWorker)
        send(*worker, VYN_PROC, nullptr);
    else
        setQuickTaskBlock(false);
}

// ---- workers

VYNRefFrameProcessor::Worker* VYNRefFrameProcessor::startWorker(std::atomic<Worker*>& worker, Body body,
                                                                const PictralData& data) {
    // A quick look without the lock. It is repeated below with mMutex held, since two clients may
    // get here at once and only one may start the thread.
    if (Worker* const running = worker) return running;
    if (!wantsQuickPicture(data)) return nullptr;
    const std::lock_guard lock(mMutex);
    if (worker || mIsClosing) return worker;
    sigval self{};
    self.sival_ptr = this;
    // One timer serves both workers. When it can't be made the worker starts all the same.
    if (!mIdleTimer.exists() && mIdleTimer.create(onUninitTimeOut, self) != 0)
        VYN_LOGI(LOGIC, "timer_create faild, type: %d", kIdleTimer);
    Worker* made = VYN_NEW(Worker, *this, body);
    if (pthread_create(&made->mThread, nullptr, runWorker, made) != 0) {
        VYN_LOGE(LOGIC, "no thread for quick pictures");
        VYN_DELETE(made);
        return nullptr;
    }
    made->mThreadRunning = true;
    // Published once its thread exists, so that other threads don't find a worker that failed to
    // start.
    worker = made;
    send(*made, VYN_START, nullptr);
    return made;
}

void* VYNRefFrameProcessor::runWorker(void* worker) {
    Worker& self = *static_cast<Worker*>(worker);
    (self.owner.*self.body)(self);
    return nullptr;
}

// A refused instruction has released its record.
int VYNRefFrameProcessor::send(Worker& worker, VYNCmdType type, Record record) {
    PictralData* const data = record.get();
    const int result = worker.sendCmd(type, data, false, VYN_STREAM_CAPTURE);
    // Who ends the record depends on the outcome. Accepted, it belongs to the queue. A refused
    // VYN_PROC leaves it with this Record, whose deleter frees it and ends its work. A refused
    // instruction has freed it already, so the pointer is let go and just the count is taken back,
    // unless there was no record.
    if (result == 0 || type != VYN_PROC) (void)record.release();
    if (result != 0 && type != VYN_PROC && data) endWork();
    return result;
}

// How the worker's queue stands when it takes the command.
std::string VYNRefFrameProcessor::describe(Worker& worker, VYNCmdType type, const Record& record) {
    return std::string("cmdType: ") + vynCmdName(type) +
           ", cmdQueueSize: " + std::to_string(worker.getQueueSize(QUEUE_INSTRUCTION)) +
           ", procQueueSize: " + std::to_string(worker.getQueueSize(QUEUE_PROCESS)) +
           ", semval: " + std::to_string(worker.getSemValue()) + ", params: " + to_string(record.get());
}

template <class Handle>
void VYNRefFrameProcessor::serve(Worker& worker, Handle handle) {
    for (bool isRunning = true; isRunning;) {
        const int error = worker.waitCmd();
        if (error == EINVAL) continue;
        if (error != 0) {
            VYN_LOGE(LOGIC, "semWait error (%s)", strerror(error));
            return;
        }
        VYNCmd* const cmd = worker.getCmd(VYN_STREAM_REFERENCE);
        if (!cmd) {
            VYN_LOGE(LOGIC, "invalid pCmd");
            continue;
        }
        const VYNCmdType type = cmd->type;
        // VYN_EXIT is still handled below, so that its release of algorithms runs on this thread
        // before the loop ends.
        isRunning = type != VYN_EXIT;
        // The record has an owner again, so it ends with the handler unless that passes it on.
        // Commands without data give an empty one.
        handle(type, Record(static_cast<PictralData*>(cmd->data), {this}));
        worker.freeCmd(cmd);
    }
}

void VYNRefFrameProcessor::workingThread(Worker& worker) {
    worker.setName("RefFrameProcessor");
    // On Linux a thread's own id limits the new priority to that thread. -20 is the highest; when
    // the system refuses it, the worker goes on with what it has.
    setpriority(PRIO_PROCESS, static_cast<id_t>(gettid()), kWorkerNice);
    serve(worker, [&](VYNCmdType type, Record record) {
        VYN_LOGE(LOGIC, "%s", describe(worker, type, record).c_str());
        if (type == VYN_PROC)
            handleProcess(std::move(record), worker);
        else
            handleInstruction(type, record, worker);
    });
}

void VYNRefFrameProcessor::handleInstruction(VYNCmdType type, const Record& record, Worker& worker) {
    // Left alone on VYN_EXIT, since the second worker may still have records that need them.
    const std::vector<AlgoType> ofSecondWorker = {ALGO_TYPE_UPSCALE, ALGO_TYPE_WATERMARK};
    switch (type) {
        case VYN_QUICK_INIT:
            // A capture is coming: a timeout that is already in the queue finds the flag false and
            // releases nothing.
            allowUninit(false);
            vynTimerDelete();
            [[fallthrough]];
        case VYN_INIT:
            if (record) doInit(*record);
            break;
        case VYN_UNINIT:
            // Pictures that wait here, records with the second worker or a capture on its way each
            // put the release off. The command is then dropped, and the idle timer brings the next
            // chance.
            if (worker.getQueueSize(QUEUE_PROCESS) != 0 || mDeferredRecords != 0 || !isUninitAllowed()) break;
            vynTimerDelete();
            doUninit();
            doExit();
            break;
        case VYN_UNINIT_TIMEOUT:
            if (mDeferredRecords != 0) break;  // the second worker arms the timer again
            if (isUninitAllowed()) {
                doUninit();
                doExit();
            }
            // The refusal holds for one timeout: when no picture follows the announced capture,
            // the next request may release.
            allowUninit(true);
            break;
        case VYN_EXIT:
            // With a second worker, stop releases the two remaining types once that one has ended
            // too.
            mDeferredWorker ? doUninitExcludeAlgoType(ofSecondWorker) : doUninit();
            doExit();
            break;
        default:
            break;
    }
}

void VYNRefFrameProcessor::handleProcess(Record record, Worker& worker) {
    if (record) {
        // Cheap for algorithms that are ready: their refInit is skipped, and only refPreProcess
        // runs for the new picture.
        doInit(*record);
        doProcess(*record);
    }
    const int left = worker.getQueueSize(QUEUE_PROCESS);
    AlgoUnitStatusMgr::getInstance()->setRefFrameProcQueueSize(left);
    // The observer is told once no picture waits any more. Empty commands get here too, which is
    // how cancelProcess lifts the block.
    if (left == 0) setQuickTaskBlock(false);

    Worker* const deferred = mDeferredWorker;
    if (!deferred) {
        if (left == 0) becomeIdle();
        return;
    }
    if (record && hasDeferredPicture(*record)) {
        allowUninit(false);
        vynTimerDelete();
        // Counted before sending, because the second worker may finish the record and count it
        // down before send returns. From 0 it would otherwise pass through -1.
        ++mDeferredRecords;
        // Once the record is accepted, the second worker arms the idle timer. If it is refused,
        // send has ended the record, and the count is put right below.
        if (send(*deferred, VYN_PROC, std::move(record)) == 0) return;
        --mDeferredRecords;
    }
    record.reset();
    // An empty command lets the second worker arm the timer behind its own queue. If it can't be
    // sent, the timer is armed here.
    if (send(*deferred, VYN_PROC, nullptr) != 0) becomeIdle();
}

void VYNRefFrameProcessor::phase2WorkingThread(Worker& worker) {
    worker.setName("DeferJobThread");
    serve(worker, [&](VYNCmdType type, Record record) {
        VYN_LOGI(LOGIC, "%s", describe(worker, type, record).c_str());
        if (type != VYN_PROC) return;
        if (record) {
            doDeferPictral(*record);
            // Ended before it is counted down, so that a release that sees a count of zero doesn't
            // meet a record still in use.
            record.reset();
            --mDeferredRecords;
        }
        if (worker.getQueueSize(QUEUE_PROCESS) == 0) becomeIdle();
    });
}

// ---- idle algorithms are released some seconds later

void VYNRefFrameProcessor::becomeIdle() {
    // Set before the timer is armed, because the timeout's handler releases nothing while the flag
    // is false.
    allowUninit(true);
    vynTimerCreate(kIdleSeconds);
}

void VYNRefFrameProcessor::vynTimerCreate(int seconds) {
    const int result = mIdleTimer.arm(seconds);
    VYN_LOGI(LOGIC, "timer create ret: %d, type: %d, timeOut: %ds", result, kIdleTimer, seconds);
}

void VYNRefFrameProcessor::vynTimerDelete() {
    const int result = mIdleTimer.arm(0);
    VYN_LOGI(LOGIC, "Delete timer ret: %d, type: %d", result, kIdleTimer);
}

void VYNRefFrameProcessor::onUninitTimeOut(sigval value) {
    VYNRefFrameProcessor& self = *static_cast<VYNRefFrameProcessor*>(value.sival_ptr);
    // stop sets mIsClosing under the same lock, so the worker can't be deleted while this sends to
    // it. The callback just sends a command; algorithms and the GL context are released on the
    // worker's thread.
    const std::lock_guard lock(self.mMutex);
    Worker* const worker = self.mMainWorker;
    if (!worker || self.mIsClosing) return;
    VYN_LOGI(LOGIC, "timer end callback to sendCmd VYN_UNINIT_TIMEOUT");
    self.send(*worker, VYN_UNINIT_TIMEOUT, nullptr);
}

// ---- the algorithms

void VYNRefFrameProcessor::doInit(PictralData& record) {
    VYN_TRACE("VYNRefFrameProcessor::doInit");
    const AutoTimeCalculater timer("VYNRefFrameProcessor::doInit", 0, 0);
    {
        // The context gets a watchdog of its own, which ends with this block; the algorithms below
        // start with a fresh one.
        const VYNTimer watchdog(VYN_TIMER_INIT);
        checkGLContext(record);
    }
    const VYNTimer watchdog(VYN_TIMER_INIT);
    for (const AlgoType type : record.algoFlag) {
        const AlgoInterfaceFunc* const algo = mAlgoInterface->getWrapperAlgo(type);
        if (!algo) continue;
        const std::string name = algoTypeToString(type);
        // Runs once until releaseAlgos clears the mark, whereas refPreProcess runs for each
        // record.
        if (algo->refInit && !mIsInitialised[type]) {
            const AutoTimeCalculater ofAlgo("VYNRefFrameProcessor::doInit::wrapperRefInit::" + name, 0, 0);
            algo->refInit(&record);
            mIsInitialised[type] = true;
        }
        if (algo->refPreProcess) {
            const AutoTimeCalculater ofAlgo("VYNRefFrameProcessor::doInit::wrapperRefPreProcess::" + name, 0, 0);
            algo->refPreProcess(&record);
            // Marked here too, so that an algorithm without refInit also gets its refUninit.
            mIsInitialised[type] = true;
        }
    }
}

void VYNRefFrameProcessor::doUninit() { releaseAlgos("VYNRefFrameProcessor::doUninit", {}); }

void VYNRefFrameProcessor::doUninitExcludeAlgoType(const std::vector<AlgoType>& kept) {
    releaseAlgos("VYNRefFrameProcessor::doUninitExcludeAlgoType", kept);
}

void VYNRefFrameProcessor::releaseAlgos(const std::string& name, const std::vector<AlgoType>& kept) {
    VYN_TRACE("%s", name.c_str());
    const AutoTimeCalculater timer(name, 0, 0);
    const VYNTimer watchdog(VYN_TIMER_UNINIT);
    // Held over the whole loop, so that two releases can't run at once and call refUninit twice
    // for one algorithm.
    const std::lock_guard lock(mDevelopMutex);
    for (int i = 0; i < kAlgoTableSize; ++i) {
        const auto type = static_cast<AlgoType>(i);
        const auto release = mAlgoInterface->getWrapperAlgo(type)->refUninit;
        // An algorithm without refUninit keeps its mark, so its refInit isn't called a second
        // time.
        if (!release || !mIsInitialised[type]) continue;
        if (std::find(kept.begin(), kept.end(), type) != kept.end()) {
            VYN_LOGI(LOGIC, "Skip Uninit AlgoType: %s", algoTypeToString(type).c_str());
            continue;
        }
        const AutoTimeCalculater ofAlgo(name + "::" + algoTypeToString(type), 0, 0);
        release(nullptr);
        mIsInitialised[type] = false;
    }
}

// Called by the main worker behind the release of the algorithms, which thus still find the
// context. It must stay on that thread, because the context is used and destroyed where it was
// made.
void VYNRefFrameProcessor::doExit() { mGl.reset(); }

}  // namespace android
