#pragma once

#include <pictral/PictralData.h>
#include <pictral/VYNCmdThread.h>

#include <vector>

namespace android {

class AlgoInterface;

// Hears of the captures whose base frame becomes a quick picture. Records are the caller's and valid during the call
// only.
class IRefFrameProcessorObserver {
public:
    virtual ~IRefFrameProcessorObserver() = default;
    virtual void onStartCapture(PictralData* start) = 0;
    virtual void onRefGenerated(PictralData* capture) = 0;  // the base frame is chosen
    virtual void onRefCancelled(std::vector<params_key_value_t>& params) = 0;
    virtual void setQuickTaskBlock(bool isBlocked) = 0;  // true: quick pictures are due, other work shall wait
};

// Makes the quick result of a capture from its reference frame, on threads of its own.
class VYNRefFrameProcessor {
public:
    explicit VYNRefFrameProcessor(AlgoInterface* algoInterface);
    ~VYNRefFrameProcessor();
    VYNRefFrameProcessor(const VYNRefFrameProcessor&) = delete;
    VYNRefFrameProcessor& operator=(const VYNRefFrameProcessor&) = delete;

    // The observer outlives the processor or is replaced by null, which waits for a call that runs: hold no lock then
    // that the observer takes.
    void setRefProcessObserver(IRefFrameProcessorObserver* observer);

    // Prepares the algorithms for the capture: VYN_QUICK_INIT at its start, VYN_INIT before its base frame is chosen.
    // The second worker, which makes the full-size picture of deferred captures, is started on demand. 0, or -1 when
    // refused.
    int init(PictralData* data, VYNCmdType type, bool withDeferredWorker);
    int uninit();          // at once when nothing is to be done, else some seconds after the last picture
    void cancelProcess();  // no picture comes of a capture that was started
    // Takes over the buffers and metadata copies of the lists, whatever it returns, and leaves them empty. 0, or -1
    // when the capture gets no picture. The crop may be null.
    int process(PictralData* data, std::vector<VYNBufferInfo>& buffers, std::vector<void*>& logicMetadata,
                std::vector<void*>& physicMetadata, rect_info_t* crop);
    int preCallback(PictralData* data);  // tells the client of a live photo which frame is the base, once a capture

private:
    AlgoInterface* const mAlgoInterface;
};

}  // namespace android
using android::IRefFrameProcessorObserver;
using android::VYNRefFrameProcessor;
