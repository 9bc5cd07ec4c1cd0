/*
 * Keeps the preview pipelines of the current configuration and runs their life on one worker
 * thread. Clients queue commands; the worker takes them one by one to set up, stop or take down a
 * configuration or to send a frame into it. m_currentConfig is what both sides share: only the
 * worker changes it, under m_lock, and client calls hold that lock while they use it. The default
 * pipeline belongs to the manager itself, so it can still report the end of the thread when no
 * configuration is left.
 */
#include "preview/VYNPreviewManager.h"

#include "base/VYNJsonParser.h"
#include "base/VYNLibrary.h"
#include "base/VYNProperties.h"
#include "base/VYNText.h"
#include "model/CameraMap.h"
#include "model/VYNBufferManager.h"
#include "model/VYNGrallocUtils.h"
#include "preview/PreviewNames.h"

#include <pictral/PreviewGamma.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>

#include <sys/resource.h>
#include <unistd.h>

#include <utility>

namespace android {
namespace {

constexpr int kPipelineReady = 8;  // to the notify callback
constexpr uint32_t kSavedCaptureInit = 1;
constexpr int kNoSuchPipeline = -1;

// Without a library the factory stays null, and the default pipeline is built with that.
VYNAlgoPipeline::CreateNode findFactory(void* library) {
    VYNAlgoPipeline::CreateNode factory = nullptr;
    if (library) vynFindEntry(library, "createNode", factory);
    return factory;
}

// The library's own settings for the worker, until the end of the scope where they must be taken back.
class WorkerSettings {
public:
    // Has to be built on the worker itself: gettid and the 0 given to setpriority both mean the
    // calling thread. A missing setting falls back to the value that changes nothing, -1 or, for
    // the cores, 255.
    explicit WorkerSettings(VYNDataCallback callback) : mCallback(callback) {
        mUx = setting("com.kelmar.vyn.preview.ux", kNone);
        if (mUx != kNone) {
            VYNCmdThread::setUxthread(gettid(), mUx, callback);
            VYN_LOGI(LOGIC, "set threadUx: %d, tid: %d", mUx, gettid());
        }
        constexpr int kAllCores = 255;
        if (const int cores = setting("com.kelmar.vyn.preview.bindCpuCores", kAllCores); cores != kAllCores) {
            VYNCmdThread::bindCpuCores(cores);
            VYN_LOGI(LOGIC, "set bindCpuMask: 0x%x", cores);
        }
        if (const int priority = setting("com.kelmar.vyn.preview.threadPriority", kNone); priority != kNone) {
            setpriority(PRIO_PROCESS, 0, priority);
            VYN_LOGI(LOGIC, "set threadPriority: %d", priority);
        }
    }
    // Only the ux setting is taken back, and only if it was made.
    ~WorkerSettings() {
        if (mUx == kNone) return;
        VYNCmdThread::setUxthread(gettid(), 0, mCallback);
        VYN_LOGI(LOGIC, "cancel threadUx: tid: %d", gettid());
    }
    WorkerSettings(const WorkerSettings&) = delete;
    WorkerSettings& operator=(const WorkerSettings&) = delete;

private:
    static constexpr int kNone = -1;
    static int setting(const char* key, int def) { return VYNJsonParser::getJsonValue<int>(key, def, ""); }
    const VYNDataCallback mCallback;
    int mUx;
};

}  // namespace

// The boost callback is accepted but not kept.
VYNPreviewManager::VYNPreviewManager(VYNNotifyCallback notify, VYNDataCallback data, VYNBoostCallback,
                                     void* algoLibrary, bool isApplication)
    : m_notify(notify),
      m_dataCallback(data),
      m_pVYNInterfaceLibHandle(algoLibrary),
      m_pCreateNodeFunc(findFactory(algoLibrary)),
      m_isApplication(isApplication),
      m_metadataDebug(vynGetDebugPropInt("vendor.vyn.logic.preview.metadata.debug") != 0),
      m_quickJpegDebug(vynGetDebugPropInt("vendor.vyn.logic.quick.jpeg.debug")),
      m_defaultPipeline(
          VYN_NEW(VYNAlgoPipeline, notify, pipelineDataCallback, "pipeline_default", this, m_pCreateNodeFunc)),
      m_vendorTags(&vendorTags(nullptr)) {
    m_cmdThread.setProcQueueLimit(kMostWaitingFrames);
    VYNGrallocUtils::getInstance();
    if (isApplication) PreviewGammaParser::getInstance().parseGammaConfig();
    // Last, because the new thread starts at once to use the members and the queue limit set
    // above. If it cannot start, construction still succeeds.
    hasWorker();
    VYN_LOGI(LOGIC, "m_pVYNInterfaceLibHandle: %p, m_pCreateNodeFunc: %p", m_pVYNInterfaceLibHandle,
             reinterpret_cast<void*>(m_pCreateNodeFunc));
}

// The queued uninit lets the worker take down the configuration and announce its end through the
// default pipeline, so that pipeline may be deleted only after the thread has been told to exit.
VYNPreviewManager::~VYNPreviewManager() {
    deinit();
    m_cmdThread.exit();
    VYN_DELETE(m_defaultPipeline);
    for (auto& [camera, metadata] : m_staticMetadata) VYN_FREE(metadata);
}

// ---- what clients ask

int VYNPreviewManager::deinit() { return m_cmdThread.sendCmd(VYN_UNINIT, nullptr, false, VYN_STREAM_PREVIEW); }

int VYNPreviewManager::stop() { return m_cmdThread.sendCmd(VYN_CANC, nullptr, false, VYN_STREAM_PREVIEW); }

int VYNPreviewManager::setEnableVYNPipeline(const std::string& name, bool enable) {
    const std::lock_guard lock(m_lock);
    if (!m_currentConfig) return kNoSuchPipeline;
    VYNAlgoPipeline* found = nullptr;
    for (VYNAlgoPipeline* pipeline : m_currentConfig->m_algoPipelines)
        if (pipeline && pipeline->getName() == name) found = pipeline;
    if (!found) return kNoSuchPipeline;
    // Only the video pipeline is switched here; another one that exists gets 0 without a change.
    // When setEnable answers true, the end of the video is announced by an item without pictures.
    if (name != "pipeline_video" || !found->setEnable(enable)) return 0;
    AlgoPreviewProcessData* end = makeVideoEnd();
    if (m_cmdThread.sendCmd(VYN_PROC, end, false, VYN_STREAM_PREVIEW) == 0) return 0;
    // A refused item still belongs to this method. The flag leaves it to the worker to make a new
    // one once the queue of frames is empty.
    VYN_DELETE(end);
    m_videoEndOwed = true;
    return 0;
}

// Reads m_currentConfig without locking, so the caller must hold m_lock or be the worker. Without
// a configuration the mode and camera numbers keep their initial values.
AlgoPreviewProcessData* VYNPreviewManager::makeVideoEnd() const {
    auto* end = VYN_NEW(AlgoPreviewProcessData);
    end->pipelineIdxToRun = PREVIEW_PIPELINE_VIDEO;
    end->frameKind = PREVIEW_FRAME_VIDEO_END;
    end->previewResult.videoLastFrame = 1;
    if (!m_currentConfig) return end;
    end->capMode = m_currentConfig->capMode;
    end->cameraId = m_currentConfig->cameraId;
    end->logicCameraId = m_currentConfig->logicCameraId;
    return end;
}

int VYNPreviewManager::setEnableVYNAlgoNode(const std::string& nodeName, bool enable) {
    const std::lock_guard lock(m_lock);
    if (!m_currentConfig) return kNoSuchPipeline;
    for (VYNAlgoPipeline* pipeline : m_currentConfig->m_algoPipelines) {
        if (!pipeline) continue;
        pipeline->setEnableAlgoNode(nodeName, enable);
        return 0;
    }
    return kNoSuchPipeline;
}

int VYNPreviewManager::releaseBuffer(const KV& params, void* buffer) {
    const std::string name = VYNParamsHolder::get(params, "pipeline_name");
    const int index = pipelineStringToIdx(name);
    // Held through the pipeline's own call as well, because endConfig needs this lock before it
    // can take the configuration away and delete it.
    const std::lock_guard lock(m_lock);
    VYNAlgoPipeline* const pipeline =
        m_currentConfig && index < kPreviewPipelines ? m_currentConfig->m_algoPipelines[index] : nullptr;
    if (pipeline && buffer) return pipeline->releaseBuffer(buffer);
    VYN_LOGE(LOGIC, "pipeline %s is not available, pBuffer: %p", name.c_str(), buffer);
    return -1;
}

bool VYNPreviewManager::getHoldImage(const std::string& pipelineName, image_info_t& image) {
    const int index = pipelineStringToIdx(pipelineName);
    const std::lock_guard lock(m_lock);
    VYNAlgoPipeline* const pipeline =
        m_currentConfig && index < kPreviewPipelines ? m_currentConfig->m_algoPipelines[index] : nullptr;
    // A disabled pipeline hands out nothing, even if it still holds images.
    return pipeline && pipeline->isEnabled() && pipeline->getHoldImage(image);
}

// ---- worker

// Tries again to start it.
bool VYNPreviewManager::hasWorker() {
    // Two callers at the same time must not both find the thread missing and start one each.
    const std::lock_guard lock(m_lock);
    if (m_cmdThread.mThreadRunning) return true;
    const int result = pthread_create(&m_cmdThread.mThread, nullptr, previewManagerRoutine, this);
    m_cmdThread.mThreadRunning = result == 0;
    if (result != 0) VYN_LOGE(LOGIC, "preview worker cannot start: %d", result);
    return result == 0;
}

void* VYNPreviewManager::previewManagerRoutine(void* manager) {
    static_cast<VYNPreviewManager*>(manager)->run();
    return nullptr;
}

void VYNPreviewManager::run() {
    m_cmdThread.setName("previewManagerRoutine");
    // Lives as long as the loop, so the settings are taken back on the worker just before it ends.
    const WorkerSettings settings(m_dataCallback);
    for (VYNCmdType type = VYN_INVALID; type != VYN_EXIT;) {
        m_cmdThread.waitCmd();
        VYNCmd* cmd = m_cmdThread.getCmd(VYN_STREAM_PREVIEW);
        // type keeps its last value here, so the loop goes on waiting.
        if (!cmd) {
            VYN_LOGE(LOGIC, "invalid cmd");
            continue;
        }
        if (cmd->type == VYN_INIT || cmd->type == VYN_UNINIT) cmd = skipDuplicates(cmd);
        // Read only now, since skipDuplicates may have freed the first command and returned a
        // later one.
        type = cmd->type;
        handle(type, static_cast<AlgoPreviewProcessData*>(cmd->data));
        m_cmdThread.freeCmd(cmd);
        // The owed end waits until no frame is queued, so that it does not overtake frames sent
        // before it.
        if (m_videoEndOwed && m_cmdThread.getQueueSize(QUEUE_PROCESS) == 0) sendOwedVideoEnd();
    }
}

void VYNPreviewManager::handle(VYNCmdType type, AlgoPreviewProcessData* item) {
    switch (type) {
        case VYN_INIT:
            applyInit(item);
            break;
        case VYN_UNINIT:
            applyUninit();
            break;
        case VYN_CANC:
            applyStop();
            break;
        case VYN_PROC:
            if (const int result = sendInputData(item); result != 0) VYN_LOGE(LOGIC, "VYN_PROC error! ret: %d", result);
            break;
        default:
            break;
    }
}

// A command whose like comes next has no effect of its own. One of the other kind between them keeps both.
VYNCmd* VYNPreviewManager::skipDuplicates(VYNCmd* cmd) {
    // Of three inits in a row the first two are removed and the third is returned. With init,
    // uninit, init, the first is returned at once.
    const VYNCmdType type = cmd->type;
    for (;;) {
        const VYNCmd* const next = m_cmdThread.peekCmd(QUEUE_INSTRUCTION, 0);
        if (!next || next->type != type) return cmd;
        // Uninit commands carry no data. A removed init does, and its configuration was never
        // applied, so both records are deleted here. A saved capture initialisation is passed on
        // first, or it would be lost with them.
        if (auto* item = static_cast<AlgoPreviewProcessData*>(cmd->data)) {
            VYN_LOGI(LOGIC, "callback to init capture algos in case of duplicate VYN_INIT removal");
            if (item->pInitParameters && item->pInitParameters->type == kSavedCaptureInit)
                notifyInitFinish(item->pInitParameters);
            VYN_DELETE(item->pModeConfig);
            VYN_DELETE(item);
        }
        m_cmdThread.freeCmd(cmd);
        cmd = m_cmdThread.getCmd(type);
    }
}

// The client runs the capture side's initialisation that it has saved, and frees the record.
void VYNPreviewManager::notifyInitFinish(InitParamters* saved) const {
    if (m_notify)
        m_notify(kPipelineReady, {{"pipeline_name", "pipeline_preview"}, {"init_parameters", addressText(saved)}});
}

void VYNPreviewManager::applyInit(AlgoPreviewProcessData* item) {
    if (!item) {
        VYN_LOGE(LOGIC, "VYN_INIT initData is NULL");
        return;
    }
    VYN_LOGI(LOGIC, "VYN_INIT begin");
    ModeConfig* const config = item->pModeConfig;
    // The old configuration has to be gone before the new one is set up. The new one stays unseen
    // by clients until doInit is through, and its pipelines start only after it has been
    // published.
    endConfig();
    readSettings(*config);
    doInit(config, item->pInitParameters);
    {
        const std::lock_guard lock(m_lock);
        m_currentConfig = config;
    }
    for (VYNAlgoPipeline* pipeline : config->m_algoPipelines)
        if (pipeline) pipeline->start();
    // Without a preview pipeline the notice is given here, so that the capture side does not wait
    // for one.
    if (!config->m_algoPipelines[PREVIEW_PIPELINE_PREVIEW]) notifyInitFinish(item->pInitParameters);
    VYNBufferManager::getInstance().clearBufferNameMap();
    // Deletes the item alone. Its configuration lives on as m_currentConfig until endConfig
    // deletes it.
    VYN_DELETE(item);
}

void VYNPreviewManager::applyUninit() {
    if (!endConfig()) VYN_LOGE(LOGIC, "VYN_UNINIT m_currentConfig is NULL!! Should NEVER happen!");
    // dataCallBack passes the notice on and deletes it, so there is nothing to free here.
    auto* notice = VYN_NEW(AlgoPreviewProcessData);
    notice->attachInfo = &m_cmdThread.mAttachInfo;
    m_defaultPipeline->dataCallBack(notice, CALLBACK_MSG_THREAD_END, false);
}

// Clients no longer see the configuration while its frames come to their end.
bool VYNPreviewManager::endConfig() {
    // The pointer is taken out under the lock, but the slow part runs without it. Client calls
    // made meanwhile, even from a callback, find no configuration instead of waiting. False means
    // there was none.
    ModeConfig* config;
    {
        const std::lock_guard lock(m_lock);
        config = std::exchange(m_currentConfig, nullptr);
    }
    if (!config) return false;
    doDeinit(config);
    VYN_DELETE(config);
    return true;
}

void VYNPreviewManager::applyStop() {
    // Needs no lock, as only this thread changes the pointer.
    ModeConfig* const config = m_currentConfig;
    if (!config) return;
    for (int i = 0; i < kPreviewPipelines; ++i) {
        if (!config->m_algoPipelines[i]) continue;
        // Each pipeline gets an item of its own, with processFlag at 0, which is deleted right
        // after the call.
        AlgoPreviewProcessData* item = creatInitData(config->mComponent[i], config, nullptr);
        item->processFlag = 0;
        VYN_LOGI(LOGIC, "VYN_CANC");
        config->m_algoPipelines[i]->stopAlgoNodes(item);
        VYN_DELETE(item);
    }
}

void VYNPreviewManager::sendOwedVideoEnd() {
    // Cleared before the sending, so that an end which becomes owed meanwhile is not wiped out.
    // The item goes straight into the pipelines, not through the queue that refused it.
    m_videoEndOwed = false;
    sendInputData(makeVideoEnd());
}

}  // namespace android
