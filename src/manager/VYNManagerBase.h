#pragma once

#include <pictral/VYNRecords.h>

#include <atomic>
#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

namespace android {

// What the client interface knows of a capture manager. An operation that a manager does not offer does nothing and
// gives the value below.
class VYNManagerBase {
public:
    virtual ~VYNManagerBase() = default;

    virtual void keepVendorTags(const KV&) {}  // those of an initialisation that comes later
    virtual void init(const init_info& info) = 0;
    virtual void deinit(const KV& params) = 0;
    virtual int stop(int type, const KV& params) = 0;
    virtual int startCapture(const KV&, int) { return 0; }
    virtual int beforeCapture(const KV& params) = 0;
    virtual int afterCapture(PictralData* data) = 0;
    virtual int cancelProcess(const KV&, const std::vector<image_info_t>&) { return 0; }
    virtual int processImages(const KV& params, const std::vector<image_info_t>& images,
                              const std::vector<std::string>& algos, slogan_info_v& watermark, int simulation) = 0;
    virtual int addFrameBuff(const KV&, const std::vector<image_info_t>&) { return 0; }
    virtual int processBitmap(buffer_info_t& bitmap, const KV& params, void* metadata) = 0;
    virtual int getRuntimeInfo(runtime_info_t& info) = 0;
    virtual int getHoldBuffers(int hash) = 0;
    virtual int handlerPreviewMetaArrived(decisionResult_info_t& result, const void* metadata, KV& params) = 0;
    virtual int syncProcessImages(const KV&, std::vector<image_info_t>&, const std::vector<std::string>&,
                                  std::vector<void*>&) {
        return 0;
    }
    virtual ProcessDataResult* getMatchedPreviewResultData(int64_t frameId);
    virtual void notifyBurstShotStatus(bool started) = 0;
    virtual int excuteDeferJob(int, const KV&, KV&) { return 22; }
    virtual void lock() { m_clientMutex.lock(); }
    virtual void unlock() { m_clientMutex.unlock(); }
    virtual void setSkipPreviewDecision(bool skip) { mSkipPreviewDecision = skip; }
    virtual bool getSkipPreviewDecision() { return mSkipPreviewDecision; }
    virtual void incInitSent() { ++mInitSent; }
    virtual void decInitSent() { --mInitSent; }
    virtual int getInitSent() { return mInitSent; }

    // The same result as a copy, which the preview side cannot write to meanwhile.
    ProcessDataResult copyPreviewResult(int64_t frameId);

protected:
    std::mutex m_clientMutex;           // the manager lock, also held around the hooks of the companion's client object
    std::atomic<int32_t> mInitSent{0};  // capture initialisations without their deinitialisation
    std::atomic<bool> mSkipPreviewDecision{true};
};

}  // namespace android
using android::VYNManagerBase;
