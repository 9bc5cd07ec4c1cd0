#include <pictral/ZOLTLoad.h>

#include "base/VYNLibrary.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>

#include <utility>

namespace ZOLT {

constexpr std::chrono::seconds kUnloadDelay(3);

constinit std::mutex ZOLTLoad::mMutex;
std::condition_variable& ZOLTLoad::mUserCame = *new std::condition_variable;
ZOLTLoad* ZOLTLoad::mZOLTLoad = nullptr;
bool ZOLTLoad::mIsSkelLoaded = false;
int32_t ZOLTLoad::mCountLoadSkel = 0;
bool ZOLTLoad::mUnloadPending = false;
entries::UInitSkelNoPermanent* ZOLTLoad::mUnload = nullptr;
std::chrono::steady_clock::time_point ZOLTLoad::mUnloadAt;

namespace {

void joinIfStarted(pthread_t& thread) {
    if (thread) pthread_join(std::exchange(thread, 0), nullptr);
}

template <class T, class Entry, class... A>
std::shared_ptr<T> create(void* library, const char* name, A... arguments) {
    if (!library) {
        VYN_LOGE(ALGO_INTERFACE, "hDllLib is nullptr! no dlopen libZOLT.so");
        return nullptr;
    }
    Entry* entry;
    if (!vynFindEntry(library, name, entry)) {
        VYN_LOGE(ALGO_INTERFACE, "%s is not found!", name);
        return nullptr;
    }
    return std::shared_ptr<T>(entry(arguments...));
}

}  // namespace

ZOLTLoad::ZOLTLoad(std::string directory) {
    const std::string file = directory + "/libZOLT.so";
    VYN_LOGI(ALGO_INTERFACE, "_filename :%s", file.c_str());
    mLibHandle = vynOpenLibrary(file.c_str(), RTLD_NOW);
    if (mLibHandle)
        VYN_LOGI(ALGO_INTERFACE, "dlopen libZolt over");
    else
        VYN_LOGE(ALGO_INTERFACE, "hDllLib is nullptr! no dlopen libZOLT.so\n %s\n", dlerror());
}

ZOLTLoad::~ZOLTLoad() {
    joinIfStarted(mInitThread);
    if (mLibHandle) dlclose(mLibHandle);
}

// ---- loaded while it is used

ZOLTLoad* ZOLTLoad::getInstance(std::string) {
    std::lock_guard lock(mMutex);
    if (!mZOLTLoad) mZOLTLoad = VYN_NEW(ZOLTLoad, "/odm/lib64");
    VYN_LOGI(ALGO_INTERFACE, "skelway mIsLoadSkel %d mZOLTLoad %p", mIsSkelLoaded, static_cast<void*>(mZOLTLoad));
    if (!mIsSkelLoaded && mZOLTLoad->loadSkelLocked() != 0) {
        VYN_LOGE(ALGO_INTERFACE, "skelway LoadSkel fail\n");
        return nullptr;
    }
    ++mCountLoadSkel;
    mUserCame.notify_all();
    VYN_LOGI(ALGO_INTERFACE, "skelway mZOLTLoad %p mCountLoadSkel %d", static_cast<void*>(mZOLTLoad), mCountLoadSkel);
    return mZOLTLoad;
}

int ZOLTLoad::LoadSkel() {
    std::lock_guard lock(mMutex);
    return loadSkelLocked();
}

int ZOLTLoad::loadSkelLocked() {
    VYN_LOGI(ALGO_INTERFACE, "skelway LoadSkel");
    if (!mLibHandle) {
        VYN_LOGE(ALGO_INTERFACE, "skelway hDllLib is nullptr!");
        return -1;
    }
    entries::InitSkelNoPermanent* init;
    if (!vynFindEntry(mLibHandle, "InitSkelNoPermanent", init)) {
        VYN_LOGE(ALGO_INTERFACE, "skelway InitSkelNoPermanent is not found!\n");
        return -1;
    }
    VYN_LOGI(ALGO_INTERFACE, "dllfun_create:%p", reinterpret_cast<void*>(init));
    if (init() != 0) {
        VYN_LOGE(ALGO_INTERFACE, "skelway InitSkelNoPermanent fail\n");
        return -1;
    }
    mIsSkelLoaded = true;
    return 0;
}

int ZOLTLoad::UnLoadSkel() {
    VYN_LOGI(ALGO_INTERFACE, "skelway UnLoadSkel");
    if (!mLibHandle) {
        VYN_LOGE(ALGO_INTERFACE, "skelway hDllLib is nullptr!");
        return -1;
    }
    std::lock_guard lock(mMutex);
    VYN_LOGI(ALGO_INTERFACE, "skelway start wait mCountLoadSkel %d", mCountLoadSkel);
    --mCountLoadSkel;
    mUnloadAt = std::chrono::steady_clock::now() + kUnloadDelay;
    vynFindEntry(mLibHandle, "UInitSkelNoPermanent", mUnload);
    if (mUnloadPending) return 0;  // the thread waits on for the new time
    pthread_t thread;
    const int ret = pthread_create(&thread, nullptr, unloadWhenIdle, nullptr);
    if (ret == 0) pthread_detach(thread);
    mUnloadPending = ret == 0;
    return ret;
}

// The runtime stays mapped, whatever becomes of the loader.
void* ZOLTLoad::unloadWhenIdle(void*) {
    VYN_LOGI(ALGO_INTERFACE, "skelway unLoadThread");
    std::unique_lock lock(mMutex);
    while (mCountLoadSkel <= 0 && std::chrono::steady_clock::now() < mUnloadAt) {
        const auto until = mUnloadAt;
        mUserCame.wait_until(lock, until);
    }
    mUnloadPending = false;
    VYN_LOGI(ALGO_INTERFACE, "skelway start wait mCountLoadSkel %d", mCountLoadSkel);
    if (mCountLoadSkel > 0) {
        VYN_LOGI(ALGO_INTERFACE, "skelway not need to unload");
        return nullptr;
    }
    VYN_LOGI(ALGO_INTERFACE, "skelway start wait end ");
    if (!mUnload) {
        VYN_LOGE(ALGO_INTERFACE, "skelway UInitSkelNoPermanent is not found!\n");
    } else if (mUnload() != 0) {
        VYN_LOGE(ALGO_INTERFACE, "skelway UInitSkelNoPermanent fail\n");
    } else {
        VYN_LOGI(ALGO_INTERFACE, "skelway unload skel successfull!");
        mIsSkelLoaded = false;
    }
    return nullptr;
}

void ZOLTLoad::incCountLoadSkel() {
    std::lock_guard lock(mMutex);
    ++mCountLoadSkel;
    mUserCame.notify_all();
}

void ZOLTLoad::decCountLoadSkel() {
    std::lock_guard lock(mMutex);
    --mCountLoadSkel;
}

bool ZOLTLoad::IsSkelUnLoadable() {
    if (!mLibHandle) {
        VYN_LOGI(ALGO_INTERFACE, "skelway hDllLib is nullptr!");
        return false;
    }
    entries::CheckNoPermanentState* check;
    if (!vynFindEntry(mLibHandle, "CheckNoPermanentState", check)) {
        VYN_LOGE(ALGO_INTERFACE, "skelway CheckNoPermanentState is not found!\n");
        return false;
    }
    if (check() != 0) return true;
    VYN_LOGI(ALGO_INTERFACE, "Skel is not unloadable!\n");
    return false;
}

// ---- loaded for good

int ZOLTLoad::InitSkel() {
    if (!mLibHandle) {
        VYN_LOGE(ALGO_INTERFACE, "hDllLib is nullptr!");
        return -1;
    }
    joinIfStarted(mInitThread);
    const auto run = [](void* data) -> void* {
        auto& loader = *static_cast<ZOLTLoad*>(data);
        entries::InitSkel* init;
        if (vynFindEntry(loader.mLibHandle, "InitSkel", init)) {
            VYN_LOGI(ALGO_INTERFACE, "dllfun_create:%p", reinterpret_cast<void*>(init));
            init(&loader.mSkelHandle);
        } else {
            VYN_LOGE(ALGO_INTERFACE, "InitSkel is not found!\n");
        }
        return nullptr;
    };
    const int ret = pthread_create(&mInitThread, nullptr, run, this);
    if (ret != 0) mInitThread = 0;
    return ret;
}

int ZOLTLoad::UInitSkel() {
    if (!mLibHandle) {
        VYN_LOGE(ALGO_INTERFACE, "hDllLib is nullptr!");
        return -1;
    }
    joinIfStarted(mInitThread);
    if (!mSkelHandle) {
        VYN_LOGE(ALGO_INTERFACE, "skelHandle is nullptr!");
        return -1;
    }
    entries::UInitSkel* uninit;
    if (!vynFindEntry(mLibHandle, "UInitSkel", uninit)) {
        VYN_LOGE(ALGO_INTERFACE, "UInitSkel is not found!");
        return -1;
    }
    const int ret = uninit(&mSkelHandle);
    mSkelHandle = nullptr;
    return ret;
}

// ---- factories for the algorithms

std::shared_ptr<Interpreter> ZOLTLoad::CreateInterpreterBase() {
    return create<Interpreter, entries::CreateInterpreter>(mLibHandle, "CreateInterpreter");
}

std::shared_ptr<ITensor> ZOLTLoad::CreateInputTensorBase(void* a, unsigned long b, int c, HalideBackend_t backend,
                                                         HalideTypeCode_t type, void* d, int e, bool f) {
    return create<ITensor, entries::CreateTensor>(mLibHandle, "CreateInputTensor", a, b, c, backend, type, d, e, f);
}

std::shared_ptr<ITensor> ZOLTLoad::CreateOutputTensorBase(void* a, unsigned long b, int c, HalideBackend_t backend,
                                                          HalideTypeCode_t type, void* d, int e, bool f) {
    return create<ITensor, entries::CreateTensor>(mLibHandle, "CreateOutputTensor", a, b, c, backend, type, d, e, f);
}

std::shared_ptr<ITensor> ZOLTLoad::CreateQuantizationInputTensorBase(void* a, unsigned long b, int c,
                                                                     HalideBackend_t backend, HalideTypeCode_t type,
                                                                     unsigned long d, float e, void* f, int g, bool h) {
    return create<ITensor, entries::CreateQuantizationTensor>(mLibHandle, "CreateQuantizationInputTensor", a, b, c,
                                                              backend, type, d, e, f, g, h);
}

std::shared_ptr<ITensor> ZOLTLoad::CreateQuantizationOutputTensorBase(void* a, unsigned long b, int c,
                                                                      HalideBackend_t backend, HalideTypeCode_t type,
                                                                      unsigned long d, float e, void* f, int g,
                                                                      bool h) {
    return create<ITensor, entries::CreateQuantizationTensor>(mLibHandle, "CreateQuantizationOutputTensor", a, b, c,
                                                              backend, type, d, e, f, g, h);
}

}  // namespace ZOLT
