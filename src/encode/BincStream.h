#pragma once

#include <pictral/VYNCoreLog.h>

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

// The parts of the BINC compressor. A stream is the uncompressed length in four bytes, then blocks of one flag (last
// block or not) and the body of a dynamic block of RFC 1951.
namespace binc {

constexpr int kHeaderSize = 4;
constexpr int kMinMatch = 3, kMaxMatch = 258;
constexpr int kLiteralCodes = 286, kDistanceCodes = 30, kLengthCodes = 19;
constexpr int kEndOfBlock = 256, kFirstLengthCode = 257;
constexpr int kMaxCodeLength = 15;

// What a length or distance code stands for: the first value, and the extra bits that are added to it.
struct CodeRange {
    uint16_t first;
    uint8_t extraBits;
};
constexpr CodeRange kLengthRanges[] = {{3, 0},   {4, 0},   {5, 0},   {6, 0},   {7, 0},  {8, 0},  {9, 0},  {10, 0},
                                       {11, 1},  {13, 1},  {15, 1},  {17, 1},  {19, 2}, {23, 2}, {27, 2}, {31, 2},
                                       {35, 3},  {43, 3},  {51, 3},  {59, 3},  {67, 4}, {83, 4}, {99, 4}, {115, 4},
                                       {131, 5}, {163, 5}, {195, 5}, {227, 5}, {258, 0}};
constexpr CodeRange kDistanceRanges[] = {{1, 0},     {2, 0},     {3, 0},     {4, 0},      {5, 1},      {7, 1},
                                         {9, 2},     {13, 2},    {17, 3},    {25, 3},     {33, 4},     {49, 4},
                                         {65, 5},    {97, 5},    {129, 6},   {193, 6},    {257, 7},    {385, 7},
                                         {513, 8},   {769, 8},   {1025, 9},  {1537, 9},   {2049, 10},  {3073, 10},
                                         {4097, 11}, {6145, 11}, {8193, 12}, {12289, 12}, {16385, 13}, {24577, 13}};
static_assert(std::size(kLengthRanges) == kLiteralCodes - kFirstLengthCode);
static_assert(std::size(kDistanceRanges) == kDistanceCodes);

// The alphabet of the code lengths: 0 to 15 themselves, then the repeats. They are sent in kLengthOrder.
enum LengthCode { REPEAT_PREVIOUS = 16, REPEAT_ZERO = 17, REPEAT_ZERO_LONG = 18 };
struct RepeatRange {
    int first, extraBits;
};
constexpr RepeatRange kRepeats[] = {{3, 2}, {3, 3}, {11, 7}};  // from REPEAT_PREVIOUS on
constexpr uint8_t kLengthOrder[kLengthCodes] = {16, 17, 18, 0, 8, 7, 9, 6, 10, 5, 11, 4, 12, 3, 13, 2, 14, 1, 15};

// Huffman codes are sent from their highest bit on, all other values from their lowest.
constexpr uint32_t reversedBits(uint32_t code, int length) {
    uint32_t reversed = 0;
    for (; length > 0; --length, code >>= 1) reversed = reversed << 1 | (code & 1);
    return reversed;
}

// Bits are packed from the lowest bit of each byte on. Reading beyond the input gives zeros and sets overrun();
// writing beyond the output stores nothing there and sets overflow().
class BinStream {
public:
    void init(const void* in, void* out, size_t inLength, size_t outLength);

    void write_bits(uint32_t value, int count) {
        mBits |= static_cast<uint64_t>(value) << mBitCount;
        mBitCount += count;
        if (mBitCount >= 32) storeWord();
    }
    void flush();
    size_t usedSize() const { return mCapacity - mOutLeft; }
    bool overflow() const { return mOverflow; }

    uint32_t read(int count) {
        const uint32_t value = check(count);
        skip(count);
        return value;
    }
    uint32_t check(int count) {  // the next bits, which stay; at most 32
        if (mBitCount < count) loadData();
        return static_cast<uint32_t>(mBits & ((1ULL << count) - 1));
    }
    void skip(int count) {  // bits that check has shown
        if (count > mBitCount) {
            mOverrun = true;
            count = mBitCount;
        }
        mBits >>= count;
        mBitCount -= count;
    }
    void loadData();
    bool read_buffer(void* destination, size_t count);  // whole bytes, before any bit is read
    bool overrun() const { return mOverrun; }

private:
    void storeWord();
    void store(size_t bytes);

    const uint8_t* mIn = nullptr;
    size_t mInLeft = 0;
    uint8_t* mOut = nullptr;
    size_t mOutLeft = 0, mCapacity = 0;
    uint64_t mBits = 0;
    int mBitCount = 0;
    bool mOverflow = false, mOverrun = false;
};

// Writes blocks, each with Huffman codes made for its own symbols.
class Huffman {
public:
    void init();
    // A symbol is a literal byte with distance 0, or the length of a match less kMinMatch with its distance.
    void encode(BinStream& stream, const uint8_t* literals, const uint16_t* distances, int count, bool last);

private:
    static constexpr int kMaxNodes = 2 * kLiteralCodes - 1;
    struct Code {
        uint16_t bits;  // as they are sent, first bit lowest
        uint16_t length;
    };
    struct Tree {
        int symbols, maxLength;
        int used;  // the highest symbol with a code, plus 1
        std::array<uint16_t, kLiteralCodes> frequency;
        std::array<Code, kLiteralCodes> codes;
    };
    // Ordered by frequency, then by the depth of what hangs below; the number makes the order complete.
    struct Node {
        uint16_t frequency, depth, number;
        auto operator<=>(const Node&) const = default;
    };
    // A piece of the run-length coded code lengths.
    struct LengthSymbol {
        uint8_t code, extra;
    };

