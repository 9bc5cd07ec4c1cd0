// The manager's life, and its worker vynRoutine, which takes the commands of all captures out of the queue.

#include "manager/VYNCaptureManager.h"

#include "base/AutoTimeCalculater.h"
#include "base/VYNJsonParser.h"
#include "base/VYNProperties.h"
#include "capture/CaptureThreads.h"
#include "reference/process/VYNRefFrameProcessor.h"
#include "reference/select/VYNRefFrameSelector.h"

#include <pictral/VYNCaptureModeManager.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNPulvane.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>

namespace android {

namespace {

constexpr int kPoolPriority = 2;

}  // namespace

VYNCaptureManager* VYNCaptureManager::gPme = nullptr;
std::shared_mutex VYNCaptureManager::sPmeMutex;
PictralData* VYNCaptureManager::gProcData = nullptr;
const char* const VYNCaptureManager::CAP_MGR_THREAD_POOL_TAG = "CapThread_";

VYNCaptureManager::VYNCaptureManager(VYNNotifyCallback notify, VYNDataCallback data, VYNBoostCallback, void* libHandle,
                                     bool needClient)
    : m_dataCallback(data), m_procThreadPool(std::make_unique<VYNThreadPool>(2, "ProcThread")) {
    VYN_LOGI(LOGIC, "startup");
    VYNMemTrace::memTraceInit();
    m_algoInterface = VYN_NEW(AlgoInterface, notify, data, libHandle, needClient);
    m_algoInterface->reset();
    semInit(m_deferDeinitSem, 0);
    m_captureTimer = VYN_NEW(AutoTimeCalculater, "totalProcTimer", 20, 0);
    m_pulvane = VYN_NEW(VYNPulvane, "VYNCaptureManager");
    // Shared by all managers of the process and therefore made only if there is none yet;
    // releaseLeftRecords deletes it.
    if (!gProcData) gProcData = makeRecord(nullptr).release();
    findLibraryEntries(libHandle, needClient);
    m_algoClient = makeClient(0);

    m_algoUninitDelayTime = VYNJsonParser::getJsonValue<int>("com.kelmar.algo.uninit.delay.time", 5, "");
    VYN_LOGI(LOGIC, "algo uninit delay time: %ds", m_algoUninitDelayTime);
    setTimerSkipMode();
    AutoTimeCalculater::sDebugSwitch = vynGetDebugPropInt("vendor.camera.autotime.debug.switch");
    AutoTimeCalculater::sDebugMode = vynGetDebugPropInt("persist.vendor.camera.capture.debug.mode");

    m_pThreadPool = VYN_NEW(VYNThreadPool, captureThreads(), CAP_MGR_THREAD_POOL_TAG);
    VYN_LOGI(LOGIC, "m_pThreadPool: %p", m_pThreadPool);
    m_capModeMgr = VYNCaptureModeManager::getInstance();
    m_capModeMgr->init(libHandle, m_pThreadPool, m_algoInterface, data);
    {
        // Timer callbacks reach the manager through this pointer, so it is set only after the
        // members they may need exist. The worker starts last for the same reason: its first
        // command may already use the mode manager and the pools.
        const std::lock_guard lock(sPmeMutex);
        gPme = this;
    }
    startWorker(vynRoutine, this);
}

// The threads and timers go first, then what they use: an open capture ends, the worker finishes what is queued, then
// the pools.
VYNCaptureManager::~VYNCaptureManager() {
    endCaptures();
    m_capModeMgr->endPause();  // nobody would resume the jobs that the threads still have to finish
    {
        std::unique_lock lock(m_cacheMutex);
        m_preprocessDone.wait(lock, [this] { return m_cmdThread.getPreProcessDataSet().empty(); });
    }
    {
        // The exclusive lock waits for callbacks that hold the mutex shared, and later ones find
        // null. The comparison leaves the pointer alone when another manager has already put
        // itself there.
        const std::lock_guard lock(sPmeMutex);
        if (gPme == this) gPme = nullptr;
    }
    m_cmdThread.exit();
    m_procThreadPool->waitAllWorkDone();
    m_procThreadPool->deInit();
    m_pThreadPool->waitAllWorkDone();
    runQueuedDeinits();
    m_capModeMgr->uninit();
    VYN_DELETE(m_pThreadPool);
    for (auto& timer : m_timers)
        if (timer) timer->destroy(true);

    // Only now is it certain that no worker or pool job still uses a record. The steps below still
    // need the algorithm interface, from which the frame processor is fetched, so it is deleted
    // after them.
    releaseLeftRecords();
    if (VYNRefFrameProcessor* const processor = getRefFrameProcessor()) processor->stop();
    m_retiredClients.clear();
    m_algoClient.reset();
    m_algoInterface->deinitResource(nullptr);
    VYN_DELETE(m_algoInterface);
    VYN_DELETE(m_pulvane);
    VYN_DELETE(m_captureTimer);
    semDestroy(m_deferDeinitSem);
}

// Commands are left only when the worker never ran.
void VYNCaptureManager::releaseLeftRecords() {
    // Each record must be freed exactly once. The temporary RecordPtr frees an ordinary one at the
    // end of its statement; gProcData and the records of the deinit queue are skipped here because
    // the lines after the loop delete them.
    while (VYNCmd* cmd = m_cmdThread.getCmd(VYN_STREAM_CAPTURE)) {
        if (cmd->data != gProcData && !isQueuedDeinit(static_cast<PictralData*>(cmd->data)))
            RecordPtr(static_cast<PictralData*>(cmd->data));
        m_cmdThread.freeCmd(cmd);
    }
    for (PictralData* record : m_deinitParamsQueue) VYN_DELETE(record);
    m_deinitParamsQueue.clear();
    m_cacheSeq.clear();
    VYN_DELETE(gProcData);
}

// ---- worker

void* VYNCaptureManager::vynRoutine(void* manager) {
    static_cast<VYNCaptureManager*>(manager)->runWorker();
    return nullptr;
}

// Handles one command per round until VYN_EXIT, which is still handled and freed before the loop
// ends. EINVAL from the wait only leads to another wait; any other error ends the worker for good.
void VYNCaptureManager::runWorker() {
    m_cmdThread.setName("vynRoutine");
    bool updateSeq = true;  // the last capture is finished, the queue may go on to another
    for (bool running = true; running;) {
        m_isWaitingCmd = true;
        const int error = m_cmdThread.waitCmd();
        if (error == EINVAL) continue;
        if (error != 0) {
            VYN_LOGE(LOGIC, "semWait error (%s)", strerror(error));
            return;
        }
        // Cleared before the command leaves the queue. Otherwise isIdle could find both queues
        // empty and the flag still set while a command is about to be handled.
        m_isWaitingCmd = false;
        VYNCmd* cmd = takeCommand(updateSeq);
        if (!cmd) {
            VYN_LOGE(LOGIC, "invalid cmd");
            continue;
        }
        running = cmd->type != VYN_EXIT;
        handleCommand(cmd->type, cmd->seqId, cmd->data, updateSeq);
        m_cmdThread.freeCmd(cmd);
        releaseRetiredClients();
    }
}

// Picks the next command with the last sequence id and the permission to leave that capture.
// m_cacheMutex is held meanwhile, the lock under which isIdle looks at the queues. The result may
// be null, which the worker logs and passes over.
VYNCmd* VYNCaptureManager::takeCommand(bool updateSeq) {
    const std::lock_guard lock(m_cacheMutex);
    VYN_LOGI(LOGIC, "updateSeqId: %d, m_lastSeqId: %llu", updateSeq, static_cast<unsigned long long>(m_lastSeqId));
    VYNCmd* cmd = m_cmdThread.getNewCmd(m_lastSeqId, updateSeq, VYN_STREAM_CAPTURE);
    if (cmd)
        VYN_LOGI(LOGIC,
                 "Enter VYN Routine cmdtype: %s, pCapModeMgr: %p, cmdQueueSize: %d, procQueueSize: %d, semval: %d, "
                 "sqid: %llu",
                 vynCmdName(cmd->type), m_capModeMgr, m_cmdThread.getQueueSize(QUEUE_INSTRUCTION),
                 m_cmdThread.getQueueSize(QUEUE_PROCESS), m_cmdThread.getSemValue(),
                 static_cast<unsigned long long>(cmd->seqId));
    return cmd;
}

// Runs a command on the worker's thread and tells through updateSeq whether the queue may go on to
// another capture. A start with id 7 sets m_lastSeqId to 7 and updateSeq to false; frames of 7
// keep it so, until VYN_PROC sets it to the result of handleProcess. VYN_INIT and VYN_START leave
// both values as they are.
void VYNCaptureManager::handleCommand(VYNCmdType type, uint64_t seqId, void* data, bool& updateSeq) {
    if (type == VYN_UNINIT_TIMEOUT) return handleIdleTimeout();
    if (type == VYN_UNINIT) return handleUninit(static_cast<PictralData*>(data));

    // Owns the record from here on and frees it on return unless a case moves it away. The two
    // teardown types branch off above because their data must not be freed here: the timeout
    // carries the shared gProcData, and handleUninit receives its record as a plain pointer.
    RecordPtr record(static_cast<PictralData*>(data));
    switch (type) {
        case VYN_START:
            onStartVyn(this);
            break;
        case VYN_INIT:
            VYN_LOGI(LOGIC, "before init");
            m_capModeMgr->doInit(record.get());
            VYN_LOGI(LOGIC, "after init");
            break;
        case VYN_PROC:
            m_lastSeqId = seqId;
            vynTimerReset(kDeinitTimer, m_algoUninitDelayTime, false);
            updateSeq = handleProcess(std::move(record));
            break;
        case VYN_START_CAPTURE:
            m_lastSeqId = seqId;
            handleStartCapture(std::move(record));
            updateSeq = false;
            break;
        case VYN_ADD_FRAME:
            m_lastSeqId = seqId;
            if (record->param("burst_shot", false)) makeWayFor(*record);  // a later picture begins with a frame
            m_capModeMgr->addFrameBuff(record.get());
            updateSeq = false;
            break;
        case VYN_PRE_SEND_FRAME:
            m_lastSeqId = seqId;
            m_capModeMgr->sendFrameBuff2Algo(record.get());
            updateSeq = false;
            break;
        default:
            break;
    }
}

int VYNCaptureManager::onStartVyn(VYNCaptureManager*) {
    VYNRefFrameSelector* selector = getRefFrameSelector();
    if (!selector) return 0;
    const int ret = selector->doInit();
    VYN_LOGI(LOGIC, "do pick frame init, ret:%d", ret);
    return ret;
}

void VYNCaptureManager::waitForProcessing() {
    m_procThreadPool->waitAllWorkDone();
    VYN_LOGI(LOGIC, "all async jobs done");
}

// True when the worker has finished with the capture.
bool VYNCaptureManager::handleProcess(RecordPtr record) {
    // The asynchronous way returns true before the job has run, so the worker can begin the next
    // capture meanwhile. release() gives up ownership, since the job carries a plain pointer. If
    // the pool doesn't start, the capture is processed here like a synchronous one.
    if (needAsyncProcess(record.get()) && m_procThreadPool->start()) {
        VYN_LOGI(LOGIC, "run process async");
        m_procThreadPool->postJob(kPoolPriority, &VYNCaptureManager::process, this, record.release());
        return true;
    }
    VYN_LOGI(LOGIC, "run process sync");
    // A synchronous capture must not run beside earlier asynchronous ones, so the worker blocks
    // until the pool has finished them.
    waitForProcessing();
    return process(record.release());
}

// Prepares for a capture that is about to begin. One that will be processed asynchronously may
// overlap earlier jobs; any other waits for them first. The teardown of the algorithms is
// forbidden in both cases, and only after that wait.
void VYNCaptureManager::makeWayFor(PictralData& record) {
    if (!needAsyncProcess(&record)) {
        VYN_LOGI(LOGIC, "sync job, need wait all async jobs done");
        waitForProcessing();
    }
    forbidUninit();
}

void VYNCaptureManager::handleStartCapture(RecordPtr record) {
    makeWayFor(*record);
    vynTimerReset(kDeinitTimer, m_algoUninitDelayTime, false);
    m_capModeMgr->startCapture(record.get());
    forbidUninit();  // again: a capture that ended meanwhile found none in progress
}

// ---- what others ask

bool VYNCaptureManager::isIdle() {
    // Needs all three conditions: a command that was taken out is in neither queue while the
    // worker still handles it, and only the flag shows that.
    const std::lock_guard lock(m_cacheMutex);
    return m_cmdThread.getQueueSize(QUEUE_PROCESS) == 0 && m_cmdThread.getQueueSize(QUEUE_INSTRUCTION) == 0 &&
           m_isWaitingCmd;
}

VYNRefFrameSelector* VYNCaptureManager::getRefFrameSelector() { return m_algoInterface->getRefFrameSelector(); }
VYNRefFrameProcessor* VYNCaptureManager::getRefFrameProcessor() { return m_algoInterface->getRefFrameProcessor(); }
void* VYNCaptureManager::getISPDeviceMgr() { return m_algoInterface->getISPDeviceMgr(); }
void VYNCaptureManager::adjustInputSeq(PictralData* data) { m_algoInterface->adjustInputSeq(data); }

int VYNCaptureManager::remapInputImages(PictralData* data) {
    // The local pointer serves both the test and the call, so both concern the same client even if
    // the manager's changes in between. Without a client the result is 0.
    const ClientPtr client = this->client();
    return client ? client->remapInputImages(data) : 0;
}

bool VYNCaptureManager::supportByExtension(std::string name, char list[][128], int count) {
    // Compares whole names, not prefixes. strnlen stops at 128, so an entry that fills its row
    // without a terminator is read correctly; a count of 0 gives false.
    for (int i = 0; i < count; ++i)
        if (name == std::string(list[i], strnlen(list[i], sizeof list[i]))) return true;
    return false;
}

void VYNCaptureManager::setNotifyDeferJobRunningStatusCallback(IVYNDeferJobStatusCallback* callback) {
    m_capModeMgr->setNotifyDeferJobRunningStatusCallback(callback);
}
void VYNCaptureManager::pauseDeferJob() { m_capModeMgr->pauseDeferJob(); }
void VYNCaptureManager::resumeDeferJob() { m_capModeMgr->resumeDeferJob(); }
void VYNCaptureManager::stopDeferJob(long long jobId, bool all) { m_capModeMgr->stopDeferJob(jobId, all); }
void VYNCaptureManager::doDeferJob(long long jobId, VYNCapMode mode) { m_capModeMgr->doDeferJob(jobId, mode); }
void VYNCaptureManager::dropDeferJob(long long jobId) { m_capModeMgr->dropDeferJob(jobId); }

}  // namespace android
