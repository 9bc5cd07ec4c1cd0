#include "HeldEvents.h"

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
    Clock::time_point deadline;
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

// Without those that ran out, as many do: clients set the time that they need. Needs the mutex.
std::map<int64_t, Event>& current() {
    auto& events = table().events;
    std::erase_if(events, [now = Clock::now()](const auto& held) { return held.second.deadline <= now; });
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
    const auto deadline =
        timeoutMs < 0 ? Clock::time_point::max() : Clock::now() + std::chrono::milliseconds(timeoutMs);
    auto& events = current();
    const int64_t handle = table().lastHandle = table().lastHandle % INT32_MAX + 1;
    events[handle] = {name, deadline};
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
