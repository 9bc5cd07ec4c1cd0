#pragma once

#include "manager/VYNManagerBase.h"
#include "manager/WorkRecords.h"

#include <pictral/AlgoInterface.h>
#include <pictral/VYNCmdThread.h>
#include <pictral/VynBuffer.h>
#include <pictral/companion/quillalgos.h>

#include <condition_variable>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

namespace android {

class VYNPulvane;

// What the capture managers have in common: a queue of commands for one worker, the companion's client object, what
// they know of the cameras, and how much memory the captures in progress hold.
class CaptureManagerGround : public VYNManagerBase {
public:
    void keepVendorTags(const KV& vendorTags) override;
    int getHoldBuffers(int hash) override;
    int getRuntimeInfo(runtime_info_t& info) override;
    camera_metadata* getMetadataByLogicCameraId(int logicCameraId);

protected:
    using ClientPtr = std::shared_ptr<AlgoClient>;

    void findLibraryEntries(void* library, bool needClient);
    void startWorker(void* (*routine)(void*), void* manager);  // its queue begins with VYN_START
    bool hasWorker();                                          // tries again to start it
    virtual bool countsAsPending(const VYNCmd& command) = 0;   // among the process commands
    virtual bool hasRecordInWork() = 0;

    // the companion's client object
    ClientPtr client();
    ClientPtr makeClient(int captureMode);
    void replaceClient(PictralData* record);
    void releaseRetiredClients();
    void replayInit(AlgoClient& client, VYNCapMode& capMode);  // for debugging; the caller holds the manager lock

    // the cameras
    void keepCameraData(const init_info& info, int logicCameraId);
    void describeCamera(PictralData& record, camera_metadata* metadata, int masterPipeline);

    // the client's images; both need m_memMutex
    void countHeldImages(PictralData& record);
    void uncountHeldImages(PictralData& record);

    AlgoInterface* m_algoInterface = nullptr;  // owned
    VYNPulvane* m_pulvane = nullptr;           // owned
    VYNCmdThread m_cmdThread;
    std::mutex m_cacheMutex;  // the command mutex: fetching a command, and deciding between posting and holding one
    std::condition_variable m_preprocessDone;  // with m_cacheMutex: a record has left its pre-processing

    std::mutex m_memMutex;  // over the next two
    std::map<int64_t, int64_t> m_identityMemMap;
    std::map<int32_t, int32_t> m_holdBufferCount;  // by the image reader's hash

    std::mutex m_stateMutex;                     // over the client pointers, static metadata and the worker's start
    VYNVendorTagMap m_vendorTagMap;              // filled once, before the first capture
    std::map<int, MetaRef> m_staticMetadataMap;  // by logical camera id
    ClientPtr m_algoClient;                      // none for the camera service
    std::vector<ClientPtr> m_retiredClients;     // records in work may still name them
    MetaRef m_replayedStaticMetadata;            // of the last replayed initialisation
    std::function<bool()> m_startThread;
    quillalgos::createClient* m_createClient = nullptr;
    quillalgos::InitItfLogInfoFunc* mInitItfLogInfoFunc = nullptr;
};

}  // namespace android
