#pragma once

#include <pictral/VYNRecords.h>

#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

namespace android {

int64_t getResidentMemKb();  // of this process

// Notes the process's memory before and after the stages of a capture, while its debug property is on. The callback
// runs outside the mutex; the work record is never changed.
class VYNMemMonitor {
public:
    static VYNMemMonitor& getInstance();
    void setDataCallback(VYNDataCallback callback);  // null clears
    void prepareEnv(PictralData* data);              // asks the client for one garbage collection
    void beforePictral(PictralData* data, const std::string& stage);
    void afterPictral(PictralData* data, const std::string& stage);
    void saveResult2File();

private:
    struct Memory {
        int64_t residentKb = 0, availableKb = 0;
    };
    static bool isEnabled();
    static Memory now();
    std::mutex mMutex;  // over all members
    VYNDataCallback mCallback = nullptr;
    std::map<std::pair<int, std::string>, Memory> mBefore;
    std::vector<std::string> mLines;
};

}  // namespace android
using android::getResidentMemKb;
using android::VYNMemMonitor;
