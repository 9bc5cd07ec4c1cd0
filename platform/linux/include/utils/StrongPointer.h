/*
 * Keeps an object alive through the count inside it: each non-null sp adds one reference and drops
 * it at the end. T must offer incStrong and decStrong, as RefBase does.
 */
#pragma once

#include <utility>

namespace android {

// Shares an object that counts its references itself.
template <class T>
class sp {
public:
    sp() = default;
    // A RefBase object starts at 0, so the first sp brings it to 1. Further ones made from the
    // same raw pointer share that count.
    sp(T* object) : mObject(object) {
        if (mObject) mObject->incStrong(this);
    }
    sp(const sp& other) : sp(other.mObject) {}
    sp(sp&& other) noexcept : mObject(std::exchange(other.mObject, nullptr)) {}
    template <class Other>
    sp(const sp<Other>& other) : sp(other.get()) {}
    ~sp() {
        if (mObject) mObject->decStrong(this);
    }
    // Takes its argument by value, so the old object loses its reference only after the new one is
    // in place.
    sp& operator=(sp other) noexcept {
        std::swap(mObject, other.mObject);
        return *this;
    }

    void clear() { *this = sp(); }
    T* get() const { return mObject; }
    T* operator->() const { return mObject; }
    T& operator*() const { return *mObject; }
    explicit operator bool() const { return mObject != nullptr; }
    bool operator==(const sp& other) const { return mObject == other.mObject; }

private:
    T* mObject = nullptr;
};

}  // namespace android
