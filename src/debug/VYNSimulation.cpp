// All recordings and replays of the process.

#include "debug/VYNSimulation.h"

#include "debug/SimulationRecording.h"
#include "debug/SimulationReplay.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNParamsHolder.h>
#include <pictral/VynBuffer.h>

#include <algorithm>
#include <set>
#include <utility>

namespace android {
namespace {

using Instance = std::shared_ptr<VYNSimulation>;

// The mutex is never held during file access or while an instance ends.
struct Registry {
    std::mutex mutex;
    std::deque<Instance> references;  // newest first; one for each call that began the instance
    VYNVendorTagMap vendorTags;       // of the running camera; the first number of a name stays
    VYNSimulation::PreviewResultFunc previewResult = nullptr;
    std::string decidedCase;  // that the last preview decision named
};
Registry& registry() {
    static auto& all = *new Registry;  // stays: a process may exit while captures run
    return all;
}

}  // namespace

std::string VYNSimulation::m_VYNVersion;

VYNSimulation::VYNSimulation(const SimulationSettings& settings, SimulationState state)
    : mCaseId(settings.caseId),
      mCaseDir(kSimulationRoot + settings.caseId + "/"),
      mIsMultiple(settings.isMultiple),
      mState(state),
      mBegunFor(state) {}

Instance VYNSimulation::current() {
    Registry& all = registry();
    const std::lock_guard lock(all.mutex);
    const auto found = std::find_if(all.references.begin(), all.references.end(), [](const Instance& each) {
        return each->state() == SIMULATION_REPLAY || (each->state() == SIMULATION_RECORD && each->mIsOpen);
    });
    return found == all.references.end() ? nullptr : *found;
}

int VYNSimulation::simulationInit(const KV& params, PreviewResultFunc previewResult, int state, const KV& vendorTags) {
    const SimulationSettings settings = simulationAcquireInitParams(params);
    keepVendorTags(vendorTags);
    {
        const std::lock_guard lock(registry().mutex);
        registry().previewResult = previewResult;
    }
    if (settings.state != state) {
        VYN_LOGI(LOGIC, "[SMULT_DEBUG] simulationState is close.");
        return settings.state;
    }
    begin(settings, previewResult);
    VYN_LOGI(LOGIC, "[SMULT_DEBUG] gtestId:%s, simulationTimes:%d, configuresimulationState:%d",
             settings.caseId.c_str(), settings.times, state);
    return settings.state;
}

Instance VYNSimulation::make(const SimulationSettings& settings, PreviewResultFunc previewResult) {
    if (settings.state == SIMULATION_RECORD) return std::make_shared<SimulationRecording>(settings, previewResult);
    return std::make_shared<SimulationReplay>(settings);
}

// A recorded capture that never came to its request ends here: nothing else would end it.
void VYNSimulation::begin(const SimulationSettings& settings, PreviewResultFunc previewResult) {
    Registry& all = registry();
    const auto find = [&]() -> Instance {
        const auto same = std::find_if(all.references.begin(), all.references.end(), [&](const Instance& each) {
            return each->mCaseId == settings.caseId && each->state() == settings.state;
        });
        return same == all.references.end() ? nullptr : *same;
    };
    std::vector<Instance> abandoned;  // they end behind the lock
    Instance instance;
    {
        const std::lock_guard lock(all.mutex);
        instance = find();
        if (settings.state == SIMULATION_RECORD)
            std::erase_if(all.references, [&](const Instance& each) {
                if (!std::exchange(each->mIsOpen, false)) return false;
                abandoned.push_back(each);
                return true;
            });
    }
    if (instance)
        instance->prepare(settings.times);
    else
        instance = make(settings, previewResult);

    const std::lock_guard lock(all.mutex);
    if (Instance other = find()) abandoned.push_back(std::exchange(instance, std::move(other)));  // begun meanwhile
    instance->mIsOpen = settings.state == SIMULATION_RECORD;
    all.references.push_front(instance);
    VYN_LOGI(LOGIC, "[SMULT_DEBUG] %sManagerSize:%d, ObjPtr:%p, refs:%d",
             settings.state == SIMULATION_RECORD ? "Dump" : "Load", countBegunFor(settings.state),
             static_cast<void*>(instance.get()), referencesTo(instance));
    VYN_LOGI(LOGIC,
             "[SMULT_DEBUG] getSmultInstance configuremode:%d, objectRealMode:%d ,smultObjQueueSize:%d,objPtr:%p, "
             "path:%s",
             settings.state, instance->state(), static_cast<int>(all.references.size()),
             static_cast<void*>(instance.get()), instance->mCaseDir.c_str());
}

// ---- their ends

// These need the registry's mutex. What the last one gives must end behind it.
int VYNSimulation::countBegunFor(int state) {
    std::set<Instance> found;
    for (const Instance& each : registry().references)
        if (each->mBegunFor == state) found.insert(each);
    return static_cast<int>(found.size());
}

int VYNSimulation::referencesTo(const Instance& instance) {
    const auto& references = registry().references;
    return static_cast<int>(std::count(references.begin(), references.end(), instance));
}

Instance VYNSimulation::dropOldest(const std::function<bool(const Instance&)>& isMeant) {
    auto& references = registry().references;
    const auto oldest = std::find_if(references.rbegin(), references.rend(), isMeant);
    if (oldest == references.rend()) return nullptr;
    Instance dropped = std::move(*oldest);
    references.erase(std::next(oldest).base());
    VYN_LOGI(LOGIC, "[SMULT_DEBUG] destroy psmultObj:%p, NowsmultManagerMapQueueSzie:%d",
             static_cast<void*>(dropped.get()), static_cast<int>(references.size()));
    VYN_LOGI(LOGIC, "[SMULT_DEBUG] ~simulation,smultState:%d, loadManagerSize:%d, dumpManagerSize:%d,refs:%d",
             dropped->state(), countBegunFor(SIMULATION_REPLAY), countBegunFor(SIMULATION_RECORD),
             referencesTo(dropped));
    return dropped;
}

// The client leaves the camera, which also ends a case of several captures.
void VYNSimulation::simulationDestroyInstance(int state) {
    Registry& all = registry();
    std::vector<Instance> ended;
    const std::lock_guard lock(all.mutex);
    ended.push_back(dropOldest([=](const Instance& each) { return state == -1 || each->mBegunFor == state; }));
    if (!ended.back()) VYN_LOGI(LOGIC, "[SMULT_DEBUG] psmultObj: %p, deinitState: %d", nullptr, state);
    std::erase_if(all.references, [&](const Instance& each) {
        const bool isIdle = each->mIsMultiple && each->mBegunFor == SIMULATION_RECORD && !each->mIsOpen &&
                            each->mWithoutPicture.empty();
        if (isIdle) ended.push_back(each);
        return isIdle;
    });
}

void simulationDeinit(int32_t state) { VYNSimulation::simulationDestroyInstance(state); }

uint32_t simulationAcquireCurrentPreLoadBufCount() {
    const Instance instance = VYNSimulation::current();
    return instance ? instance->preloadedCount() : 0;
}

bool VYNSimulationCaseIdChange(const decisionInput_info_t& input, int32_t state, bool endsAll) {
    SimulationSettings settings;
    settings.state = state;
    if (const VYNParamsHolder* const params = input.mParamsHolder) {
        settings.caseId = params->get("simulationCaseId");
        settings.times = std::clamp(params->get("simulationTimes", 1), 1, VYNSimulation::kMostTimes);
    }
    if (!VYNSimulation::isInside(settings.caseId)) settings.caseId.clear();
    Registry& all = registry();
    std::vector<int> ending;
    VYNSimulation::PreviewResultFunc previewResult;
    {
        const std::lock_guard lock(all.mutex);
        if (std::exchange(all.decidedCase, settings.caseId) == settings.caseId) return false;
        if (endsAll)
            ending.assign(all.references.size(), -1);
        else if (!all.references.empty())
            ending = {all.references.front()->mBegunFor};
        previewResult = all.previewResult;
    }
    for (const int each : ending) VYNSimulation::simulationDestroyInstance(each);
    if (!settings.caseId.empty() && (state == SIMULATION_RECORD || state == SIMULATION_REPLAY))
        VYNSimulation::begin(settings, previewResult);
    VYN_LOGI(LOGIC, "simulationKey :%s, simulationStateFlag:%d, smultTimes:%d", settings.caseId.c_str(), state,
             settings.times);
    return true;
}

// ---- the picture of a recorded capture

std::string VYNSimulation::recordingOf(int64_t identity) {
    const std::lock_guard lock(registry().mutex);
    const Instance recording = waitingFor(identity);
    return recording ? recording->mCaseId : "";
}

void VYNSimulation::endRecordingOf(int64_t identity) {
    Instance ended;
    const std::lock_guard lock(registry().mutex);
    ended = waitingFor(identity);
    if (!ended) return;
    std::erase(ended->mWithoutPicture, identity);
    // A case of several captures counts them until the client leaves the camera.
    if (referencesTo(ended) == 1 && ended->mIsMultiple) return;
    dropOldest([&](const Instance& each) { return each == ended; });
}

// Needs the registry's mutex.
Instance VYNSimulation::waitingFor(int64_t identity) {
    for (const Instance& each : registry().references)
        if (std::count(each->mWithoutPicture.begin(), each->mWithoutPicture.end(), identity) > 0) return each;
    return nullptr;
}

void VYNSimulation::closeCapture(int64_t identity) {
    const std::lock_guard lock(registry().mutex);
    if (std::exchange(mIsOpen, false)) mWithoutPicture.push_back(identity);
}

// ---- what both do

void VYNSimulation::keepVendorTags(const KV& tags) {
    const std::lock_guard lock(registry().mutex);
    for (const auto& [name, id] : tags) registry().vendorTags.emplace(name, strtoul(id.c_str(), nullptr, 10));
}

VYNVendorTagMap VYNSimulation::liveVendorTags() {
    const std::lock_guard lock(registry().mutex);
    return registry().vendorTags;
}

void VYNSimulation::simulationPreviewDataResult(int64_t frameId, ProcessDataResult& result) {
    const Instance instance = current();
    if (instance && instance->state() == SIMULATION_REPLAY && !instance->previewResult(frameId, result))
        VYN_LOGE(LOGIC, "[SMULT_ERROR] ,no find previewResultData frameNumber:%lld", static_cast<long long>(frameId));
}

std::string VYNSimulation::frameName(const image_info_t& frame, int capture) {
    VynBufferPlanes planes;
    if (const PlaneLock lock(frame.imageBuffer, kLockReadWrite); lock) planes = lock.planes;
    std::string name = "_Role" + std::to_string(frame.role) + "size" + std::to_string(planes.alloc) + "format" +
                       std::to_string(planes.format);
    if (mIsMultiple) name += "index" + std::to_string(capture);
    return name + "_" + std::to_string(++mFrameCounts[name]);
}

std::string VYNSimulation::paramsPath(const char* call, int capture) const {
    return mCaseDir + call + "ProcessParams" + (mIsMultiple ? "_" + std::to_string(capture) : "");
}

std::string VYNSimulation::decisionPath(int capture) const {
    return mCaseDir + "DecisionResult" + (mIsMultiple ? "_" + std::to_string(capture) : "");
}

}  // namespace android
