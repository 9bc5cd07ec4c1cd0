#pragma once

#include <pictral/Export.h>
#include <pictral/companion/zolt.h>

#include <pthread.h>

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>

namespace ZOLT {

// Loads the neural-network runtime and the part of it that runs on the signal processor, which a delayed thread unloads
// again when nobody uses it.
class PICTRAL_API ZOLTLoad {
public:
    explicit ZOLTLoad(std::string directory);
    ~ZOLTLoad();
    ZOLTLoad(const ZOLTLoad&) = delete;
    ZOLTLoad& operator=(const ZOLTLoad&) = delete;
    static ZOLTLoad* getInstance(std::string directory);  // counts one user; null when loading fails

    // The skeleton while somebody uses it: a user that leaves unloads it 3 s later, unless another one comes before.
    int LoadSkel();
    int UnLoadSkel();
    void incCountLoadSkel();
    void decCountLoadSkel();
    bool IsSkelUnLoadable();

    // The skeleton for good, loaded on a thread of its own.
    int InitSkel();
    int UInitSkel();

    std::shared_ptr<Interpreter> CreateInterpreterBase();
    std::shared_ptr<ITensor> CreateInputTensorBase(void*, unsigned long, int, HalideBackend_t, HalideTypeCode_t, void*,
                                                   int, bool);
    std::shared_ptr<ITensor> CreateOutputTensorBase(void*, unsigned long, int, HalideBackend_t, HalideTypeCode_t, void*,
                                                    int, bool);
    std::shared_ptr<ITensor> CreateQuantizationInputTensorBase(void*, unsigned long, int, HalideBackend_t,
                                                               HalideTypeCode_t, unsigned long, float, void*, int,
                                                               bool);
    std::shared_ptr<ITensor> CreateQuantizationOutputTensorBase(void*, unsigned long, int, HalideBackend_t,
                                                                HalideTypeCode_t, unsigned long, float, void*, int,
                                                                bool);

private:
    int loadSkelLocked();
    static void* unloadWhenIdle(void*);

    void* mLibHandle = nullptr;
    void* mSkelHandle = nullptr;
    pthread_t mInitThread = 0;

    static std::mutex mMutex;                   // over all below and the unload thread
    static std::condition_variable& mUserCame;  // lives on: the thread may wait while the process ends
    static ZOLTLoad* mZOLTLoad;
    static bool mIsSkelLoaded;
    static int32_t mCountLoadSkel;
    static bool mUnloadPending;  // its thread waits
    static entries::UInitSkelNoPermanent* mUnload;
    static std::chrono::steady_clock::time_point mUnloadAt;
};

}  // namespace ZOLT
