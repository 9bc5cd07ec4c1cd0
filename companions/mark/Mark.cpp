/*
 * Hides a short text and a number in the brightness of a picture and finds them again. Both ways
 * walk the blocks through forEachBlock, where a block's number alone yields its pattern and the
 * bit it carries. write adds or subtracts the pattern; read sums what the blocks of a bit say and
 * lets the checksum decide. Both depend on scatter, signOf, bitOf and frameOf, so changing one of
 * these makes earlier marks unreadable.
 */
#include "mark/Mark.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <vector>

namespace mark {
namespace {

constexpr int kBlock = 8, kCell = 2, kCells = 16;  // a cell is 2 x 2 pixels
constexpr int kStrength = 2;
constexpr size_t kMostText = 255;
constexpr size_t kFrame = 1 + 4 + 2;  // length, flag, checksum

uint64_t scatter(uint64_t number) {
    number = (number + 0x9E3779B97F4A7C15) * 0xBF58476D1CE4E5B9;
    number = (number ^ number >> 29) * 0x94D049BB133111EB;
    return number ^ number >> 32;
}

// Neighbouring cells have opposite signs: the block keeps its brightness, and even shades look unlike a pattern.
int signOf(uint64_t pattern, int cell) { return ((pattern >> cell / 2 & 1) ^ (cell & 1)) ? 1 : -1; }
// The signs take the pattern's lowest eight bits, so the choice of the bit starts above them.
size_t bitOf(uint64_t pattern, size_t bits) { return (pattern >> 16) % bits; }

// CRC-16 with the polynomial 0x1021, begun at 0xFFFF, highest bit first.
uint16_t checksum(const std::string& bytes) {
    uint16_t sum = 0xFFFF;
    for (const char byte : bytes) {
        sum ^= static_cast<uint8_t>(byte) << 8;
        for (int i = 0; i < 8; ++i) sum = sum & 0x8000 ? sum << 1 ^ 0x1021 : sum << 1;
    }
    return sum;
}

std::string frameOf(const Message& message) {
    std::string frame(1, static_cast<char>(message.text.size()));
    frame += message.text;
    for (int shift = 0; shift < 32; shift += 8) frame.push_back(static_cast<char>(message.flag >> shift));
    const uint16_t sum = checksum(frame);
    frame.push_back(static_cast<char>(sum >> 8));
    frame.push_back(static_cast<char>(sum));
    return frame;
}

// Builds the frame anew from what it found and compares, which checks length, flag and checksum at
// once. message stays untouched on failure. The frame must have at least kFrame bytes, or the
// length wraps.
bool openFrame(const std::string& frame, Message& message) {
    const size_t length = frame.size() - kFrame;
    Message found{frame.substr(1, length), 0};
    for (int i = 0; i < 4; ++i)
        found.flag |= static_cast<int32_t>(static_cast<uint32_t>(static_cast<uint8_t>(frame[1 + length + i])) << 8 * i);
    if (frameOf(found) != frame) return false;
    message = found;
    return true;
}

// Blocks cut off by the right or lower edge are left out. The numbers run row by row, so a reader
// needs as many blocks in a row as the writer had.
template <class Work>
void forEachBlock(const Luma& picture, const Work& work) {
    uint64_t number = 0;
    for (int y = 0; y + kBlock <= picture.height; y += kBlock)
        for (int x = 0; x + kBlock <= picture.width; x += kBlock)
            work(picture.data + picture.stride * y + x, scatter(number++));
}

size_t blocksOf(const Luma& picture) { return size_t(picture.width / kBlock) * (picture.height / kBlock); }

// How much a block looks like its pattern, above 0, or like the inverse. Rough blocks say little.
float likeness(const uint8_t* block, size_t stride, uint64_t pattern) {
    std::array<int, kCells> cells{};
    for (int y = 0; y < kBlock; ++y)
        for (int x = 0; x < kBlock; ++x) cells[y / kCell * 4 + x / kCell] += block[stride * y + x];
    float match = 0, roughness = 0;
    for (int i = 0; i < kCells; i += 2) {
        const int difference = cells[i] - cells[i + 1];
        match += difference * signOf(pattern, i);
        roughness += difference * difference;
    }
    // In a flat block a strength of 2 moves the sum of 4 pixels by 8 and the difference of a pair
    // by 16; 8 pairs give 2048. Its likeness is then 128 / (2048 + 2048), about 0.03.
    constexpr float kOwn = 8 * 16 * 16;  // of the pattern itself
    return match / (roughness + kOwn);
}

}  // namespace

bool write(const Luma& picture, const Message& message) {
    if (message.text.size() > kMostText) return false;
    const std::string frame = frameOf(message);
    const size_t bits = frame.size() * 8;
    if (blocksOf(picture) < bits) return false;
    forEachBlock(picture, [&](uint8_t* block, uint64_t pattern) {
        const size_t bit = bitOf(pattern, bits);
        const int strength = frame[bit / 8] >> bit % 8 & 1 ? kStrength : -kStrength;
        for (int y = 0; y < kBlock; ++y) {
            for (int x = 0; x < kBlock; ++x) {
                uint8_t& pixel = block[picture.stride * y + x];
                // Clamping keeps 254 + 2 at 255, where a byte would wrap to 0.
                pixel = std::clamp(pixel + strength * signOf(pattern, y / kCell * 4 + x / kCell), 0, 255);
            }
        }
    });
    return true;
}

// The length of the text is part of the message, so each one is tried.
bool read(const Luma& picture, Message& message) {
    struct Vote {
        uint64_t pattern;
        float value;
    };
    std::vector<Vote> votes;
    forEachBlock(picture, [&](const uint8_t* block, uint64_t pattern) {
        votes.push_back({pattern, likeness(block, picture.stride, pattern)});
    });
    for (size_t length = 0; length <= kMostText; ++length) {
        std::string frame(length + kFrame, '\0');
        // The bit a block votes for depends on the frame's length, so the votes are summed afresh:
        // an empty text has 56 bits, one of 10 characters 136.
        std::vector<float> sums(frame.size() * 8);
        for (const Vote& vote : votes) sums[bitOf(vote.pattern, sums.size())] += vote.value;
        for (size_t bit = 0; bit < sums.size(); ++bit)
            if (sums[bit] > 0) frame[bit / 8] |= 1 << bit % 8;
        if (static_cast<uint8_t>(frame[0]) == length && openFrame(frame, message)) return true;
    }
    return false;
}

}  // namespace mark
