/*
 * Packs 16-bit samples into a lossless JPEG in two passes. The first predicts each sample from a
 * neighbour, keeps the differences and counts their bit lengths; Codes then builds a Huffman code
 * from the counts, writeHead stores its table, and the second pass sends the differences through
 * BitWriter. The counts must be complete before the codes are made, and the header must stand in
 * the output before the first bits.
 */
#include "dng/LosslessJpeg.h"

#include <algorithm>
#include <array>
#include <bit>
#include <queue>
#include <utility>

namespace dng {
namespace {

// A difference is told by the number of its bits, which has a code, and the bits. The largest one has no bits.
constexpr int kLengths = 17;
using Counts = std::array<uint32_t, kLengths>;

int lengthOf(int16_t difference) {
    // Widened to int first, so that -32768 can be negated; it gives 16 bits, while -5 gives 3.
    const int value = difference;
    return std::bit_width(static_cast<unsigned>(value < 0 ? -value : value));
}

struct Code {
    uint32_t bits = 0;
    int size = 0;
};

// Short codes for frequent lengths.
class Codes {
public:
    // Halving flattens the counts until the longest code fits. It rounds up, so a length in use
    // never drops to zero and loses its code.
    explicit Codes(Counts counts) {
        while (!measure(counts))
            for (uint32_t& count : counts) count = (count + 1) / 2;
        for (int length = 0; length < kLengths; ++length)
            if (mCodes[length].size > 0) mOrder.push_back(length);
        std::stable_sort(mOrder.begin(), mOrder.end(),
                         [this](int a, int b) { return mCodes[a].size < mCodes[b].size; });
        // Codes count upwards and gain zeros on the right as they grow. Sizes 1, 2 and 3 give 0,
        // 10 and 110, and 111 stays free.
        uint32_t next = 0;
        int size = 0;
        for (const int length : mOrder) {
            next <<= mCodes[length].size - size;
            size = mCodes[length].size;
            mCodes[length].bits = next++;
        }
    }
    const Code& operator[](int length) const { return mCodes[length]; }
    const std::vector<int>& order() const { return mOrder; }

private:
    static constexpr int kLongest = 16;

    // False: some codes would be too long. One more leaf takes the code of ones only, which a JPEG may not use.
    bool measure(const Counts& counts) {
        using Leaves = std::vector<int>;
        using Node = std::pair<uint64_t, Leaves>;
        // The lightest node is on top; equal weights are settled by the leaves, so the same counts
        // give the same codes.
        std::priority_queue<Node, std::vector<Node>, std::greater<>> nodes;
        std::array<int, kLengths + 1> sizes{};
        nodes.push({0, {kLengths}});
        for (int length = 0; length < kLengths; ++length)
            if (counts[length] > 0) nodes.push({counts[length], {length}});
        while (nodes.size() > 1) {
            Node joined = nodes.top();
            nodes.pop();
            joined.first += nodes.top().first;
            joined.second.insert(joined.second.end(), nodes.top().second.begin(), nodes.top().second.end());
            nodes.pop();
            // Joining puts the leaves of both nodes one bit deeper.
            for (const int leaf : joined.second) ++sizes[leaf];
            nodes.push(std::move(joined));
        }
        // The leaf without use takes one of the longest codes, the last one.
        std::swap(*std::max_element(sizes.begin(), sizes.end()), sizes[kLengths]);
        for (int length = 0; length < kLengths; ++length) mCodes[length].size = sizes[length];
        // After the swap the spare leaf holds the greatest size, so checking it checks the others.
        return sizes[kLengths] <= kLongest;
    }

    std::array<Code, kLengths> mCodes;
    std::vector<int> mOrder;
};

class BitWriter {
public:
    explicit BitWriter(std::vector<uint8_t>& out) : mOut(out) {}
    void write(uint32_t bits, int size) {  // at most 32
        // bits must have nothing set above size, or it would spoil the bits before it. Fewer than
        // 8 are left from the last call, so 32 more fit easily.
        mBits = mBits << size | bits;
        mSize += size;
        while (mSize >= 8) put(static_cast<uint8_t>(mBits >> (mSize -= 8)));
    }
    void finish() {
        // Fills the last byte with ones: after 3 bits come 5 more. Needed before the end marker,
        // which goes straight to the output.
        if (mSize > 0) write((1u << (8 - mSize)) - 1, 8 - mSize);
    }

private:
    void put(uint8_t byte) {
        mOut.push_back(byte);
        if (byte == 0xFF) mOut.push_back(0);  // or it would begin a marker
    }

