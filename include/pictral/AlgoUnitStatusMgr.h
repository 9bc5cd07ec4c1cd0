#pragma once

#include <pictral/PictralData.h>

#include <atomic>
#include <cstdint>
#include <mutex>
#include <vector>

namespace android {

// Knows which algorithms are initialised and how each is released. The mutex is held while release functions run: take
// nothing of the capture-mode manager inside it.
class PICTRAL_API AlgoUnitStatusMgr {
public:
    using UninitFunc = int (*)(PictralData*);
    struct OneAlgo {
        AlgoType mainAlgoIdx;
        SubAlgoType algoIdx;
        UninitFunc uninitFunc;     // null once called
        UninitFunc ctxUninitFunc;  // the main algorithm's
        bool usedBySerialMode;
    };

    static AlgoUnitStatusMgr* getInstance();
    void setAllowUninitLocked(bool allow);
    bool getAllowUninitLocked();
    void setAllowRefUninitLocked(bool allow);
    bool getAllowRefUninitLocked();
    void setRefFrameProcQueueSize(int size) { mRefFrameProcQueueSize = size; }
    int getRefFrameProcQueueSize() { return mRefFrameProcQueueSize; }
    int addInitStatusLocked(AlgoType main, SubAlgoType sub, UninitFunc uninit, UninitFunc ctxUninit, bool inSerialMode);
    int removeInitStatusLocked(SubAlgoType sub);
    bool isInitedLocked(SubAlgoType sub, UninitFunc uninit, PictralData* unused);
    bool isMainAlgoInitedLocked(AlgoType main);
    bool setMainAlgoUsedBySerialModeLocked(AlgoType main, bool used);
    void executeAllAlgoUninitLocked(void* data, const uint32_t* serialUsers);  // null, or 94 counts

private:
    std::mutex mMutex;  // over all but the counter
    bool mAllowUninit = false;
    bool mAllowRefUninit = false;
    std::vector<OneAlgo> mAlgoList;  // newest first
    std::atomic<int32_t> mRefFrameProcQueueSize{0};
};

}  // namespace android
using android::AlgoUnitStatusMgr;
