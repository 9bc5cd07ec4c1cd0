#pragma once

#include <atomic>
#include <cstdint>

// What the phone's hardware wants of its buffers, and the numbers of its latest requests, by which dumps are named.
class QcomHardJpegHelper {
public:
    static QcomHardJpegHelper& getInstance();

    // Puts a result into an input slot, whose former image goes. The buffer may be larger than the picture in it; it is
    // released without a slot. May run on a thread of the service.
    static void b2yProcessResult(void** dstAddr, void* outputBuffer, int width, int height, int dumpIndex);

    const uint32_t mPlatformAlignment;  // of widths and heights; 0: none
    const uint32_t mBokehB2yStride;     // of the rows of 8-bit results; 0: the buffer's own
    std::atomic<uint32_t> mLastReqId = 0, mMfnrLastReqId = 0;

private:
    QcomHardJpegHelper();
};
