/*
 * Decides from the preview how a capture is taken: how many frames, at which exposures, and which
 * algorithms work on them. The whole decision is made in onPreviewDecision, which picks one
 * constant plan, by overexposure first and by sensitivity second, and copies it into the library's
 * result. The other hooks do no work of their own.
 */
#include "algos/Objects.h"

#include <pictral/VYNMetadata.h>

#include <system/camera_metadata.h>

#include <algorithm>

namespace algos {

namespace {

// The length of evs is the number of frames. An ev of -12 is two stops darker, a quarter of the
// light.
struct Plan {
    int leastIso;
    android::CaptureFeatureType feature;
    std::vector<std::string> algos;
    std::vector<int> evs;  // of each frame, in sixths
};

// The darker the scene, the more frames and the more work against noise. The last plan that the sensitivity allows
// holds.
const Plan& planFor(int iso) {
    // Must stay sorted by leastIso, since the last match wins: 250 passes 0 and 200 but not 400,
    // and gets the second plan.
    static const Plan plans[] = {
        {0, android::FEATURE_TYPE_ZSL, {"vyn_algo_ai_deblur"}, {0}},
        {200, android::FEATURE_TYPE_ZSL, {"vyn_algo_lpnr", "vyn_algo_ai_deblur"}, {0}},
        {400, android::FEATURE_TYPE_SWMF, {"vyn_algo_mfll", "vyn_algo_lpnr", "vyn_algo_ai_deblur"}, {0, 0, 0, 0}}};
    const Plan* plan = plans;
    for (const Plan& next : plans)
        if (iso >= next.leastIso) plan = &next;
    return *plan;
}

// For scenes with parts that one exposure can't show.
const Plan& bracket() {
    static const Plan plan{
        0, android::FEATURE_TYPE_HDR, {"vyn_algo_hdr", "vyn_algo_lpnr", "vyn_algo_ai_deblur"}, {0, -12, 12}};
    return plan;
}

class Client : public AlgoClient {
public:
    int init(PictralData*, VYNCapMode, std::map<std::string, unsigned>*) override { return 0; }
    int onPreviewDecision(decisionResult_info_t* result, const void* metadata, decisionInput_info_t* input) override {
        if (!result || !input) return -1;
        const int iso =
            VYNMetadata::getValue(static_cast<const camera_metadata*>(metadata), ANDROID_SENSOR_SENSITIVITY, 100);
        constexpr float kMuchOverexposed = 0.05f;  // of the picture
        // Without a holder or a ratio the sensitivity decides.
        const bool isHdr =
            input->mParamsHolder && input->mParamsHolder->get<float>("asd_over_exposure_ratio", 0) > kMuchOverexposed;
        const Plan& plan = isHdr ? bracket() : planFor(iso);
        result->mMultiFrameCount = static_cast<int>(plan.evs.size());
        result->mVynAlgoFlag = plan.algos;
        // The list needs room for four values, the longest plan. Those after the last frame's keep
        // what they held.
        std::copy(plan.evs.begin(), plan.evs.end(), result->mCaptureEVList);
        result->mVynDecisionFeatureType = plan.feature;
        // Frame 0 has ev 0 in each plan, so both indices point to the usual exposure.
        result->mMetaIndex = result->mThumbnailIndex = 0;
        result->mHighDynamicRangeScene = isHdr;
        return 0;
    }
    int onStartCapture(PictralData*) override { return 0; }
    int beforeCapture(VYNParamsHolder*) override { return 0; }
    int onAfterCapture(PictralData*) override { return 0; }
    int beforeProcess(PictralData*) override { return 0; }
    int afterProcess(PictralData*) override { return 0; }
    int remapInputImages(PictralData*) override { return 0; }
    int prepareCapture(VYNParamsHolder*) override { return 0; }
    bool needSendFrameToAlgo(PictralData*) override { return false; }
    int deinit(const std::vector<params_key_value_t>&) override { return 0; }
};

}  // namespace

std::unique_ptr<AlgoClient> newClient() { return std::make_unique<Client>(); }

}  // namespace algos
