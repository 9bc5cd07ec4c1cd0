// Compares the frames of a burst by how sharp they are.

#include "scoring/Score.h"

#include <pictral/companion/quillclarity.h>

#include <algorithm>

namespace {

// No list, no planes or a negative count give 0; frames beyond kScoredFrames are ignored.
int countOf(const ClarityFrames* frames) {
    return frames && frames->plane0 ? std::clamp(frames->count, 0, kScoredFrames) : 0;
}

Area whole(const ClarityFrames& frames) { return {0, 0, frames.width, frames.height}; }

Samples luma(const ClarityFrames& frames, int i) {
    return {static_cast<const uint8_t*>(frames.plane0[i]), frames.width, frames.height, frames.rowStride};
}

// A raw frame in one of the platform's formats; what is no packed one has a word for each sample.
Samples mosaic(const ClarityFrames& frames, int i, int step) {
    constexpr int kRaw10 = 37, kRaw12 = 38;
    Samples samples = luma(frames, i);
    samples.kind = frames.format == kRaw10   ? Samples::PACKED_10
                   : frames.format == kRaw12 ? Samples::PACKED_12
                                             : Samples::WORDS;
    // The distance at which samples are compared; it has to fit the mosaic, so that like colours
    // meet.
    samples.step = step;
    return samples;
}

}  // namespace

// Measures whole frames by their luma. Without frames to score it still returns 0 and leaves the
// scores as they were.
int multi_img_clarity_evaluation(ClarityFrames* frames, ClarityScores* out) {
    if (!frames || !out) return -1;
    for (int i = 0; i < countOf(frames); ++i) {
        const Score score = scoreOf(luma(*frames, i), whole(*frames));
        out->sharpness[i] = score.sharpness;
        out->brightness[i] = score.brightness;
    }
    return 0;
}

int multi_img_clarity_evaluation_v2(ClarityFrames* frames, std::vector<android::RECT>* crops, int, ClarityScores* out,
                                    float) {
    if (!frames || !out) return -1;
    for (int i = 0; i < countOf(frames); ++i) {
        // A frame without a crop, or with an empty one, is measured whole.
        Area area = whole(*frames);
        if (crops && i < static_cast<int>(crops->size()) && (*crops)[i].width > 0 && (*crops)[i].height > 0)
            area = {(*crops)[i].left, (*crops)[i].top, (*crops)[i].width, (*crops)[i].height};
        // In a plain mosaic a colour repeats after 2 samples, in one of fours after 4, so a
        // distance of 4 meets the same colour in both.
        constexpr int kAnyMosaic = 4;  // nobody says here which kind it is
        const Score score = scoreOf(mosaic(*frames, i, kAnyMosaic), area);
        out->sharpness[i] = score.sharpness;
        out->brightness[i] = score.brightness;
    }
    return 0;
}

#ifndef OLDER_ENTRIES_ONLY
// Unlike the two entries above, this fails when there is nothing to compare, as no base frame can
// be named.
int multi_img_clarity_evaluation_pickframe(ClarityFrames* frames, HrPickInput* input, HrPickOutput* out) {
    const int count = countOf(frames);
    if (count == 0 || !input || !out) return -1;
    *out = {};
    std::vector<int> evs;
    for (int i = 0; i < count; ++i) {
        const HybridRawMetadata* const record = input->metadata[i];
        const bool isQuad = record && isMosaicOfFours(record->frame.rawType);
        out->sharpness[i] = scoreOf(mosaic(*frames, i, isQuad ? 4 : 2), whole(*frames)).sharpness;
        // One value for each frame, as rank takes the number of frames from this list; a frame
        // without a record counts as usually exposed.
        evs.push_back(record ? record->frame.ev : 0);
    }
    out->baseIndex = rank(out->sharpness, evs).best;
    return 0;
}
#endif
