/*
 * Checks compress() and decompress() with round trips, a fixed stream, refused arguments, forged
 * and damaged streams, and the Huffman coder by itself. A stream starts with four bytes for the
 * length of the data and the coded bits follow, so tests that write bits themselves begin at
 * offset 4. packed() and unpack() wrap the two calls, whose length argument carries the room in
 * and the used length out. A result of 0 is success, and negative numbers tell failures apart.
 */
#include <pictral/Binc.h>

#include "encode/BincStream.h"

// The fuzzer's own checks, on the inputs that it found.
#define LLVMFuzzerTestOneInput fuzzBinc
#include "fuzz/BincFuzzer.cc"
#undef LLVMFuzzerTestOneInput
#include "fuzz/Replay.h"

#include <gtest/gtest.h>

#include <iterator>
#include <map>
#include <random>
#include <string>

namespace {

Bytes bytesOf(const std::string& text) { return Bytes(text.begin(), text.end()); }

// The fixed seed gives the same bytes on each run, so the size limits below can't fail by chance.
Bytes randomBytes(size_t size, unsigned values = 256) {
    std::mt19937 random(7);
    Bytes bytes(size);
    for (auto& byte : bytes) byte = random() % values;
    return bytes;
}

// Numbers in text, as statistics blocks hold them.
Bytes statistics(int entries) {
    std::string text;
    for (int i = 0; i < entries; ++i)
        text += (i ? " " : "") + std::to_string(i) + ":" + std::to_string(int64_t(i) * i % 97);
    return bytesOf(text);
}

Bytes packed(const Bytes& data) {
    Bytes stream(data.size() * 2 + 400);
    int length = static_cast<int>(stream.size());
    EXPECT_EQ(0, compress(data.data(), static_cast<int>(data.size()), stream.data(), &length));
    return Bytes(stream.begin(), stream.begin() + length);
}

struct Unpacked {
    int result;
    Bytes bytes;
};
// On success the bytes are trimmed to the length that decompress() reports. On failure they keep
// the full room, so look at result first.
Unpacked unpack(const Bytes& stream, size_t room) {
    Bytes out(room);
    int length = static_cast<int>(room);
    const int result = decompress(stream.data(), static_cast<int>(stream.size()), out.data(), &length);
    if (result == 0) out.resize(length);
    return {result, out};
}

TEST(Binc, GivesBackWhatWasCompressed) {
    Bytes mixed = statistics(20000);  // longer than the window, with repetitions from beyond its reach
    const Bytes noise = randomBytes(40000);
    mixed.insert(mixed.end(), noise.begin(), noise.end());
    mixed.insert(mixed.end(), mixed.begin(), mixed.begin() + 90000);
    // The limits catch a coder that still round-trips but packs badly: 21000 bytes for 70000
    // symbols of three kinds is 2.4 bits each, where codes of 1, 2 and 2 bits need about 1.7.
    const std::pair<Bytes, size_t> cases[] = {
        // data, most bytes that its stream may have
        {bytesOf("A"), 20},
        {Bytes(300, 'a'), 24},
        {Bytes(200000, 0), 300},
        {randomBytes(100000), 100600},
        {randomBytes(70000, 3), 21000},
        {statistics(5000), 25000},
        {mixed, mixed.size()},
    };
    for (const auto& [data, most] : cases) {
        SCOPED_TRACE(data.size());
        const Bytes stream = packed(data);
        EXPECT_LE(stream.size(), most);
        const Unpacked back = unpack(stream, data.size());
        EXPECT_EQ(0, back.result);
        EXPECT_TRUE(back.bytes == data);
    }
}

TEST(Binc, ReadsStreamsOfOtherEncoders) {
    const Bytes stream = {
        0xde, 0x00, 0x00, 0x00, 0x83, 0x63, 0x72, 0x03, 0x40, 0x10, 0xc2, 0xb0, 0x56, 0x52, 0xc2, 0x72, 0x0f, 0xee,
        0xbf, 0xb0, 0xe5, 0x83, 0xa2, 0xc8, 0x16, 0xf9, 0xf8, 0x64, 0x98, 0x9c, 0x54, 0xb0, 0x4a, 0xac, 0x55, 0x78,
        0xa9, 0x89, 0xd6, 0x90, 0xab, 0x47, 0xa7, 0x96, 0x67, 0xb2, 0x8f, 0x90, 0x19, 0x9e, 0xb2, 0x33, 0x46, 0x16,
        0x8c, 0xcb, 0x92, 0x3b, 0x45, 0x1c, 0xd1, 0xf4, 0xe5, 0x61, 0x4b, 0xf6, 0x88, 0xc3, 0x97, 0xf9, 0xe4, 0x1f,
        0xe6, 0x72, 0xa3, 0x42, 0xee, 0x6c, 0xcb, 0x83, 0x4c, 0x79, 0xb2, 0xf7, 0xbd, 0xc8, 0xeb, 0x9b, 0xbd, 0x66,
        0xa8, 0xe3, 0x1f, 0x4f, 0xbe, 0x74, 0x29, 0x3e, 0x7c, 0x14, 0xc6, 0x7b, 0x0a, 0xa7, 0x6e, 0x68, 0xe0, 0xae,
        0x48, 0xde, 0x2a, 0x8a, 0x36, 0xc5, 0xad, 0x3d, 0x72, 0xb0, 0xcb, 0xa7, 0xb6, 0xe2, 0xdc, 0xfe, 0x01};
    // The room is exactly the length of the text. As the stream is fixed, a mistake shared by
    // compress() and decompress() can't hide here.
    EXPECT_EQ(statistics(40), unpack(stream, 222).bytes);
}

TEST(Binc, RefusesMissingArgumentsAndSmallRooms) {
    const Bytes data = statistics(100), stream = packed(data);
    const int size = static_cast<int>(data.size());
    Bytes out(stream.size());
    int room = static_cast<int>(out.size());
    EXPECT_EQ(-1, compress(nullptr, size, out.data(), &room));
    EXPECT_EQ(-1, compress(data.data(), 0, out.data(), &room));
    EXPECT_EQ(-1, compress(data.data(), size, nullptr, &room));
    EXPECT_EQ(-1, compress(data.data(), size, out.data(), nullptr));
    EXPECT_EQ(-1, decompress(nullptr, 10, out.data(), &room));
    EXPECT_EQ(-1, decompress(stream.data(), 3, out.data(), &room));
    EXPECT_EQ(-1, decompress(stream.data(), 10, out.data(), nullptr));
    EXPECT_EQ(-1, unpack(stream, 0).result);

    // Goes down byte by byte until ten are missing, then in steps of 20. The buffer has just the
    // promised size, so that a sanitiser can see a write past its end.
    for (size_t missing = 0; missing <= stream.size(); missing += missing < 10 ? 1 : 20) {
        const size_t small = stream.size() - missing;
        Bytes exact(small);
        room = static_cast<int>(small);
        EXPECT_EQ(missing == 0 ? 0 : -1, compress(data.data(), size, exact.data(), &room)) << missing;
    }
}

TEST(Binc, TellsTheLengthAndCutsOnlyRepetitions) {
    Bytes stream = packed(bytesOf("abcdefg"));
    // Seven literals don't fit in six bytes, which is an error. A repetition that passes the end
    // is cut there and counts as success: 300 times a into 299 bytes.
    EXPECT_EQ(-3, unpack(stream, 6).result);
    const Unpacked cut = unpack(packed(Bytes(300, 'a')), 299);
    EXPECT_EQ(0, cut.result);
    EXPECT_EQ(Bytes(299, 'a'), cut.bytes);

    // Everything behind the length is overwritten, so the 7 can come just from the first four
    // bytes. It is reported even though the call fails.
    std::fill(stream.begin() + 4, stream.end(), 0xff);
    int length = 0;
    EXPECT_EQ(-1, decompress(stream.data(), static_cast<int>(stream.size()), nullptr, &length));
    EXPECT_EQ(7, length);
}

// Writes streams of one block that no encoder would make. Code lengths are sent in four bits each.
class Forged {
public:
    using Lengths = std::map<int, int>;

