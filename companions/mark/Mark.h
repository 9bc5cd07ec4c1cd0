#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

namespace mark {

struct Luma {
    uint8_t* data;
    int width, height;
    size_t stride;
};

struct Message {
    std::string text;
    int32_t flag = 0;
};

// Each bit of a message changes many blocks of 8 x 8 pixels by a faint pattern, so that it outlives compression. The
// reader needs no original. False for a picture that is too small, or that has no mark.
bool write(const Luma& picture, const Message& message);
bool read(const Luma& picture, Message& message);

}  // namespace mark
