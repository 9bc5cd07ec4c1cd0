#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <vector>

// Gives a fuzzer's entry every input that it once found worth keeping, and tells how many there were.
inline int replay(const char* folder, int (*entry)(const uint8_t*, size_t)) {
    int inputs = 0;
    for (const auto& item : std::filesystem::directory_iterator(folder)) {
        std::ifstream file(item.path(), std::ios::binary);
        const std::vector<uint8_t> input{std::istreambuf_iterator<char>(file), {}};
        entry(input.data(), input.size());
        ++inputs;
    }
    return inputs;
}
