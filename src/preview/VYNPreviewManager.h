#pragma once

#include <pictral/AlgoPreviewProcessData.h>
#include <pictral/VYNAlgoPipeline.h>
#include <pictral/VYNCmdThread.h>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

namespace android {

constexpr int kPreviewPipelines = 4;  // beside the default one

// One configuration of the preview side: which pipelines there are, their nodes and sizes.
struct ModeConfig {
    ModeConfig(VYNCapMode mode, int cameraId, int logicCameraId, VYNParamsHolder* params);  // takes the parameters over
    ~ModeConfig();
    ModeConfig(const ModeConfig&) = delete;
    ModeConfig& operator=(const ModeConfig&) = delete;

    VYNAlgoPipeline* m_algoPipelines[kPreviewPipelines]{};  // owned; null: switched off
    VYNComponent mComponent[kPreviewPipelines];
    int32_t mCameraNum = 0, mIsSeparateStreamForPrevAndVideo = 0;
    KV reserveValue;
    const int32_t cameraId, logicCameraId;
    const VYNCapMode capMode;
    VYNParamsHolder* pParamsHolder;
};

// Runs the preview: clients send frames in, its worker routes them to pipelines, whose results it merges, completes
// with the decision for the next capture, and hands to the client.
//
// Threads: clients call the members of the first part, from any thread. The worker handles their commands one by one
// and alone changes the configuration. Results come on node threads and on the worker. Locks, outer first: a pipeline's
// result mutex, m_resultLock, g_managerUse and the capture manager's lock (for the decision), g_previewResultMutex.
// m_lock stands beside them: under it no thread is joined, no client called and no result mutex taken.
class VYNPreviewManager {
public:
    // The library is the companion with the nodes; null: frames go back as they came. The application gets decisions
    // and gamma curves, other clients don't.
    VYNPreviewManager(VYNNotifyCallback notify, VYNDataCallback data, VYNBoostCallback boost, void* algoLibrary,
                      bool isApplication);
    ~VYNPreviewManager();  // ends everything first; not from inside a callback
    VYNPreviewManager(const VYNPreviewManager&) = delete;
    VYNPreviewManager& operator=(const VYNPreviewManager&) = delete;

    // ---- for clients

    // 0: the configuration will replace the present one, and info.initParameters comes back with notice 8. -1: nothing
    // has changed.
    int init(const init_info& info);
    int deinit();  // 0: queued
    int stop();
    // 0: each image comes back with one message 1 or 2. -1025: too many frames wait. 22: no pipeline wants the images.
    // With a result but 0 the client keeps everything.
    int dispatchInputData(const KV& params, const std::vector<image_info_t>& images, const void* window,
                          const slogan_info_t& slogan, const std::vector<std::string>& strings);
    int releaseBuffer(const KV& params, void* buffer);  // "pipeline_name"
    bool getHoldImage(const std::string& pipelineName, image_info_t& image);
    int setEnableVYNPipeline(const std::string& name,
                             bool enable);  // -1: no such pipeline; only "pipeline_video" obeys
    int setEnableVYNAlgoNode(const std::string& nodeName, bool enable);

    // ---- results

    static void pipelineDataCallback(int message, std::vector<callback_data_t>& results, DataCallbackContext* context,
                                     AlgoPreviewProcessData* item, void* manager);
    static void printExtension(AlgoPreviewProcessData* item);  // the texts of the last decision, into its picture

private:
    // ---- what completes a result: with m_resultLock held, for frames of "pipeline_preview" whose first input image
    // has metadata. The record is the frame's.
    void packPreviewResult(callback_data_t& result, AlgoPreviewProcessData* item);
    void previewDecision(callback_data_t& result, AlgoPreviewProcessData* item);
    bool needsDecision(const camera_metadata* metadata, const AlgoPreviewProcessData& item);
    void decide(const callback_data_t& result, const camera_metadata* metadata, AlgoPreviewProcessData& item);
    void printMemTrace(AlgoPreviewProcessData* item);

    // ---- worker
    bool hasWorker();
    static void* previewManagerRoutine(void* manager);
    void run();
    void handle(VYNCmdType type, AlgoPreviewProcessData* item);
    VYNCmd* skipDuplicates(VYNCmd* cmd);
    void notifyInitFinish(InitParamters* saved) const;
    void applyInit(AlgoPreviewProcessData* item);
    void applyUninit();
    void applyStop();
    bool endConfig();  // false: there is none
    void sendOwedVideoEnd();

