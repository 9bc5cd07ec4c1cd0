/*
 * Expands a stream block by block into the caller's buffer. For each block, decodeDynamicTree
 * reads the code lengths and turns them into lookup tables, and decodeBlock follows these tables,
 * writing literals and copying matches from output already produced. Both take their symbols
 * through next, which reads one code from the shared bit stream. The output position runs on
 * across blocks, so a match may refer to an earlier block. The first nonzero result ends the work.
 */
#include <pictral/Binc.h>

#include "encode/BincStream.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <new>

namespace binc {
namespace {

constexpr int kDamaged = -1, kOutputFull = -3, kBadLiteral = -4, kBadDistance = -5;

}  // namespace

// The input must hold at least the header, which decompress has checked by reading it. Truncated
// input cannot keep the loop going: the zeros read past its end describe a tree without codes,
// which readLengths rejects.
int Inflate::decode(const uint8_t* in, int inLength, uint8_t* out, int* outLength) {
    mStream.init(in + kHeaderSize, nullptr, inLength - kHeaderSize, 0);
    mOut = out;
    mOutLeft = *outLength;
    for (bool last = false; !last;) {
        last = mStream.read(1);
        int result = decodeDynamicTree();
        if (result == 0) result = decodeBlock(mLiteralTable.data(), mDistanceTable.data());
        if (result != 0) return result;
    }
    *outLength = static_cast<int>(mProduced);
    printf("outputBuflen = %d\n", *outLength);
    return 0;
}

int Inflate::decodeDynamicTree() {
    // At most 31 + 257 literal and 31 + 1 distance lengths can be announced, 320 together, exactly
    // what mLengths holds.
    const int literals = mStream.read(5) + kFirstLengthCode, distances = mStream.read(5) + 1;
    const int sent = mStream.read(4) + 4;
    uint8_t lengths[kLengthCodes] = {};
    for (int i = 0; i < sent; ++i) lengths[kLengthOrder[i]] = mStream.read(3);
    const bool good = genTable(mLengthTable, lengths, kLengthBits, kLengthCodes, LENGTHS) &&
                      readLengths(literals + distances) &&
                      genTable(mLiteralTable, mLengths.data(), kLiteralBits, literals, LITERALS) &&
                      genTable(mDistanceTable, mLengths.data() + literals, kDistanceBits, distances, DISTANCES);
    return good ? 0 : kDamaged;
}

// Literal and distance lengths form one sequence, so a repeat may run from the first set into the
// second, but not past count.
bool Inflate::readLengths(int count) {
    for (int at = 0; at < count;) {
        const Entry entry = next(mLengthTable.data(), kLengthBits);
        if (entry.operation != LITERAL || mStream.overrun()) return false;
        if (entry.value < REPEAT_PREVIOUS) {
            mLengths[at++] = entry.value;
            continue;
        }
        const bool previous = entry.value == REPEAT_PREVIOUS;
        const auto [first, extraBits] = kRepeats[entry.value - REPEAT_PREVIOUS];
        const int repeats = first + mStream.read(extraBits);
        if ((previous && at == 0) || repeats > count - at) return false;
        std::fill_n(mLengths.begin() + at, repeats, previous ? mLengths[at - 1] : 0);
        at += repeats;
    }
    return true;
}

// An operation from 1 to 15 is a link: with 9 first bits and operation 3, the next 3 bits choose
// among 8 entries from value on. The final entry holds the length of the whole code, so one skip
// is enough.
Inflate::Entry Inflate::next(const Entry* table, int bits) {
    Entry entry = table[mStream.check(bits)];
    if (entry.operation > LITERAL && entry.operation < BASE)
        entry = table[entry.value + (mStream.check(bits + entry.operation) >> bits)];
    mStream.skip(entry.bits);
    return entry;
}

int Inflate::decodeBlock(const Entry* lengthTable, const Entry* distanceTable) {
    while (true) {
        const Entry symbol = next(lengthTable, kLiteralBits);
        if (mStream.overrun()) return kDamaged;
        if (symbol.operation == END) return 0;
        if (symbol.operation == INVALID) return kBadLiteral;
        // Tested after END, so that output which fills the buffer exactly still succeeds.
        if (mOutLeft == 0) return kOutputFull;
        if (symbol.operation == LITERAL) {
            mOut[mProduced++] = static_cast<uint8_t>(symbol.value);
            --mOutLeft;
            continue;
        }
        const size_t length = symbol.value + mStream.read(symbol.operation - BASE);
        const Entry distance = next(distanceTable, kDistanceBits);
        if (distance.operation == INVALID) return kBadDistance;
        const size_t back = distance.value + mStream.read(distance.operation - BASE);
        // A match must not begin before the first byte of the output.
        if (back > mProduced) return kBadDistance;
        copy(std::min(length, mOutLeft), back);
    }
}

// With distance 1 and length 5 the last byte is written five times, which needs the bytewise loop
// because each step reads what an earlier one wrote.
void Inflate::copy(size_t length, size_t distance) {
    uint8_t* to = mOut + mProduced;
    const uint8_t* from = to - distance;
    mProduced += length;
    mOutLeft -= length;
    if (distance >= length)
        memcpy(to, from, length);
    else  // what is copied repeats itself
        while (length-- > 0) *to++ = *from++;
}

// Symbol 266 is a length from 13 on with one extra bit, so it becomes operation BASE + 1 and value
// 13. Symbols that the alphabets do not define become INVALID and fail only when they are used.
Inflate::Entry Inflate::entryOf(int symbol, int length, Kind kind) {
    const auto bits = static_cast<uint8_t>(length);
    const auto base = [bits](const CodeRange& range) {
        return Entry{static_cast<uint8_t>(BASE + range.extraBits), bits, range.first};
    };
    if (kind == DISTANCES) return symbol < kDistanceCodes ? base(kDistanceRanges[symbol]) : Entry{INVALID, bits, 0};
    if (kind == LENGTHS || symbol < kEndOfBlock) return {LITERAL, bits, static_cast<uint16_t>(symbol)};
    if (symbol == kEndOfBlock) return {END, bits, 0};
    return symbol < kLiteralCodes ? base(kLengthRanges[symbol - kFirstLengthCode]) : Entry{INVALID, bits, 0};
}

// Counts the codes of each length and sorts their symbols. False when more or fewer codes are claimed than there are.
bool Inflate::sortCodes(const uint8_t* lengths, int count, Kind kind) {
    mCodes = {};
    for (int symbol = 0; symbol < count; ++symbol) ++mCodes[lengths[symbol]].count;
    mCodes[0].count = 0;

    // open counts the codes still free at each length. Two codes of length 2 leave 2 of 4 open, so
    // the set is refused; only a literal or distance set with a single one-bit code may stay
    // incomplete.
    int open = 1, longest = 0;
    for (int length = 1; length <= kMaxCodeLength; ++length) {
        const CodeGroup& shorter = mCodes[length - 1];
        CodeGroup& group = mCodes[length];
        group.first = (shorter.first + shorter.count) << 1;
        group.place = shorter.place + shorter.count;
        open = 2 * open - group.count;
        if (open < 0) return false;
        if (group.count) longest = length;
    }
    if (open > 0 && (kind == LENGTHS || longest > 1)) return false;

    std::array<uint16_t, kMaxCodeLength + 1> place;
    // A copy advances while sorting, because genTable still needs the start of each group.
    for (size_t length = 0; length < place.size(); ++length) place[length] = mCodes[length].place;
    for (int symbol = 0; symbol < count; ++symbol)
        if (lengths[symbol]) mSorted[place[lengths[symbol]]++] = symbol;
    return true;
}

// Codes of up to `bits` bits stand in the first part of the table under every index that begins with them. For longer
// ones that part leads to a table of their own behind it. The longest codes come first, so that the first code that
// needs such a table also tells its size.
bool Inflate::genTable(std::span<Entry> table, const uint8_t* lengths, int bits, int count, Kind kind) {
    size_t used = size_t(1) << bits;
    std::fill_n(table.begin(), used, Entry{INVALID, 1, 0});
    // A set without codes is accepted, as a block without matches needs no distances; every lookup
    // in it gives INVALID.
    if (std::all_of(lengths, lengths + count, [](uint8_t length) { return length == 0; })) return true;
    if (!sortCodes(lengths, count, kind)) return false;

    // From the start of a part on, every index that ends with the code.
    const auto fill = [&table](size_t start, size_t size, size_t code, int length, Entry entry) {
        // For a table of 6 bits, a 3-bit code stored as 5 fills 5, 13, 21 and so on to 61,
        // whatever bits follow it.
        for (; code < size; code += size_t(1) << length) table[start + code] = entry;
    };
    for (int length = kMaxCodeLength; length > 0; --length) {
        for (int i = 0; i < mCodes[length].count; ++i) {
            const Entry entry = entryOf(mSorted[mCodes[length].place + i], length, kind);
            const uint32_t code = reversedBits(mCodes[length].first + i, length);
            if (length <= bits) {
                fill(0, size_t(1) << bits, code, length, entry);
                continue;
            }
            // Codes are reversed, so their low bits are the ones read first and choose the link.
            // INVALID here means that no longer code with the same beginning has made a table yet.
            // For 9 first bits, a 12-bit code reserves 1 << 3 = 8 entries.
            Entry& link = table[code & ((1u << bits) - 1)];
            if (link.operation == INVALID) {
                link = {static_cast<uint8_t>(length - bits), 0, static_cast<uint16_t>(used)};
                used += size_t(1) << link.operation;
                if (used > table.size()) return false;
            }
            fill(link.value, size_t(1) << link.operation, code >> bits, length - bits, entry);
        }
    }
    return true;
}

}  // namespace binc

// A null out asks for the uncompressed length: it is put into *outLength and the result is -1 all
// the same. Otherwise *outLength is the room on entry and the bytes produced on success.
int decompress(const void* in, int inLength, unsigned char* out, int* outLength) {
    if (!in || !outLength || inLength < 1) return -1;
    binc::BinStream stream;
    stream.init(in, nullptr, inLength, 0);
    uint32_t length = 0;
    if (!stream.read_buffer(&length, sizeof(length))) return -1;
    if (!out) {
        *outLength = static_cast<int>(length);
        return -1;
    }
    if (*outLength < 1) return -1;
    const std::unique_ptr<binc::Inflate> inflate(new (std::nothrow) binc::Inflate);
    if (!inflate) return -2;
    return inflate->decode(static_cast<const uint8_t*>(in), inLength, out, outLength);
}
