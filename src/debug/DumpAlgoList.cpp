/*
 * Builds the list by expanding the SUB_ALGO entries of a names file, so a new entry there shows up
 * here by itself.
 */
#include "debug/DumpAlgoList.h"

#include <pictral/PictralData.h>

namespace android {

void getDumpAlgoList(std::vector<std::string>& out, int kind) {
    constexpr int kFirstSubAlgo = 2000;
    const bool steps = kind == 2 || kind == 3;
    const auto append = [&](int number, const char* name) {
        // Number 1999 is listed for kinds 2 and 3, number 2000 for the others.
        if (number != SUB_ALGO_STEP_NONE && (number < kFirstSubAlgo) == steps) out.emplace_back(name);
    };
#define SUB_ALGO(number, enumerator, name, code) append(number, name);
#include <pictral/names/SubAlgoTypes.def>
}

}  // namespace android
