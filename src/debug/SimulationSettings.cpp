#include "debug/SimulationFiles.h"
#include "debug/VYNSimulation.h"

#include "base/VYNJsonParser.h"
#include "base/VYNProperties.h"
#include "base/VYNText.h"

#include <pictral/VYNParamsHolder.h>

#include <unistd.h>

#include <algorithm>
#include <utility>

namespace android {
namespace {

// Of several values for one key the last counts.
std::string lastValue(const KV& params, std::string_view key) {
    const auto pair = std::find_if(params.rbegin(), params.rend(), [&](const auto& each) { return each.key == key; });
    return pair == params.rend() ? "" : pair->value;
}

// Request and property must not contradict each other; without a word of either the configuration decides.
int32_t stateOf(const KV& params) {
    const int32_t asked = parseNumber(lastValue(params, "simulationStateFlag"), 0);
    const int32_t forced = vynGetDebugPropInt("vendor.camera.simulation.debug.state");
    for (const int32_t state : {SIMULATION_RECORD, SIMULATION_REPLAY})
        if ((asked == state && (forced == 0 || forced == state)) || (asked == 0 && forced == state)) return state;
    return VYNJsonParser::getJsonValue<int>("com.kelmar.camera.simulation.debug.state", 0, "");
}

// Named after the capture's settings, with a number when there is such a case already.
std::string composedCaseId(const KV& params) {
    const auto value = [&](const char* key) { return VYNParamsHolder::get(params, std::string(key)); };
    std::vector<std::string> algos;
    splitString(value("capture_algo_list"), algos, ",");
    std::string evs = value("input_ev_list:");
    std::erase(evs, ' ');
    const std::string id =
        fileNamePart(std::string(VYNParamsHolder::get<int>(params, "camera_id") != 0 ? "front" : "rear") + "." +
                     value("capture_mode") + ".zoom_ratio" + value("zoom_ratio") + "x.pipeline" +
                     value("capture_master_pipeline") + ".fwk_drc_iso" + value("current_fwk_drc_iso") + ".drc" +
                     value("current_drc_gain") + ".feature" + value("capture_feature_type") + ".bracket" +
                     value("decision_bracket_mode") + "." + (algos.empty() ? "vyn_algo_unknow" : algos[0]) +
                     ".framecnt" + value("capture_request_num") + ".ev" + evs);
    const auto exists = [](const std::string& name) { return access((kSimulationRoot + name).c_str(), F_OK) == 0; };
    std::string free = id;
    for (int i = 0; exists(free); ++i) free = id + "." + std::to_string(i);
    return free;
}

}  // namespace

bool VYNSimulation::isInside(const std::string& caseId) {
    return ("/" + caseId + "/").find("/../") == std::string::npos;
}

SimulationSettings VYNSimulation::simulationAcquireInitParams(const KV& params) {
    SimulationSettings settings;
    if (vynGetDebugPropInt("persist.sys.state.simulation.flag") == 1) return settings;
    settings.state = stateOf(params);
    if (settings.state == SIMULATION_NONE) return settings;

    settings.caseId = lastValue(params, "simulationCaseId");
    if (!isInside(settings.caseId)) settings.caseId.clear();
    if (settings.caseId.empty()) settings.caseId = vynGetProp("vendor.camera.simulation.debug.caseId");
    if (settings.caseId.empty() || !isInside(settings.caseId)) settings.caseId = composedCaseId(params);

    const int32_t times = parseNumber(lastValue(params, "simulationTimes"), 1);
    settings.times =
        std::min(std::max(times, vynGetDebugPropInt("vendor.camera.simulation.debug.times", 1)), kMostTimes);
    settings.isMultiple = vynGetDebugPropInt("vendor.camera.simulation.multiple.enable") == 1;
    if (settings.isMultiple) settings.times = 1;
    return settings;
}

}  // namespace android
