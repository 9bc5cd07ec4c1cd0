/*
 * Gives a capture its own thread pool and frees what the capture's data object holds when that
 * object dies. CreateNewThreadPool sets mCreateNewThreadPool together with the pool, and the
 * destructor reads that flag to decide whether the pool is its own to end. Simulated input goes
 * last, through releaseSimulationInput.
 */
#include <pictral/AlgoCaptureProcessDataInfo.h>

#include "base/AutoTimeCalculater.h"
#include "base/VYNProperties.h"
#include "capture/CaptureThreads.h"

#include <pictral/FrameKeepers.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>

#include <string>

namespace android {

namespace {

template <class T>
void deleteMember(const char* name, T*& member) {
    if (!member) return;
    VYN_LOG_AS(ERROR, LOGIC, "~AlgoCaptureProcessDataInfo", "DEL %s=%p", name, member);
    VYN_DELETE(member);
}

}  // namespace

// A property value of 0 or less counts as not set: -1 gives 4 threads, 6 gives 6.
unsigned captureThreads() {
    constexpr unsigned kDefault = 4;
    const int wanted = vynGetDebugPropInt("vendor.kelmar.camera.vyn.debug.override.threadnum");
    const unsigned count = wanted > 0 ? wanted : kDefault;
    VYN_LOGE(LOGIC, "thread num [%d, %u]", wanted, count);
    return count;
}

void AlgoCaptureProcessDataInfo::CreateNewThreadPool(unsigned long long captureSequenceId) {
    const std::string name = std::to_string(captureSequenceId) + "_CapThread_";
    mThreadPool = VYN_NEW(VYNThreadPool, captureThreads(), name);
    mCreateNewThreadPool = true;
    VYN_LOGI(LOGIC, "mPThreadPool=%p, captureSequenceId=%llu, poolName=%s", mThreadPool, captureSequenceId,
             name.c_str());
}

// Buffers and metadata are given back in different ways, so the two lists must not be mixed.
// Clearing them lets a second call find nothing to release again.
void AlgoCaptureProcessDataInfo::releaseSimulationInput() {
    for (void* buffer : mSimulateBuffers) VYN_BUFFER_RELEASE(buffer);
    for (void* metadata : mSimulateMetas) VYN_FREE(metadata);
    mSimulateBuffers.clear();
    mSimulateMetas.clear();
}

// The pool goes first: its threads may still be leaving a job that used the rest.
AlgoCaptureProcessDataInfo::~AlgoCaptureProcessDataInfo() {
    VYN_LOGI(LOGIC, "~AlgoCaptureProcessDataInfo, this=%p, identity=%lld", this, static_cast<long long>(identity));
    // Without the flag the pool is neither stopped nor deleted here.
    if (mCreateNewThreadPool && mThreadPool) {
        mThreadPool->deInit();
        deleteMember("mThreadPool", mThreadPool);
    }
    deleteMember("mPictralData", mPictralData);
    deleteMember("mVYNParalParamMgr", mVYNParalParamMgr);
    deleteMember("mVYNCapBufferMgr", mVYNCapBufferMgr);
    deleteMember("mTotalProcTimer", mTotalProcTimer);
    releaseSimulationInput();
}

}  // namespace android
