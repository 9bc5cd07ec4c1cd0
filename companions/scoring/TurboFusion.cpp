// Compares the frames of a turbo-fusion burst by how sharp they are.

#include "scoring/GrfScores.h"
#include "scoring/Score.h"

#include <pictral/companion/arcsoft_turbo_hdr_grf.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

namespace {

constexpr int kCropQuery = 39, kCallback = 60;  // parameters that are more than a setting

struct Engine {
    int width, height;
    std::vector<GrfInputImage> inputs;  // whose pixels the caller keeps until the base frame is chosen
    GrfCallback callback{};
};

struct Choice {
    GrfScores scores{};
    Ranking ranking;
};

// A mosaic of fours has a number from 0x1111 on; the first four numbers of a group stand for packed samples.
Samples samplesOf(const GrfInputImage& input) {
    const bool isQuad = input.rawFormat >= 0x1111;
    const int packed = isQuad ? 0x1111 : 0xD01;
    const bool isPacked = input.rawFormat >= packed && input.rawFormat < packed + 4;
    return {static_cast<const uint8_t*>(input.plane0),      input.width,   input.height, input.pitch,
            isPacked ? Samples::PACKED_10 : Samples::WORDS, isQuad ? 4 : 2};
}

Choice choose(void* handle, int* base) {
    auto& engine = *static_cast<Engine*>(handle);
    Choice choice;
    std::vector<int> evs;
    for (const GrfInputImage& input : engine.inputs) {
        const Samples samples = samplesOf(input);
        if (samples.data)
            choice.scores.sharpness[evs.size()] = scoreOf(samples, {0, 0, samples.width, samples.height}).sharpness;
        evs.push_back(static_cast<int>(std::lround(input.ev)));
    }
    choice.scores.count = static_cast<int32_t>(evs.size());
    choice.ranking = rank(choice.scores.sharpness, evs);
    engine.inputs.clear();
    if (!evs.empty()) *base = choice.ranking.best;
    // Early, so that the quick picture need not wait.
    if (engine.callback.fn && !evs.empty()) engine.callback.fn(*base, 1001, engine.callback.user);
    engine.callback = {};
    return choice;
}

[[maybe_unused]] Choice chooseWithUseless(void* handle, int* base, int* releaseCount, int* useless) {
    const Choice choice = choose(handle, base);
    *releaseCount = static_cast<int>(choice.ranking.useless.size());
    std::copy(choice.ranking.useless.begin(), choice.ranking.useless.end(), useless);
    return choice;
}

}  // namespace

int ARC_TFR_GRF_Init(void** handle, int width, int height, int) {
    *handle = new Engine{width, height, {}};
    return 1;  // no failure: the handle counts
}

int ARC_TFR_GRF_Uninit(void** handle) {
    delete static_cast<Engine*>(*handle);
    *handle = nullptr;
    return 0;
}

int ARC_TFR_GRF_AddOneInputInfo(void* handle, GrfRawInfo*, GrfInputImage* image) {
    auto& inputs = static_cast<Engine*>(handle)->inputs;
    if (image->index == 0) inputs.clear();  // a burst without a choice
    if (inputs.size() == kScoredFrames) return -1;
    inputs.push_back(*image);
    return 0;
}

const GrfVersion* ARC_TFR_GRF_GetVersion() {
    static const GrfVersion version{{}, "1.0"};
    return &version;
}

int ARC_Turbo_HDR_GRF_SetParam(void* handle, int id, void* value) {
    auto& engine = *static_cast<Engine*>(handle);
    if (id == kCallback) engine.callback = *static_cast<GrfCallback*>(value);
    if (id == kCropQuery) *static_cast<GrfRect*>(value) = {0, 0, engine.width, engine.height};
    return 0;
}

int ARC_Turbo_HDR_GRF_GetBaseFrameIndex(void* handle, GrfFaces*, int, int, int* base, int) {
    choose(handle, base);
    return 0;
}

int ARC_TFR_GRF_GetBaseFrameIndex(void* handle, GrfFaces*, int* base, int) {
    choose(handle, base);
    return 0;
}

#ifndef OLDER_ENTRIES_ONLY
int ARC_Turbo_HDR_GRF_GetBaseFrameIndexV2(void* handle, GrfFaces*, int, int, int* base, int, int, int,
                                          int* releaseCount, int* useless) {
    chooseWithUseless(handle, base, releaseCount, useless);
    return 0;
}

int ARC_Turbo_HDR_GRF_GetBaseFrameIndexV3(void* handle, GrfFaces*, int, int, int* base, int, int, int,
                                          int* releaseCount, int* useless, void* grfInfo) {
    const Choice choice = chooseWithUseless(handle, base, releaseCount, useless);
    memcpy(grfInfo, &choice.scores, sizeof(choice.scores));
    return 0;
}

int ARC_Turbo_HDR_GRF_GetBaseFrameIndexV4(void* handle, long, GrfFaces* faces, int scene, int inputMode, int* base,
                                          int cameraFocus, int cameraMode, int cameraState, int* releaseCount,
                                          int* useless, void* grfInfo) {
    return ARC_Turbo_HDR_GRF_GetBaseFrameIndexV3(handle, faces, scene, inputMode, base, cameraFocus, cameraMode,
                                                 cameraState, releaseCount, useless, grfInfo);
}

int ARC_Turbo_HDR_GRF_GetBaseFrameIndexV5(void* handle, long, int, GrfFaces* faces, int scene, int inputMode, int* base,
                                          int cameraFocus, int cameraMode, int cameraState, int* releaseCount,
                                          int* useless, void* grfInfo, long* enhance) {
    *enhance = 0;
    return ARC_Turbo_HDR_GRF_GetBaseFrameIndexV3(handle, faces, scene, inputMode, base, cameraFocus, cameraMode,
                                                 cameraState, releaseCount, useless, grfInfo);
}
#endif
