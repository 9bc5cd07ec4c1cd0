#pragma once

#include <pictral/companion/quillalgos.h>

#include <vector>

namespace android {

// A word of the companion's algorithm table; null when the algorithm does not offer it.
template <class F>
F algoWord(const std::vector<AlgoInterfaceFunc>& table, AlgoType type, F AlgoInterfaceFunc::*word) {
    return type < table.size() ? table[type].*word : nullptr;
}

}  // namespace android
