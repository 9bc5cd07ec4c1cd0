/*
 * Collects the requests of a burst and hands them to camVynProcessSV in the order they came. add
 * decides under the lock whether the burst is complete and swaps the list out; the processing runs
 * after the lock is released, so other threads can add or count meanwhile. flush goes the same way
 * for a burst that stops early.
 */
#include "client/BurstCache.h"

#include <pictral/VYNCoreLog.h>

#include "base/VYNJsonParser.h"
#include "client/ClientState.h"

namespace android {

namespace {

// Of whole requests the tuning data are kept, too.
const char* contents(BurstCache::Mode mode) {
    return mode == BurstCache::MODE_PER_REQUEST ? " include tuning data," : "";
}

}  // namespace

BurstCache& BurstCache::getInstance() {
    static auto* cache = new BurstCache;
    return *cache;
}

BurstCache::Mode BurstCache::configuredMode() {
    const void* values = nullptr;
    size_t count = 0;
    // A missing key and an empty entry both mean no caching.
    if (!VYNJsonParser::getJsonMetadata("com.kelmar.continuous.shooting.vyn.cache", &values, &count, "") || count == 0)
        return Mode(0);
    return Mode(*static_cast<const int32_t*>(values));
}

int BurstCache::add(Mode mode, int number, int total, Request request) {
    static const int maximum =
        VYNJsonParser::getJsonValue<int>("com.kelmar.continuous.shooting.vyn.supported.num", 20, "");
    std::vector<Request> former, complete;
    {
        std::lock_guard lock(mMutex);
        // A burst that never reached its last request ends with the next one's first.
        if (number <= mLastNumber) former.swap(mRequests);
        mRequests.push_back(std::move(request));
        mLastNumber = number;
        // With total 3, request number 3 completes the burst. With total 0 only MODE_PER_FRAME
        // ends by itself, at maximum.
        if ((total > 0 && number == total) || (mode == MODE_PER_FRAME && number == maximum)) {
            complete.swap(mRequests);
            mLastNumber = 0;
        } else {
            VYN_LOGI(LOGIC, "CACHE imageInfoBuff%s size=%d", contents(mode), static_cast<int>(mRequests.size()));
        }
    }
    // The older burst goes first and its result is dropped: the caller gets only that of its own
    // burst.
    process(std::move(former));
    return complete.empty() ? 0 : process(std::move(complete));
}

int BurstCache::flush() {
    std::vector<Request> requests;
    {
        std::lock_guard lock(mMutex);
        requests.swap(mRequests);
        mLastNumber = 0;
    }
    return process(std::move(requests));
}

int BurstCache::heldImages(int hash) {
    const std::lock_guard lock(mMutex);
    int count = 0;
    // A hash of 0 matches no frame, so asking for 0 gives 0.
    for (const Request& request : mRequests)
        for (const image_info_t& frame : request.frames) count += frame.hash != 0 && frame.hash == hash;
    return count;
}

int BurstCache::process(std::vector<Request> requests) {
    int result = -1;
    // A failed request doesn't stop the others; just the last result is returned.
    for (Request& request : requests) {
        result = camVynProcessSV(nullptr, request.params, request.frames, request.algos, request.watermark);
        VYN_LOGI(LOGIC, "PROCESS imageInfoBuff%s size=%d", contents(configuredMode()),
                 static_cast<int>(requests.size()));
    }
    return result;
}

void flushBurstCache() { BurstCache::getInstance().flush(); }

}  // namespace android
