#pragma once

// Byte streams of the DNG writer. Results are 0 or a negative status; one thread uses a stream at a time.

#include <algorithm>
#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <vector>

namespace android {
namespace vyn_img_utils {

constexpr int BAD_VALUE = -22, NOT_ENOUGH_DATA = -61;

enum class Endianness : uint32_t { UNDEFINED, BIG, LITTLE };

class Output {
public:
    virtual ~Output() = default;
    virtual int open() { return 0; }
    virtual int write(const uint8_t* buf, size_t offset, size_t count) = 0;  // the count bytes from buf + offset on
    virtual int close() { return 0; }
};

class Input {
public:
    virtual ~Input() = default;
    virtual int open() { return 0; }
    // The number of bytes read into buf + offset, or NOT_ENOUGH_DATA.
    virtual int64_t read(uint8_t* buf, size_t offset, size_t count) = 0;
    virtual int64_t skip(size_t count) = 0;
    virtual int close() { return 0; }
};

// Writes numbers in a byte order and counts the bytes, so that the count is the offset in the file. The target is
// borrowed and must outlive it.
class EndianOutput : public Output {
public:
    EndianOutput(Output* target, Endianness order) : mTarget(target), mOrder(order) {}

    int open() override;
    int write(const uint8_t* buf, size_t offset, size_t count) override;
    int close() override { return mTarget->close(); }

    void setEndianness(Endianness order) { mOrder = order; }
    Endianness getEndianness() const { return mOrder; }
    uint32_t getCurrentOffset() const { return mOffset; }

    // The count numbers from element `offset` on; refused without a byte order.
    template <class T>
    int write(const T* values, size_t offset, size_t count) {
        static_assert(sizeof(T) > 1);
        if (mOrder == Endianness::UNDEFINED) return BAD_VALUE;
        values += offset;
        if ((mOrder == Endianness::LITTLE) == (std::endian::native == std::endian::little))
            return write(reinterpret_cast<const uint8_t*>(values), 0, count * sizeof(T));
        for (size_t i = 0; i < count; ++i) {
            std::array<uint8_t, sizeof(T)> turned;
            memcpy(turned.data(), values + i, sizeof(T));
            std::reverse(turned.begin(), turned.end());
            if (const int status = write(turned.data(), 0, sizeof(T)); status != 0) return status;
        }
        return 0;
    }
    template <class T>
    int write(T value) {
        return write(&value, 0, 1);
    }

private:
    Output* const mTarget;
    Endianness mOrder;
    uint32_t mOffset = 0;
};

// Keeps the bytes until it is closed.
class ByteArrayOutput : public Output {
public:
    int write(const uint8_t* buf, size_t offset, size_t count) override;
    int close() override;

    size_t getSize() const { return mBytes.size(); }
    const uint8_t* getArray() const { return mBytes.data(); }

private:
    std::vector<uint8_t> mBytes;
};

// The pixels of one directory's strips.
class StripSource {
public:
    virtual ~StripSource() = default;
    virtual int writeToStream(Output& stream, uint32_t count) const = 0;  // exactly count bytes
    virtual uint32_t getIfd() const = 0;
};

}  // namespace vyn_img_utils

// Into the caller's memory. What doesn't fit any more is cut off and reported.
class BufferOutputStream : public vyn_img_utils::Output {
public:
    BufferOutputStream(uint8_t* buffer, size_t capacity) : mBuffer(buffer), mCapacity(capacity) {}

    int write(const uint8_t* buf, size_t offset, size_t count) override;
    size_t getPosition() const { return mPosition; }

private:
    uint8_t* const mBuffer;
    const size_t mCapacity;
    size_t mPosition = 0;
};

// Into a file, which stays open. Small pieces are gathered: the file is whole once close has succeeded.
class FdOutputStream : public vyn_img_utils::Output {
public:
    explicit FdOutputStream(int fd) : mFd(fd) {}

    int write(const uint8_t* buf, size_t offset, size_t count) override;
    int close() override;

private:
    int writeThrough(const uint8_t* data, size_t count);

    static constexpr size_t kGathered = 1 << 20;
    const int mFd;
    std::vector<uint8_t> mPending;
};

class BufferInputStream : public vyn_img_utils::Input {
public:
    BufferInputStream(const uint8_t* buffer, size_t size) : mBuffer(buffer), mSize(size) {}

    int64_t read(uint8_t* buf, size_t offset, size_t count) override;
    int64_t skip(size_t count) override;

private:
    const uint8_t* const mBuffer;
    const size_t mSize;
    size_t mPosition = 0;
};

// Rows of pixels as they lie in memory, so 16-bit samples keep the machine's byte order.
class DirectStripSource : public vyn_img_utils::StripSource {
public:
    struct Layout {
        uint32_t width, height;           // pixels
        uint32_t pixelStride, rowStride;  // bytes
        uint16_t offset;                  // bytes before the first pixel
        uint32_t bytesPerSample, samplesPerPixel;
    };
    DirectStripSource(uint32_t ifd, const uint8_t* pixels, const Layout& layout)
        : mIfd(ifd), mPixels(pixels), mLayout(layout) {}

    int writeToStream(vyn_img_utils::Output& stream, uint32_t count) const override;
    uint32_t getIfd() const override { return mIfd; }

private:
    const uint32_t mIfd;
    const uint8_t* const mPixels;
    const Layout mLayout;
};

}  // namespace android
using android::BufferInputStream;
using android::BufferOutputStream;
using android::DirectStripSource;
using android::FdOutputStream;
