/*
 * Holds the constant table that ties each algorithm type to the functions the library calls for
 * it. Small constexpr builders fill the entries: filter sets what all have in common, and merging,
 * quick and early add to that. Life supplies the init and uninit functions and counts the users of
 * each type. Other code reaches the entries through algorithms and findAlgorithm.
 */
#include "algos/Table.h"

#include "algos/Algorithms.h"

#include <pictral/VYNCoreLog.h>

#include <algorithm>
#include <atomic>
#include <string_view>

namespace algos {

namespace {

// The included list expands to one case for each sub-algorithm. It is constexpr because the table,
// itself a constant, calls it through filter.
constexpr const char* subAlgoName(SubAlgoType type) {
    switch (type) {
#define SUB_ALGO(number, enumerator, name, code) \
    case android::enumerator:                    \
        return name;
#include <pictral/names/SubAlgoTypes.def>
    }
    return "";
}

// The library tells algorithms apart by the address of their release function, so each has one of its own.
template <AlgoType TYPE>
struct Life {
    // As a static member of a template there is one counter for each type. It is atomic, so calls
    // from several threads at once lose no count.
    static std::atomic<int> users;
    static int init(PictralData*) {
        // Uses the result of the increment itself; a second read for the log could already see
        // another thread's change.
        const int now = ++users;
        VYN_LOGI(ALGO_INTERFACE, "init %d, users: %d", TYPE, now);
        return DONE;
    }
    static int uninit(PictralData*) {
        const int now = --users;
        VYN_LOGI(ALGO_INTERFACE, "uninit %d, users: %d", TYPE, now);
        return DONE;
    }
};
template <AlgoType TYPE>
std::atomic<int> Life<TYPE>::users{0};

template <AlgoType TYPE>
constexpr Algorithm filter(SubAlgoType sub, int (*process)(PictralData*)) {
    // Starts out empty, so isEarly is false unless a builder below sets it.
    Algorithm algorithm{};
    algorithm.words.type = TYPE;
    algorithm.words.init = Life<TYPE>::init;
    algorithm.words.uninit = Life<TYPE>::uninit;
    algorithm.words.process = process;
    algorithm.sub = sub;
    algorithm.subName = subAlgoName(sub);
    return algorithm;
}

// All merging types share the same functions to stop, estimate and forget a merge. Even where two
// types share process too, as MFLL and MFNR do with mergeFrames, TYPE still gives each its own
// init and uninit.
template <AlgoType TYPE>
constexpr Algorithm merging(SubAlgoType sub, int (*process)(PictralData*)) {
    Algorithm algorithm = filter<TYPE>(sub, process);
    algorithm.words.cancel = stopMerge;
    algorithm.words.costEstimate = estimateMerge;
    algorithm.words.releaseStopped = forgetStoppedMerge;
    algorithm.isEarly = true;
    return algorithm;
}

// Also works on the quick picture that the client gets ahead of the result, and on that of a deferred capture.
template <AlgoType TYPE>
constexpr Algorithm quick(SubAlgoType sub, int (*process)(PictralData*), int (*processQuick)(PictralData*)) {
    Algorithm algorithm = filter<TYPE>(sub, process);
    // The same Life functions as for the full picture, so both uses go into one count: an init and
    // a refInit make two users.
    algorithm.words.refInit = Life<TYPE>::init;
    algorithm.words.refUninit = Life<TYPE>::uninit;
    algorithm.words.refProcess = processQuick;
    return algorithm;
}

// Changes and returns a copy, which lets it wrap the result of another builder.
constexpr Algorithm early(Algorithm algorithm) {
    algorithm.isEarly = true;
    return algorithm;
}

// Each type may stand here once, as the search stops at the first match.
constexpr Algorithm kAlgorithms[] = {
    merging<android::ALGO_TYPE_MFLL>(android::SUB_ALGO_MFLL, mergeFrames),
    merging<android::ALGO_TYPE_MFNR>(android::SUB_ALGO_STEP_MFNR, mergeFrames),
    merging<android::ALGO_TYPE_HDR>(android::SUB_ALGO_HDR, fuseExposures),
    merging<android::ALGO_TYPE_TURBO_HDR>(android::SUB_ALGO_TURBO_HDR, fuseRawExposures),
    merging<android::ALGO_TYPE_HYBRIDRAW>(android::SUB_ALGO_STEP_HYBRIDRAW, fuseRawExposures),
    early(quick<android::ALGO_TYPE_RAW2YUV>(android::SUB_ALGO_RAW2YUV, developRaw, developQuick)),
    filter<android::ALGO_TYPE_LPNR>(android::SUB_ALGO_STEP_LPNR, denoisePicture),
    filter<android::ALGO_TYPE_AI_DEBLUR>(android::SUB_ALGO_AI_DEBLUR, sharpenPicture),
    filter<android::ALGO_TYPE_FACE_BEAUTY>(android::SUB_ALGO_FACE_BEAUTY, beautifyFaces),
    filter<android::ALGO_TYPE_KELMAR_SEGMENT>(android::SUB_ALGO_STEP_KELMAR_SEGMENT, findPeople),
    quick<android::ALGO_TYPE_UPSCALE>(android::SUB_ALGO_UPSCALE, scalePicture, scalePicture),
    quick<android::ALGO_TYPE_WATERMARK>(android::SUB_ALGO_WATERMARK, drawWatermark, drawWatermark),
};

}  // namespace

std::span<const Algorithm> algorithms() { return kAlgorithms; }

// Returns null for a type that isn't in the table, which callers must check. The pointer leads
// into the constant table, so it stays valid and nobody frees it.
const Algorithm* findAlgorithm(AlgoType type) {
    const auto found = std::find_if(std::begin(kAlgorithms), std::end(kAlgorithms),
                                    [type](const Algorithm& algorithm) { return algorithm.words.type == type; });
    return found == std::end(kAlgorithms) ? nullptr : found;
}

}  // namespace algos
