/*
 * Declares a loader that keeps two library handles and two thread ids in each object, while the
 * instance pointer, the loaded flag and the count of users are static and so common to all
 * objects. Callers get an object through getInstance and ask it for interpreters and tensors,
 * which come back as shared pointers to the two small base types here, so that users need no
 * header of the runtime itself.
 */
#pragma once

#include <pictral/Export.h>

#include <pthread.h>

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>

namespace ZOLT {

// The virtual destructor lets an object be deleted through this base, and the type shows nothing
// else of it.
struct Interpreter {
    virtual ~Interpreter() = default;
};
struct ITensor {
    virtual ~ITensor() = default;
};
// With int as the fixed underlying type, any int can be cast to these enums and back unchanged,
// though they name no values.
enum HalideBackend_t : int {};
enum HalideTypeCode_t : int {};

// Loads the neural-network runtime and the part of it that runs on the signal processor, which a delayed thread unloads
// again when nobody uses it.
class PICTRAL_API ZOLTLoad {
public:
    explicit ZOLTLoad(std::string directory);
    ~ZOLTLoad();
    // A copy would hold the same raw handles and thread ids as its source.
    ZOLTLoad(const ZOLTLoad&) = delete;
    ZOLTLoad& operator=(const ZOLTLoad&) = delete;
    static ZOLTLoad* getInstance(std::string directory);  // counts one user; null when loading fails

    int LoadSkel();
    int UnLoadSkel();
    void incCountLoadSkel();
    void decCountLoadSkel();
    bool IsSkelUnLoadable();
    void InitSkel();
    void UInitSkel();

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
    std::mutex mMutex;  // over the count of users
    void* mLibHandle = nullptr;
    void* mSkelHandle = nullptr;
    pthread_t mInitThread = 0;
    pthread_t mUnloadThread = 0;

    static ZOLTLoad* mZOLTLoad;
    // Atomic, so that a thread can read it without holding the mutex.
    static std::atomic<bool> mIsSkelLoaded;
    static int32_t mCountLoadSkel;
};

}  // namespace ZOLT
