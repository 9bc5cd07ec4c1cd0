/*
 * Finds the second picture of a joined file through the MPF index and reads gain map properties
 * from its text. The map is filled only if the index agrees with the real sizes, so an empty map
 * means the file is not joined as expected.
 */
#pragma once

#include "encode/Pictures.h"

#include <string>
#include <string_view>
#include <utility>

namespace pictures {

// The second picture of a file, found through its index.
struct JoinedFile {
    explicit JoinedFile(Bytes file) : bytes(std::move(file)) {
        const std::string_view text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
        const size_t index = text.find(std::string_view("MPF\0", 4));
        if (index == text.npos) return;
        const uint8_t* const tiff = bytes.data() + index + 4;
        const auto number = [&](int at) {
            return tiff[at] << 24 | tiff[at + 1] << 16 | tiff[at + 2] << 8 | tiff[at + 3];
        };
        // Offsets count from behind "MPF\0". The second picture must start where the first ends
        // and fill the file to its last byte.
        const size_t firstSize = number(54), size = number(70), place = index + 4 + number(74);
        if (place != firstSize || place + size != bytes.size()) return;
        map.assign(bytes.begin() + place, bytes.end());
        // The length in the first picture's text must agree with the index.
        EXPECT_NE(text.npos, text.substr(0, place).find("Item:Length=\"" + std::to_string(size) + "\""));
    }
    std::string property(const std::string& name) const {
        const std::string text(map.begin(), map.end());
        const size_t at = text.find("hdrgm:" + name + "=\"");
        // The 8 are the six characters of "hdrgm:" and the two of the equals sign and quote.
        const size_t from = at + name.size() + 8;
        return at == text.npos ? "" : text.substr(from, text.find('"', from) - from);
    }

    Bytes bytes, map;
};

}  // namespace pictures
