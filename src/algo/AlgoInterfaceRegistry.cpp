// The captures in progress, by identity and by sequence number, and the deferred jobs among them.

#include "base/VYNJsonParser.h"
#include "model/Names.h"

#include <pictral/AlgoInterface.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>

#include <algorithm>

namespace android {
namespace {

void* address(const void* pointer) { return const_cast<void*>(pointer); }

AlgoCaptureProcessDataInfo* logFound(AlgoCaptureProcessDataInfo* info, const char* key, long long value) {
    VYN_LOG_AS(INFO, ALGO_INTERFACE, "getAlgoCaptureProcessDataInfo",
               "found captureProcessDataInfo=%p, mPictralData=%p, %s=%lld", address(info), address(info->mPictralData),
               key, value);
    return info;
}

template <class Map>
AlgoCaptureProcessDataInfo* find(const Map& registry, typename Map::key_type key) {
    const auto found = registry.find(key);
    return found == registry.end() ? nullptr : found->second;
}

}  // namespace

// ---- captures in progress

void AlgoInterface::addAlgoCaptureProcessDataBySeqId(unsigned long long sequenceId, AlgoCaptureProcessDataInfo* info) {
    std::lock_guard lock(mRegistryMutex);
    if (mInfoBySeqId.emplace(sequenceId, info).second)
        VYN_LOGI(ALGO_INTERFACE, "sequenceId=%llu, captureProcessDataInfo=%p", sequenceId, address(info));
}

void AlgoInterface::addAlgoCaptureProcessDataByIdentity(long long identity, AlgoCaptureProcessDataInfo* info) {
    std::lock_guard lock(mRegistryMutex);
    if (mInfoByIdentity.emplace(identity, info).second)
        VYN_LOGI(ALGO_INTERFACE, "identity=%lld, captureProcessDataInfo=%p", identity, address(info));
}

AlgoCaptureProcessDataInfo* AlgoInterface::getAlgoCaptureProcessDataInfo(long long identity) {
    std::lock_guard lock(mRegistryMutex);
    if (auto* info = find(mInfoByIdentity, identity)) return logFound(info, "identity", identity);
    VYN_LOGE(ALGO_INTERFACE, "not found captureProcessDataInfo, identity=%lld", identity);
    return nullptr;
}

AlgoCaptureProcessDataInfo* AlgoInterface::getAlgoCaptureProcessDataInfoBySeqId(unsigned long long sequenceId) {
    std::lock_guard lock(mRegistryMutex);
    if (auto* info = find(mInfoBySeqId, sequenceId))
        return logFound(info, "sequenceId", static_cast<long long>(sequenceId));
    VYN_LOGE(ALGO_INTERFACE, "not found captureProcessDataInfo, sequenceId=%lld", static_cast<long long>(sequenceId));
    return nullptr;
}

AlgoCaptureProcessDataInfo* AlgoInterface::getAlgoCaptureProcessDataInfo(PictralData* data) {
    if (!data) return nullptr;
    AlgoCaptureProcessDataInfo* info = data->identity != 0 ? getAlgoCaptureProcessDataInfo(data->identity) : nullptr;
    return info ? info : getAlgoCaptureProcessDataInfoBySeqId(data->captureSequenceId);
}

void AlgoInterface::removeAlgoCaptureProcessDataInfo(PictralData* data) {
    if (!data) {
        VYN_LOGE(ALGO_INTERFACE, "pProcData is null");
        return;
    }
    VYN_LOGI(ALGO_INTERFACE, "pProcData=%p, identity=%lld, sequenceId=%llu", address(data),
             static_cast<long long>(data->identity), static_cast<unsigned long long>(data->captureSequenceId));
    AlgoCaptureProcessDataInfo* info = nullptr;
    {
        std::lock_guard lock(mRegistryMutex);
        if ((info = find(mInfoByIdentity, data->identity)))
            logFound(info, "identity", data->identity);
        else if ((info = find(mInfoBySeqId, data->captureSequenceId)))
            logFound(info, "sequenceId", static_cast<long long>(data->captureSequenceId));
        mInfoBySeqId.erase(data->captureSequenceId);
        mInfoByIdentity.erase(data->identity);
    }
    removeAndDelete(info);
}

// The capture may have begun under another identity.
void AlgoInterface::removeAndDelete(AlgoCaptureProcessDataInfo* info) {
    {
        std::lock_guard lock(mRegistryMutex);
        const auto isGone = [info](const auto& entry) { return entry.second == info; };
        std::erase_if(mInfoBySeqId, isGone);
        std::erase_if(mInfoByIdentity, isGone);
    }
    VYN_DELETE(info);
}

// ---- deferred jobs: the mutex is held while an algorithm is told, which keeps its capture in progress

void AlgoInterface::setNotifyDeferJobRunningStatusCallback(IVYNDeferJobStatusCallback* callback) {
    mDeferJobStatusCallback = callback;
}

void AlgoInterface::pauseDeferJob() {
    std::lock_guard lock(mDeferJobMutex);
    mDeferJobPaused = true;
}

void AlgoInterface::resumeDeferJob() {
    std::lock_guard lock(mDeferJobMutex);
    mDeferJobPaused = false;
    mDeferJobResumed.notify_all();
}

bool AlgoInterface::isDeferJobStopped(long long identity) {
    std::lock_guard jobLock(mDeferJobMutex);
    std::lock_guard lock(mRegistryMutex);
    const AlgoCaptureProcessDataInfo* info = find(mInfoByIdentity, identity);
    if (!info) VYN_LOGE(ALGO_INTERFACE, "not found captureProcessDataInfo, identity=%lld", identity);
    return info && info->mStopped;
}

std::vector<AlgoType> AlgoInterface::getInterruptExemptionList() {
    std::call_once(mExemptionsRead, [this] {
        const void* values = nullptr;
        size_t count = 0;
        VYNJsonParser::getJsonMetadata("com.kelmar.vyn.interrrupt.exemption.list", &values, &count, "");
        for (size_t i = 0; i < count; ++i) {
            mInterruptExemptionList.push_back(static_cast<AlgoType>(static_cast<const int32_t*>(values)[i]));
            VYN_LOGI(ALGO_INTERFACE, "mInterruptExemptionList [%zu] %s", i,
                     algoTypeToString(mInterruptExemptionList.back()).c_str());
        }
    });
    return mInterruptExemptionList;
}

AlgoType AlgoInterface::stopDeferJob(long long identity) {
    std::lock_guard jobLock(mDeferJobMutex);
    AlgoType running = ALGO_TYPE_NONE;
    PictralData* data = nullptr;
    {
        std::lock_guard lock(mRegistryMutex);
        AlgoCaptureProcessDataInfo* info = find(mInfoByIdentity, identity);
        if (!info || info->mDelivered) return ALGO_TYPE_NONE;
        if (!info->mRunningAlgos.empty()) running = info->mRunningAlgos.front();
        const std::vector<AlgoType> exempt = getInterruptExemptionList();
        if (std::find(exempt.begin(), exempt.end(), running) != exempt.end()) return ALGO_TYPE_NONE;
        info->mStopped = true;
        if (running != ALGO_TYPE_NONE) data = info->mPictralData;  // before, a start may still renew it
    }
    // The processing step can't leave this algorithm behind before the mutex is free, so the record stays.
    if (running == ALGO_TYPE_NONE || !word(running, &AlgoInterfaceFunc::cancel)) return running;
    VYN_LOGI(ALGO_INTERFACE, "%s is canceled", algoTypeToString(running).c_str());
    sendCancelStatusToAlgo(data, {running}, true);
    return running;
}

void AlgoInterface::sendCancelStatusToAlgo(PictralData* data, const std::vector<AlgoType>& algos, bool status) {
    PictralData* empty = nullptr;
    if (!data) {
        data = empty = VYN_NEW(PictralData);
        data->pParamsHolder = VYN_NEW(VYNParamsHolderImpl);
    }
    if (data->pParamsHolder) data->pParamsHolder->set("algo_cancel_status", status);
    for (const AlgoType type : algos)
        if (const auto cancel = word(type, &AlgoInterfaceFunc::cancel)) cancel(data);
    VYN_DELETE(empty);
}

}  // namespace android
