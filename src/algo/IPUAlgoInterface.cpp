#include "algo/IPUAlgoInterface.h"

#include "algo/AlgoRun.h"
#include "base/AutoTimeCalculater.h"
#include "base/VYNErrorCode.h"
#include "base/VYNLibrary.h"
#include "base/VYNTimer.h"
#include "model/Names.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNDataUtils.h>

#include <algorithm>
#include <utility>

namespace android {
namespace {

void expired(sigval value) { static_cast<const RunWatchdog*>(value.sival_ptr)->expire(); }

// Over one pass: an algorithm that hangs ends the process.
class Watch {
public:
    explicit Watch(uint32_t type) {
        if (const int flag = vynDumpFlag()) {
            VYN_LOGI(ALGO_DUMP, "enableDumpFlag = %d, skip ipuTimerCreate", flag);
            return;
        }
        mWatchdog = std::make_unique<RunWatchdog>(type);
        if (!mWatchdog->create(expired)) {
            VYN_LOGE(ALGO_INTERFACE, "timer_create faild, type: %d", static_cast<int>(type));
            mWatchdog.reset();
            return;
        }
        const int seconds = g_vynTimerSeconds[type];  // single images take no longer while memory is traced
        const int ret = mWatchdog->timer.arm(seconds);
        VYN_LOGI(ALGO_INTERFACE, "timer create ret: %d, type: %d, timeOut: %ds", ret, static_cast<int>(type), seconds);
    }
    ~Watch() {
        if (!mWatchdog) return;
        const int ret = mWatchdog->timer.destroy(true);
        VYN_LOGI(ALGO_INTERFACE, "remove timer ret: %d, type: %d", ret, static_cast<int>(mWatchdog->type));
    }
    Watch(const Watch&) = delete;
    Watch& operator=(const Watch&) = delete;

private:
    std::unique_ptr<RunWatchdog> mWatchdog;
};

}  // namespace

IPUAlgoInterface::IPUAlgoInterface(void* library) {
    quillalgos::getIPUAlgoWrapperList* fill = nullptr;
    if (!library || !vynFindEntry(library, "getIPUAlgoWrapperList", fill)) {
        VYN_LOGE(ALGO_INTERFACE,
                 "Get g_IPUWrapperAlgoList failed, no function getIPUAlgoWrapperList in libquillalgos.so!");
        return;
    }
    fill(&m_entries);
    VYN_LOGI(ALGO_INTERFACE, "Get g_IPUWrapperAlgoList sucessfully! arr size: %zu", m_entries.size());
}

const IPUAlgoInterfaceFunc* IPUAlgoInterface::entryOf(AlgoType type) const {
    const auto entry = std::find_if(m_entries.begin(), m_entries.end(),
                                    [type](const IPUAlgoInterfaceFunc& known) { return known.type == type; });
    return entry == m_entries.end() ? nullptr : &*entry;
}

template <class F>
void IPUAlgoInterface::forEachAlgo(const Params& params, uint32_t timerType, F run) {
    if (!params) {
        VYN_LOGE(ALGO_INTERFACE, "pParamsHolder is nullptr");
        return;
    }
    const auto& thread = AlgoRun::ofThread();
    thread->begin();
    const Watch watch(timerType);
    for (const std::string& name : VYNDataUtils::splitStrToTypeVec(params->get("capture_algo_list"))) {
        const AlgoType type = algoStringToType(name);
        if (type < 1 || type >= kAlgoTableSize) continue;
        thread->currentAlgo = type;
        run(name, type, entryOf(type));
    }
    thread->currentAlgo = ALGO_TYPE_NONE;
}

void IPUAlgoInterface::init(Params params) {
    VYN_TRACE("IPUAlgoInterface::init");
    VYN_LOGI(ALGO_INTERFACE, "IPUAlgoInterface::init E");
    forEachAlgo(params, VYN_TIMER_INIT, [&](const std::string& name, AlgoType type, const IPUAlgoInterfaceFunc* entry) {
        if (entry && m_initFlag[type]++ == 0 && entry->init) entry->init(params);
        VYN_LOGI(ALGO_INTERFACE, "init_size: %zu, initAlgo: %s-%d, m_initFlag: %u", m_entries.size(), name.c_str(),
                 static_cast<int>(type), m_initFlag[type]);
    });
    VYN_LOGI(ALGO_INTERFACE, "IPUAlgoInterface::init X");
}

void IPUAlgoInterface::uninit(Params params) {
    VYN_TRACE("IPUAlgoInterface::uninit");
    VYN_LOGI(ALGO_INTERFACE, "IPUAlgoInterface::uninit start E");
    forEachAlgo(params, VYN_TIMER_UNINIT,
                [&](const std::string& name, AlgoType type, const IPUAlgoInterfaceFunc* entry) {
                    if (!entry) {
                        VYN_LOGE(ALGO_INTERFACE, "algo:%s-%d can't find interface func, skip!", name.c_str(),
                                 static_cast<int>(type));
                        return;
                    }
                    if (m_initFlag[type] > 0 && --m_initFlag[type] == 0 && entry->uninit) entry->uninit(params);
                    VYN_LOGI(ALGO_INTERFACE, "uninit_size: %zu, uninitAlgo: %s %d, m_initFlag: %u", m_entries.size(),
                             name.c_str(), static_cast<int>(type), m_initFlag[type]);
                });
    VYN_LOGI(ALGO_INTERFACE, "IPUAlgoInterface::uninit X");
}

bool IPUAlgoInterface::process(Params params) {
    bool hasRun = false, isDone = true;
    VYN_TRACE("IPUAlgoInterface::process");
    VYN_LOGI(ALGO_INTERFACE, "IPUAlgoInterface::process start");
    forEachAlgo(params, VYN_TIMER_PROCESS,
                [&](const std::string& name, AlgoType type, const IPUAlgoInterfaceFunc* entry) {
                    if (!entry) {
                        VYN_LOGE(ALGO_INTERFACE, "algo:%s-%d can't find interface func, skip!", name.c_str(),
                                 static_cast<int>(type));
                        return;
                    }
                    if (m_initFlag[type] > 0 && entry->process) {
                        const AutoTimeCalculater timer(name, -1, 0);
                        hasRun = true;
                        if (const int status = entry->process(params); status != 0) {
                            VYNErrorCode::setErrorCode(ERROR_MAP_CAPTURE, type, status, false);
                            isDone = false;
                        }
                    }
                    VYN_LOGI(ALGO_INTERFACE, "process_size: %zu, processAlgo: %s %d, m_initFlag: %u", m_entries.size(),
                             name.c_str(), static_cast<int>(type), m_initFlag[type]);
                });
    VYN_LOGI(ALGO_INTERFACE, "IPUAlgoInterface::process end");
    return hasRun && isDone;
}

}  // namespace android
