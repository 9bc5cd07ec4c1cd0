/*
 * Chooses the unit that a reading unit runs beside, finds units by name and makes new ones from
 * registered creators. One ruler serves the whole process and holds the black list, the list of
 * devices that may be shared and the units offered for the next choice, while the comparison of
 * times is static. rSelectW uses up the offered units, so they have to be supplied again before
 * the next call. The scope guards at the end change the lists or the comparison and change them
 * back when they are destroyed.
 */
#include <pictral/PipelineRuler.h>

#include <pictral/VYNCoreLog.h>

#include <algorithm>
#include <iterator>
#include <utility>

namespace android::pipeline {
namespace {

bool contains(const std::vector<std::string>& list, const std::string& name) {
    return std::find(list.begin(), list.end(), name) != list.end();
}

// One entry goes at a time. A device that was added twice therefore remains listed until it has
// been removed twice.
void removeFirst(std::vector<std::string>& list, const std::string& name) {
    const auto found = std::find(list.begin(), list.end(), name);
    if (found != list.end()) list.erase(found);
}

// Names that stand for no unit, even if one is called so.
bool isReserved(const std::string& name) {
    return name == "bufferClasp" || name == "Upper" || name == "Lower" || name == "NONE";
}

AlgoUnitPtr findUnit(const std::vector<AlgoUnitPtr>& list, const std::string& name) {
    const auto found =
        std::find_if(list.begin(), list.end(), [&](const AlgoUnitPtr& unit) { return unit->mFuncName == name; });
    return found == list.end() ? nullptr : *found;
}

// A lookup that fails still yields a unit carrying the requested name, so callers of the lookups
// get no null pointer.
AlgoUnitPtr makeMissing(const std::string& name) {
    VYN_LOGI(BLOCK, "PipelineRuler %s did't find anything", name.c_str());
    return std::make_shared<AlgoUnit>(name);
}

std::string namesOf(const std::vector<AlgoUnitPtr>& list) {
    std::string text;
    for (const AlgoUnitPtr& unit : list) text += " " + unit->mFuncName;
    return text;
}

}  // namespace

std::function<bool(int, int)> PipelineRuler::sFuncComp;

PipelineRuler::PipelineRuler() { sFuncComp = comp; }

PipelineRuler& PipelineRuler::getRuler() {
    static auto& ruler = *new PipelineRuler;  // stays: a process may exit while captures run
    return ruler;
}

// ---- lists and comparison

void PipelineRuler::setBlackList(const std::string& name) {
    // A name is kept once however often it is set, so a single removeBlackList takes it off again.
    std::lock_guard lock(mRulerMutex);
    if (!contains(mBlackList, name)) mBlackList.push_back(name);
}

void PipelineRuler::removeBlackList(const std::string& name) {
    std::lock_guard lock(mRulerMutex);
    removeFirst(mBlackList, name);
}

void PipelineRuler::removeAllBlackList() { mBlackList.clear(); }

bool PipelineRuler::inBlackList(const std::string& name) { return contains(mBlackList, name); }

void PipelineRuler::needSetBlackList(AlgoUnitPtr& unit) {
    // The reserved name NONE in a unit's area is what puts the unit on the black list.
    if (!findUnit(unit->getExecuteArea(), "NONE")) return;
    VYN_LOGD(LOGIC, "set %s to blackList", unit->mFuncName.c_str());
    setBlackList(unit->mFuncName);
}

void PipelineRuler::removeParallelDevice(const std::string& name) { removeFirst(getRuler().mParallelDeviceList, name); }

std::function<bool(int, int)>& PipelineRuler::getCompFunction() { return sFuncComp; }

void PipelineRuler::setCompFunction(std::function<bool(int, int)> comp) { sFuncComp = std::move(comp); }

// With a starting time of 0, as in getWIndex, only times above 0 win. The second test matters when
// a is negative: comp(-5, -2) is false although -2 is larger.
bool PipelineRuler::comp(int a, int b) { return a < b && b >= 0; }

// ---- finding units

AlgoUnitPtr PipelineRuler::getAlgoUnitBySubAlgoName(const std::string& name, AlgoUnitMap& units) {
    if (isReserved(name)) return std::make_shared<AlgoUnit>(name);
    // Sub-algorithms are searched in the map's order, and the first unit with that name is taken.
    // The other overload looks in one sub-algorithm only.
    for (const auto& [subAlgoName, list] : units)
        if (AlgoUnitPtr unit = findUnit(list, name)) return unit;
    return makeMissing(name);
}

AlgoUnitPtr PipelineRuler::getAlgoUnitBySubAlgoName(const std::string& subAlgoName, const std::string& name,
                                                    AlgoUnitMap& units) {
    if (isReserved(name)) return std::make_shared<AlgoUnit>(name);
    // find is used instead of the index operator, which would add an empty entry for an unknown
    // sub-algorithm.
    const auto list = units.find(subAlgoName);
    AlgoUnitPtr unit = list == units.end() ? nullptr : findUnit(list->second, name);
    return unit ? unit : makeMissing(name);
}

// ---- the partner of a reading unit

int PipelineRuler::getWIndex(std::vector<AlgoUnitPtr>& list, const AlgoUnitPtr& unit,
                             std::function<bool(int, int)> comp) {
    // An empty function stands for the default comparison. With it, expected times of 5, 9, 9 and
    // -1 give index 1: 9 beats 5, the second 9 is not larger, and -1 fails. If nothing beats 0 the
    // result is index 0, so the caller must pass a list that has at least one unit.
    if (!comp) comp = PipelineRuler::comp;
    int best = 0, bestTime = 0;
    for (size_t i = 0; i < list.size(); ++i) {
        const int time = list[i]->expectedTime(unit->mDeviceName);
        if (!comp(bestTime, time)) continue;
        best = static_cast<int>(i);
        bestTime = time;
    }
    return best;
}

AlgoUnitPtr PipelineRuler::rSelectW(const AlgoUnitPtr& unit) {
    std::vector<AlgoUnitPtr> offered;
    // The swap empties the ruler's list before any return, so units offered for one choice cannot
    // turn up in the next.
    offered.swap(mExecuteAreaInRuler);
    const char* name = unit->mFuncName.c_str();
    if (!unit->mFunc) {
        VYN_LOGI(BLOCK, "%s is empty", name);
        return unit;
    }
    if (offered.empty()) {
        VYN_LOGI(BLOCK, "entry %s is empty", name);
        return std::make_shared<AlgoUnit>();
    }
    VYN_LOGI(BLOCK, "%s curAlgo is varilable to parallel with%s", name, namesOf(offered).c_str());

    const std::string& device = unit->mDeviceName;
    std::vector<AlgoUnitPtr> candidates;
    // Units on other devices are preferred; one on the same device is considered only if there are
    // none of these.
    std::copy_if(offered.begin(), offered.end(), std::back_inserter(candidates),
                 [&](const AlgoUnitPtr& other) { return other->mDeviceName != device; });
    AlgoUnitPtr partner;
    if (!candidates.empty()) {
        partner = candidates[getWIndex(candidates, unit, sFuncComp)];
    } else {
        VYN_LOGI(BLOCK, "no different device");
        if (!contains(mParallelDeviceList, device)) {
            VYN_LOGI(BLOCK, "%s is not in parallelDeviceList, %s choose to run serially", device.c_str(), name);
            // On a device that may not be shared, the unit waits for the last one offered. The
            // blank unit returned then means that no partner was chosen.
            unit->fillDependency(offered.back());
            return std::make_shared<AlgoUnit>();
        }
        partner = offered[getWIndex(offered, unit, sFuncComp)];
        // The mark is set on the partner, and only when both units use the same device.
        partner->mParallelUnit.sharedDevice = true;
    }
    VYN_LOGI(BLOCK, "%s select to parallel with %s", name, partner->mFuncName.c_str());
    return partner;
}

// ---- the makers of units

std::map<std::string, FuncContainer::Creators> FuncContainer::sAlgoUnitMap;
// getCreatorSet returns a reference, so the answer for an unregistered name has to outlive the
// call.
FuncContainer::Creators FuncContainer::empty;

const FuncContainer::Creators& FuncContainer::getCreatorSet(std::string subAlgoName) {
    const auto found = sAlgoUnitMap.find(subAlgoName);
    if (found != sAlgoUnitMap.end()) return found->second;
    VYN_LOGE(LOGIC, "%s didn't register the function", subAlgoName.c_str());
    return empty;
}

AlgoUnitPtr FuncContainer::getFuncCreator(const std::string& subAlgoName, const std::string& name) {
    // The reference points to static storage and stays good after the temporary FuncContainer is
    // gone. An unknown sub-algorithm and an unknown function name both end in a blank unit.
    const Creators& creators = FuncContainer().getCreatorSet(subAlgoName);
    const auto found = creators.find(name);
    if (found == creators.end()) return std::make_shared<AlgoUnit>();
    VYN_LOGI(BLOCK, "get postjob node");
    return found->second();
}

// ---- scope guards

SetBlackList::SetBlackList(std::string name) : mName(std::move(name)) { PipelineRuler::getRuler().setBlackList(mName); }

SetBlackList::~SetBlackList() { PipelineRuler::getRuler().removeBlackList(mName); }

// The former comparison is saved before it is replaced, so nested guards restore it step by step
// as their scopes end.
SetPipelineComp::SetPipelineComp(std::function<bool(int, int)> comp) : mFormer(PipelineRuler::getCompFunction()) {
    PipelineRuler::setCompFunction(std::move(comp));
}

SetPipelineComp::~SetPipelineComp() { PipelineRuler::setCompFunction(std::move(mFormer)); }

// No check for duplicates is made, so that each guard's removal is matched by an entry of its own.
AddParallelDevice::AddParallelDevice(std::string name) : mName(std::move(name)) {
    PipelineRuler::getRuler().getParallelDevice().push_back(mName);
}

AddParallelDevice::~AddParallelDevice() { PipelineRuler::removeParallelDevice(mName); }

RemoveParallelDevice::RemoveParallelDevice(std::string name) : mName(std::move(name)) {
    PipelineRuler::removeParallelDevice(mName);
}

// The name is listed afterwards in any case, at the end.
RemoveParallelDevice::~RemoveParallelDevice() { PipelineRuler::getRuler().getParallelDevice().push_back(mName); }

}  // namespace android::pipeline
