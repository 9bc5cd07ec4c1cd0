/*
 * Compresses a buffer into a four-byte length and Huffman-coded blocks. Deflate copies the input
 * piece by piece into a sliding window, finds repetitions through a hash of three bytes, and
 * collects literals and matches in two parallel arrays. When these fill up, and once more at the
 * end, Huffman counts the symbols, builds codes for them and writes the block to Deflate's bit
 * stream. Window and hash links outlive a block, so matches may reach into earlier ones. encode
 * does not reset them, hence compress makes a new Deflate for each call.
 */
#include <pictral/Binc.h>

#include "encode/BincStream.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <functional>
#include <new>

namespace binc {
namespace {

// Each range overwrites the table from its first length to the end, so the last range that starts
// at or below a length wins: 20 gets place 12, the range from 19, and 258 gets place 28.
constexpr auto kLengthIndex = [] {  // for each length less kMinMatch its place in kLengthRanges
    std::array<uint8_t, kMaxMatch - kMinMatch + 1> index{};
    for (size_t i = 0; i < std::size(kLengthRanges); ++i)
        for (size_t at = kLengthRanges[i].first - kMinMatch; at < index.size(); ++at) index[at] = i;
    return index;
}();

// Each power of two is split between two codes by the bit below the highest. Distance 100 gives
// value 99, highest bit 6, next bit 1, so code 13, whose range starts at 97. Values 0 and 1 have
// no such bit.
int distanceCode(int distance) {
    const unsigned value = distance - 1;
    if (value < 2) return value;
    const int top = std::bit_width(value) - 1;
    return 2 * top + (value >> (top - 1) & 1);
}

void writeCode(BinStream& stream, const auto& code) { stream.write_bits(code.bits, code.length); }

void writeExtra(BinStream& stream, const CodeRange& range, int value) {
    stream.write_bits(value - range.first, range.extraBits);
}

}  // namespace

void Huffman::init() {
    mLiteralTree.symbols = kLiteralCodes;
    mDistanceTree.symbols = kDistanceCodes;
    mBitLenTree.symbols = kLengthCodes;
    mLiteralTree.maxLength = mDistanceTree.maxLength = kMaxCodeLength;
    // The lengths of these codes are sent in 3 bits, which hold no more than 7.
    mBitLenTree.maxLength = 7;
}

// The order matters: both symbol trees must have their code lengths before buildBitLenTree can
// pack them, and calcFreq must see the same arrays as compressBlock, or a symbol could lack a
// code.
void Huffman::encode(BinStream& stream, const uint8_t* literals, const uint16_t* distances, int count, bool last) {
    calcFreq(literals, distances, count);
    buildTree(mLiteralTree);
    buildTree(mDistanceTree);
    buildBitLenTree();
    stream.write_bits(last, 1);
    writeAllTree(stream);
    compressBlock(stream, literals, distances, count);
}

void Huffman::calcFreq(const uint8_t* literals, const uint16_t* distances, int count) {
    mLiteralTree.frequency.fill(0);
    mDistanceTree.frequency.fill(0);
    // compressBlock ends every block with this symbol, so it needs a code even when count is 0. It
    // also keeps used at 257 or more, as writeAllTree requires.
    mLiteralTree.frequency[kEndOfBlock] = 1;
    for (int i = 0; i < count; ++i) {
        if (distances[i] == 0) {
            ++mLiteralTree.frequency[literals[i]];
        } else {
            ++mLiteralTree.frequency[kFirstLengthCode + kLengthIndex[literals[i]]];
            ++mDistanceTree.frequency[distanceCode(distances[i])];
        }
    }
}

// Combines the two rarest nodes until one is left. Nodes from tree.symbols on are such pairs.
void Huffman::buildTree(Tree& tree) {
    int size = fillHeap(tree);
    const auto heap = mHeap.begin();
    const auto rarest = std::greater<>();
    int leaves = 0, pair = tree.symbols;
    const auto take = [&] {
        std::pop_heap(heap, heap + size--, rarest);
        const Node node = mHeap[size];
        mParent[node.number] = pair;
        if (node.number < tree.symbols) mLeaves[leaves++] = node.number;
        return node;
    };
    // A pair gets a higher number than the nodes below it, which lets calcCodeLen compute the
    // depths in one pass down from the root.
    for (; size > 1; ++pair) {
        const Node a = take(), b = take();
        mHeap[size++] = {static_cast<uint16_t>(a.frequency + b.frequency),
                         static_cast<uint16_t>(std::max(a.depth, b.depth) + 1), static_cast<uint16_t>(pair)};
        std::push_heap(heap, heap + size, rarest);
    }
    calcCodeLen(tree, leaves, pair - 1);
    genCodes(tree);
}

// A code set needs two symbols at least: missing ones join with frequency 1.
int Huffman::fillHeap(Tree& tree) {
    int size = 0;
    tree.used = 0;
    const auto add = [&](int symbol) {
        mHeap[size++] = {tree.frequency[symbol], 0, static_cast<uint16_t>(symbol)};
        tree.used = std::max(tree.used, symbol + 1);
    };
    for (int symbol = 0; symbol < tree.symbols; ++symbol)
        if (tree.frequency[symbol]) add(symbol);
    while (size < 2) {
        // Picks a symbol that is not in the heap yet: with symbol 1 alone, used is 2 and 2 joins;
        // with symbol 5 alone, used is 6 and 0 joins.
        const int symbol = tree.used <= 2 ? tree.used : 0;
        tree.frequency[symbol] = 1;
        add(symbol);
    }
    std::make_heap(mHeap.begin(), mHeap.begin() + size, std::greater<>());
    return size;
}

// Takes the depths from the parents, cuts them to maxLength, repairs the counts and only then
// hands out lengths. If just two leaves lie at depth 8 under a limit of 7, they claim two units
// instead of one, so excess is 1 and one split settles it.
void Huffman::calcCodeLen(Tree& tree, int leaves, int root) {
    std::array<uint16_t, kMaxNodes> depth;
    depth[root] = 0;
    for (int node = root - 1; node >= tree.symbols; --node) depth[node] = depth[mParent[node]] + 1;

    // Cutting long codes claims more of the code space than there is, counted in codes of the greatest length. Making
    // two codes out of a shorter one, for itself and for one of the greatest length, gives one unit back.
    int count[kMaxCodeLength + 1] = {};
    int excess = -(1 << tree.maxLength);
    for (int i = 0; i < leaves; ++i) {
        const int length = std::min(depth[mParent[mLeaves[i]]] + 1, tree.maxLength);
        ++count[length];
        excess += 1 << (tree.maxLength - length);
    }
    for (; excess > 0; --excess) {
        int length = tree.maxLength - 1;
        while (count[length] == 0) --length;
        --count[length];
        count[length + 1] += 2;
        --count[tree.maxLength];
    }

    for (Code& code : tree.codes) code = {};
    // mLeaves starts with the rarest symbols, so these get the longest codes. Symbols without a
    // leaf keep the length 0 set above.
    int leaf = 0;
    for (int length = tree.maxLength; length > 0; --length)
        for (int i = 0; i < count[length]; ++i) tree.codes[mLeaves[leaf++]].length = length;
}

// Numbers the codes by length and then by symbol, so that the reader can rebuild them from the
// lengths alone. Lengths 2, 1, 3, 3 give 10, 0, 110, 111, each stored in reverse.
void Huffman::genCodes(Tree& tree) {
    int count[kMaxCodeLength + 1] = {}, next[kMaxCodeLength + 1] = {};
    for (int symbol = 0; symbol < tree.used; ++symbol) ++count[tree.codes[symbol].length];
    count[0] = 0;
    for (int length = 1; length <= kMaxCodeLength; ++length) next[length] = (next[length - 1] + count[length - 1]) << 1;
    for (int symbol = 0; symbol < tree.used; ++symbol) {
        Code& code = tree.codes[symbol];
        if (code.length) code.bits = reversedBits(next[code.length]++, code.length);
    }
}

void Huffman::buildBitLenTree() {
    mBitLenTree.frequency.fill(0);
    mLengthSymbolCount = 0;
    addLengths(mLiteralTree);
    addLengths(mDistanceTree);
    buildTree(mBitLenTree);
}

void Huffman::addLengths(const Tree& tree) {
    int previous = -1;
    for (int at = 0; at < tree.used;) {
        const int length = tree.codes[at].length;
        const bool repeated = length == previous;
        // The longest run that addRun can express at once: 11 + 127 zeros, 3 + 3 repeats of the
        // previous length, or a new length sent once and then repeated 6 times.
        const int most = length == 0 ? 138 : repeated ? 6 : 7;
        int run = 1;
        while (run < most && at + run < tree.used && tree.codes[at + run].length == length) ++run;
        addRun(length, run, repeated);
        previous = length;
        at += run;
    }
}

// Runs too short for a repeat code go out one by one. A new run of five 8s becomes an 8 and
// REPEAT_PREVIOUS with extra 4 - 3 = 1; 50 zeros become REPEAT_ZERO_LONG with extra 50 - 11 = 39.
void Huffman::addRun(int length, int count, bool repeated) {
    if (count < (length == 0 || repeated ? 3 : 4)) {
        while (count-- > 0) addSymbol(length);
    } else if (length == 0) {
        const int code = count < kRepeats[2].first ? REPEAT_ZERO : REPEAT_ZERO_LONG;
        addSymbol(code, count - kRepeats[code - REPEAT_PREVIOUS].first);
    } else {
        if (!repeated) {
            addSymbol(length);
            --count;
        }
        addSymbol(REPEAT_PREVIOUS, count - kRepeats[0].first);
    }
}

void Huffman::addSymbol(int code, int extra) {
    mLengthSymbols[mLengthSymbolCount++] = {static_cast<uint8_t>(code), static_cast<uint8_t>(extra)};
    ++mBitLenTree.frequency[code];
}

void Huffman::writeAllTree(BinStream& stream) {
    // Zero lengths at the end of kLengthOrder are not sent, but the count travels less 4, so at
    // least four must go.
    int sent = kLengthCodes;
    while (sent > 4 && mBitLenTree.codes[kLengthOrder[sent - 1]].length == 0) --sent;
    stream.write_bits(mLiteralTree.used - kFirstLengthCode, 5);
    stream.write_bits(mDistanceTree.used - 1, 5);
    stream.write_bits(sent - 4, 4);
    for (int i = 0; i < sent; ++i) stream.write_bits(mBitLenTree.codes[kLengthOrder[i]].length, 3);
    writeTree(stream);
}

void Huffman::writeTree(BinStream& stream) const {
    for (int i = 0; i < mLengthSymbolCount; ++i) {
        const auto [code, extra] = mLengthSymbols[i];
        writeCode(stream, mBitLenTree.codes[code]);
        if (code >= REPEAT_PREVIOUS) stream.write_bits(extra, kRepeats[code - REPEAT_PREVIOUS].extraBits);
    }
}

void Huffman::compressBlock(BinStream& stream, const uint8_t* literals, const uint16_t* distances, int count) const {
    for (int i = 0; i < count; ++i) {
        if (distances[i] == 0) {
            writeCode(stream, mLiteralTree.codes[literals[i]]);
            continue;
        }
        const int length = kLengthIndex[literals[i]], distance = distanceCode(distances[i]);
        writeCode(stream, mLiteralTree.codes[kFirstLengthCode + length]);
        writeExtra(stream, kLengthRanges[length], literals[i] + kMinMatch);
        writeCode(stream, mDistanceTree.codes[distance]);
        writeExtra(stream, kDistanceRanges[distance], distances[i]);
    }
    writeCode(stream, mLiteralTree.codes[kEndOfBlock]);
}

int Deflate::init() {
    BINC_LOG(kDebug, "S");
    mWindow.reset(new (std::nothrow) uint8_t[2 * kHalf]());
    if (!mWindow) {
        BINC_LOG(kError, "malloc m_WinBuf is failed!!!");
        return -2;
    }
    mPrev.reset(new (std::nothrow) uint16_t[kHalf]());
    if (!mPrev) {
        BINC_LOG(kError, "malloc m_Prev is failed!!!");
        return -2;
    }
    mHuffman.init();
    BINC_LOG(kDebug, "E");
    return 0;
}

// If the next position finds nothing longer, the held match goes out; otherwise its first byte
// becomes a literal and the new match is held. *outLength is the room including the header on
// entry and the size used on success; a failure leaves it unchanged.
int Deflate::encode(const uint8_t* in, int inLength, uint8_t* out, int* outLength) {
    BINC_LOG(kDebug, "S");
    const uint32_t length = inLength;
    memcpy(out, &length, kHeaderSize);
    mStream.init(nullptr, out + kHeaderSize, 0, *outLength - kHeaderSize);
    BINC_LOG(kDebug, "stream init, inputBufLen: %d, outputBufLen: %d", inLength, *outLength);
    mIn = in;
    mInLeft = inLength;

    fillWindows();
    while (mLookAhead > 0 && !mStream.overflow()) {
        findMatch();
        if (mPreviousLength >= kMinMatch && mMatchLength <= mPreviousLength) {
            emitPreviousMatch();
        } else {
            if (mPending) emit(mWindow[mPosition - 1], 0);
            mPending = true;
            advance();
        }
        if (mLookAhead < kMinLookAhead && mInLeft > 0) fillWindows();
    }
    if (mPending) emit(mWindow[mPosition - 1], 0);
    // Written even when no symbols are left, because the reader stops only after a block with the
    // last flag.
    writeBlock(true);
    mStream.flush();
    if (mStream.overflow()) return -1;

    *outLength = kHeaderSize + static_cast<int>(mStream.usedSize());
    BINC_LOG(kDebug, "outputBufLen: %d", *outLength);
    BINC_LOG(kDebug, "E");
    return 0;
}

void Deflate::fillWindows() {
    BINC_LOG(kDebug, "S");
    // Below this position, 65274, more than kMinLookAhead bytes still fit between it and the end
    // of the window, so nothing has to move yet.
    if (mPosition >= kHalf + kMaxDistance) slide();
    const int end = mPosition + mLookAhead;
    const int bytes = std::min(2 * kHalf - end, mInLeft);
    memcpy(mWindow.get() + end, mIn, bytes);
    mIn += bytes;
    mInLeft -= bytes;
    mLookAhead += bytes;
    BINC_LOG(kDebug, "E");
}

// Position and match start move by the same kHalf, so the distance of a held match stays right.
// mPrev keeps its indexes because they are positions modulo kHalf. Positions that drop out of the
// window become 0, which means none.
void Deflate::slide() {
    memcpy(mWindow.get(), mWindow.get() + kHalf, kHalf);
    mPosition -= kHalf;
    mMatchStart -= kHalf;
    const auto moved = [](uint16_t position) -> uint16_t { return position > kHalf ? position - kHalf : 0; };
    std::transform(mHead.begin(), mHead.end(), mHead.begin(), moved);
    std::transform(mPrev.get(), mPrev.get() + kHalf, mPrev.get(), moved);
}

// The hash covers the three bytes from the position on.
void Deflate::insert() {
    const uint8_t* at = mWindow.get() + mPosition;
    uint16_t& head = mHead[(at[0] << 10 ^ at[1] << 5 ^ at[2]) & kMask];
    mPrev[mPosition & kMask] = head;
    head = mPosition;
}

// Length kMinMatch - 1 stands for no match. The position enters the hash even when no search
// follows, so that later ones can find it. After a match of 16 or more the search is skipped, and
// encode then emits that match.
void Deflate::findMatch() {
    mPreviousLength = mMatchLength;
    mPreviousStart = mMatchStart;
    mMatchLength = kMinMatch - 1;
    if (mLookAhead < kMinMatch) return;
    insert();
    const int candidate = mPrev[mPosition & kMask];
    if (candidate == 0 || mPreviousLength >= 16 || mPosition - candidate > kMaxDistance) return;
    const int length = longestMatch(candidate);
    // Three literals take less room than a short match from far away.
    if (length < kMinMatch || (length == kMinMatch && mPosition - candidate > 4096)) return;
    mMatchLength = length;
    mMatchStart = candidate;
}

// Both areas may overlap: in a run of equal bytes the candidate lies one byte back, and the match
// still grows to 258 or to the end of the look-ahead.
int Deflate::longestMatch(int candidate) const {
    const uint8_t* at = mWindow.get() + mPosition;
    const uint8_t* end = at + std::min(mLookAhead, kMaxMatch);
    return static_cast<int>(std::mismatch(at, end, mWindow.get() + candidate).first - at);
}

// The match began one byte before the position.
void Deflate::emitPreviousMatch() {
    emit(mPreviousLength - kMinMatch, mPosition - 1 - mPreviousStart);
    // findMatch has already entered the first two positions of the match. With length 5 at
    // position 100 it covers 99 to 103, so 101 to 103 are entered here and coding goes on at 104.
    for (int i = mPreviousLength - 2; i > 0; --i) {
        advance();
        if (mLookAhead >= kMinMatch) insert();
    }
    advance();
    mPending = false;
    mMatchLength = kMinMatch - 1;
}

void Deflate::emit(int literal, int distance) {
    mLiterals[mCount] = literal;
    mDistances[mCount] = distance;
    if (++mCount == kSymbols - 1) writeBlock(false);
}

void Deflate::writeBlock(bool last) {
    mHuffman.encode(mStream, mLiterals.data(), mDistances.data(), mCount, last);
    mCount = 0;
}

}  // namespace binc

// Returns -1 for bad arguments or too little room in the output, and -2 when memory runs out.
int compress(const unsigned char* in, int inLength, unsigned char* out, int* outLength) {
    if (!in || inLength < 1 || !out || !outLength || *outLength < binc::kHeaderSize) return -1;
    BINC_LOG(binc::kDebug, "bin compress version: %s", "BC20200409_CPU");
    const std::unique_ptr<binc::Deflate> deflate(new (std::nothrow) binc::Deflate);
    if (!deflate || deflate->init() != 0) return -2;
    return deflate->encode(in, inLength, out, outLength);
}
