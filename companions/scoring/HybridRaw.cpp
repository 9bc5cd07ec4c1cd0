// Compares the frames of a hybrid-raw burst by how sharp they are.

#include "scoring/Score.h"

#include <pictral/companion/quillhybridraw.h>

#include <algorithm>
#include <vector>

namespace {

// Formats by this library's own numbers; RAW16 has none.
Samples samplesOf(const HrImageRef& image, int rawType) {
    constexpr uint32_t kNv21 = 5, kNv12 = 6, kP010 = 9, kRaw10 = 41;
    const HrPlane& plane = image.plane[0];
    Samples samples{static_cast<const uint8_t*>(plane.data), static_cast<int>(image.width),
                    static_cast<int>(image.height), static_cast<int>(plane.rowStride)};
    if (image.format == kNv21 || image.format == kNv12) return samples;
    samples.kind = image.format == kRaw10 ? Samples::PACKED_10 : Samples::WORDS;
    // P010 holds plain luma in words, so its direct neighbours can be compared; the other formats
    // that get here are mosaics, where the next sample of a colour is 2 or 4 away.
    if (image.format != kP010) samples.step = isMosaicOfFours(rawType) ? 4 : 2;
    return samples;
}

// Keeps no state between calls, so init and uninit have nothing to do.
class PickFrame : public HybridRawPickFrame {
public:
    int init(void*) override { return 0; }
    int pick(HrImageList* images, void*, HrPickInputV3* input, HrPickOutput* out) override {
        if (!images || !images->images || images->count == 0 || !input || !out) return -1;
        *out = {};
        std::vector<int> evs;
        for (int i = 0; i < std::min<int>(images->count, kScoredFrames); ++i) {
            const HybridRawMetadataV3* const record = input->metadata[i];
            const HrImageRef& image = images->images[i];
            const Samples samples = samplesOf(image, record ? record->frame.rawType : 0);
            // A frame without data keeps the score 0, but its exposure is still added below, so
            // that the indices from rank agree with the list of images.
            if (samples.data) out->sharpness[i] = scoreOf(samples, {0, 0, samples.width, samples.height}).sharpness;
            evs.push_back(record ? record->frame.ev : 0);
        }
        const Ranking ranking = rank(out->sharpness, evs);
        // One ranking serves both fields: they name the same frame.
        out->baseIndex = out->ev0BaseDeflicker = ranking.best;
        out->ev12Base = -1;
        // At most kScoredFrames indices can arrive here, since the loop stops there and rank lists
        // no frame twice.
        out->uselessCount = static_cast<int32_t>(ranking.useless.size());
        std::copy(ranking.useless.begin(), ranking.useless.end(), out->useless);
        return 0;
    }
    void uninit() override {}
};

}  // namespace

// The caller owns the object.
HybridRawPickFrame* createHybridRawPickFrame() { return new PickFrame; }
