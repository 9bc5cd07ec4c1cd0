#include "manager/VYNManager.h"

#include "base/AutoTimeCalculater.h"
#include "base/VYNJsonParser.h"
#include "base/VYNPlatformClients.h"
#include "base/VYNProperties.h"
#include "base/VYNText.h"
#include "model/Names.h"

#include <pictral/AutoMemCalculator.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNDump.h>
#include <pictral/VYNPulvane.h>

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>

namespace android {

VYNManager::VYNManager(VYNNotifyCallback notify, VYNDataCallback data, VYNBoostCallback, void* library, bool needClient)
    : m_dataCallback(data) {
    VYN_LOGI(LOGIC, "startup");
    m_algoInterface = VYN_NEW(AlgoInterface, notify, data, library, needClient);
    m_algoInterface->reset();
    m_pulvane = VYN_NEW(VYNPulvane, "VYNManager");
    findLibraryEntries(library, needClient);
    m_algoClient = makeClient(0);
    startWorker(vynRoutine, this);
    VYNMemTrace::memTraceInit();
    AutoTimeCalculater::sDebugSwitch = vynGetDebugPropInt("vendor.camera.autotime.debug.switch");
    AutoTimeCalculater::sDebugMode = vynGetDebugPropInt("persist.vendor.camera.capture.debug.mode");
}

VYNManager::~VYNManager() {
    {
        std::unique_lock lock(m_cacheMutex);
        m_preprocessDone.wait(lock, [this] { return m_cmdThread.getPreProcessDataSet().empty(); });
    }
    m_cmdThread.exit();
    while (VYNCmd* cmd = m_cmdThread.getCmd(VYN_STREAM_CAPTURE)) {  // only when the worker never ran
        RecordPtr(static_cast<PictralData*>(cmd->data));
        m_cmdThread.freeCmd(cmd);
    }
    m_retiredClients.clear();
    m_algoClient.reset();
    VYN_DELETE(m_algoInterface);
    VYN_DELETE(m_pulvane);
}

// ---- worker

void* VYNManager::vynRoutine(void* manager) {
    static_cast<VYNManager*>(manager)->runWorker();
    return nullptr;
}

void VYNManager::runWorker() {
    constexpr int kBatchPolicy = 3;
    constexpr char kUxKey[] = "com.kelmar.vyn.capture.ux";
    m_cmdThread.setName("vynRoutine");
    if (VYNJsonParser::getJsonValue<int>("com.kelmar.vynRoutine.sched.policy.batch", 0, "") & 0xFF) {
        VYN_LOGI(LOGIC, "use SCHED_BATCH policy.");
        VYNCmdThread::setSchedPolicy(kBatchPolicy);
    }
    const void* values = nullptr;
    size_t count = 0;
    if (VYNJsonParser::getJsonMetadata(kUxKey, &values, &count, "") && count > 0)
        VYNCmdThread::setUxthread(getpid(), gettid(), *static_cast<const int32_t*>(values));
    else
        VYN_LOGD(LOGIC, "get vynux json param %s failed json count %zu", kUxKey, count);

    for (bool running = true; running;) {
        const int error = m_cmdThread.waitCmd();
        if (error == EINVAL) continue;
        if (error != 0) {
            VYN_LOGE(LOGIC, "semWait error (%s)", strerror(error));
            return;
        }
        VYNCmd* cmd;
        {
            const std::lock_guard lock(m_cacheMutex);
            cmd = m_cmdThread.getCmd(VYN_STREAM_CAPTURE);
        }
        if (!cmd) {
            VYN_LOGE(LOGIC, "invalid cmd");
            continue;
        }
        VYN_LOGE(LOGIC, "Enter VYN Routine cmdtype: %d, cmdQueueSize: %d, procQueueSize: %d, semval: %d", cmd->type,
                 m_cmdThread.getQueueSize(QUEUE_INSTRUCTION), m_cmdThread.getQueueSize(QUEUE_PROCESS),
                 m_cmdThread.getSemValue());
        running = cmd->type != VYN_EXIT;
        handleCommand(cmd->type, RecordPtr(static_cast<PictralData*>(std::exchange(cmd->data, nullptr))));
        m_cmdThread.freeCmd(cmd);
        releaseRetiredClients();
    }
}

void VYNManager::handleCommand(VYNCmdType type, RecordPtr record) {
    if (!record) return;
    if (type == VYN_INIT) m_algoInterface->init(record.get());
    if (type == VYN_UNINIT) m_algoInterface->uninit(record.get());
    if (type != VYN_PROC) return;
    VYN_TRACE("VYN_PROC QueSize: %d", m_cmdThread.getQueueSize(QUEUE_PROCESS));
    {
        const std::lock_guard lock(m_clientMutex);
        if (const ClientPtr client = this->client()) client->beforeProcess(record.get());
    }
    m_algoInterface->process(record.get());
    afterProcess(*record);
}

bool VYNManager::hasRecordInWork() {
    const std::lock_guard lock(m_cacheMutex);
    return m_cmdThread.getQueueSize(QUEUE_PROCESS) != 0 || !m_cmdThread.getPreProcessDataSet().empty();
}

// ---- initialisation

void VYNManager::init(const init_info& info) {
    VYN_LOGI(LOGIC, "VYN Log Init Success!");
    AutoMemCalculator::init();
    if (mInitItfLogInfoFunc) mInitItfLogInfoFunc();

    RecordPtr record = newRecord(info.params);
    const VYNParamsHolder& params = *record->pParamsHolder;
    const std::string mode = params.get("capture_mode");
    const std::string folder = dumpFolder(params.get("package_name"), false);
    VYNZmu::getInstance().setZMUPkgName(packageFolder(params.get("package_name")));
    VYNDump::setDumpPath(folder);
    if (VYNDump::createDumpDirectory("") != 0) VYN_LOGI(LOGIC, "failed to create VYN dump directory");
    keepCameraData(info, record->logicCameraId);
    m_capMode = record->capMode = getVYNCapMode(mode, record->cameraId);
    VYN_LOGI(LOGIC, "cameraModeName is [%s], params: %s", mode.c_str(), params.toString().c_str());
    describeCamera(*record, record->logicMetadata[0], -1);
    VYN_LOGI(LOGIC, "app set init mode: %d, logic cameraId: %d staticMetadata: %p", record->capMode,
             record->logicCameraId, record->staticMetadata);

    if (params.contains("capture_process_disable_algo_list")) {
        const std::lock_guard lock(m_stateMutex);
        m_disableAlgoList = params.get("capture_process_disable_algo_list");
    }
    readOnDemandAlgos();
    std::vector<std::string> names = splitNames(params.get("capture_algo_list"));
    std::erase_if(names, [this](const std::string& name) { return isOnDemand(name); });
    const std::string found = takeAlgos(*record, names, disabledAlgos(), [](int index, AlgoType type, int size) {
        return formatText(" found algo[%2d]: %2d, string: %s, size: %d", index, type, algoTypeToString(type).c_str(),
                          size);
    });
    VYN_LOGI(LOGIC, "%s", found.c_str());

    const int dumpFlag = vynGetDebugPropInt("vendor.kelmar.preview.decision.dump");
    VYN_LOGI(LOGIC, "dumpFlag: %d", dumpFlag);
    if (dumpFlag == 1) VYNDump::dumpInitParam(record.get(), record->capMode);
    replaceClient(record.get());
    m_cmdThread.sendCmd(VYN_INIT, record.release(), false, VYN_STREAM_CAPTURE);
    VYN_LOGI(LOGIC, "m_cmdThread.sendCmd VYN_INIT");
}

RecordPtr VYNManager::newRecord(const KV& params) {
    RecordPtr record = makeRecord(&m_vendorTagMap);
    record->pParamsHolder->set("is_vyn_parallel_mode", "0");
    takeParams(*record, params);
    record->capMode = m_capMode;
    return record;
}

std::string VYNManager::disabledAlgos() {
    const std::lock_guard lock(m_stateMutex);
    return m_disableAlgoList;
}

// They only become more.
void VYNManager::readOnDemandAlgos() {
    const std::vector<std::string> names =
        VYNJsonParser::getTexts("com.kelmar.vyn.algos.init.while.capture", "");
    for (size_t i = 0; i < names.size(); ++i) {
        VYN_LOGI(LOGIC, "algos init while capture[%zu/%zu]: %s", i, names.size(), names[i].c_str());
        if (!names[i].empty()) m_onDemandAlgos.insert(names[i]);
    }
}

void VYNManager::deinit(const KV& params) {
    RecordPtr record = newRecord(params);
    describeCamera(*record, nullptr, -1);
    VYN_LOGI(LOGIC, "app set deinit vyn mode: %d, logic_id: %d", record->capMode, record->logicCameraId);
    std::vector<std::string> names = splitNames(record->param("capture_algo_list"));
    std::erase_if(names, [this](const std::string& name) { return isOnDemand(name); });
    const std::string found = takeAlgos(*record, names, "", [](int, AlgoType type, int size) {
        return formatText(" deinit found algo: %2d, algo_flag: [%s], size: %d", type, algoTypeToString(type).c_str(),
                          size);
    });
    // Of captures that were announced and never came.
    std::deque<std::vector<AlgoType>> left;
    {
        const std::lock_guard lock(m_stateMutex);
        left.swap(m_onDemandInits);
    }
    for (const std::vector<AlgoType>& algos : left) postOnDemand(VYN_UNINIT, *record, algos);
    VYN_LOGI(LOGIC, "sendCmd VYN_UNINIT%s", found.c_str());
    m_cmdThread.sendCmd(VYN_UNINIT, record.release(), false, VYN_STREAM_CAPTURE);
    VYNMemTrace::mapPrint(0);
}

int VYNManager::stop(int, const KV&) {
    return m_cmdThread.sendCmd(VYN_UNINIT, makeRecord(&m_vendorTagMap).release(), false, VYN_STREAM_CAPTURE);
}

}  // namespace android