    // The first four bytes stay zero. The decoder reports how many bytes it wrote and not this
    // number, so the forged streams can still be read.
    Forged() : mStream(1000) {
        mBits.init(nullptr, mStream.data() + 4, 0, mStream.size() - 4);
        mBits.write_bits(1, 1);
    }
    Forged(const Lengths& literals, const Lengths& distances) : Forged() {
        // Lengths 0 to 15 get codes of four bits, 16 codes that fill the tree exactly, and the
        // repeat codes from 16 on get none. The code of a length is then the length itself.
        sizes(binc::kLiteralCodes, binc::kDistanceCodes, [](int code) { return code < 16 ? 4 : 0; });
        for (int i = 0; i < binc::kLiteralCodes; ++i) length(literals, i);
        for (int i = 0; i < binc::kDistanceCodes; ++i) length(distances, i);
    }
    // The counts are sent less their minimum: 257, 1 and 4. lengthOf is a plain function pointer,
    // so a lambda given here can't capture, and its values must fit three bits.
    void sizes(int literals, int distances, int (*lengthOf)(int)) {
        mBits.write_bits(literals - 257, 5);
        mBits.write_bits(distances - 1, 5);
        mBits.write_bits(binc::kLengthCodes - 4, 4);
        for (const int code : binc::kLengthOrder) mBits.write_bits(lengthOf(code), 3);
    }
    Forged& bits(const char* text) {
        for (; *text; ++text)
            if (*text != ' ') mBits.write_bits(*text == '1', 1);
        return *this;
    }
    Unpacked read() {
        // Flushing comes first: bits still held back would be missing from usedSize(), and the
        // stream would lose its end.
        mBits.flush();
        mStream.resize(4 + mBits.usedSize());
        return unpack(mStream, 100);
    }

private:
    void length(const Lengths& lengths, int symbol) {
        const auto found = lengths.find(symbol);
        // Codes go out with their highest bit first, so 2, which is 0010, is reversed to 0100
        // before writing.
        mBits.write_bits(binc::reversedBits(found == lengths.end() ? 0 : found->second, 4), 4);
    }

