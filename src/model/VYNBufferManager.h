#pragma once

#include <pictral/VYNRecords.h>

#include <mutex>
#include <string>
#include <unordered_map>

namespace android {

// What is known of each hardware buffer: its planes and the name under which the kernel accounts for it.
class VYNBufferManager {
public:
    static VYNBufferManager& getInstance();
    void setBufferPlanes(AHardwareBuffer* buffer);
    void setBufferName(AHardwareBuffer* buffer, const std::string& name);
    void restoreBufferName(AHardwareBuffer* buffer);
    void clearBufferNameMap();
    void forget(AHardwareBuffer* buffer);  // its planes and name, when a reference goes

private:
    struct Entry {
        VynBufferPlanes planes;
        std::string name;
    };
    std::mutex mMutex;  // over mEntries
    std::unordered_map<AHardwareBuffer*, Entry> mEntries;
};

}  // namespace android
using android::VYNBufferManager;