    void calcFreq(const uint8_t* literals, const uint16_t* distances, int count);
    void buildTree(Tree& tree);
    int fillHeap(Tree& tree);
    void calcCodeLen(Tree& tree, int leaves, int root);
    static void genCodes(Tree& tree);
    void buildBitLenTree();
    void addLengths(const Tree& tree);
    void addRun(int length, int count, bool repeated);
    void addSymbol(int code, int extra = 0);
    void writeAllTree(BinStream& stream);
    void writeTree(BinStream& stream) const;
    void compressBlock(BinStream& stream, const uint8_t* literals, const uint16_t* distances, int count) const;

    Tree mLiteralTree, mDistanceTree, mBitLenTree;
    std::array<Node, kLiteralCodes> mHeap;
    std::array<uint16_t, kMaxNodes> mParent;
    std::array<uint16_t, kLiteralCodes> mLeaves;  // in the order in which the heap gave them: rarest first
    std::array<LengthSymbol, kLiteralCodes + kDistanceCodes> mLengthSymbols;
    int mLengthSymbolCount;
};

// Finds repetitions in a window of twice the reach of a distance code: one candidate for each position, and a match is
// held back for one position in case the next one is longer.
class Deflate {
public:
    int init();  // 0, or -2 without memory
    int encode(const uint8_t* in, int inLength, uint8_t* out, int* outLength);

private:
    static constexpr int kHalf = 32768, kMask = kHalf - 1;
    static constexpr int kMinLookAhead = kMaxMatch + kMinMatch + 1;
    static constexpr int kMaxDistance = kHalf - kMinLookAhead;
    static constexpr int kSymbols = 8192;

    void fillWindows();
    void slide();
    void insert();
    void findMatch();
    int longestMatch(int candidate) const;
    void emitPreviousMatch();
    void emit(int literal, int distance);
    void writeBlock(bool last);
    void advance() { ++mPosition, --mLookAhead; }

    BinStream mStream;
    Huffman mHuffman;
    const uint8_t* mIn = nullptr;
    int mInLeft = 0;
    std::unique_ptr<uint8_t[]> mWindow;
    std::unique_ptr<uint16_t[]> mPrev;    // for each position the one before it with the same hash; 0: none
    std::array<uint16_t, kHalf> mHead{};  // for each hash its latest position; 0: none
    std::array<uint8_t, kSymbols> mLiterals;
    std::array<uint16_t, kSymbols> mDistances;
    int mCount = 0;
    int mPosition = 0, mLookAhead = 0;
    int mMatchLength = kMinMatch - 1, mMatchStart = 0;
    int mPreviousLength = kMinMatch - 1, mPreviousStart = 0;
    bool mPending = false;  // the byte before the position is not emitted yet
};

// Reads any stream, however damaged, without touching memory outside the two areas.
class Inflate {
public:
    int decode(const uint8_t* in, int inLength, uint8_t* out, int* outLength);

private:
    enum Operation : uint8_t { LITERAL = 0, BASE = 16, END = 32, INVALID = 64 };  // 1 to 15: bits of a linked table
    enum Kind { LENGTHS, LITERALS, DISTANCES };
    struct Entry {
        uint8_t operation;  // BASE + n: value, and n extra bits
        uint8_t bits;       // length of the whole code
        uint16_t value;
    };
    // The codes of one length: how many, the first of them, and where their symbols begin in mSorted.
    struct CodeGroup {
        uint16_t count, first, place;
    };
    static constexpr int kLiteralBits = 9, kDistanceBits = 6, kLengthBits = 7;
    static constexpr int kMaxLengths = 320;

    int decodeDynamicTree();
    bool readLengths(int count);
    int decodeBlock(const Entry* lengthTable, const Entry* distanceTable);
    bool sortCodes(const uint8_t* lengths, int count, Kind kind);
    bool genTable(std::span<Entry> table, const uint8_t* lengths, int bits, int count, Kind kind);
    static Entry entryOf(int symbol, int length, Kind kind);
    Entry next(const Entry* table, int bits);
    void copy(size_t length, size_t distance);

    BinStream mStream;
    std::array<uint8_t, kMaxLengths> mLengths;
    std::array<uint16_t, kMaxLengths> mSorted;
    std::array<CodeGroup, kMaxCodeLength + 1> mCodes;
    std::array<Entry, 852> mLiteralTable;  // the most that complete codes of these sizes can need
    std::array<Entry, 592> mDistanceTable;
    std::array<Entry, 1 << kLengthBits> mLengthTable;
    uint8_t* mOut = nullptr;
    size_t mProduced = 0, mOutLeft = 0;
};

// Priorities and head of this compressor's own log lines.
constexpr int kDebug = 3, kError = 6;
#define BINC_LOG(priority, format, ...) \
    VYN_LOG_PLATFORM(priority, "BINC", "[%s][%d]: " format, __func__, __LINE__ __VA_OPT__(, ) __VA_ARGS__)

}  // namespace binc