    Bytes mStream;
    // Writes into the memory of mStream, so that vector must not grow after init(); read() just
    // shrinks it.
    binc::BinStream mBits;
};

TEST(Binc, NamesWhatIsWrongWithAStream) {
    const Forged::Lengths good = {{'a', 1}, {256, 2}, {257, 2}};  // a: 0, end: 10, three bytes from before: 11
    const Forged::Lengths near = {{0, 1}, {1, 1}};                // one back: 0, two back: 1
    // The sound stream is a, a, three bytes from two back and the end, which makes aaaaa. After a
    // single a, two back lies before the start. Three codes of one bit ask for 3/2 of the code
    // space, and two codes of two bits leave half of it unused.
    const struct {
        const char* name;
        Forged::Lengths literals, distances;
        const char* data;
        int result;
    } cases[] = {
        {"sound", good, near, "0 0 11 1 10", 0},
        {"one distance code alone", good, {{0, 1}}, "0 11 0 10", 0},
        {"from before the start", good, near, "0 11 1 10", -5},
        {"no distance codes", good, {}, "0 11 0 10", -5},
        {"distance code without meaning", good, {{0, 1}, {30, 1}}, "0 11 1 10", -5},
        {"no literal codes", {}, near, "0 10", -4},
        {"too many codes", {{'a', 1}, {'b', 1}, {256, 1}}, near, "0 1", -1},
        {"too few codes", {{'a', 2}, {256, 2}}, near, "00 01", -1},
        {"no end", good, near, "0 0 0", -1},
    };
    for (const auto& test : cases)
        EXPECT_EQ(test.result, Forged(test.literals, test.distances).bits(test.data).read().result) << test.name;
    EXPECT_EQ(bytesOf("aaaaa"), Forged(good, near).bits("0 0 11 1 10").read().bytes);

    // Codes of the lengths: 0 is "0", repeat the previous one "10", repeat zero 11 times and more "11".
    const auto repeats = [](int code) { return code == 0 ? 1 : code == 16 || code == 18 ? 2 : 0; };
    Forged nothingToRepeat, tooMany;
    nothingToRepeat.sizes(257, 1, repeats);
    // The leading 10 00 asks for three copies of the previous length before there is one.
    EXPECT_EQ(-1, nothingToRepeat.bits("10 00 11 1111111 11 1111111").read().result);
    tooMany.sizes(257, 1, repeats);
    // Two runs of 11 + 127 = 138 zeros make 276 lengths, but 257 + 1 = 258 were announced.
    EXPECT_EQ(-1, tooMany.bits("11 1111111 11 1111111").read().result);
}

TEST(Binc, DamagedStreamsStayInsideTheirBuffers) {
    const Bytes data = statistics(400), stream = packed(data);
    for (size_t length = 0; length < stream.size(); ++length)
        EXPECT_NE(0, unpack(Bytes(stream.begin(), stream.begin() + length), data.size()).result) << length;
    for (size_t at = 4; at < stream.size(); ++at) {  // the sanitiser watches; a changed bit may do no harm
        Bytes damaged = stream;
        // Flips one bit in each byte behind the length, moving along: bit 4 of byte 4, bit 0 of
        // byte 8.
        damaged[at] ^= 1 << at % 8;
        unpack(damaged, data.size());
    }
    EXPECT_GT(replay(DATA_DIR "/data/binc", fuzzBinc), 0);
}

// Such frequencies ask for codes of 17 bits, four of them below one place of the code tree.
TEST(Binc, RareSymbolsGetCodesOfTheGreatestLength) {
    const int frequencies[] = {1, 1, 1, 3, 5, 8, 13, 21, 34, 55, 89, 144, 233, 377, 610, 987, 1597, 2584};
    Bytes data;
    for (size_t i = 0; i < std::size(frequencies); ++i) data.insert(data.end(), frequencies[i], 'A' + i);
    const std::vector<uint16_t> literalsOnly(data.size());

    Bytes stream(20000);
    binc::BinStream bits;
    bits.init(nullptr, stream.data() + 4, 0, stream.size() - 4);
    const auto huffman = std::make_unique<binc::Huffman>();
    huffman->init();
    huffman->encode(bits, data.data(), literalsOnly.data(), static_cast<int>(data.size()), true);
    bits.flush();
    // The unused zeros behind the block are passed too, so decoding must stop at the end code and
    // not at the end of the input.
    const Unpacked back = unpack(stream, data.size());
    EXPECT_EQ(0, back.result);
    EXPECT_TRUE(back.bytes == data);
}

}  // namespace
