#pragma once

#include <pictral/VYNRecords.h>

#include <mutex>
#include <string>
#include <vector>

namespace android {

// Keeps the processing requests of a burst until its last one. Frames are shared with the client, which must not
// release their buffers meanwhile. Managers that keep one capture open for each start are never asked this way: their
// requests go through at once.
class BurstCache {
public:
    struct Request {
        std::vector<image_info_t> frames;
        KV params;
        std::vector<std::string> algos;
        slogan_info_v watermark;
    };
    enum Mode { MODE_PER_FRAME = 1, MODE_PER_REQUEST = 2 };

    static BurstCache& getInstance();
    static Mode configuredMode();  // 0 when nothing is cached

    // Adds a request and processes the burst when it is complete: the result of the last call, or 0 while caching.
    int add(Mode mode, int number, int total, Request request);
    int flush();               // processes what is there; -1 when the cache is empty
    int heldImages(int hash);  // of an image reader

private:
    static int process(std::vector<Request> requests);

    std::mutex mMutex;  // over the requests; none is processed under it
    std::vector<Request> mRequests;
    int mLastNumber = 0;
};

}  // namespace android
