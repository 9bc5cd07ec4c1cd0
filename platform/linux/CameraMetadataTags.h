#pragma once

#include <cstdint>

namespace standin {

int typeOfStandardTag(uint32_t tag);  // -1: none of the tags listed here
int typeOfTag(uint32_t tag);          // also of registered and learnt ones; -1: unknown

}  // namespace standin
