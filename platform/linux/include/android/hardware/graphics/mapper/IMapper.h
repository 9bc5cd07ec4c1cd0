#pragma once

#include <cstdint>

// The stable mapper, which a phone brings as a library of its own: "mapper.<suffix>.so".
struct AIMapper {
    uint32_t version;
};

extern "C" {

extern uint32_t ANDROID_HAL_MAPPER_VERSION;
int AIMapper_loadIMapper(AIMapper** out);  // 0 on success; the object stays the library's

}  // extern "C"
