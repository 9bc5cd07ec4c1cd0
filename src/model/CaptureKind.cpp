/*
 * Answers yes-or-no questions about a capture from its mode, feature type, algorithm flags and
 * parameters, and tells its kind of crop. The functions keep no state and change nothing in the
 * record. Parallel modes are settled by a table first and by the configuration only where the
 * table leaves it open; the two portrait questions share one test and differ in their operation
 * modes.
 */
#include "model/CaptureKind.h"
#include "base/VYNJsonParser.h"
#include "base/VYNText.h"
#include "model/Names.h"

#include <pictral/VYNCoreLog.h>

#include <algorithm>

namespace android {
namespace {

bool isConfiguredParallel(VYNCapMode mode) {
    const auto modes = VYNJsonParser::getInts("com.kelmar.vyn.parallelmode.support", "");
    return std::find(modes.begin(), modes.end(), mode) != modes.end();
}

// The flag alone is not enough: with it set, 0x8031 answers the 6x question and 0x8036 or 0x8010
// the 3x one, so both are never true together.
bool isFallback(VYNParamsHolder* params, std::initializer_list<int> operationModes) {
    if (!params || !params->get<bool>("is_portrait_fallback", false)) return false;
    const int mode = params->get<int>("operation_mode", 0x8011);
    return std::find(operationModes.begin(), operationModes.end(), mode) != operationModes.end();
}

}  // namespace

bool isParallelMode(VYNCapMode mode) {
    // Indexed by the mode's number, so the order of the included list matters: an entry out of
    // place would give its neighbours' answers.
    static constexpr ParallelMode modes[] = {
#define CAPTURE_MODE(number, enumerator, name, parallel) ParallelMode::parallel,
#include <pictral/names/CaptureModes.def>
    };
    if (mode < 0 || static_cast<size_t>(mode) >= std::size(modes)) return false;
    // The configuration is read only for a Configured entry; the other modes are decided by the
    // table alone.
    return modes[mode] == ParallelMode::Always ||
           (modes[mode] == ParallelMode::Configured && isConfiguredParallel(mode));
}

bool isAlgoEnabled(PictralData* data, AlgoType type) {
    // Comes before the null test, so no algorithm is enabled for a missing record too.
    if (type == ALGO_TYPE_NONE) return true;
    return data && std::find(data->algoFlag.begin(), data->algoFlag.end(), type) != data->algoFlag.end();
}

bool isAlgoEnabled(const std::string& list, AlgoType type) {
    std::vector<std::string> names;
    splitString(list, names, ",");
    // The type is turned into its name and compared in full, so the list must spell names as
    // algoTypeToString does.
    return std::find(names.begin(), names.end(), algoTypeToString(type)) != names.end();
}

bool is2DolCapture(int featureType) {
    switch (featureType) {
        case FEATURE_TYPE_TR2D:
        case FEATURE_TYPE_HR2EXP:
        case FEATURE_TYPE_HRIZM2D:
        case FEATURE_TYPE_TRIZ2D:
        case FEATURE_TYPE_TRFB2D:
        case FEATURE_TYPE_TRIZ2DQBC:
        case FEATURE_TYPE_HR2EXPRE:
        case FEATURE_TYPE_HRIZM2D_QBC:
            return true;
        default:
            return false;
    }
}

bool isPortrait3xFallback(VYNParamsHolder* params) {
    if (!isFallback(params, {0x8036, 0x8010})) return false;
    VYN_LOGI(LOGIC, "operationMode:%d, isPortraitFallback:%d", params->get<int>("operation_mode", 0x8011), 1);
    return true;
}

bool isPortrait6xFallback(VYNParamsHolder* params) { return isFallback(params, {0x8031}); }

int getCropType(PictralData* data) {
    if (!data) return 0;
    const int type = data->param<int>("crop_type", -1);
    // Values outside CropType are passed on unchanged, so callers must expect numbers that the
    // enum does not name.
    if (type >= 0) return type;
    const rect_info_t& crop = data->cropRect;
    return crop.right > crop.left && crop.bottom > crop.top ? CROP_TYPE_REGION : CROP_TYPE_NONE;
}

}  // namespace android
