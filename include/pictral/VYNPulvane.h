#pragma once

#include <pictral/Export.h>

#include <cstdint>
#include <string>

namespace android {

// Client of the platform's boost service. Its address travels to the algorithms as decimal text, so boost must stay the
// first virtual function after the destructor.
class PICTRAL_API VYNPulvane {
public:
    explicit VYNPulvane(const char* tag);
    virtual ~VYNPulvane();
    virtual int64_t boost(const char* action, int32_t timeoutMs);  // a handle, or -1
    virtual void cancel(int64_t handle);

private:
    std::string mTag;
};

}  // namespace android
using android::VYNPulvane;
