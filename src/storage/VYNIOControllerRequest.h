#pragma once

#include "storage/VYNIOController.h"

#include <future>
#include <optional>

namespace android {

// What the request thread is asked for. The pointers are those of a caller who waits.
struct VYNIOController::Request {
    explicit Request(RequestType type, const JobInfo& job = {}) : type(type), job(job) {}

    const RequestType type;
    const JobInfo job;
    std::optional<std::promise<void>> handled;  // when somebody waits

    std::vector<CacheItem> items;         // SAVE
    VYNFileStorage::ItemFunction onItem;  // FETCH
    std::vector<CacheItem>* out = nullptr;
    int32_t* result = nullptr;
    int32_t* source = nullptr;
    bool wait = false;           // FORCEWRITE: for the writes
    std::string reason;          // DELETE
    int32_t endedProcesses = 0;  // MARK
};

}  // namespace android
