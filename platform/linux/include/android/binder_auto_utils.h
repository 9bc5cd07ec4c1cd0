/*
 * Wraps binder references, call outcomes and file descriptors in objects that give back what they
 * hold when they go out of scope. A binder reference can be shared by copying, while a descriptor
 * has one owner and can only be moved.
 */
#pragma once

#include <android/binder_ibinder.h>

#include <unistd.h>

#include <cstdint>
#include <string>
#include <utility>

namespace ndk {

// Holds one reference, which it takes over.
class SpAIBinder {
public:
    SpAIBinder() = default;
    explicit SpAIBinder(AIBinder* binder) : mBinder(binder) {}
    // A copy takes a reference of its own, since both destructors will drop one.
    SpAIBinder(const SpAIBinder& other) : mBinder(other.mBinder) {
        if (mBinder) AIBinder_incStrong(mBinder);
    }
    // The reference changes hands without touching the count; the source is left null and drops
    // nothing.
    SpAIBinder(SpAIBinder&& other) noexcept : mBinder(std::exchange(other.mBinder, nullptr)) {}
    ~SpAIBinder() {
        if (mBinder) AIBinder_decStrong(mBinder);
    }
    // The parameter already holds the new reference; after the swap it carries the old one away
    // and drops it on return. Assigning an object to itself thus works too.
    SpAIBinder& operator=(SpAIBinder other) noexcept {
        std::swap(mBinder, other.mBinder);
        return *this;
    }
    // Adds no reference: the pointer is good only while some holder keeps the binder.
    AIBinder* get() const { return mBinder; }

private:
    AIBinder* mBinder = nullptr;
};

// The outcome of a call: that of its transport, or a number that the service chose.
class [[nodiscard]] ScopedAStatus {
public:
    ScopedAStatus() = default;
    static ScopedAStatus ok() { return {}; }
    static ScopedAStatus fromStatus(binder_status_t status) { return {status, 0, ""}; }
    // The message must not be null, as a std::string is built from it.
    static ScopedAStatus fromServiceSpecificErrorWithMessage(int32_t code, const char* message) {
        return {kServiceSpecific, code, message};
    }

    bool isOk() const { return mStatus == STATUS_OK; }
    binder_status_t getStatus() const { return mStatus; }
    // Also 0 when the transport failed, so it means something only if getStatus is the
    // service-specific value.
    int32_t getServiceSpecificError() const { return mCode; }
    // Points into this object, so it must not outlive it.
    const char* getMessage() const { return mMessage.c_str(); }
    // A service error 7 with the message busy reads: Status(-8, 7): 'busy'.
    std::string getDescription() const {
        if (isOk()) return "Status(OK)";
        return "Status(" + std::to_string(mStatus) + ", " + std::to_string(mCode) + "): '" + mMessage + "'";
    }

private:
    static constexpr binder_status_t kServiceSpecific = -8;
    ScopedAStatus(binder_status_t status, int32_t code, const char* message)
        : mStatus(status), mCode(code), mMessage(message) {}

    binder_status_t mStatus = STATUS_OK;
    int32_t mCode = 0;
    std::string mMessage;
};

class ScopedFileDescriptor {
public:
    ScopedFileDescriptor() = default;
    explicit ScopedFileDescriptor(int fd) : mFd(fd) {}
    ScopedFileDescriptor(ScopedFileDescriptor&& other) noexcept : mFd(std::exchange(other.mFd, -1)) {}
    ~ScopedFileDescriptor() { set(-1); }
    // The old descriptor moves into other and stays open until that is destroyed or set.
    ScopedFileDescriptor& operator=(ScopedFileDescriptor&& other) noexcept {
        std::swap(mFd, other.mFd);
        return *this;
    }
    int get() const { return mFd; }
    // Closes the held descriptor first, so fd must not be that same one; -1 just leaves the object
    // empty.
    void set(int fd) {
        if (mFd >= 0) close(mFd);
        mFd = fd;
    }

private:
    int mFd = -1;
};

}  // namespace ndk
