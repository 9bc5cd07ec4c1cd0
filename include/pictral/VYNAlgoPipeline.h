#pragma once

#include <pictral/AlgoPreviewProcessData.h>
#include <pictral/VYNRecords.h>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

namespace android {

class VYNAlgoNode;
class VYNAlgoNodeBuffer;
struct VynWindowInfo;

// One preview pipeline: nodes in a row, each with a thread, the buffers they write into and the window that shows the
// last picture. The picture of one node is the input of the next, without a copy.
//
// The manager's worker builds and ends it and sends frames in, node threads pass them on. Two frames are in the
// pipeline at once as a rule, and results leave in the order of their frames. Locks, outer first: result mutex (held
// during results to the client), then gVYNBufferLock or one of the other mutexes here.
class PICTRAL_API VYNAlgoPipeline {
public:
    // CALLBACK_MSG_PREVIEW_RESULT, _DROP_FRAME, _METADATA_REF or _THREAD_END, as the client gets them.
    using DataCallback = void (*)(int message, std::vector<callback_data_t>& results, DataCallbackContext* context,
                                  AlgoPreviewProcessData* item, void* owner);
    using CreateNode = VYNAlgoNode* (*)(std::string name, VYNAlgoPipeline* pipeline, AlgoPreviewProcessData* item);

    // "pipeline_default" has no nodes and answers every frame as it came. Without a factory the others do so, too.
    VYNAlgoPipeline(VYNNotifyCallback notify, DataCallback data, const std::string& name, void* owner,
                    CreateNode createNode);
    ~VYNAlgoPipeline();
    VYNAlgoPipeline(const VYNAlgoPipeline&) = delete;
    VYNAlgoPipeline& operator=(const VYNAlgoPipeline&) = delete;

    // ---- what it is
    const std::string& getName() const { return m_name; }
    int getNodeSize() const { return static_cast<int>(m_nodes.size()); }
    static bool isPipelineForPreview(const VYNAlgoPipeline* pipeline);  // of those whose frames are shown
    bool isEnabled() const { return m_enabled; }
    bool isProcessOnInputMem(AlgoPreviewProcessData* item);  // every active node works in place
    bool mayHoldInput();

    // ---- its life, on the manager's worker
    // Makes the nodes. When the last one is ready and the owner has called start, the pipeline enables itself, but
    // "pipeline_video", and sends notice 8: clients may use it at once. A node that couldn't be made leaves it
    // disabled.
    int init(const VYNComponent& component, AlgoPreviewProcessData* item);
    void start();
    bool addNode(VYNAlgoNode* node);  // takes it over; false for null
    void setCopyDestInfo(VYNAlgoPipeline* destination, const std::string& nodeName);
    // Frames of a disabled pipeline are answered at once. True: switched off with no video frame under way.
    bool setEnable(bool enable);
    int setEnableAlgoNode(const std::string& name, bool enable);  // -1: no such node
    void stopAlgoNodes(const AlgoPreviewProcessData* item);       // null: the nodes only cancel
    // Ends the nodes' threads after the frames that wait for them. The nodes stay until the pipeline goes or begins
    // anew.
    int deInit(const AlgoPreviewProcessData* item);

    // ---- frames. Each call takes the item over, except where the result is -1 for a null one.
    int sendToProcess(AlgoPreviewProcessData* item);
    void notifyNodeInitFinish(AlgoPreviewProcessData* item, const std::string& name);
    void notifyNodeFinish(AlgoPreviewProcessData* item, const std::string& name, int result);
    void dropParams(AlgoPreviewProcessData* item);
    // direct: no node saw the frame.
    void dataCallBack(AlgoPreviewProcessData* item, int message, bool direct);
    // A copy of another pipeline's frame, which keeps its item. -1: disabled.
    int copyBufferAndSendToProcess(AlgoPreviewProcessData* source);
    int countFrame() { return m_frameCounter++; }  // frames since the last one that was sent in

    VYNAlgoNode* peekFirstNode(AlgoPreviewProcessData* item, bool tryProcess);  // active, with tryProcess also ready
    VYNAlgoNode* peekNextNode(const std::string& name, AlgoPreviewProcessData* item);  // the ready one behind it

    // ---- buffers
    VYNAlgoNodeBuffer* getAlgoNodeBuffer(int width, int height, uint32_t format);  // null: too many, or no memory
    int releaseBuffer(void* hardwareBuffer);                                       // of a result; -1: not from here
    // The window's next buffer becomes the item's output, for the node that makes the final picture; else a node
    // buffer, unless there is an output already. True only for the former. Of type surfaceBufferOps::getOutBuffer.
    static bool getSurfaceOutBuffer(void* pipeline, void* node, void* item, bool readOften, bool useInputFormat);
    static bool isSurfaceProducerNode(const VYNAlgoNode* node, const AlgoPreviewProcessData* item);
    // The HAL image becomes the output: copied into the window's buffer, else the two change places.
    bool deliverBuffer(VYNAlgoNode* node, AlgoPreviewProcessData* item, int index);
    void returnSurfaceOutBuffer(AlgoPreviewProcessData* item, bool success, const std::string& nodeName);

    // ---- images that the client may fetch later
    bool holdAppInputImages(AlgoPreviewProcessData* item);
    bool getHoldImage(image_info_t& image);  // the oldest

private:
    std::string shortName() const { return m_name.substr(sizeof("pipeline_") - 1); }
    // Frames that it didn't see say nothing about the scene, and nobody looks at them.
    bool isDetection() const { return m_name == "pipeline_asd"; }
    size_t heldImages();

