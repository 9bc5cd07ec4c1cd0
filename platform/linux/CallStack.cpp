#include <cxxabi.h>
#include <dlfcn.h>
#include <execinfo.h>
#include <signal.h>
#include <sys/syscall.h>
#include <unistd.h>
#include <utils/CallStack.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <memory>
#include <mutex>
#include <thread>

namespace {

constexpr int kMostFrames = 64;
constexpr int kHandlerFrames = 2;  // the handler and the kernel's way into it
constexpr std::chrono::milliseconds kPatience{1000};

// A thread tells its own calls when it is sent the signal. What is asked is the thread's id or one of the states, so
// that a handler which comes too late finds nothing to do. Only the handler writes while the state is ANSWERING.
enum State : pid_t { FREE = 0, ANSWERING = -1, ANSWERED = -2 };
std::atomic<pid_t> asked = FREE;
void* frames[kMostFrames];
int frameCount;

int signalNumber() { return SIGRTMIN + 6; }

void answer(int) {
    const int error = errno;
    pid_t self = gettid();
    if (asked.compare_exchange_strong(self, ANSWERING)) {
        frameCount = backtrace(frames, kMostFrames);
        asked = ANSWERED;
    }
    errno = error;
}

bool prepare() {
    static const bool prepared = [] {
        void* unused[1];
        backtrace(unused, 1);  // allocates at its first call, which the handler must not
        struct sigaction action = {};
        action.sa_handler = answer;
        action.sa_flags = SA_RESTART;
        return sigaction(signalNumber(), &action, nullptr) == 0;
    }();
    return prepared;
}

std::vector<void*> framesOf(pid_t thread) {
    static std::mutex mutex;  // one request at a time
    std::lock_guard lock(mutex);
    if (!prepare() || asked == ANSWERING) return {};  // the thread asked last hangs in its handler
    asked = thread;
    if (syscall(SYS_tgkill, getpid(), thread, signalNumber()) == 0) {
        const auto end = std::chrono::steady_clock::now() + kPatience;
        while (asked != ANSWERED && std::chrono::steady_clock::now() < end) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
    }
    pid_t unanswered = thread;
    if (asked.compare_exchange_strong(unanswered, FREE) || unanswered != ANSWERED) return {};
    return std::vector<void*>(frames + std::min(kHandlerFrames, frameCount), frames + frameCount);
}

std::string described(void* address) {
    Dl_info info = {};
    if (!dladdr(address, &info) || !info.dli_fname) return "<unknown>";
    std::string text = info.dli_fname;
    if (!info.dli_sname) return text;
    const std::unique_ptr<char, decltype(&free)> plain(abi::__cxa_demangle(info.dli_sname, nullptr, nullptr, nullptr),
                                                       free);
    const auto offset = static_cast<char*>(address) - static_cast<char*>(info.dli_saddr);
    return text + " (" + (plain ? plain.get() : info.dli_sname) + "+" + std::to_string(offset) + ")";
}

}  // namespace

namespace android {

void CallStack::update(int32_t ignoreDepth, pid_t tid) {
    if (tid == -1 || tid == gettid()) {
        mFrames.resize(kMostFrames);
        mFrames.resize(std::max(0, backtrace(mFrames.data(), kMostFrames)));
    } else {
        mFrames = framesOf(tid);
    }
    mFrames.erase(mFrames.begin(), mFrames.begin() + std::clamp<ssize_t>(ignoreDepth, 0, std::ssize(mFrames)));
}

void CallStack::log(const char* tag, android_LogPriority priority, const char* prefix) const {
    if (!prefix) prefix = "";
    if (mFrames.empty()) __android_log_print(priority, tag, "%sno call stack", prefix);
    for (size_t i = 0; i < mFrames.size(); ++i) {
        __android_log_print(priority, tag, "%s#%02zu pc %p  %s", prefix, i, mFrames[i], described(mFrames[i]).c_str());
    }
}

}  // namespace android
