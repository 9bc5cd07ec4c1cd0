// From the client's configuration to running pipelines, and to their end.

#include "preview/VYNPreviewManager.h"

#include "base/AutoTimeCalculater.h"
#include "base/VYNJsonParser.h"
#include "base/VYNText.h"
#include "model/CameraMap.h"
#include "model/Names.h"
#include "preview/PreviewNames.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNDump.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VYNMetadata.h>

#include <algorithm>
#include <cstdlib>

namespace android {
namespace {

// Checks a client's configuration, turns it into a ModeConfig, and builds or ends the pipelines it
// asks for. On the client's thread init checks and copies, then queues an item that carries the
// ModeConfig; on the worker doInit creates the pipelines from it and doDeinit ends them. Both
// sides make their items with creatInitData, which reads the vendor tags and static metadata, so
// these have to be taken over first. They are shared between configurations under m_cameraMutex,
// and what is stored there is not replaced.
bool refuse(const char* why) {
    VYN_LOGE(LOGIC, "%s", why);
    return false;
}

// Registers a pipeline as copy destination with the one it names as its source, matched by name.
// The pipelines must exist by then: a source that is still null is passed over and gets no
// connection.
void connectPipelines(const ModeConfig& config) {
    for (int i = 0; i < kPreviewPipelines; ++i) {
        const VYNComponent& component = config.mComponent[i];
        VYN_LOGI(LOGIC, "VYN init mComponent[%d].enable:%d mPipelineToCopyFrom:%s", i, component.enable,
                 component.mPipelineToCopyFrom.c_str());
        VYNAlgoPipeline* const destination = config.m_algoPipelines[i];
        if (!destination || component.mPipelineToCopyFrom.empty()) continue;
        for (int j = 0; j < kPreviewPipelines; ++j) {
            VYNAlgoPipeline* const source = config.m_algoPipelines[j];
            if (!source || source == destination) continue;
            VYN_LOGI(LOGIC, "VYN init m_algoPipelines[%d]->getName(): %s mAlgoNodeToCopyFrom: %s", j,
                     source->getName().c_str(), component.mAlgoNodeToCopyFrom.c_str());
            if (source->getName() == component.mPipelineToCopyFrom && !component.mAlgoNodeToCopyFrom.empty())
                source->setCopyDestInfo(destination, component.mAlgoNodeToCopyFrom);
        }
    }
}

}  // namespace

ModeConfig::ModeConfig(VYNCapMode mode, int cameraId, int logicCameraId, VYNParamsHolder* params)
    : cameraId(cameraId), logicCameraId(logicCameraId), capMode(mode), pParamsHolder(params) {}

ModeConfig::~ModeConfig() {
    // Switched-off pipelines are null here. doDeinit ends the others but leaves their memory to
    // this loop.
    for (VYNAlgoPipeline*& pipeline : m_algoPipelines) VYN_DELETE(pipeline);
    VYN_DELETE(pParamsHolder);
}

// ---- on the client's thread

bool VYNPreviewManager::checkConfig(const VYNPipelineConfig& config) {
    const VYNComponent *components = config.components, &preview = components[PREVIEW_PIPELINE_PREVIEW],
                       &video = components[PREVIEW_PIPELINE_VIDEO];
    // Without the preview pipeline none of the later rules is checked: an enabled asd pipeline
    // only earns a warning and the configuration passes.
    if (!preview.enable) {
        if (components[PREVIEW_PIPELINE_ASD].enable)
            VYN_LOGW(LOGIC, "asd pipeline should not enabled when preview pipeline is not enabled!!");
        return true;
    }
    // With one shared stream the video pipeline needs another pipeline to feed it. If
    // mIsSeparateStreamForPrevAndVideo is 0, an enabled video component with an empty
    // mPipelineToCopyFrom is refused, but one that names "pipeline_preview" passes this test.
    if (!config.mIsSeparateStreamForPrevAndVideo && video.enable && video.mPipelineToCopyFrom.empty())
        return refuse("video pipeline have no buffer source!");
    for (const VYNComponent& component : config.components)
        if (component.enable && component.algoNodes.empty()) return refuse("at least ONE algo in the list!");
    if (config.mCameraNum < 1) return refuse("mCameraNum is 0!! what you think about?");
    for (const VYNComponent& component : config.components) {
        const std::string &node = component.mAlgoNodeToCopyFrom, &pipeline = component.mPipelineToCopyFrom;
        if (!component.enable || node.empty() || node == "preview_default" || pipeline == "pipeline_default") continue;
        const int source = pipelineStringToIdx(pipeline);
        // An index from kPreviewPipelines (4) on has no entry in components. Such a source ends in
        // the refusal below, as does a node that the source doesn't list.
        if (source < kPreviewPipelines) {
            const std::vector<std::string>& nodes = components[source].algoNodes;
            if (std::find(nodes.begin(), nodes.end(), node) != nodes.end()) continue;
        }
        VYN_LOGE(LOGIC, "there is no algoNode named %s in %s 's algoList!!", node.c_str(), pipeline.c_str());
        return false;
    }
    return true;
}

int VYNPreviewManager::init(const init_info& info) {
    VYN_LOGI(LOGIC, "VYN init E");
    // Both tests come before anything is stored or allocated, so a refusal here leaves the running
    // configuration as it was.
    if (!checkConfig(info.pipelineConfig) || !hasWorker()) {
        VYN_LOGE(LOGIC, "VYN init X ERROR!");
        return -1;
    }
    takeVendorTags(info.vendorTags);
    ModeConfig* config = makeConfig(info);
    takeStaticMetadata(config->logicCameraId, info.staticMetadata);
    m_cameraId = config->cameraId;
    initUtilsConfig(config->capMode, config->pParamsHolder);
    AlgoPreviewProcessData* const item = creatInitData(config->mComponent[0], config, info.initParameters);
    // Once the command is queued the ModeConfig belongs to the worker, which may already be using
    // it, so nothing here may touch it after success. The item doesn't own it, so after a refusal
    // it has to be deleted here.
    if (m_cmdThread.sendCmd(VYN_INIT, item, false, VYN_STREAM_PREVIEW) == 0) return 0;
    VYN_DELETE(config);  // the item went with the refusal
    return -1;
}

ModeConfig* VYNPreviewManager::makeConfig(const init_info& info) {
    VYNParamsHolder* const params = VYN_NEW(VYNParamsHolderImpl);
    for (const auto& [key, value] : info.params) params->set(key, value);
    params->set("jni_custom_data_callback_ptr", addressText(reinterpret_cast<const void*>(m_dataCallback)));
    VYNDump::setDumpPath(dumpFolder(params->get("package_name"), params->get("is_from_camera_extension", false)));

    const int cameraId = params->get("camera_id", 0);
    // The ModeConfig takes params over, so they are freed with it and not in this method.
    auto* config = VYN_NEW(ModeConfig, getVYNCapMode(params->get("capture_mode"), cameraId), cameraId,
                           params->get("logic_camera_id", 0), params);
    std::copy(std::begin(info.pipelineConfig.components), std::end(info.pipelineConfig.components), config->mComponent);
    config->mCameraNum = info.pipelineConfig.mCameraNum;
    config->mIsSeparateStreamForPrevAndVideo = info.pipelineConfig.mIsSeparateStreamForPrevAndVideo;
    config->reserveValue = info.pipelineConfig.reserveValue;
    return config;
}

void VYNPreviewManager::takeVendorTags(const KV& tags) {
    const std::lock_guard lock(m_cameraMutex);
    // Readers follow m_vendorTags without this lock, so a filled map must not change again. An
    // empty list leaves the map empty, and a later init can still fill it.
    if (!m_tagMap.empty()) return;
    for (size_t i = 0; i < tags.size(); ++i) {
        // The ids come as decimal text: "2147483648" becomes 0x80000000. Text that doesn't start
        // with a number gives 0.
        const auto id = static_cast<uint32_t>(strtoul(tags[i].value.c_str(), nullptr, 10));
        m_tagMap[tags[i].key] = id;
        VYN_LOGD(LOGIC, "debug vendorTagMap[%zu/%zu]: %s, tagId: 0x%x %s", i, tags.size(), tags[i].key.c_str(), id,
                 tags[i].value.c_str());
    }
    // Published only when complete, so whoever loads the pointer finds all entries.
    if (!m_tagMap.empty()) m_vendorTags = &m_tagMap;
}

void VYNPreviewManager::takeStaticMetadata(int logicCameraId, const camera_metadata* metadata) {
    const std::lock_guard lock(m_cameraMutex);
    camera_metadata*& known = m_staticMetadata[logicCameraId];
    // Items keep this pointer, so the first copy for a camera stays and later metadata for it is
    // ignored. An entry that is still null is tried again by the next init for that camera.
    if (!known) known = VYNMetadata::copyMetadata(metadata);
}

camera_metadata* VYNPreviewManager::staticMetadataOf(int logicCameraId) {
    const std::lock_guard lock(m_cameraMutex);
    const auto found = m_staticMetadata.find(logicCameraId);
    return found == m_staticMetadata.end() ? nullptr : found->second;
}

// Builds the item that init, doInit and doDeinit hand on. The order matters: logic2Physic needs
// the tags, the logical camera and the parameters, and param reads from the copied holder.
AlgoPreviewProcessData* VYNPreviewManager::creatInitData(const VYNComponent& component, ModeConfig* config,
                                                         InitParamters* saved) {
    auto* item = VYN_NEW(AlgoPreviewProcessData);
    item->capMode = config->capMode;
    item->cameraId = config->cameraId;
    item->logicCameraId = config->logicCameraId;
    item->staticMetadata = staticMetadataOf(config->logicCameraId);
    item->masterWidth = component.masterWidth;
    item->masterHeight = component.masterHeight;
    item->pVendorTAG = m_vendorTags;
    // A copy, because the skip count and sizes set below differ by component and must not reach
    // the configuration's own parameters.
    item->pParamsHolder = config->pParamsHolder->copy();
    item->physicCameraId =
        logic2Physic(nullptr, item->pVendorTAG, item->logicCameraId, item->pParamsHolder, item->capMode, -1, true);
    item->pParamsHolder->set("frame_skip_cnt", component.mFrameSkipCnt);
    item->pParamsHolder->set("slave_preview_size_width", component.slaveWidth);
    item->pParamsHolder->set("slave_preivew_size_height", component.slaveHeight);
    item->pInitParameters = saved;
    item->previewCallbackType = item->param("preview_callback_type", 0);
    item->pModeConfig = config;
    return item;
}

// ---- on the worker

void VYNPreviewManager::readSettings(const ModeConfig& config) {
    m_fromCameraExtension = config.pParamsHolder->get("is_from_camera_extension", false);
    // Starts from zero again, so that needsDecision goes through its warm-up frames with the new
    // configuration.
    m_currentPreviewFrameIndex = 0;
    m_asdPipelineForceProcCnt = VYNJsonParser::getJsonValue<int>("com.kelmar.pipeline.asd.froceproc.cnt", -1, "");
    m_vynResultUsingString = VYNJsonParser::getJsonValue<bool>("com.kelmar.vyn.result.using.string", false, "");
    // At least 1, since needsDecision reloads its countdown with step - 1: with a step of 0 it
    // would stay negative and not come due.
    m_previewDecisionStep =
        std::max(VYNJsonParser::getJsonValue<int>("com.kelmar.vyn.previewdecison.skipcnt", 1, ""), 1);
    m_quickBitmap = VYNJsonParser::getJsonValue<bool>("com.kelmar.vyn.quick.bitmap.preview.support", false, "");
    VYN_LOGI(LOGIC,
             "VYN init X, m_captureMode: %s, pModeConfig: %p, params: %s, m_asdPipelineForceProcCnt: %d, "
             "m_vynResultUsingString: %d, m_previewDecisionStep: %d",
             getVYNCapModeString(config.capMode).c_str(), static_cast<const void*>(&config),
             config.pParamsHolder->toString().c_str(), m_asdPipelineForceProcCnt.load(), m_vynResultUsingString.load(),
             m_previewDecisionStep.load());
}

void VYNPreviewManager::doInit(ModeConfig* config, InitParamters* saved) {
    AutoTimeCalculater::clear(1);
    {
        // Held for the reset only: a pipeline's result mutex comes before m_resultLock in the lock
        // order, so no pipeline is started under it. The reset keeps old results from being merged
        // with new ones.
        const std::lock_guard lock(m_resultLock);
        m_result.reset();
        m_hlgGammaStr.clear();
        m_srgbGammaStr.clear();
    }
    const auto begin = [&](VYNAlgoPipeline* pipeline, const VYNComponent& component) {
        AlgoPreviewProcessData* item = creatInitData(component, config, saved);
        pipeline->init(component, item);
        VYN_DELETE(item);
    };
    // The default pipeline isn't part of the configuration, so it is set up anew rather than
    // created, with the preview component even if that is switched off.
    begin(m_defaultPipeline, config->mComponent[PREVIEW_PIPELINE_PREVIEW]);
    for (int i = 0; i < kPreviewPipelines; ++i) {
        if (!config->mComponent[i].enable) continue;
        config->m_algoPipelines[i] =
            VYN_NEW(VYNAlgoPipeline, m_notify, pipelineDataCallback, pipelineIdxToString(i), this, m_pCreateNodeFunc);
        begin(config->m_algoPipelines[i], config->mComponent[i]);
    }
    // Only after the loop, as a source may have a higher index than its destination: pipeline 0
    // copying from pipeline 2 would not find it any earlier.
    connectPipelines(*config);
}

// First nobody sends copies into another pipeline any more, then all come to their end.
void VYNPreviewManager::doDeinit(ModeConfig* config) {
    const AutoTimeCalculater timer("VYNPreviewManager::doDeinit", 20, 0);
    for (VYNAlgoPipeline* pipeline : config->m_algoPipelines)
        if (pipeline && pipeline->isEnabled()) pipeline->setEnable(false);
    for (int i = 0; i < kPreviewPipelines; ++i) {
        if (!config->m_algoPipelines[i]) continue;
        AlgoPreviewProcessData* item = creatInitData(config->mComponent[i], config, nullptr);
        // Points into the manager's own command thread, so the manager has to outlive the deInit
        // call.
        item->attachInfo = &m_cmdThread.mAttachInfo;
        config->m_algoPipelines[i]->deInit(item);
        VYN_DELETE(item);
    }
    VYN_LOGI(LOGIC, " done!");
}

}  // namespace android
