#pragma once

#include <pictral/companion/quillalgos.h>

#include <span>

namespace algos {

// What this library offers. Early algorithms make one picture of the frames, and may begin before the client has asked
// for the result; the others finish that picture.
struct Algorithm {
    AlgoInterfaceFunc words;
    SubAlgoType sub;
    const char* subName;
    bool isEarly;
};
std::span<const Algorithm> algorithms();
const Algorithm* findAlgorithm(AlgoType type);

}  // namespace algos
