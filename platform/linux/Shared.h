#pragma once

// What the sources of the stand-in ask of each other.

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <utility>

// Names the memory behind a descriptor. As ioctl: 0, or -1 with errno, which is ENOTTY when it is no buffer's.
int standinSetBufferName(int fd, const char* name);

namespace ndk {
class ICInterface;
class SpAIBinder;
}  // namespace ndk

namespace standin {

std::shared_ptr<ndk::ICInterface> objectOf(const ndk::SpAIBinder& binder);  // what it serves

std::string root();       // the folder that stands for the phone's root, without slash at its end; empty: none
void forgetProperties();  // the property file has changed

// A test's ear. While there is none a call costs a look at a flag. Calls come one at a time, and once set() has
// returned the former function is not called again.
template <class... Args>
class Sink {
public:
    using Function = std::function<void(Args...)>;

    void set(Function function) {
        auto next = function ? std::make_shared<const Function>(std::move(function)) : nullptr;
        std::lock_guard lock(mMutex);
        mFunction.swap(next);
        mSet = mFunction != nullptr;
    }

    bool isSet() const { return mSet; }

    void call(Args... args) {
        if (!mSet) return;
        std::lock_guard lock(mMutex);
        if (const auto function = mFunction) (*function)(args...);
    }

private:
    std::atomic<bool> mSet = false;
    std::recursive_mutex mMutex;  // over mFunction; the function may itself log or set another one
    std::shared_ptr<const Function> mFunction;
};

// Lets some calls pass, then fails some. While nothing is planned a call costs one look.
class Failures {
public:
    void plan(int after, int count) {
        std::lock_guard lock(mMutex);
        mAfter = after;
        mCount = count;
        mPlanned = count > 0;
    }

    bool next() {
        if (!mPlanned.load(std::memory_order_relaxed)) return false;
        std::lock_guard lock(mMutex);
        if (mCount <= 0 || mAfter-- > 0) return false;
        mPlanned = --mCount > 0;
        return true;
    }

private:
    std::atomic<bool> mPlanned = false;
    std::mutex mMutex;  // over the two
    int mAfter = 0, mCount = 0;
};

}  // namespace standin
