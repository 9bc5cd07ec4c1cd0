/*
 * Moves bytes from memory into a buffer, a growing array or a file descriptor, and back out of a
 * buffer. EndianOutput stands in front of another stream and counts what gets through.
 * DirectStripSource feeds rows of pixels into whichever stream it is handed. Streams keep their
 * position or pending bytes between calls, so calls must come in the order of the bytes.
 */
#include "dng/ByteOutput.h"

#include "base/VYNText.h"

#include <pictral/VYNCoreLog.h>

#include <cerrno>
#include <new>
#include <stdexcept>

namespace android {
namespace vyn_img_utils {

int EndianOutput::open() {
    mOffset = 0;
    return mTarget->open();
}

int EndianOutput::write(const uint8_t* buf, size_t offset, size_t count) {
    const int status = mTarget->write(buf, offset, count);
    // Bytes count only after the target took them. The number templates end here too, so nothing
    // is counted twice.
    if (status == 0) mOffset += static_cast<uint32_t>(count);
    return status;
}

int ByteArrayOutput::write(const uint8_t* buf, size_t offset, size_t count) {
    try {
        mBytes.insert(mBytes.end(), buf + offset, buf + offset + count);
        return 0;
    } catch (const std::bad_alloc&) {
    } catch (const std::length_error&) {
    }
    VYN_LOG_PLATFORM(6, "ByteArrayOutput", "%s: Failed to write to ByteArrayOutput.", __func__);
    return BAD_VALUE;
}

int ByteArrayOutput::close() {
    mBytes.clear();
    return 0;
}

}  // namespace vyn_img_utils

using vyn_img_utils::BAD_VALUE;
using vyn_img_utils::NOT_ENOUGH_DATA;

int BufferOutputStream::write(const uint8_t* buf, size_t offset, size_t count) {
    // The position never passes the capacity, so the subtraction can't wrap. With capacity 10,
    // position 8 and count 4, two bytes are copied, the position becomes 10 and the call fails.
    const size_t fitting = std::min(count, mCapacity - mPosition);
    if (fitting > 0) memcpy(mBuffer + mPosition, buf + offset, fitting);
    mPosition += fitting;
    if (fitting == count) return 0;
    VYN_LOGE(ALGO_DNG, "Write count is too large count/mSize %zu/%zu", count, mCapacity);
    return BAD_VALUE;
}

int FdOutputStream::write(const uint8_t* buf, size_t offset, size_t count) {
    // Older bytes must go out before a large piece is written straight through, or the file would
    // get them in the wrong order. Whenever the direct write below is reached, mPending is
    // therefore empty.
    if (mPending.size() + count > kGathered) {
        if (const int status = close(); status != 0) return status;
    }
    if (count >= kGathered) return writeThrough(buf + offset, count);
    mPending.reserve(kGathered);
    mPending.insert(mPending.end(), buf + offset, buf + offset + count);
    return 0;
}

int FdOutputStream::close() {
    // Flushes but leaves the descriptor open. Pending bytes are dropped even on failure, so a
    // second close doesn't try them again.
    const int status = writeThrough(mPending.data(), mPending.size());
    mPending.clear();
    return status;
}

int FdOutputStream::writeThrough(const uint8_t* data, size_t count) {
    if (writeAll(mFd, data, count)) return 0;
    VYN_LOGE(ALGO_DNG, "Error %s occurred while writing file %d.", strerror(errno), mFd);
    return BAD_VALUE;
}

int64_t BufferInputStream::read(uint8_t* buf, size_t offset, size_t count) {
    const size_t left = std::min(count, mSize - mPosition);
    if (left > 0) memcpy(buf + offset, mBuffer + mPosition, left);
    mPosition += left;
    if (left == count) return static_cast<int64_t>(count);
    VYN_LOGE(ALGO_DNG, "Read count is too large count/mSize %zu/%zu", count, mSize);
    return NOT_ENOUGH_DATA;
}

int64_t BufferInputStream::skip(size_t count) {
    if (count <= mSize - mPosition) {
        mPosition += count;
        return 0;
    }
    mPosition = mSize;
    VYN_LOGE(ALGO_DNG, "skip count is too large count/mSize %zu/%zu", count, mSize);
    return NOT_ENOUGH_DATA;
}

int DirectStripSource::writeToStream(vyn_img_utils::Output& stream, uint32_t count) const {
    const uint32_t pixelBytes = mLayout.bytesPerSample * mLayout.samplesPerPixel;
    const uint32_t rowBytes = pixelBytes * mLayout.width, imageBytes = rowBytes * mLayout.height;
    if (count != imageBytes) {
        VYN_LOGE(ALGO_DNG, "Amount to write %u doesn't match image size %u", count, imageBytes);
        return BAD_VALUE;
    }
    if (mLayout.pixelStride != pixelBytes) {
        VYN_LOGV(ALGO_DNG, "Using direct per-pixel write for strip.");
        VYN_LOGE(ALGO_DNG, "Per-pixel strides are not supported for RAW16 -- pixels must be contiguous");
        return BAD_VALUE;
    }
    const bool isPacked = mLayout.rowStride == rowBytes;
    if (isPacked)
        VYN_LOGV(ALGO_DNG, "Using direct single-pass write for strip.");
    else
        VYN_LOGV(ALGO_DNG, "Using direct per-row write for strip.");
    // Packed rows go out in one write. Otherwise the padding is left out: with 8000 bytes of
    // pixels and a stride of 8192, row 1 starts at 8192 and 8000 bytes are written.
    const uint32_t writes = isPacked ? 1 : mLayout.height, size = isPacked ? count : rowBytes;
    for (uint32_t row = 0; row < writes; ++row) {
        if (stream.write(mPixels, mLayout.offset + size_t{row} * mLayout.rowStride, size) == 0) continue;
        VYN_LOGE(ALGO_DNG, "Failed to write pixel data");
        return BAD_VALUE;
    }
    return 0;
}

}  // namespace android
