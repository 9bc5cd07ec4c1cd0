// What the command threads must know of capture records, and what they ask the client for with a result record.

#include "base/VYNMemMonitor.h"

#include <pictral/PictralData.h>
#include <pictral/VYNCmdThread.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>

#include <mutex>
#include <string>
#include <utility>

namespace android {

namespace {

void releaseRecord(void* data) {
    auto* record = static_cast<PictralData*>(data);
    VYN_DELETE(record);
}

std::string recordParam(const void* data, const std::string& key) {
    return data ? static_cast<const PictralData*>(data)->param(key) : std::string();
}

void askClient(VYNDataCallback callback, int message, KV params) {
    callback_data_t request;
    request.params = std::move(params);
    callback(message, {request}, nullptr, {});
}

[[maybe_unused]] const bool registered = [] {
    for (const auto stream : {VYN_STREAM_CAPTURE, VYN_STREAM_REFERENCE})
        VYNCmdThread::setRecordOps(stream, {releaseRecord, recordParam});
    return true;
}();

}  // namespace

void VYNCmdThread::setUxthread(int tid, int value, VYNDataCallback callback) {
    if (!callback) {
        VYN_LOGE(LOGIC, "actionSetUxThread error, callback NULL");
        return;
    }
    askClient(callback, CALLBACK_MSG_SET_UX_THREAD,
              {{"uxThreadId", std::to_string(tid)}, {"uxValue", std::to_string(value ? value + 128 : 0)}});
}

void VYNMemMonitor::prepareEnv(PictralData*) {
    if (!isEnabled()) return;
    VYNDataCallback callback;
    {
        const std::lock_guard lock(mMutex);
        callback = mCallback;
    }
    if (callback) askClient(callback, CALLBACK_MSG_DEBUG_GC, {{"key_trigger_gc_times", "1"}});
}

}  // namespace android
