// What the companion's client object is told of a capture, and how much memory the captures in progress hold.

#include "manager/VYNCaptureManager.h"

#include <pictral/VYNCoreLog.h>

namespace android {

int VYNCaptureManager::onStartCapture(PictralData* data) {
    const std::lock_guard lock(m_clientMutex);
    const ClientPtr client = this->client();
    return client ? client->onStartCapture(data) : -1;
}

int VYNCaptureManager::beforeCapture(const KV& params) {
    VYNParamsHolderImpl holder;
    for (const auto& [key, value] : params) holder.set(key, value);
    setAddress(holder, "trove_ptr", m_pulvane);
    m_burstShot = holder.get("burst_shot", false);
    VYN_LOGI(LOGIC, "params: %s", holder.toString().c_str());

    const std::lock_guard lock(m_clientMutex);
    const ClientPtr client = this->client();
    if (!client) return -1;
    int ret = client->beforeCapture(&holder);
    const bool forceDeferJob = holder.get("brevik_force_defer_job", false);
    VYN_LOGI(LOGIC, "forceDeferJob: %d", forceDeferJob);
    if (m_burstShot || !holder.get("need_vyn_process", true)) return ret;
    if (forceDeferJob || holder.get("capture_job_type") != "1") ret |= client->prepareCapture(&holder);
    return ret;
}

// The measured size replaces what the start had estimated.
int VYNCaptureManager::afterCapture(PictralData* data) {
    {
        const std::lock_guard lock(m_memMutex);
        m_seqMemMap.erase(data->captureSequenceId);
        const auto size = data->param<int64_t>("capture_mem_size", 0);
        m_identityMemMap[data->identity] = size;
        m_perFrameMemSize = data->frameNum > 0 ? size / data->frameNum : 0;
        countHeldImages(*data);
    }
    return isDeferred(*data) ? 0 : onAfterCapture(data);
}

int VYNCaptureManager::onAfterCapture(PictralData* data) {
    const std::lock_guard lock(m_clientMutex);
    const ClientPtr client = this->client();
    return client ? client->onAfterCapture(data) : -1;
}

int VYNCaptureManager::beforeProcess(PictralData* data) {
    const std::lock_guard lock(m_clientMutex);
    data->pParamsHolder->set("init_flag", m_initFlag.load());
    const ClientPtr client = this->client();
    return client ? client->beforeProcess(data) : -1;
}

int VYNCaptureManager::afterProcess(PictralData* data) {
    VYN_LOGI(LOGIC, "E");
    {
        const std::lock_guard lock(m_memMutex);
        m_identityMemMap.erase(data->identity);
        uncountHeldImages(*data);
        int64_t held = 0;
        for (const auto& [identity, size] : m_identityMemMap) held += size;
        data->pParamsHolder->set("vyn_cache_memory", held);
    }
    const std::lock_guard lock(m_clientMutex);
    const ClientPtr client = this->client();
    VYN_LOGI(LOGIC, "X");
    return client ? client->afterProcess(data) : -1;
}

// The camera's burst goes first: the worker stays with its sequence.
void VYNCaptureManager::notifyBurstShotStatus(bool started) {
    if (!started)
        m_cmdThread.setLockId(VYNCmdThread::kNoSeqId);
    else if (m_burstShot)
        m_cmdThread.setLockId(m_liveSequenceId);
}

}  // namespace android
