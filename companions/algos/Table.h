#pragma once

#include <pictral/companion/quillalgos.h>

#include <span>

namespace algos {

// What this library offers. Merging algorithms make one picture of several frames, and may begin before the client has
// asked for the result; the others finish that picture.
struct Algorithm {
    AlgoInterfaceFunc words;
    SubAlgoType sub;
    const char* subName;
    bool merges;
};
std::span<const Algorithm> algorithms();
const Algorithm* findAlgorithm(AlgoType type);

}  // namespace algos