    // ---- beginning and end
    void readSettings(const AlgoPreviewProcessData* item);
    static int getTimestampBaseType(const AlgoPreviewProcessData* item);
    void createNodes(AlgoPreviewProcessData* item);
    void allocateNodeBuffers(const AlgoPreviewProcessData* item);
    void countReady();
    void deleteNodes();
    void releaseHeldImages(const AlgoPreviewProcessData* item);

    // ---- a frame's way
    bool admit(AlgoPreviewProcessData* item);
    int answerDisabled(AlgoPreviewProcessData* item);
    VYNAlgoNode* getSurfaceProducerNode(AlgoPreviewProcessData* item, VYNAlgoNode* otherwise);
    VYNAlgoNode* findNode(const std::string& name) const;
    void nameInputBuffers(const AlgoPreviewProcessData* item) const;
    void chooseOutput(AlgoPreviewProcessData* item, VYNAlgoNode* first, const VYNAlgoNode* producer);
    static void passOutputOn(AlgoPreviewProcessData* item);
    void copyToDestination(AlgoPreviewProcessData* item, const std::string& name);

    // ---- its end
    struct Ending {
        int message;
        bool direct;
        bool finished, success;  // by the node of this name
        std::string nodeName;
    };
    void finishFrame(AlgoPreviewProcessData* item, const std::string& name, bool success);
    void leave(AlgoPreviewProcessData* item, const Ending& ending);
    void drop(AlgoPreviewProcessData* item, bool isMade);  // isMade: its picture is whole
    bool isLate(const AlgoPreviewProcessData* item);
    void countOut(AlgoPreviewProcessData* item, int message);
    void takeOverDataspace(const AlgoPreviewProcessData* item, int message) const;
    void deliverDirectly(AlgoPreviewProcessData* item);
    callback_data_t resultOf(AlgoPreviewProcessData* item, int message, bool direct);
    void call(AlgoPreviewProcessData* item, int message, std::vector<callback_data_t>& results);
    void recycle(const AlgoPreviewProcessData* item, int message, const callback_data_t& result);
    static void sendToSnapshot(const AlgoPreviewProcessData* item);

    // ---- a copy's beginning
    void seedResult(AlgoPreviewProcessData* copy, const AlgoPreviewProcessData* source);
    void takeMetadataReference(AlgoPreviewProcessData* copy, AlgoPreviewProcessData* source);
    void copyPictures(AlgoPreviewProcessData* copy, const AlgoPreviewProcessData* source);
    void copyPicture(AlgoPreviewProcessData* copy, const image_info_t& image, int ratio);
    void upgradeAvailMemory(AlgoPreviewProcessData* item);

    // ---- buffers. newNodeBuffer: under m_bufferMutex; those with a window: under gVYNBufferLock
    VYNAlgoNodeBuffer* newNodeBuffer(uint32_t width, uint32_t height, uint32_t format);
    static void useNodeBuffer(AlgoPreviewProcessData* item, VYNAlgoNodeBuffer* buffer);
    void useOwnBuffer(AlgoPreviewProcessData* item, const void* node);
    bool connectWindow(const AlgoPreviewProcessData* item, const VynWindowInfo& info, bool readOften,
                       bool useInputFormat);
    bool connectPreviewWindow(const AlgoPreviewProcessData* item, VynWindowInfo info, bool readOften);
    bool connectVideoWindow(const AlgoPreviewProcessData* item, const VynWindowInfo& info, bool readOften,
                            bool useInputFormat);
    void disconnectVideoWindow();
    static bool dequeue(AlgoPreviewProcessData* item);
    bool copyToWindow(VYNAlgoNode* node, AlgoPreviewProcessData* item, int index);
    void giveBack(AlgoPreviewProcessData* item, ANativeWindow* window, bool show, const std::string& nodeName);
    void cancelWindowBuffer(AlgoPreviewProcessData* item);  // nobody may see what it held before

    const std::string m_name;
    const VYNNotifyCallback m_notify;
    const DataCallback m_dataCallback;
    void* const m_owner;
    const CreateNode m_createNode;

    // Set by init, before a frame comes.
    VYNComponent m_component;
    std::vector<VYNAlgoNode*> m_nodes;
    InitParamters* m_initParameters = nullptr;  // goes to the client with the notice
    VYNAlgoPipeline* m_copyDestPipelinePtr = nullptr;
    std::string m_copySourceNode;
    int64_t m_videoTimestampOffset = 0;  // ns
    int m_asdSkipCount = 3, m_memoryRefreshPeriod = 0, m_downScaleRatio = 1;
    bool m_watermarkTimeOffset = false;

    std::atomic<bool> m_enabled{false};
    std::atomic<uint32_t> m_nodeCount{0}, m_nodeInitDone{0};
    std::atomic<bool> m_nodeMissing{false};
    std::atomic<int> m_frameCounter{0};
    std::atomic<int64_t> m_availableMemory;

    std::mutex m_resultMutex;  // a result from the test of its order until the client had it
    int m_lastFrameIndex = -1;
    std::mutex m_videoMutex;                 // over the enabled flag together with the count
    int m_videoFrames = 0;                   // under way
    ANativeWindow* m_videoWindow = nullptr;  // connected, with a reference; under gVYNBufferLock
    std::mutex m_bufferMutex;                // the list and the idle flags; the longest idle first
    std::vector<VYNAlgoNodeBuffer*> m_nodeBuffers;
    std::mutex m_heldMutex;
    std::vector<image_info_t> m_heldImages;
};

}  // namespace android
using android::VYNAlgoPipeline;
