// What the command threads must know of capture records, and what they ask the client for with a result record.

#include <pictral/PictralData.h>
#include <pictral/VYNCmdThread.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>

#include <string>

namespace android {

namespace {

void releaseRecord(void* data) {
    auto* record = static_cast<PictralData*>(data);
    VYN_DELETE(record);
}

std::string recordParam(const void* data, const std::string& key) {
    return data ? static_cast<const PictralData*>(data)->param(key) : std::string();
}

[[maybe_unused]] const bool registered = [] {
    for (const auto stream : {VYN_STREAM_CAPTURE, VYN_STREAM_REFERENCE})
        VYNCmdThread::setRecordOps(stream, {releaseRecord, recordParam});
    return true;
}();

}  // namespace

void VYNCmdThread::setUxthread(int tid, int value, VYNDataCallback callback) {
    constexpr int setUxThread = 10;  // the message to the client
    if (!callback) {
        VYN_LOGE(LOGIC, "actionSetUxThread error, callback NULL");
        return;
    }
    callback_data_t request;
    request.params = {{"uxThreadId", std::to_string(tid)}, {"uxValue", std::to_string(value ? value + 128 : 0)}};
    callback(setUxThread, {request}, nullptr, {});
}

}  // namespace android
