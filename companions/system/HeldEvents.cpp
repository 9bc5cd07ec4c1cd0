#include "HeldEvents.h"

#include <android/log.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <map>
#include <mutex>

namespace held {
namespace {

using Clock = std::chrono::steady_clock;

struct Event {
    std::string name;
    Clock::time_point start, deadline;
};

struct Table {
    std::mutex mutex;
    std::map<int64_t, Event> events;
    int64_t lastHandle = 0;
};

Table& table() {
    static auto* t = new Table;
    return *t;
}

void logExpiry(const Event& event) {
    const auto age = std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - event.start);
    __android_log_print(ANDROID_LOG_WARN, "PhoneService", "%s ran out after %lld ms", event.name.c_str(),
                        static_cast<long long>(age.count()));
}

// Expiries are noticed at the next call; needs the mutex.
std::map<int64_t, Event>& current() {
    auto& events = table().events;
    std::erase_if(events, [now = Clock::now()](const auto& held) {
        const bool expired = held.second.deadline <= now;
        if (expired) logExpiry(held.second);
        return expired;
    });
    return events;
}

bool endWhere(auto matches) {
    std::lock_guard lock(table().mutex);
    auto& events = current();
    const auto event = std::find_if(events.begin(), events.end(), matches);
    if (event == events.end()) return false;
    events.erase(event);
    return true;
}

__attribute__((destructor)) void listAtExit() {
    std::lock_guard lock(table().mutex);
    for (const auto& [handle, event] : table().events)
        if (event.deadline > Clock::now()) fprintf(stderr, "still held at exit: %s\n", event.name.c_str());
}

}  // namespace

int64_t start(const std::string& name, int timeoutMs) {
    std::lock_guard lock(table().mutex);
    const auto now = Clock::now();
    const auto deadline = timeoutMs < 0 ? Clock::time_point::max() : now + std::chrono::milliseconds(timeoutMs);
    auto& events = current();
    const int64_t handle = table().lastHandle = table().lastHandle % INT32_MAX + 1;
    events[handle] = {name, now, deadline};
    return handle;
}

bool end(int64_t handle) {
    return endWhere([&](const auto& held) { return held.first == handle; });
}

bool end(const std::string& name) {
    return endWhere([&](const auto& held) { return held.second.name == name; });
}

}  // namespace held

int quillHeldEvents(char* text, size_t size) {
    std::lock_guard lock(held::table().mutex);
    std::string names;
    const auto& events = held::current();
    for (const auto& [handle, event] : events) names += event.name + "\n";
    if (text && size) snprintf(text, size, "%s", names.c_str());
    return static_cast<int>(events.size());
}
