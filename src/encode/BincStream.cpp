/*
 * Moves bits between memory and a 64-bit word: writing stores four bytes once 32 bits wait and
 * leaves the rest to flush, reading refills the word with the whole bytes that fit.
 */
#include "encode/BincStream.h"

#include <algorithm>
#include <bit>
#include <cstring>

static_assert(std::endian::native == std::endian::little, "words are stored as they stand in memory");

namespace binc {

void BinStream::init(const void* in, void* out, size_t inLength, size_t outLength) {
    *this = BinStream();
    mIn = static_cast<const uint8_t*>(in);
    mInLeft = inLength;
    mOut = static_cast<uint8_t*>(out);
    mOutLeft = mCapacity = outLength;
}

void BinStream::store(size_t bytes) {
    if (bytes > mOutLeft) {
        mOverflow = true;
        return;
    }
    memcpy(mOut, &mBits, bytes);
    mOut += bytes;
    mOutLeft -= bytes;
}

void BinStream::storeWord() {
    store(4);
    mBits >>= 32;
    mBitCount -= 32;
}

// Zero bits fill up the last byte: 13 waiting bits take (13 + 7) / 8 = 2 bytes.
void BinStream::flush() {
    store((mBitCount + 7) / 8);
    mBits = 0;
    mBitCount = 0;
}

void BinStream::loadData() {
    // With 13 bits still held, (64 - 13) / 8 = 6 bytes fit above them.
    const size_t bytes = std::min<size_t>((64 - mBitCount) / 8, mInLeft);
    uint64_t word = 0;
    memcpy(&word, mIn, bytes);
    mBits |= word << mBitCount;
    mBitCount += static_cast<int>(bytes) * 8;
    mIn += bytes;
    mInLeft -= bytes;
}

bool BinStream::read_buffer(void* destination, size_t count) {
    if (count > mInLeft) return false;
    memcpy(destination, mIn, count);
    mIn += count;
    mInLeft -= count;
    return true;
}

}  // namespace binc
