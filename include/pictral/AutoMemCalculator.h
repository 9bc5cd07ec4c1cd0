#pragma once

#include <pictral/Export.h>

#include <cstdint>
#include <string>

namespace android {

// Logs by how much the process's resident memory changed during the object's life, while its switch is on.
class PICTRAL_API AutoMemCalculator {
public:
    static void init();
    explicit AutoMemCalculator(const std::string& name);
    ~AutoMemCalculator();

private:
    std::string mName;
    int64_t mStartKb = -1;
};

}  // namespace android
using android::AutoMemCalculator;