    std::vector<uint8_t>& mOut;
    uint64_t mBits = 0;
    int mSize = 0;
};

void put16(std::vector<uint8_t>& out, int value) {
    out.push_back(static_cast<uint8_t>(value >> 8));
    out.push_back(static_cast<uint8_t>(value));
}

void writeHead(std::vector<uint8_t>& out, const Samples& samples, const Codes& codes) {
    constexpr int kStart = 0xFFD8, kFrame = 0xFFC3, kCodes = 0xFFC4, kScan = 0xFFDA;
    constexpr uint8_t kPrecision = 16, kFromTheLeft = 1;
    const auto components = static_cast<uint8_t>(samples.components);
    put16(out, kStart);

    put16(out, kFrame);
    put16(out, 8 + 3 * components);
    out.push_back(kPrecision);
    put16(out, samples.height);
    put16(out, samples.width);
    out.push_back(components);
    for (uint8_t i = 0; i < components; ++i) out.insert(out.end(), {i, 0x11, 0});

    put16(out, kCodes);
    // The length covers its own 2 bytes, the table number, 16 counts and the lengths.
    put16(out, static_cast<int>(19 + codes.order().size()));
    out.push_back(0);
    for (int size = 1; size <= 16; ++size)
        out.push_back(static_cast<uint8_t>(std::count_if(codes.order().begin(), codes.order().end(),
                                                         [&](int length) { return codes[length].size == size; })));
    // A decoder rebuilds the codes from the counts and this order, so it must be the order in
    // which Codes handed them out.
    out.insert(out.end(), codes.order().begin(), codes.order().end());

    put16(out, kScan);
    put16(out, 6 + 2 * components);
    out.push_back(components);
    for (uint8_t i = 0; i < components; ++i) out.insert(out.end(), {i, 0});
    out.insert(out.end(), {kFromTheLeft, 0, 0});
}

}  // namespace

std::vector<uint8_t> encodeLossless(const Samples& samples) {
    constexpr int kEnd = 0xFFD9, kMiddle = 1 << 15;
    const int rowSamples = samples.width * samples.components;
    std::vector<int16_t> differences;
    differences.reserve(size_t(rowSamples) * samples.height);
    Counts counts{};
    for (int y = 0; y < samples.height; ++y) {
        const uint16_t* const row = samples.first + y * samples.stride;
        for (int x = 0; x < rowSamples; ++x) {
            const bool isFirst = x < samples.components;
            // Must match kFromTheLeft in the header: the same component to the left, at a row's
            // start the one above, and at the very first the middle.
            const int expected = !isFirst ? row[x - samples.components] : y > 0 ? (row - samples.stride)[x] : kMiddle;
            // Wraps at 16 bits, and so does the decoder's sum: 60000 after 100 gives -5636, and
            // 100 - 5636 wraps back to 60000.
            differences.push_back(static_cast<int16_t>(row[x] - expected));
            ++counts[lengthOf(differences.back())];
        }
    }

    const Codes codes(counts);
    std::vector<uint8_t> out;
    out.reserve(differences.size() * 2);
    writeHead(out, samples, codes);
    BitWriter bits(out);
    for (const int16_t difference : differences) {
        // Length 16 stands for one difference only, so 16 % 16 leaves it without extra bits.
        const int length = lengthOf(difference), extra = length % (kLengths - 1);
        const Code& code = codes[length];
        // Taking one off a negative clears its leading bit, which tells the sign: 5 is sent as
        // 101, -5 as 010.
        const uint32_t value = static_cast<uint32_t>(difference < 0 ? difference - 1 : difference);
        bits.write(code.bits << extra | (value & ((1u << extra) - 1)), code.size + extra);
    }
    bits.finish();
    put16(out, kEnd);
    return out;
}

}  // namespace dng
