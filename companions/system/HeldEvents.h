#pragma once

#include <pictral/Export.h>

#include <cstddef>
#include <cstdint>
#include <string>

// What a phone service holds for its clients: the events with their deadlines. At exit it lists what nobody gave back.
namespace held {

int64_t start(const std::string& name, int timeoutMs);  // a handle; no time limit below 0
bool end(int64_t handle);                               // false when it is not held
bool end(const std::string& name);

}  // namespace held

// For tests: the number of events held now, and their names in text, one line each.
PICTRAL_COMPANION_API int quillHeldEvents(char* text, size_t size);
