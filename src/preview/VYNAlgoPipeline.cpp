/*
 * Leads preview and video frames through a chain of nodes. init() reads the settings and creates
 * nodes and their buffers; the pipeline reports itself ready when each node and the owner, through
 * start(), have been counted. sendToProcess() picks the first willing node and its output, then
 * each node reports on its own thread to notifyNodeFinish(), which makes the output the next input
 * or finishes the frame. Whoever hands an item to a node or to the callback gives it away. The
 * counters are atomic, and a mutex ties the on/off switch to the number of video frames under way.
 */
#include <pictral/VYNAlgoPipeline.h>

#include "base/VYNJsonParser.h"
#include "base/VYNPlatform.h"
#include "base/VYNText.h"
#include "base/VYNTimer.h"
#include "model/Names.h"
#include "model/PixelFormats.h"
#include "model/VYNBufferManager.h"
#include "preview/PreviewFrames.h"

#include <pictral/VYNAlgoNode.h>
#include <pictral/VYNAlgoNodeBuffer.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include <system/camera_metadata.h>

#include <algorithm>
#include <iterator>
#include <utility>

namespace android {
namespace {

constexpr int kPipelineReady = 8;  // to the notify callback
constexpr int64_t kUnknownMemory = 16'777'216;

// Index of a recording in the list of its timestamp types; -1: it has none.
int recordingKind(const AlgoPreviewProcessData* item) {
    // The kind depends on mode and camera: "movie" gives 4 with 10-bit HDR on whichever camera,
    // otherwise 3 for physical camera 2 and 2 for the rest. "commonVideo" counts for cameras 0 and
    // 1 only, "fastVideo" for camera 0 only.
    const std::string mode = item->param("capture_mode");
    const bool hdr = item->param("video_3hdr_10bit", false);
    int kind = -1;
    if (mode == "commonVideo" && (item->cameraId == 0 || item->cameraId == 1)) kind = item->cameraId;
    if (mode == "movie") kind = hdr ? 4 : item->physicCameraId == 2 ? 3 : 2;
    if (mode == "timelapsePro") kind = 5;
    if (mode == "fastVideo" && item->cameraId == 0) kind = 6;
    VYN_LOGI(ALGO_PIPELINE, "capture mode: %s, is3Hdr: %d, physicCameraId: %d, camera video feature: %d", mode.c_str(),
             hdr, item->physicCameraId, kind);
    return kind;
}

bool contains(const std::vector<std::string>& names, const char* name) {
    return std::find(names.begin(), names.end(), name) != names.end();
}

}  // namespace

VYNAlgoPipeline::VYNAlgoPipeline(VYNNotifyCallback notify, DataCallback data, const std::string& name, void* owner,
                                 CreateNode createNode)
    : m_name(name),
      m_notify(notify),
      m_dataCallback(data),
      m_owner(owner),
      m_createNode(createNode),
      m_availableMemory(kUnknownMemory) {
    VYN_LOGI(ALGO_PIPELINE, "new pipeline [%s]", m_name.c_str());
}

VYNAlgoPipeline::~VYNAlgoPipeline() {
    // Nodes go first, since they may still work on the buffers deleted next.
    deleteNodes();
    for (VYNAlgoNodeBuffer* buffer : m_nodeBuffers) VYN_DELETE(buffer);
    disconnectVideoWindow();
}

bool VYNAlgoPipeline::isPipelineForPreview(const VYNAlgoPipeline* pipeline) {
    // A null pointer is allowed and is no preview pipeline.
    return pipeline && (pipeline->m_name == "pipeline_default" || pipeline->m_name == "pipeline_preview");
}

// ---- beginning

int VYNAlgoPipeline::init(const VYNComponent& component, AlgoPreviewProcessData* item) {
    // Nodes of an earlier use are deleted first, so init() may be called again on the same object.
    deleteNodes();
    m_component = component;
    m_availableMemory = kUnknownMemory;
    {
        const std::lock_guard lock(m_resultMutex);
        m_lastFrameIndex = -1;
    }
    // Without an item the pipeline has been reset but gets neither settings nor nodes.
    if (!item) return -1;
    m_initParameters = item->pInitParameters;
    // Comes before the nodes and buffers are made, because the buffer size depends on the scale
    // ratio read here.
    readSettings(item);
    // The default pipeline works without nodes and needs no buffers for them.
    if (m_name == "pipeline_default") return 0;
    createNodes(item);
    allocateNodeBuffers(item);
    return 0;
}

void VYNAlgoPipeline::readSettings(const AlgoPreviewProcessData* item) {
    const auto source = VYNMetadata::getValue<uint8_t>(item->staticMetadata, ANDROID_SENSOR_INFO_TIMESTAMP_SOURCE,
                                                       ANDROID_SENSOR_INFO_TIMESTAMP_SOURCE_UNKNOWN);
    const int type = getTimestampBaseType(item);
    // A real-time sensor clock also counts the time the device sleeps, the monotonic clock does
    // not; the offset bridges the two. Base types 1 and 3 keep the sensor's time, and so does a
    // chain with the frc node, whatever the source. With another source the offset is not touched.
    if (contains(m_component.algoNodes, "preview_video_frc"))
        m_videoTimestampOffset = 0;
    else if (source == ANDROID_SENSOR_INFO_TIMESTAMP_SOURCE_REALTIME)
        m_videoTimestampOffset = type == 1 || type == 3 ? 0 : getMonoToBoottimeOffset();
    VYN_LOGI(ALGO_PIPELINE, "capture mode: %d, m_videoTimestampOffset: %lld", item->capMode,
             static_cast<long long>(m_videoTimestampOffset));

    const auto setting = [](const char* key, int def) { return VYNJsonParser::getJsonValue<int>(key, def, ""); };
    m_asdSkipCount = setting("com.kelmar.pipeline.skip.cnt.asd", 3);
    m_memoryRefreshPeriod = setting("com.kelmar.vyn.upgrade.memory.freq", 0);
    // Only the asd pipeline works on smaller pictures; all others use 1.
    m_downScaleRatio = m_name == "pipeline_asd" ? setting("com.kelmar.vyn.asdPipeline.downScaleRatio", 1) : 1;
    m_watermarkTimeOffset = setting("com.kelmar.short.message.watermark.video.timeoffset.enable", 0) != 0;
}

int VYNAlgoPipeline::getTimestampBaseType(const AlgoPreviewProcessData* item) {
    constexpr size_t kMostTypes = 7;
    const auto types = VYNJsonParser::getInts("com.kelmar.video.timestamp.base.types", "");
    const int kind = recordingKind(item);
    // A list of more than seven types is ignored as a whole. With the list 0, 1, 3 a recording of
    // kind 1 gets type 1, while kind 4 lies behind its end and gets 0, as does a recording without
    // a kind.
    const bool isKnown = types.size() <= kMostTypes && kind >= 0 && static_cast<size_t>(kind) < types.size();
    return isKnown ? types[kind] : 0;
}

// A node that cannot be made or started counts as ready, so that the capture side does not wait for it in vain; the
// pipeline then stays off, and its frames go back as they came.
void VYNAlgoPipeline::createNodes(AlgoPreviewProcessData* item) {
    std::vector<std::string> names;  // a node finds its successor by its name, so that each name is there once
    for (const std::string& name : m_component.algoNodes)
        if (!contains(names, name.c_str())) names.push_back(name);
    // Both counters are set before the first node is made: a node's thread may report ready while
    // the loop is still creating the others.
    m_nodeInitDone = 0;
    m_nodeCount = static_cast<uint32_t>(names.size());
    m_nodeMissing = false;
    for (size_t i = 0; i < names.size(); ++i) {
        // Each node gets an item of its own, since its thread deletes the item after doInit.
        VYNAlgoNode* node =
            m_createNode ? m_createNode(names[i], this, VYN_NEW(AlgoPreviewProcessData, item)) : nullptr;
        if (node && !node->isRunning()) VYN_DELETE(node);  // it would keep every frame
        addNode(node);
        VYN_LOGI(ALGO_PIPELINE, "[%s] init [%s], totalCnt: %zu, m_nodeCount: %u", m_name.c_str(), names[i].c_str(),
                 names.size(), m_nodeCount.load());
        if (node) continue;
        m_nodeMissing = true;
        // Only the counter moves here. The total is compared in countReady() alone, so start() has
        // to follow even when no node could be made.
        ++m_nodeInitDone;
    }
    VYN_LOGI(ALGO_PIPELINE, "[%s] init node length: %zu", m_name.c_str(), m_nodes.size());
}

bool VYNAlgoPipeline::addNode(VYNAlgoNode* node) {
    if (!node) {
        VYN_LOGE(ALGO_PIPELINE, "Error input is NULL");
        return false;
    }
    m_nodes.push_back(node);
    return true;
}

void VYNAlgoPipeline::allocateNodeBuffers(const AlgoPreviewProcessData* item) {
    const bool tenBit = item->param("video_3hdr_10bit", false) || item->param("preview_10bit", false);
    const std::lock_guard lock(m_bufferMutex);
    for (VYNAlgoNode* node : m_nodes) {
        // Buffers are allocated up to the first node that works on its input; the nodes behind it
        // get none here, whatever their kind.
        if (node->isProcessOnInputMem()) break;
        // With an output of 1920x1080 and a ratio of 2 the buffer is 960x540.
        newNodeBuffer(divOrZero(m_component.outputWidth, m_downScaleRatio),
                      divOrZero(m_component.outputHeight, m_downScaleRatio), tenBit ? kP010 : kNv21);
    }
}

void VYNAlgoPipeline::notifyNodeInitFinish(AlgoPreviewProcessData* item, const std::string& name) {
    if (!item) {
        VYN_LOGE(ALGO_PIPELINE, "input param is NULL");
        return;
    }
    VYN_LOGI(ALGO_PIPELINE, "[%s]'s [%s] init Done! m_nodeCount: %u, m_nodeInitDone: %u", m_name.c_str(), name.c_str(),
             m_nodeCount.load(), m_nodeInitDone.load());
    // Runs on the node's thread, so several nodes may arrive here at the same time.
    countReady();
}

// The owner's own share of the count, which keeps the pipeline from becoming ready before the
// owner is.
void VYNAlgoPipeline::start() { countReady(); }

// The nodes and the owner, whoever is last.
void VYNAlgoPipeline::countReady() {
    // With two nodes the third call gets past this line. The increment is atomic, so just one
    // caller sees the full number and the notice goes out once.
    if (++m_nodeInitDone != m_nodeCount + 1) return;
    // A video pipeline is ready but stays off until setEnable() switches it on.
    if (m_name != "pipeline_video" && !m_nodeMissing) {
        m_enabled = true;
        VYN_LOGI(ALGO_PIPELINE, "enable [%s]", m_name.c_str());
    }
    // Sent even if the pipeline stays off, because the other side waits for it.
    if (m_notify)
        m_notify(kPipelineReady, {{"pipeline_name", m_name}, {"init_parameters", addressText(m_initParameters)}});
}

void VYNAlgoPipeline::setCopyDestInfo(VYNAlgoPipeline* destination, const std::string& nodeName) {
    // The destination is only borrowed; null ends the copying.
    m_copyDestPipelinePtr = destination;
    m_copySourceNode = nodeName;
    VYN_LOGI(ALGO_PIPELINE, "[%s]: m_copyDestPipelinePtr: %p, srcNodeName: %s", m_name.c_str(),
             static_cast<void*>(destination), nodeName.c_str());
}

// ---- on, off, end

bool VYNAlgoPipeline::setEnable(bool enable) {
    // Returns true only when switching off finds no video frame under way. With false after
    // switching off, the caller knows that a last frame is still to come.
    bool was, idle;
    {
        // Switch and count are taken under one lock, the one admit() uses: a frame is either
        // counted before the switch or refused after it.
        const std::lock_guard lock(m_videoMutex);
        was = m_enabled.exchange(enable);
        idle = m_videoFrames == 0;
    }
    // Nodes are cancelled only at the change from on to off, so switching off twice sends no
    // second cancel.
    if (was && !enable) stopAlgoNodes(nullptr);
    return !enable && idle;
}

int VYNAlgoPipeline::setEnableAlgoNode(const std::string& name, bool enable) {
    VYNAlgoNode* const node = findNode(name);
    if (!node) return -1;
    node->setEnable(enable);
    VYN_LOGI(ALGO_PIPELINE, "[%s] nodeName %s %d", m_name.c_str(), name.c_str(), enable);
    return 0;
}

void VYNAlgoPipeline::stopAlgoNodes(const AlgoPreviewProcessData* item) {
    for (VYNAlgoNode* node : m_nodes) {
        VYN_LOGD(ALGO_PIPELINE, "[%s] nodeName %s send cancel", m_name.c_str(), node->getName().c_str());
        // The nodes delete what they get, so they cannot share one item.
        node->cancel(item ? VYN_NEW(AlgoPreviewProcessData, item) : nullptr);
    }
}

int VYNAlgoPipeline::deInit(const AlgoPreviewProcessData* item) {
    if (!item) {
        VYN_LOGE(ALGO_PIPELINE, "input param is NULL");
        return -1;
    }
    m_frameCounter = 0;
    // Kept in a variable so that it watches until the method returns.
    const VYNTimer watchdog(VYN_TIMER_PIPELINE);
    // One after the other: what a node still has to do finds the next one at work.
    for (VYNAlgoNode* node : m_nodes) {
        VYN_LOGI(ALGO_PIPELINE, "[%s] deinit node: %s, nodeSize: %zu", m_name.c_str(), node->getName().c_str(),
                 m_nodes.size());
        // Has to be queued before exit(), which ends the thread that does it.
        node->uninit(VYN_NEW(AlgoPreviewProcessData, item));
        node->exit();
    }
    m_enabled = false;  // a node may have become ready meanwhile
    m_nodeCount = m_nodeInitDone = 0;
    // Comes after the nodes have been told to end. The node objects stay until the next init() or
    // the destructor.
    releaseHeldImages(item);
    VYN_LOGI(ALGO_PIPELINE, "[%s] deinit X", m_name.c_str());
    return 0;
}

void VYNAlgoPipeline::deleteNodes() {
    // The list is emptied first, so it never holds a pointer to a node that is being deleted.
    for (VYNAlgoNode* node : std::exchange(m_nodes, {})) VYN_DELETE(node);
}

// ---- choice of nodes

VYNAlgoNode* VYNAlgoPipeline::findNode(const std::string& name) const {
    const auto node =
        std::find_if(m_nodes.begin(), m_nodes.end(), [&](VYNAlgoNode* each) { return each->isNamed(name); });
    return node == m_nodes.end() ? nullptr : *node;
}

VYNAlgoNode* VYNAlgoPipeline::peekFirstNode(AlgoPreviewProcessData* item, bool tryProcess) {
    // tryProcess is asked only of nodes that are enabled, and the search stops at the first that
    // agrees.
    for (VYNAlgoNode* node : m_nodes)
        if (node->getEnable(item) && (!tryProcess || node->tryProcess(item))) return node;
    return nullptr;
}

VYNAlgoNode* VYNAlgoPipeline::peekNextNode(const std::string& name, AlgoPreviewProcessData* item) {
    if (name.empty()) {
        VYN_LOGE(ALGO_PIPELINE, "node name is NULL");
        return nullptr;
    }
    auto node = std::find_if(m_nodes.begin(), m_nodes.end(), [&](VYNAlgoNode* each) { return each->isNamed(name); });
    // An unknown name looks to the caller like the end of the chain, and the frame is then
    // finished.
    if (node == m_nodes.end()) return nullptr;
    // The search begins behind the named node, so a frame cannot reach the same node twice.
    while (++node != m_nodes.end()) {
        if (!(*node)->getEnable(item) || !(*node)->tryProcess(item)) continue;
        VYN_LOGD(ALGO_PIPELINE, "Node[%s] is enable", (*node)->getName().c_str());
        return *node;
    }
    return nullptr;
}

bool VYNAlgoPipeline::isProcessOnInputMem(AlgoPreviewProcessData* item) {
    // Nodes that are switched off for this frame do not count; with no nodes left the answer is
    // true.
    return std::all_of(m_nodes.begin(), m_nodes.end(),
                       [item](VYNAlgoNode* node) { return !node->getEnable(item) || node->isProcessOnInputMem(); });
}

bool VYNAlgoPipeline::mayHoldInput() {
    const auto node =
        std::find_if(m_nodes.begin(), m_nodes.end(), [](VYNAlgoNode* each) { return each->mayHoldInput(); });
    if (node == m_nodes.end()) return false;
    VYN_LOGI(ALGO_PIPELINE, "node [%s] may hold input images", (*node)->getName().c_str());
    return true;
}

// The last node that writes elsewhere than into its input makes the picture that the window shows.
VYNAlgoNode* VYNAlgoPipeline::getSurfaceProducerNode(AlgoPreviewProcessData* item, VYNAlgoNode* otherwise) {
    const bool toWindow =
        m_name == "pipeline_video" || (isPipelineForPreview(this) && item->previewCallbackType == kToWindow);
    if (!toWindow) return nullptr;
    // Searched from the end: if only the last of three enabled nodes works in place, the second is
    // chosen, and the third then changes that picture where it lies. If all work in place, the
    // caller's substitute is returned.
    const auto node = std::find_if(m_nodes.rbegin(), m_nodes.rend(), [item](VYNAlgoNode* each) {
        return each->getEnable(item) && !each->isProcessOnInputMem();
    });
    return node == m_nodes.rend() ? otherwise : *node;
}

// ---- a frame comes in

int VYNAlgoPipeline::sendToProcess(AlgoPreviewProcessData* item) {
    if (!item) {
        VYN_LOGE(ALGO_PIPELINE, "input param is NULL");
        return -1;
    }
    m_frameCounter = 0;
    // A frame that is not admitted is still answered, so the client gets each item back.
    if (!admit(item)) return answerDisabled(item);

    VYNAlgoNode* const first = peekFirstNode(item, true);
    // If no node wants the frame there is no producer either, and the pipeline has to bring the
    // picture to the window itself.
    VYNAlgoNode* const producer = first ? getSurfaceProducerNode(item, first) : nullptr;
    setSurfaceProducer(item, producer);
    if (m_component.mPipelineToCopyFrom.empty()) nameInputBuffers(item);
    if (!first) {
        VYN_LOGD(ALGO_PIPELINE, "process node[%s %p] is ignored!",
                 m_nodes.empty() ? "" : m_nodes.front()->getName().c_str(), static_cast<void*>(nullptr));
        // A recording's pictures belong into its window, wherever the screen's go.
        if (m_name == "pipeline_video" && item->surfaceOps.surface) item->previewCallbackType = kToWindow;
        // The picture is delivered before the callback, which gives the item away. A detection
        // pipeline without a willing node has found nothing and reports a dropped frame.
        if (item->previewCallbackType != kToWindow) deliverBuffer(nullptr, item, 0);
        dataCallBack(item, isDetection() ? CALLBACK_MSG_DROP_FRAME : CALLBACK_MSG_PREVIEW_RESULT, true);
        return 0;
    }
    chooseOutput(item, first, producer);
    // Logged before process(), after which the item belongs to the node's thread.
    VYN_LOGD(ALGO_PIPELINE, "[%s], process node[%s], frameIdx: %d", m_name.c_str(), first->getName().c_str(),
             item->frameIndex);
    return first->process(item);
}

// Whoever switches the pipeline off knows from the count whether a last video frame is still to come.
bool VYNAlgoPipeline::admit(AlgoPreviewProcessData* item) {
    if (m_name != "pipeline_video") return m_enabled;
    // Checking the switch and counting the frame must not be separated, or setEnable() could
    // report that none is left while this one is entering.
    const std::lock_guard lock(m_videoMutex);
    if (!m_enabled) return false;
    ++m_videoFrames;
    // Marks the item as one of those in the count.
    item->inFlight = true;
    return true;
}

int VYNAlgoPipeline::answerDisabled(AlgoPreviewProcessData* item) {
    for (const char* name : {"preview_supereis", "preview_eis", "preview_hyperlapse"}) {
        // Unstabilised pictures between stabilised ones would jump.
        if (std::none_of(m_nodes.begin(), m_nodes.end(), [name](VYNAlgoNode* node) { return node->isNamed(name); }))
            continue;
        VYN_LOGW(ALGO_PIPELINE, "[%s] not enable! Node: %s drop frame", m_name.c_str(), name);
        dataCallBack(item, CALLBACK_MSG_DROP_FRAME, false);
        return 0;
    }
    // Done before the callback decides the item's fate, because the message depends on whether
    // images were held.
    const bool held = holdAppInputImages(item);
    const bool detach = item->previewResult.needDetach;
    VYN_LOGI(ALGO_PIPELINE, "[%s] not enable! dataCallBack directly, hold: %d, isNeedDetach: %d, holdImages: %zu",
             m_name.c_str(), held, detach, heldImages());
    // A switched-off video pipeline drops its frame, unless images are held or a detach is due;
    // these have to reach the client as a result.
    const bool drop = isDetection() || (m_name == "pipeline_video" && !held && !detach);
    dataCallBack(item, drop ? CALLBACK_MSG_DROP_FRAME : CALLBACK_MSG_PREVIEW_RESULT, isPipelineForPreview(this));
    return 0;
}

void VYNAlgoPipeline::nameInputBuffers(const AlgoPreviewProcessData* item) const {
    for (const image_info_t& image : item->halInputImages) {
        if (!image.imageBuffer) continue;
        VynBufferDesc desc;
        camVynBufferDesc(image.imageBuffer, &desc);
        VYNBufferManager::getInstance().setBufferName(
            image.imageBuffer,
            generateBufName(desc.width, desc.height, desc.format, shortName() + "_" + getRoleStr(image.role)));
    }
}

// What the first node writes into.
void VYNAlgoPipeline::chooseOutput(AlgoPreviewProcessData* item, VYNAlgoNode* first, const VYNAlgoNode* producer) {
    // Three cases: the producer writes into the window's buffer; a chain that works in place needs
    // no output; any other first node gets a buffer of the pipeline, in the component's size and
    // the input's format.
    if (first == producer) {
        image_info_t& output = item->outputImages.front();
        if (!item->halInputImages.empty()) {
            // The window's buffer takes frame id and time from the input that it is going to show.
            output.frameId = item->halInputImages.front().frameId;
            output.timestamp = item->halInputImages.front().timestamp;
        }
        // For the preview the buffer is fetched at once, one for each frame; a video node gets the
        // function and fetches as many as it needs.
        if (isPipelineForPreview(this))
            getSurfaceOutBuffer(this, first, item, true, false);
        else
            item->surfaceOps.getOutBuffer = getSurfaceOutBuffer;  // a video node may leave frames out or add some
    } else if (isProcessOnInputMem(item)) {
        VYN_LOGD(ALGO_PIPELINE, "ignore set output image when isProcessOnInputMem");
    } else if (const image_info_t* input = item->mainImage()) {
        VynBufferDesc desc;
        camVynBufferDesc(input->imageBuffer, &desc);
        VYN_LOGD(ALGO_PIPELINE, "[%s] alloc output buffer, width: %d, height: %d, format: 0x%X", m_name.c_str(),
                 m_component.outputWidth, m_component.outputHeight, desc.format);
        useNodeBuffer(item, getAlgoNodeBuffer(m_component.outputWidth, m_component.outputHeight, desc.format));
    }
}

// ---- from node to node

void VYNAlgoPipeline::notifyNodeFinish(AlgoPreviewProcessData* item, const std::string& name, int result) {
    if (!item) {
        VYN_LOGE(ALGO_PIPELINE, "input param is NULL");
        return;
    }
    // Made before the next node is asked, which may then use it.
    if (!item->pParamsHolder) item->pParamsHolder = VYN_NEW(VYNParamsHolderImpl);
    VYNAlgoNode* const next = peekNextNode(name, item);
    if (item->frameKind != PREVIEW_FRAME) {
        VYN_LOGI(ALGO_PIPELINE, "[%s]'s [%s] want drop this frame. dropFrameType: %d", m_name.c_str(), name.c_str(),
                 item->frameKind);
        drop(item, result == 0);
        return;
    }
    // Comes before the check of the switch: a frame that has passed its last node is still
    // finished after switching off, and only one with work ahead is dropped. Video frames go on
    // through the chain in either case.
    if (!next) {
        finishFrame(item, name, result == 0);
        return;
    }
    if (!m_enabled && m_name != "pipeline_video") {
        VYN_LOGW(ALGO_PIPELINE, "[%s] %s, node [%s]: %p, drop this frame", m_name.c_str(), "disabled", name.c_str(),
                 static_cast<void*>(next));
        dropParams(item);
        return;
    }
    // If a node fails and has a separate output, the input list stays as it is, and the next node
    // works on the picture that the failed one was given.
    if (result == 0 || item->outputImages.front().imageBuffer == item->nodeInput)
        passOutputOn(item);
    else if (isSurfaceProducerNode(findNode(name), item))
        setSurfaceProducer(item, next);  // it works in the place of the one that failed, on the same input
    if (isSurfaceProducerNode(next, item)) {
        // A buffer already fetched for this frame, for instance by a producer that failed, is used
        // again instead of taking a second one.
        if (!item->surfaceOps.windowBuffer) getSurfaceOutBuffer(this, next, item, true, false);
        if (item->surfaceOps.windowBuffer) item->surfaceOps.getOutBuffer = nullptr;  // the node need not ask for it
    }
    // Has to come before process(), which gives the item to another thread.
    copyToDestination(item, name);
    next->process(item);
}

// The output of one node becomes the input of the next, which writes into the buffer that the former has read.
void VYNAlgoPipeline::passOutputOn(AlgoPreviewProcessData* item) {
    const image_info_t* const main = item->mainImage();
    image_info_t& output = item->outputImages.front();
    if (!main || !output.imageBuffer) return;  // a node that failed may have fetched no buffer
    // Role, time and the other fields stay those of the input; only the three references to the
    // picture are replaced below.
    image_info_t input = *main;
    input.imageBufferObj = output.imageBufferObj;
    input.imageObj = output.imageObj;
    input.imageBuffer = output.imageBuffer;
    // The buffers change places: with input A and output B the next node reads B and writes into
    // A. Both copies are made before the list below is changed, because main may point into it.
    output = *main;
    auto& images = item->halInputImages;
    // Depth or sub images in second place stay for the next node; other extra images were for the
    // first one only and are cut off. After that the list has at least one element, so front()
    // exists.
    const bool hasSideImages = images.size() > 1 && (images[1].role == kRoleDepth || images[1].role == kRoleSub);
    if (!hasSideImages) images.resize(1);
    images.front() = std::move(input);
}

void VYNAlgoPipeline::copyToDestination(AlgoPreviewProcessData* item, const std::string& name) {
    // Only the output of the node named in setCopyDestInfo() is copied, not that of the others.
    if (!m_copyDestPipelinePtr || name != m_copySourceNode) return;
    VYN_LOGD(ALGO_PIPELINE, "[%s]'s [%s] copy to [%s]", m_name.c_str(), name.c_str(),
             m_copyDestPipelinePtr->m_name.c_str());
    // The item itself stays here, as the next node of this pipeline gets it right afterwards.
    m_copyDestPipelinePtr->copyBufferAndSendToProcess(item);
}

}  // namespace android
