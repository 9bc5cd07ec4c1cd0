#pragma once

#include <pictral/VYNRecords.h>

#include <cstdint>
#include <vector>

namespace android {

class VYNCaptureManager;

// Of a live capture: it starts, it has been requested, or the manager refused its start. The further pictures of a
// burst and second stages have no start: they are about to be requested, or the manager refused that.
enum RTJobStatus : int32_t {
    RT_JOB_STARTED = 0,
    RT_JOB_ENDED = 1,
    RT_JOB_REFUSED = 2,
    RT_JOB_WITHOUT_START = 3,
    RT_JOB_WITHOUT_START_REFUSED = 4
};

// What the client interface knows of the governor, which takes in the captures that are to be processed later. It hears
// of the live ones too, because they come before its own. Results are those of the manager's operations.
class VYNDeferJobGovernerBase {
public:
    virtual ~VYNDeferJobGovernerBase() = default;

    virtual int init(const init_info& info) = 0;
    virtual void saveInitParams(const init_info& info) = 0;
    virtual int deInit(const KV& params) = 0;
    virtual int startCapture(const KV& params, int simulation) = 0;
    virtual int addFrame(const std::vector<image_info_t>& images, const KV& params) = 0;
    virtual int processImage(const KV& params, const std::vector<image_info_t>& images, slogan_info_v& watermark,
                             int simulation) = 0;
    virtual int cancelProcess(const KV& params, const std::vector<image_info_t>& images) = 0;
    virtual int executeDeferJob(int command, const KV& params, KV& answer) = 0;
    virtual void notifyJobStatusChanged(RTJobStatus status, const KV& params) = 0;  // of a live capture
    virtual int64_t getCacheMemory() = 0;                                           // bytes
    virtual int getHoldBuffers(int hash) = 0;

    // Around a live frame or request. Usually a live capture has the manager already: false. Others, late ones or those
    // of a second stage, get the manager for the call, which waits for a stored capture that is there: true, and the
    // caller gives it back.
    virtual bool takeManager() = 0;
    virtual void giveManager() = 0;
    // The live capture that has the manager is another one than the request's.
    virtual bool concernsAnotherCapture(const KV& params) = 0;

    // For the preview decision.
    virtual int getNormalDeferJobAmount() = 0;
    virtual int getBurstDeferJobAmount() = 0;
    virtual uint32_t captureTimes() = 0;

    // The client goes: a capture that it left open would keep the manager from stored ones.
    virtual void endOpenCapture() = 0;

    // Ends all threads that use the manager, which can then be destroyed before the governor. Nothing is called after
    // it.
    virtual void stop() = 0;
};

// Null when the library cannot defer captures; then all of them are live ones.
VYNDeferJobGovernerBase* createGoverner(VYNDataCallback data, VYNCaptureManager* manager, int userId,
                                        void* algoLibrary);

}  // namespace android
using android::RTJobStatus;
using android::VYNDeferJobGovernerBase;
using enum android::RTJobStatus;
