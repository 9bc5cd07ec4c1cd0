#pragma once

#include <pictral/PictralData.h>

#include <cstddef>
#include <string>

namespace android {

// Debug copies of what the encoders take and give.

std::string dumpTime();
std::string dumpTitle(const PictralData& data);  // the picture's title; without one the time
// Into a file below the dump root, whose folder is made; gives its path.
std::string dumpBytes(const void* bytes, size_t size, const char* name, ...) __attribute__((format(printf, 3, 4)));

}  // namespace android
using android::dumpBytes;
using android::dumpTime;
using android::dumpTitle;