    // ---- configuration
    static bool checkConfig(const VYNPipelineConfig& config);
    ModeConfig* makeConfig(const init_info& info);
    void takeVendorTags(const KV& tags);
    void takeStaticMetadata(int logicCameraId, const camera_metadata* metadata);
    camera_metadata* staticMetadataOf(int logicCameraId);
    AlgoPreviewProcessData* creatInitData(const VYNComponent& component, ModeConfig* config, InitParamters* saved);
    void readSettings(const ModeConfig& config);
    void doInit(ModeConfig* config, InitParamters* saved);
    void doDeinit(ModeConfig* config);

    // ---- frames in, on client threads under m_lock
    struct Request;
    struct Share;  // the images of a request that make one item
    void updateMetaInfoForInputData(Request& request) const;
    int shareOut(const Request& request, std::vector<Share>& shares) const;
    void shareOutStreams(const Request& request, std::vector<Share>& shares) const;
    static bool sendsStreamsApart(const ModeConfig& config);
    int copyPipeline(int cameras) const;
    int queueShares(Request& request, const std::vector<Share>& shares);
    AlgoPreviewProcessData* createProcessData(Request& request, const Share& share, bool keepsMetadata);
    void takeImages(AlgoPreviewProcessData* item, Request& request, const Share& share, bool keepsMetadata) const;
    static void takeLatestResults(AlgoPreviewProcessData* item);
    static void logMetadata(const AlgoPreviewProcessData* item, const std::vector<image_info_t>& images);
    AlgoPreviewProcessData* makeVideoEnd() const;  // tells the client that no video frame follows

    // ---- their way, on the worker
    int sendInputData(AlgoPreviewProcessData* item);
    bool checkPreviewBuffer(const AlgoPreviewProcessData* item) const;
    int offerToCopyPipeline(AlgoPreviewProcessData* item);
    int bypass(AlgoPreviewProcessData* item, int status);
    int drop(AlgoPreviewProcessData* item, VYNAlgoPipeline* pipeline = nullptr);

    // ---- results, under m_resultLock
    void mergeResult(int pipeline, callback_data_t& result, AlgoPreviewProcessData* item);
    void resetGesture();
    void storeResult(int frameIndex) const;
    void label(AlgoPreviewProcessData* item);

    static constexpr int kMostWaitingFrames = 8;

    const VYNNotifyCallback m_notify;
    const VYNDataCallback m_dataCallback;
    void* const m_pVYNInterfaceLibHandle;
    const VYNAlgoPipeline::CreateNode m_pCreateNodeFunc;
    const bool m_isApplication;
    const bool m_metadataDebug;
    const int m_quickJpegDebug;          // from 2 on frames are labelled
    VYNAlgoPipeline* m_defaultPipeline;  // owned; worker only
    VYNCmdThread m_cmdThread;

    std::mutex m_lock;                        // the configuration, against client threads; the worker reads without it
    ModeConfig* m_currentConfig = nullptr;    // owned
    std::atomic<bool> m_videoEndOwed{false};  // the queue was full

    std::mutex m_cameraMutex;                          // innermost; items point to what follows: it is only added to
    std::map<int, camera_metadata*> m_staticMetadata;  // copies, by logical camera
    VYNVendorTagMap m_tagMap;                          // filled once, then published
    std::atomic<const VYNVendorTagMap*> m_vendorTags;

    std::atomic<int> m_cameraId{0};  // of the latest configuration: frames that come between two are shown upright

    // Set by the worker with a configuration.
    std::atomic<bool> m_fromCameraExtension{false};
    std::atomic<bool> m_vynResultUsingString{false};
    std::atomic<bool> m_quickBitmap{false};  // frames of the preview serve quick pictures
    std::atomic<int> m_asdPipelineForceProcCnt{-1};
    std::atomic<int> m_previewDecisionStep{1};       // frames for one decision
    std::atomic<int> m_currentPreviewFrameIndex{0};  // results of "pipeline_preview" since then

    std::mutex m_resultLock;                    // over all that follows
    ProcessDataResult m_result;                 // the latest of each pipeline, merged
    int32_t m_lastResultTime = -1;              // ms
    std::string m_hlgGammaStr, m_srgbGammaStr;  // the last good ones
    int32_t m_lastDecisionMode = -1;            // of the last successful decision
    int32_t m_lastSkipFrameStep = 0;            // frames until the next one
    bool m_lastRecording = false, m_lastLivePhoto = false;
    decisionResult_info_t m_decision;  // clients read it during message 1
    uint64_t m_nativePeak = 0, m_hardwareBufferPeak = 0;

    // Keys and values of the last decision for the application's eyes, separated by ";".
    static std::mutex s_visualMutex;  // innermost
    static std::string m_lastKey, m_lastValue;
};

}  // namespace android
using android::kPreviewPipelines;
using android::ModeConfig;
using android::VYNPreviewManager;
