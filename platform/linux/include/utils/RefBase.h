#pragma once

#include <utils/StrongPointer.h>

#include <atomic>

namespace android {

// Counts its strong pointers and goes with the last one. The argument names the holder and is not used.
class RefBase {
public:
    RefBase(const RefBase&) = delete;
    RefBase& operator=(const RefBase&) = delete;

    void incStrong(const void*) const { mCount.fetch_add(1, std::memory_order_relaxed); }
    void decStrong(const void*) const {
        if (mCount.fetch_sub(1, std::memory_order_acq_rel) == 1) delete this;
    }

protected:
    RefBase() = default;
    virtual ~RefBase() = default;

private:
    mutable std::atomic<int> mCount = 0;
};

}  // namespace android
