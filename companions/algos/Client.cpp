#include "algos/Objects.h"

#include <pictral/VYNMetadata.h>

#include <system/camera_metadata.h>

#include <algorithm>

namespace algos {

namespace {

struct Plan {
    int leastIso;
    int frames;
    std::vector<std::string> algos;
};

// The darker the scene, the more frames and the more work against noise. The last plan that the sensitivity allows
// holds.
const Plan& planFor(int iso) {
    static const Plan plans[] = {{0, 1, {"vyn_algo_ai_deblur"}},
                                 {200, 1, {"vyn_algo_lpnr", "vyn_algo_ai_deblur"}},
                                 {400, 4, {"vyn_algo_mfll", "vyn_algo_lpnr", "vyn_algo_ai_deblur"}}};
    const Plan* plan = plans;
    for (const Plan& next : plans)
        if (iso >= next.leastIso) plan = &next;
    return *plan;
}

class Client : public AlgoClient {
public:
    int init(PictralData*, VYNCapMode, std::map<std::string, unsigned>*) override { return 0; }
    int onPreviewDecision(decisionResult_info_t* result, const void* metadata, decisionInput_info_t* input) override {
        if (!result || !input) return -1;
        const int iso =
            VYNMetadata::getValue(static_cast<const camera_metadata*>(metadata), ANDROID_SENSOR_SENSITIVITY, 100);
        const Plan& plan = planFor(iso);
        result->mMultiFrameCount = plan.frames;
        result->mVynAlgoFlag = plan.algos;
        result->mVynDecisionFeatureType = plan.frames > 1 ? android::FEATURE_TYPE_SWMF : android::FEATURE_TYPE_ZSL;
        result->mMetaIndex = result->mThumbnailIndex = 0;
        result->mHighDynamicRangeScene = 0;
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
