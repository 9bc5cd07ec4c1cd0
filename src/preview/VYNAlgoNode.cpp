/*
 * Runs one algorithm of a pipeline on a thread of its own. The public calls only put commands into
 * the queue of that thread; run() takes them out one by one and handle() does the work through the
 * doInit, doProcess, doCancel and doUninit steps. Items of init, uninit and cancel commands are
 * deleted here afterwards, whereas a frame goes back to the pipeline, which passes it on or
 * returns it. init() has to come first, as it starts the thread, and exit() last.
 */
#include <pictral/VYNAlgoNode.h>

#include "base/AutoTimeCalculater.h"
#include "base/VYNErrorCode.h"
#include "base/VYNJsonParser.h"
#include "base/VYNProperties.h"
#include "base/VYNText.h"
#include "model/CameraMap.h"
#include "preview/PreviewNames.h"

#include <pictral/VYNAlgoPipeline.h>
#include <pictral/VYNAlgoVisual.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNDump.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VYNMetadata.h>

#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

namespace android {
namespace {

constexpr char kPreviewPipeline[] = "pipeline_preview";
// What sending a frame returns when the queue has no room; process() answers it by giving up the
// oldest waiting frame.
constexpr int kProcessQueueFull = -1025;
constexpr int kSlowMs = 20;
constexpr int kDumpInputs = 3, kDumpOutput = 4;

// Marks the calling thread as one that the screen waits for.
class UxMark {
public:
    UxMark(const std::string& node, const VYNAlgoPipeline* pipeline, VYNDataCallback callback)
        : mNode(node), mCallback(callback) {
        // The setting is looked up by the node's name; without one the default -1 leaves the
        // thread unmarked.
        const int value = VYNJsonParser::getJsonValue<int>("com.kelmar.vyn.ux." + node, kNone, "");
        if (value == kNone || pipeline->getName() != kPreviewPipeline) return;
        mMarked = true;
        // Uses the id of the calling thread, so the mark has to be made and destroyed on the
        // node's own thread.
        VYNCmdThread::setUxthread(gettid(), value, callback);
        VYN_LOGI(ALGO_PIPELINE, "node name: %s, set ux thread: %d", node.c_str(), gettid());
    }
    ~UxMark() {
        if (!mMarked) return;
        VYNCmdThread::setUxthread(gettid(), 0, mCallback);
        VYN_LOGI(ALGO_PIPELINE, "node name: %s, cancel ux thread: %d", mNode.c_str(), gettid());
    }
    UxMark(const UxMark&) = delete;
    UxMark& operator=(const UxMark&) = delete;

private:
    static constexpr int kNone = -1;
    // Only a reference: the string must outlive the mark. In run() the name is declared first and
    // therefore destroyed last.
    const std::string& mNode;
    const VYNDataCallback mCallback;
    bool mMarked = false;
};

// Asked again for each frame, so these dumps can be switched while the node runs, unlike the
// property that run() reads once.
bool isDumpWanted() { return VYNDump::mDumpLogkitEnable || VYNDump::mDebugUIPreviewDumpOpen; }

}  // namespace

VYNAlgoNode::~VYNAlgoNode() = default;

// ---- its life

int VYNAlgoNode::init(VYNNodeCreateInfo* info) {
    m_enabled = true;
    m_processing = false;
    m_quickJpegVersion = 0;
    m_pipeline = info->pipeline;
    // The callback's address travels as a number in the parameters; when it is absent, 0 gives a
    // null callback.
    m_customDataCallback =
        reinterpret_cast<VYNDataCallback>(info->item->param<long>("jni_custom_data_callback_ptr", 0));
    setName(info->name);

    // The new thread reads name, pipeline and callback right away, so they are all set before this
    // point.
    const int result = pthread_create(&m_cmdThread.mThread, nullptr, algoRoutine, this);
    if (result != 0) {
        VYN_LOGE(ALGO_PIPELINE, "algoRoutine thread lunch failed, rc = %d", result);
        // Without a thread nobody would take the item from the queue, so it is deleted here.
        VYN_DELETE(info->item);
        return result;
    }
    m_cmdThread.mThreadRunning = true;
    send(VYN_INIT, info->item);
    return 0;
}

int VYNAlgoNode::send(VYNCmdType type, AlgoPreviewProcessData* item) {
    return m_cmdThread.sendCmd(type, item, false, VYN_STREAM_PREVIEW);
}

int VYNAlgoNode::process(AlgoPreviewProcessData* item) {
    // Once queued, the item belongs to the node's thread and may be gone at any moment; only if
    // sending fails is it still the caller's.
    int result = send(VYN_PROC, item);
    if (result == kProcessQueueFull) {
        if (auto* oldest = static_cast<AlgoPreviewProcessData*>(m_cmdThread.dequeueProcessQCmd())) {
            // The old frame is dropped on the calling thread, so it takes over the attach info
            // that came with the new frame instead of keeping its own.
            oldest->attachInfo = item->attachInfo;
            m_pipeline->dropParams(oldest);
        }
        // Read before sending, because the log line below must not touch the item once it is
        // queued.
        const int frameIndex = item->frameIndex;
        result = send(VYN_PROC, item);
        VYN_LOGI(ALGO_PIPELINE, "[%s] [%s] after dequeue one element, sendCmd VYN_PROC again, frameIdx: %d! ret = %d",
                 m_pipeline->getName().c_str(), getName().c_str(), frameIndex, result);
    }
    if (result != 0) m_pipeline->dropParams(item);  // another sender was faster, or the node has ended
    // Always 0: a frame that could not be queued has already been handed to dropParams, so the
    // caller must not deal with it again.
    return 0;
}

int VYNAlgoNode::uninit(AlgoPreviewProcessData* item) {
    send(VYN_UNINIT, item);
    return 0;
}

int VYNAlgoNode::cancel(AlgoPreviewProcessData* item) {
    send(VYN_CANC, item);
    return 0;
}

int VYNAlgoNode::exit() {
    m_cmdThread.exit();
    return 0;
}

// ---- its thread

void* VYNAlgoNode::algoRoutine(void* node) {
    static_cast<VYNAlgoNode*>(node)->run();
    return nullptr;
}

void VYNAlgoNode::run() {
    // Taken once; a later setName() does not change the name under which this thread works and
    // reports.
    const std::string name = getName();
    m_cmdThread.setName(name.c_str());
    VYN_LOGI(ALGO_PIPELINE, "node name: %s, attchInfo Addr: %p", name.c_str(),
             static_cast<void*>(&m_cmdThread.mAttachInfo));

    int priority = vynGetDebugPropInt("vendor.vyn.priority");
    // The debug property wins over the node's own priority. 0 means no wish in both, and the
    // thread then keeps the priority it has.
    if (priority == 0) priority = getPriority();
    if (priority != 0) {
        VYN_LOGI(ALGO_PIPELINE, "set VYN priority to %d", priority);
        // On Linux, 0 stands for the calling thread, so this has to run here and not in init().
        setpriority(PRIO_PROCESS, 0, priority);
    }
    const UxMark mark(name, m_pipeline, m_customDataCallback);
    const bool dump = vynGetDebugPropInt("persist.camera.vyn.previewalgo.dumpenable") != 0;

    for (VYNCmdType type = VYN_INVALID; type != VYN_EXIT;) {
        m_cmdThread.waitCmd();
        VYNCmd* const cmd = m_cmdThread.getCmd(VYN_STREAM_PREVIEW);
        // The type keeps its last value, which is not VYN_EXIT, so the loop simply waits again.
        if (!cmd) {
            VYN_LOGW(ALGO_PIPELINE, "invalid cmd");
            continue;
        }
        // Copied because the loop condition needs it after the command has been freed.
        type = cmd->type;
        // Frames go ahead of instructions, and the first ones may be there before this thread is.
        if (type == VYN_PROC) initialise(name);
        handle(*cmd, name, dump);
        m_cmdThread.freeCmd(cmd);
    }
}

// Takes a waiting VYN_INIT out of turn, so that doInit is done before the first doProcess. On
// later frames there is none and it returns at once.
void VYNAlgoNode::initialise(const std::string& name) {
    VYNCmd* const cmd = m_cmdThread.getCmd(VYN_INIT);
    if (!cmd) return;
    handle(*cmd, name, false);
    m_cmdThread.freeCmd(cmd);
}

void VYNAlgoNode::handle(const VYNCmd& cmd, const std::string& name, bool dump) {
    auto* item = static_cast<AlgoPreviewProcessData*>(cmd.data);
    switch (cmd.type) {
        case VYN_EXIT:
            sendExitNotice();
            break;
        case VYN_INIT: {
            const AutoTimeCalculater timer(name + "::doInit", kSlowMs, 0);
            doInit(item);
            // The pipeline still gets the item, so the deletion has to follow this call.
            m_pipeline->notifyNodeInitFinish(item, name);
            VYN_DELETE(item);
            break;
        }
        case VYN_UNINIT: {
            const AutoTimeCalculater timer(name + "::doUninit", kSlowMs, 0);
            doUninit(item);
            VYN_DELETE(item);
            break;
        }
        case VYN_CANC:
            // The item may be null: switching a pipeline off cancels its nodes without one, and
            // each doCancel has to cope with that.
            doCancel(item);
            VYN_DELETE(item);
            break;
        case VYN_PROC:
            processFrame(item, name, dump || isDumpWanted());
            break;
        default:
            break;
    }
}

void VYNAlgoNode::processFrame(AlgoPreviewProcessData* item, const std::string& name, bool dump) {
    m_processing = true;
    // From here on callbacks for this frame come from this thread, so the frame must carry this
    // thread's attach info.
    item->attachInfo = &m_cmdThread.mAttachInfo;
    const image_info_t* const input = item->mainImage();
    // Remembered so that notifyNodeFinish can tell whether the node's output is its own input
    // buffer.
    item->nodeInput = input ? input->imageBuffer : nullptr;
    if (dump) VYNDump::dumpPreviewFrame(item, name, kDumpInputs, false, 0);
    int result;
    {
        // The inner block ends the timer before the output is dumped and the next node is called,
        // so their time is not counted.
        constexpr int kPreviewTimes = 1;
        AutoTimeCalculater timer(name + "::doProcess", item, -1, kPreviewTimes);
        result = doProcess(item);
        VYNAlgoVisual::setPreviewAlgoTime(name, timer.getTimeConsume());
    }
    // A node that answers kFrameKept has taken the item over and may already have passed it on, so
    // nothing here may touch it any more.
    if (result != kFrameKept) {
        // An error is only recorded. The frame goes on to the pipeline all the same, which decides
        // by the result what the next node gets.
        if (result != 0) VYNErrorCode::setErrorCode(ERROR_MAP_PREVIEW, nodeNameToIdx(name), result, false);
        if (dump) VYNDump::dumpPreviewFrame(item, name, kDumpOutput, false, 0);
        m_pipeline->notifyNodeFinish(item, name, result);
    }
    m_processing = false;
}

// The client lets go of this thread, which it may have attached to the application's virtual machine.
void VYNAlgoNode::sendExitNotice() {
    auto* notice = VYN_NEW(AlgoPreviewProcessData);
    // The notice carries no picture, only the attach info by which the client finds the thread.
    notice->attachInfo = &m_cmdThread.mAttachInfo;
    m_pipeline->dataCallBack(notice, CALLBACK_MSG_THREAD_END, false);
}

// ---- what nodes change

int VYNAlgoNode::getPriority() {
    // Outside the preview pipeline the answer is 0, which run() takes as leaving the priority
    // alone.
    if (m_pipeline->getName() != kPreviewPipeline) return 0;
    return VYNJsonParser::getJsonValue<int>("com.kelmar.vyn.priority." + getName(), 0, "");
}

int VYNAlgoNode::doInit(AlgoPreviewProcessData* item) {
    m_quickJpegVersion = item->param("quick_jpeg_version", 0);
    return 0;
}

int VYNAlgoNode::doUninit(AlgoPreviewProcessData*) {
    m_enabled = false;
    return 0;
}

// ---- its name

void VYNAlgoNode::setName(const std::string& name) {
    const std::lock_guard lock(m_nameMutex);
    // An empty name is replaced, because peekNextNode refuses to search for one.
    m_name = name.empty() ? "preview_default" : name;
}

std::string VYNAlgoNode::getName() {
    // Returns a copy made under the lock, so the caller's string does not change with a later
    // setName().
    const std::lock_guard lock(m_nameMutex);
    return m_name;
}

bool VYNAlgoNode::isNamed(const std::string& name) {
    const std::lock_guard lock(m_nameMutex);
    return m_name == name;
}

// ---- for the work

void VYNAlgoNode::setProcessQueueMaxLength(int length) { m_cmdThread.setProcQueueLimit(length); }

int VYNAlgoNode::getProcessQueueLength() { return m_cmdThread.getQueueSize(QUEUE_PROCESS); }

void* VYNAlgoNode::getMetaData(const camera_metadata* metadata, const VYNVendorTagMap* tags, const std::string& name) {
    return getMetaData(metadata, tags, name, nullptr);
}

void* VYNAlgoNode::getMetaData(const camera_metadata* metadata, const VYNVendorTagMap* tags, const std::string& name,
                               size_t* count) {
    // Starts as null, so that is what the caller gets if the lookup sets nothing.
    void* data = nullptr;
    VYNMetadata::getMetadata(metadata, vendorTags(tags), name.c_str(), &data, count);
    return data;
}

int VYNAlgoNode::setMetaData(camera_metadata* metadata, const VYNVendorTagMap* tags, const std::string& name,
                             const void* data, int count) {
    const VYNVendorTagMap& known = vendorTags(tags);
    const auto tag = known.find(name);
    // A name that the tag map does not know gives -1 and leaves the metadata untouched.
    return tag == known.end() ? -1 : setMetaData(metadata, tag->second, data, count);
}

int VYNAlgoNode::setMetaData(camera_metadata* metadata, uint32_t tag, const void* data, int count) {
    // Writing is refused in all other pipelines, and also before init() has set the pipeline.
    if (!m_pipeline || m_pipeline->getName() != kPreviewPipeline) {
        VYN_LOGI(ALGO_DUMP, "you should not call this function when you not in preview pipeline");
        return -1;
    }
    const int result = VYNMetadata::setMetadata(metadata, tag, data, count);
    if (result != 0) VYN_LOGE(ALGO_DUMP, "cann't set the %d metadata! res %d", tag, result);
    return result;
}

// Moves face data from the detector's picture to one of width by height, which shows the middle of
// it. With 4000x3000 for the detector and 2000x1000 for the image the scales are 0.5 and 0.33; the
// larger one is used, the picture becomes 2000x1500 and 250 rows are cut at the top. A face at
// left 1000, top 1000 then lies at 500, 250.
void VYNAlgoNode::scaleFaceData2PreviewSize(int width, int height, PlatformFaceROIInfo& faces) {
    const int fdWidth = faces.fdDimensionW, fdHeight = faces.fdDimensionH;
    if (fdWidth == 0 || fdHeight == 0) {
        VYN_LOGE(ALGO_PIPELINE, "fdDimension is 0!");
        return;
    }
    VYN_LOGD(ALGO_PIPELINE, "FD: w*h: %d*%d, IMG: w*h: %d*%d", fdWidth, fdHeight, width, height);
    const float scaleX = static_cast<float>(width) / static_cast<float>(fdWidth);
    const float scaleY = static_cast<float>(height) / static_cast<float>(fdHeight);
    const float scale = std::max(scaleX, scaleY);
    // What the image leaves out on one side of the two that are cut.
    const int cutX = scaleX < scaleY ? (saturate<int>(scaleY * static_cast<float>(fdWidth)) - width) / 2 : 0;
    const int cutY = scaleX > scaleY ? (saturate<int>(scaleX * static_cast<float>(fdHeight)) - height) / 2 : 0;

    const auto scaled = [scale]<class T>(T value) { return saturate<T>(static_cast<float>(value) * scale); };
    // The count comes with the data, so it is limited to the size of the arrays.
    const int count = static_cast<int>(std::min<uint32_t>(faces.faceCount, PlatformFaceROIInfo::kFaces));
    for (int i = 0; i < count; ++i) {
        auto& rect = faces.resultROI[i].faceRect;
        // The cut moves a face but does not shrink it, so width and height are only scaled. A face
        // in the part cut away gets a place outside the image: in the example a top of 200 becomes
        // -150.
        rect = {scaled(rect.left) - cutX, scaled(rect.top) - cutY, scaled(rect.width), scaled(rect.height)};
        for (int32_t& x : faces.landmarks[i].x) x = scaled(x) - cutX;
        for (int32_t& y : faces.landmarks[i].y) y = scaled(y) - cutY;
    }
}

}  // namespace android
