/*
 * Squeezes 16-bit words into low bytes followed by bytes that share the upper bits, and widens
 * them again, all in place. Whole blocks go through vectors, the remaining groups through plain
 * code, and both produce the same kind of layout. Packed data is shorter and starts at the same
 * address, so packing runs forwards and unpacking backwards. The byte order only decides which
 * byte of a word counts as the low one.
 */
#include "image/kernel/BlockPacking.h"

#include "image/kernel/VectorTypes.h"

#include <utility>

namespace jov {
namespace {

constexpr int kBlock = 32;  // samples

U8x16 evenBytes(U8x16 a, U8x16 b) {
    return __builtin_shufflevector(a, b, 0, 2, 4, 6, 8, 10, 12, 14, 16, 18, 20, 22, 24, 26, 28, 30);
}
U8x16 oddBytes(U8x16 a, U8x16 b) {
    return __builtin_shufflevector(a, b, 1, 3, 5, 7, 9, 11, 13, 15, 17, 19, 21, 23, 25, 27, 29, 31);
}

// Brings each two neighbouring bytes, of which only the lowest bits are set, together in one.
U8x16 joinPairs(U8x16 a, U8x16 b, int bits) {
    // The shift brings the upper byte of a word down next to the lower one's bits. With 2 bits,
    // the bytes 1 and 2 form 0x0201; shifted by 6 that is 8, and the low byte becomes 1 | 8 = 9.
    const auto x = U16x8(a), y = U16x8(b);
    return evenBytes(U8x16(x | x >> (8 - bits)), U8x16(y | y >> (8 - bits)));
}

struct TwoVectors {
    U8x16 a, b;
};
TwoVectors splitPairs(U8x16 joined, int bits) {
    const auto x = U16x8(interleaveLow(joined, U8x16{})), y = U16x8(interleaveHigh(joined, U8x16{}));
    const uint8_t mask = (1 << bits) - 1;
    // Undoes joinPairs: 0x0009 | 0x0009 << 6 is 0x0249, and the mask leaves the bytes 1 and 2.
    return {U8x16(x | x << (8 - bits)) & mask, U8x16(y | y << (8 - bits)) & mask};
}

// The layout for samples with this many bits above their low byte.
template <int upperBits>
struct Layout {
    static constexpr int group = 8 / upperBits;  // samples that share a byte of upper bits
    static constexpr int groupBytes = group + 1;
    static constexpr int blockBytes = kBlock / group * groupBytes;

    // Where image ends when its samples are packed.
    static constexpr ptrdiff_t packed(ptrdiff_t samples) {
        // Also the place where the block or group starting at this sample begins. With 10 bits, 36
        // samples take 40 + 5 = 45 bytes; an incomplete group adds nothing.
        return samples / kBlock * blockBytes + samples % kBlock / group * groupBytes;
    }

    static void packBlock(const uint8_t* from, uint8_t* to, bool bigEndian) {
        // All 64 bytes are loaded before the first store, because the first block is packed onto
        // itself.
        const auto a = load<U8x16>(from), b = load<U8x16>(from + 16);
        const auto c = load<U8x16>(from + 32), d = load<U8x16>(from + 48);
        U8x16 low[2] = {evenBytes(a, b), evenBytes(c, d)}, high[2] = {oddBytes(a, b), oddBytes(c, d)};
        if (bigEndian) std::swap(low, high);
        store(to, low[0]);
        store(to + 16, low[1]);
        // Joining works only if the bits above the sample are clear, so they are dropped here.
        const uint8_t mask = (1 << upperBits) - 1;
        const U8x16 pairs = joinPairs(high[0] & mask, high[1] & mask, upperBits);
        if constexpr (group == 2)
            store(to + kBlock, pairs);
        else
            store(to + kBlock, U64x2(joinPairs(pairs, pairs, 2 * upperBits))[0]);
    }

    static void unpackBlock(const uint8_t* from, uint8_t* to, bool bigEndian) {
        TwoVectors low{load<U8x16>(from), load<U8x16>(from + 16)}, high;
        // The upper bits too must be loaded before any store: in the first block the widened words
        // cover them.
        if constexpr (group == 2)
            high = splitPairs(load<U8x16>(from + kBlock), upperBits);
        else
            high = splitPairs(splitPairs(U8x16(U64x2{load<uint64_t>(from + kBlock)}), 2 * upperBits).a, upperBits);
        if (bigEndian) std::swap(low, high);
        store(to, interleaveLow(low.a, high.a));
        store(to + 16, interleaveHigh(low.a, high.a));
        store(to + 32, interleaveLow(low.b, high.b));
        store(to + 48, interleaveHigh(low.b, high.b));
    }

    static void packGroup(const uint8_t* from, uint8_t* to, bool bigEndian) {
        uint8_t upper = 0;
        for (int i = 0; i < group; ++i) {
            const uint8_t low = from[2 * i + bigEndian], high = from[2 * i + !bigEndian];
            to[i] = low;
            upper |= (high & ((1 << upperBits) - 1)) << upperBits * i;
        }
        // Stored last, since at the start of the image this byte still belongs to a word that the
        // loop has to read. With 10 bits, upper parts 1, 2, 3 and 0 give 1 | 8 | 48 = 57.
        to[group] = upper;
    }

    static void unpackGroup(const uint8_t* from, uint8_t* to, bool bigEndian) {
        uint8_t bytes[groupBytes];
        // The words may overlap the packed group, so it is read from a copy.
        memcpy(bytes, from, groupBytes);
        for (int i = 0; i < group; ++i) {
            to[2 * i + bigEndian] = bytes[i];
            to[2 * i + !bigEndian] = bytes[group] >> upperBits * i & ((1 << upperBits) - 1);
        }
    }

    // From the start: nothing is written behind what has been read.
    static void pack(uint8_t* image, ptrdiff_t samples, bool bigEndian) {
        ptrdiff_t i = 0;
        for (; i + kBlock <= samples; i += kBlock) packBlock(image + 2 * i, image + packed(i), bigEndian);
        for (; i + group <= samples; i += group) packGroup(image + 2 * i, image + packed(i), bigEndian);
    }

    // From the end, for the same reason.
    static void unpack(uint8_t* image, ptrdiff_t samples, bool bigEndian) {
        const ptrdiff_t blocks = samples / kBlock * kBlock;
        // Groups stand behind the blocks and so are widened first; words of an incomplete group
        // are not touched.
        ptrdiff_t i = samples / group * group;
        while (i > blocks) {
            i -= group;
            unpackGroup(image + packed(i), image + 2 * i, bigEndian);
        }
        while (i > 0) {
            i -= kBlock;
            unpackBlock(image + packed(i), image + 2 * i, bigEndian);
        }
    }
};

}  // namespace

void packBlocks(uint8_t* image, ptrdiff_t samples, int bits, bool bigEndian) {
    // Any number of bits other than 10 is handled as 12.
    bits == 10 ? Layout<2>::pack(image, samples, bigEndian) : Layout<4>::pack(image, samples, bigEndian);
}

void unpackBlocks(uint8_t* image, ptrdiff_t samples, int bits, bool bigEndian) {
    bits == 10 ? Layout<2>::unpack(image, samples, bigEndian) : Layout<4>::unpack(image, samples, bigEndian);
}

}  // namespace jov
