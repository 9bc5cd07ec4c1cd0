#pragma once

#include <pictral/VYNRecords.h>

#include <cstdint>
#include <mutex>
#include <string>
#include <unordered_map>

namespace android {

// What is known of each hardware buffer: the layout of its planes and the name under which the kernel accounts for it.
// Names outlive a released reference, since another holder may still restore them, until many others were released;
// registering planes forgets the name of a buffer that stood at this address before.
class VYNBufferManager {
public:
    static VYNBufferManager& getInstance();
    void setBufferPlanes(AHardwareBuffer* buffer);
    void setBufferName(AHardwareBuffer* buffer, const std::string& name);
    void restoreBufferName(AHardwareBuffer* buffer);  // after somebody else named its memory
    void clearBufferNameMap();
    void forgetPlanes(AHardwareBuffer* buffer);
    std::string describe(AHardwareBuffer* buffer);  // layout and name, for log lines

private:
    std::mutex mMutex;  // over both tables
    std::unordered_map<AHardwareBuffer*, VynBufferDesc> mLayouts;
    struct Name {
        std::string text;
        uint64_t released = 0;  // which release was its last; 0: none yet
    };
    std::unordered_map<AHardwareBuffer*, Name> mNames;
    uint64_t mReleases = 0;
};

std::string generateBufName(int width, int height, int format, const std::string& name);

}  // namespace android
using android::generateBufName;
using android::VYNBufferManager;
