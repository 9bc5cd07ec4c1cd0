#pragma once

#include <pictral/AlgoPreviewProcessData.h>
#include <pictral/PlatformFaceROIInfo.h>
#include <pictral/VYNCmdThread.h>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <string>

namespace android {

class VYNAlgoPipeline;

struct VYNNodeCreateInfo {
    std::string name;
    AlgoPreviewProcessData* item = nullptr;  // of the initialisation; the node takes it over
    VYNAlgoPipeline* pipeline = nullptr;
};

// One step of a preview pipeline: companions derive from it and do the work on the picture. A node has a thread of its
// own, which alone calls getPriority, doInit, doProcess, doUninit and doCancel. What else is virtual the pipeline asks
// from any thread. A node never makes its caller wait: when it falls behind, the oldest waiting frame is dropped.
class PICTRAL_API VYNAlgoNode {
public:
    static constexpr int kFrameKept = -1024;

    VYNAlgoNode() = default;
    virtual ~VYNAlgoNode();
    VYNAlgoNode(const VYNAlgoNode&) = delete;
    VYNAlgoNode& operator=(const VYNAlgoNode&) = delete;

    // True: it changes the first HAL image, and ends with the pipeline's deliverBuffer(this, item, 0). False: it reads
    // that image and writes the first output image, which may be the same buffer. Without one it fetches the window's
    // by the item's surfaceOps.getOutBuffer: a recording may leave frames out.
    virtual bool isProcessOnInputMem() { return false; }
    virtual int getPriority();                     // nice value of the thread
    virtual bool mayHoldInput() { return false; }  // the client's images may be kept for it
    virtual bool getEnable(AlgoPreviewProcessData*) { return m_enabled; }
    virtual bool tryProcess(AlgoPreviewProcessData*) { return true; }  // false: this frame goes on without it
    virtual int doInit(AlgoPreviewProcessData* item);  // frames come also after an error: doProcess then tells of it
    // 0; kFrameKept: the node owns the item until it calls the pipeline's notifyNodeFinish or dropParams, at the latest
    // in doUninit; else an error: the frame goes on as it came to this node.
    virtual int doProcess(AlgoPreviewProcessData* item) = 0;
    virtual int doUninit(AlgoPreviewProcessData* item);
    virtual void doCancel(AlgoPreviewProcessData* item) = 0;  // without item when the pipeline is switched off

    int init(VYNNodeCreateInfo* info);  // starts the thread; 0 or an error number
    bool isRunning() const { return m_cmdThread.mThreadRunning; }

    // These only queue a command. process always takes the item.
    int process(AlgoPreviewProcessData* item);
    int uninit(AlgoPreviewProcessData* item);
    int cancel(AlgoPreviewProcessData* item);
    int exit();  // lets the thread finish what is queued, then joins it

    void setName(const std::string& name);
    std::string getName();  // "preview_default" without one
    bool isNamed(const std::string& name);
    void setEnable(bool enable) { m_enabled = enable; }
    void setProcessing(bool processing) { m_processing = processing; }
    bool isProcessing() const { return m_processing; }

    // ---- for the work
    void setProcessQueueMaxLength(int length);  // 0 or less: 2
    int getProcessQueueLength();
    void* getMetaData(const camera_metadata* metadata, const VYNVendorTagMap* tags, const std::string& name);
    void* getMetaData(const camera_metadata* metadata, const VYNVendorTagMap* tags, const std::string& name,
                      size_t* count);
    // Only in the preview pipeline, whose items alone have the client's metadata; -1 elsewhere.
    int setMetaData(camera_metadata* metadata, const VYNVendorTagMap* tags, const std::string& name, const void* data,
                    int count);
    int setMetaData(camera_metadata* metadata, uint32_t tag, const void* data, int count);
    // From the image in which faces were found to one of this size, which shows the middle of it.
    void scaleFaceData2PreviewSize(int width, int height, PlatformFaceROIInfo& faces);

protected:
    VYNAlgoPipeline* m_pipeline = nullptr;
    int m_quickJpegVersion = 0;
    VYNDataCallback m_customDataCallback = nullptr;

private:
    static void* algoRoutine(void* node);
    void run();
    void initialise(const std::string& name);  // if that still waits
    void handle(const VYNCmd& cmd, const std::string& name, bool dump);
    void processFrame(AlgoPreviewProcessData* item, const std::string& name, bool dump);
    void sendExitNotice();
    int send(VYNCmdType type, AlgoPreviewProcessData* item);

    std::string m_name = "preview_default";
    VYNCmdThread m_cmdThread;
    std::atomic<bool> m_enabled{false}, m_processing{false};
    std::mutex m_nameMutex;  // innermost
};

}  // namespace android
using android::VYNAlgoNode;
using android::VYNNodeCreateInfo;
