/*
 * Models one step of a capture pipeline as a node in a graph. A unit knows the units it waits for,
 * those it may run beside and its chosen partners, and it keeps an expected time per capture mode
 * and device. Links often start as units that have only a name; initialize swaps these for the
 * real ones, then the "Upper" and "Lower" marks are widened into lists of units, and rSelectW
 * offers that area to the ruler. Units hold each other by shared pointers, so deleteRefFunobj has
 * to cut the links before a ring of them can be freed.
 */
#include <pictral/AlgoUnit.h>

#include "base/VYNJsonParser.h"
#include "base/VYNText.h"

#include <pictral/PipelineRuler.h>
#include <pictral/VYNCoreLog.h>

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <set>

namespace android::pipeline {
namespace {

constexpr int kDefaultTime = 50, kDefaultModes = 4;  // ms; in the first capture modes
constexpr char kConfigPrefix[] = "com.kelmar.vyn.autoPipeline.";

auto findNamed(const std::vector<AlgoUnitPtr>& list, const std::string& name) {
    return std::find_if(list.begin(), list.end(), [&](const AlgoUnitPtr& unit) { return unit->mFuncName == name; });
}

// Every listed device gets the same time. With no device listed the map stays empty, and
// expectedTime then answers 0 even for the unit's own device.
std::map<std::string, int32_t> timeOnEachDevice(int time) {
    std::map<std::string, int32_t> times;
    for (const std::string& device : HWDeviceFactory::getInstance()->getHWDeviceList()) times[device] = time;
    return times;
}

// The times of the unit's capture mode; null for a mode without times. The caller holds mTimeMutex.
std::map<std::string, int32_t>* timesOf(AlgoUnit& unit) {
    const int mode = unit.mCapMode;
    return mode >= 0 && mode < static_cast<int>(std::size(unit.mFuncTime)) ? &unit.mFuncTime[mode] : nullptr;
}

// Looks for the name in the list itself, then goes down into the predecessors of each entry. If C
// waits for B and B for A, a search for A from {C} passes {B} and finds it in {A}.
bool isAmongPredecessors(const std::string& name, const std::vector<AlgoUnitPtr>& list,
                         std::set<const AlgoUnit*>& visited) {
    if (AlgoUnit::findAlgoUnit(list, name)) return true;
    return std::any_of(list.begin(), list.end(), [&](const AlgoUnitPtr& unit) {
        // A unit already visited is not entered again, which ends the search on a ring and saves
        // repeated work where two paths meet.
        return visited.insert(unit.get()).second && isAmongPredecessors(name, unit->mDependency, visited);
    });
}

}  // namespace

std::vector<std::string> HWDeviceFactory::sHWDeviceList;

// The first call builds the factory, and its constructor is what fills the static device list.
// Code that needs the list must therefore come through here.
HWDeviceFactory* HWDeviceFactory::getInstance() {
    static HWDeviceFactory factory;
    return &factory;
}

std::vector<std::string>& HWDeviceFactory::getHWDeviceList() { return sHWDeviceList; }

HWDeviceFactory::HWDeviceFactory() {
    const auto devices = VYNJsonParser::getTexts(std::string(kConfigPrefix) + "deviceList", "");
    if (devices.empty()) VYN_LOGI(BLOCK, "don't find deviceList");
    for (const std::string& device : devices) {
        VYN_LOGI(BLOCK, "get hwDevice:%s", device.c_str());
        sHWDeviceList.push_back(device);
    }
}

void ParallelUnit::reset() { mParallelAlgos.clear(); }

// ---- making units

AlgoUnit::AlgoUnit() = default;

// Makes a stand-by unit that has a name, device and times but is given no function. regDependency
// and initExecuteArea store such units until initialize finds the real ones.
AlgoUnit::AlgoUnit(const std::string& name) : mFuncName(name), mFuncType(ALGO_FUNC_INIT) { readDataFromJson(name); }

AlgoUnit::AlgoUnit(const std::string& mainAlgo, const std::string& subAlgoName, const std::string& name,
                   AlgoUnitFunc func, const std::string& area, AlgoFuncType funcType, bool isWrite)
    : AlgoUnit(mainAlgo, subAlgoName, name, func, area, 0, funcType, isWrite) {}

AlgoUnit::AlgoUnit(const std::string& mainAlgo, const std::string& subAlgoName, const std::string& name,
                   AlgoUnitFunc func, const std::string& area, int wIndex, AlgoFuncType funcType, bool isWrite)
    : mMainAlgo(mainAlgo),
      mSubAlgoName(subAlgoName),
      mFuncName(name),
      mFunc(func),
      mIsWrite(isWrite),
      mWIndex(wIndex),
      mFuncType(funcType) {
    // The area's name becomes a unit through the one-name constructor, which sets up no area
    // itself, so the nesting ends there.
    initExecuteArea({area});
    // The same word has two effects: it leaves a slot in the area for updatePreAlgo to fill, and
    // it makes the container await one algorithm result among its frames.
    mDataContainer.isBufferClasp = area == "bufferClasp";
    readDataFromJson(name);
}

// No name is set and no configuration is read, so the device and times stay as they are by default
// until someone sets them.
AlgoUnit::AlgoUnit(const std::string& mainAlgo, const std::string& subAlgoName, AlgoUnitFunc func,
                   AlgoFuncType funcType)
    : mMainAlgo(mainAlgo), mSubAlgoName(subAlgoName), mFaceType(), mFunc(func), mFuncType(funcType) {}

// The copy is placed anew: it keeps what the unit waits for, but neither its area nor its partners.
AlgoUnit::AlgoUnit(const AlgoUnit& other)
    : mMainAlgo(other.mMainAlgo),
      mSubAlgoName(other.mSubAlgoName),
      mFuncName(other.mFuncName),
      mDeviceName(other.mDeviceName),
      mFaceType(other.mFaceType),
      mCopyTargets(other.mCopyTargets),
      mFunc(other.mFunc),
      mIsWrite(other.mIsWrite),
      mFuncType(other.mFuncType),
      mDependency(other.mDependency),
      mCapMode(other.mCapMode) {
    // The predecessors copied above are shared pointers, so both units wait for the same objects.
    // mWIndex is not taken over either.
    const DataTypeContainer& container = other.mDataContainer;
    mDataContainer.dataNum = container.dataNum;
    mDataContainer.frames = container.frames;
    mDataContainer.hasDataDependency = container.hasDataDependency;
    mDataContainer.isFrameConsumer = container.isFrameConsumer;
    mDataContainer.isBufferClasp = container.isBufferClasp;
    mDataContainer.dataType = container.dataType;
    mDataContainer.port = container.port;
    // The times are copied by value: time spent on the copy leaves the original's budget as it
    // was.
    std::copy(std::begin(other.mFuncTime), std::end(other.mFuncTime), mFuncTime);
}

// ---- expected times

void AlgoUnit::readDataFromJson(const std::string& name) {
    if (name.empty()) VYN_LOGE(LOGIC, "subAlgoName empty! what's up man?");
    const auto texts = VYNJsonParser::getTexts(std::string(kConfigPrefix) + name, "");
    if (texts.empty()) {
        VYN_LOGD(LOGIC, "%s can't not find device config, set device name to CPU and set devie time to 50ms",
                 name.c_str());
        mDeviceName = "CPU";
        initFuncTime(kDefaultTime, kDefaultModes);
        return;
    }

    // The first text is the device, each further one the time of a capture mode. {"CPU", "30",
    // "0"} gives 30 ms in mode 0 and 1 ms in mode 1, on every listed device; later modes keep what
    // they had. With a device alone the loop does not run at all.
    mDeviceName = texts[0];
    VYN_LOGD(LOGIC, "%s setDeviceName: %s", name.c_str(), mDeviceName.c_str());
    for (size_t mode = 0; mode + 1 < texts.size(); ++mode) {
        // The configuration may list more modes than mFuncTime has room for; the surplus is
        // dropped.
        if (mode == std::size(mFuncTime)) {
            VYN_LOGI(LOGIC, "%s config too much metadata, index %lu", name.c_str(), mode);
            break;
        }
        const std::string& text = texts[mode + 1];
        int time = kDefaultTime;
        if (!readNumber(text, time)) VYN_LOGE(LOGIC, "%s: \"%s\" is no time", name.c_str(), text.c_str());
        // Only the exact text "0" is raised to 1; other texts use the number read.
        mFuncTime[mode] = timeOnEachDevice(text == "0" ? 1 : time);
        VYN_LOGD(LOGIC, "%s config, index %lu, time %s", name.c_str(), mode, text.c_str());
    }
}

// The count is cut to the size of mFuncTime, and modes beyond it keep their old times.
void AlgoUnit::initFuncTime(int time, int count) {
    const int modes = std::min<int>(count, std::size(mFuncTime));
    for (int mode = 0; mode < modes; ++mode) mFuncTime[mode] = timeOnEachDevice(time);
}

// Answers 0 both for a mode without times and for an unknown device, so 0 does not prove that the
// unit is known there.
int AlgoUnit::expectedTime(const std::string& device) {
    std::lock_guard lock(mTimeMutex);
    const auto* times = timesOf(*this);
    if (!times) return 0;
    const auto found = times->find(device);
    return found == times->end() ? 0 : found->second;
}

// Takes time off what is left on the device and returns the rest. The sign of time is ignored:
// from 50, both 30 and -30 leave 20, and a further 40 leaves -20, which means the device is
// overbooked. An unknown device changes nothing and gives 0.
int AlgoUnit::updateFuncTime(const std::string& device, int time) {
    std::lock_guard lock(mTimeMutex);
    auto* times = timesOf(*this);
    if (!times || !times->contains(device)) {
        VYN_LOGE(LOGIC, "updateFuncTime error!, can't recognize this device: %s ", device.c_str());
        return 0;
    }
    int32_t& left = (*times)[device];
    // The sum is done in double because neither the magnitude of the smallest int nor the
    // difference would be sure to fit an int.
    left = saturate<int32_t>(static_cast<double>(left) - std::abs(static_cast<double>(time)));
    return left;
}

// Charges this unit with the time the other needs on the other's device: 80 left here and 50
// needed there leave 30. A unit is not charged with itself. The other's lock is already released
// when this unit's is taken, so the two are never held together.
int AlgoUnit::updateFuncTime(const AlgoUnitPtr& other) {
    const int time = other->expectedTime(other->mDeviceName);
    return other.get() == this ? time : updateFuncTime(other->mDeviceName, time);
}

// ---- predecessors

void AlgoUnit::regDependency(std::initializer_list<std::string> names) {
    // The names go in unchecked, unlike in fillDependency, and a single space stands for no
    // predecessor.
    std::string text = mFuncName + " add dependncy:";
    std::lock_guard lock(mDependencyMutex);
    for (const std::string& name : names) {
        text += " " + name;
        if (name != " ") mDependency.push_back(std::make_shared<AlgoUnit>(name));
    }
    VYN_LOGI(BLOCK, "%s", text.c_str());
}

// Units that waited for each other would never run.
bool AlgoUnit::mayWaitFor(const AlgoUnitPtr& unit) {
    // The first test refuses a direct duplicate, the second a ring: if B already waits for A, even
    // through other units, A may not wait for B. Units are compared by name, so two objects with
    // one name count as the same. Callers hold mDependencyMutex, which is why it is not locked
    // here.
    return !findAlgoUnit(mDependency, unit->mFuncName) && !isDependenedBy({unit});
}

// Returns true only when the link was really added. A null unit, one of the same sub-algorithm,
// one already waited for and one that would close a ring are all refused.
bool AlgoUnit::fillDependency(const AlgoUnitPtr& unit) {
    std::lock_guard lock(mDependencyMutex);
    if (!unit || unit->mSubAlgoName == mSubAlgoName || !mayWaitFor(unit)) return false;
    mDependency.push_back(unit);
    return true;
}

bool AlgoUnit::fillDependency(const std::string& name, AlgoUnitMap& units) {
    const AlgoUnitPtr unit = PipelineRuler::getAlgoUnitBySubAlgoName(name, units);
    return unit->mFunc && fillDependency(unit);
}

// Takes over the direct predecessors of the other unit, but not the unit itself, and leaves out
// those that mayWaitFor refuses.
void AlgoUnit::mergeDependency(const AlgoUnitPtr& other) {
    std::lock_guard lock(mDependencyMutex);
    // This also covers a merge with itself, where the list would grow while the loop walks it.
    if (other->mSubAlgoName == mSubAlgoName) return;
    for (const AlgoUnitPtr& before : other->mDependency) {
        if (!mayWaitFor(before)) continue;
        mDependency.push_back(before);
        VYN_LOGI(BLOCK, "%s merge %s", mFuncName.c_str(), before->mFuncName.c_str());
    }
}

// The result is that a waits for b, so b has to finish first.
void AlgoUnit::addalgoUnitSpNodeAfter(const AlgoUnitPtr& a, const AlgoUnitPtr& b) {
    a->fillDependency(b);
    VYN_LOGI(BLOCK, "%s add after %s", b->mFuncName.c_str(), a->mFuncName.c_str());
}

// Puts w into the first slot still open and makes this unit wait for it. One call fills one slot;
// when none is open, no dependency is added either.
void AlgoUnit::updatePreAlgo(const AlgoUnitPtr& w) {
    const auto open = std::find_if(mExecuteArea.begin(), mExecuteArea.end(), [](const AlgoUnitPtr& unit) {
        return unit->mFuncName == "bufferClasp" || unit->mFuncName == "NONE";
    });
    if (open == mExecuteArea.end()) return;
    VYN_LOGI(BLOCK, "%s updatePreAlgo %s", (*open)->mFuncName.c_str(), w->mFuncName.c_str());
    *open = w;
    fillDependency(w);
}

bool AlgoUnit::findAlgoUnit(const std::vector<AlgoUnitPtr>& list, const std::string& name) {
    return findNamed(list, name) != list.end();
}

// True when this unit's name is in the list or anywhere among the predecessors of its entries, at
// any depth.
bool AlgoUnit::isDependenedBy(const std::vector<AlgoUnitPtr>& list) {
    std::set<const AlgoUnit*> visited;
    return isAmongPredecessors(mFuncName, list, visited);
}

// Has to run once the map holds all units, because names are looked up in it. Units that already
// have a function are left alone.
void AlgoUnit::initialize(AlgoUnitMap& units) {
    for (auto* list : {&mDependency, &mExecuteArea})
        for (AlgoUnitPtr& unit : *list)
            if (!unit->mFunc) unit = PipelineRuler::getAlgoUnitBySubAlgoName(unit->mFuncName, units);
}

void AlgoUnit::deleteRefFunobj() {
    std::lock_guard lock(mDependencyMutex);
    mDependency.clear();
    mExecuteArea.clear();
    mParallelUnit.reset();
}

// ---- partners

void AlgoUnit::setParallelAlgo(const AlgoUnitPtr& unit) {
    // Partners must belong to different main algorithms; the log text is the same for all three
    // refusals.
    if (!unit || !unit->mFunc || unit->mMainAlgo == mMainAlgo) {
        VYN_LOGE(LOGIC, "setParallelAlgo failed!, algoUnit is empty!!");
        return;
    }
    mParallelUnit.mParallelAlgos.push_back(unit);
    mParallelUnit.isParallel = true;
}

// At least one of the two has to be "modifyNoFace". "modifyFace" beside "modifyBoth" is refused,
// and so is a pair whose face types are both empty.
bool AlgoUnit::paralAvailable(const AlgoUnitPtr& unit) {
    if (!mFunc || !unit->mFunc) {
        VYN_LOGI(BLOCK, "algo is empty");
        return false;
    }
    return mFaceType == "modifyNoFace" || unit->mFaceType == "modifyNoFace";
}

bool AlgoUnit::isSameSp(const AlgoUnitPtr& unit) { return unit->mFuncName == mFuncName; }

// DATA_TYPE_IGNORE on either side fits everything; otherwise YUV fits only YUV, and RAW only RAW.
bool AlgoUnit::isSameDataType(DataType type) {
    const DataType own = mDataContainer.getDataType();
    return type == DATA_TYPE_IGNORE || own == DATA_TYPE_IGNORE || own == type;
}

void AlgoUnit::setDataType(DataType type) { mDataContainer.setDataType(type); }

// ---- the units beside which this one may run

void AlgoUnit::initExecuteArea(std::initializer_list<std::string> names) {
    // A single space means no area, and a name already present is not added twice.
    for (const std::string& name : names)
        if (name != " " && !findAlgoUnit(mExecuteArea, name)) mExecuteArea.push_back(std::make_shared<AlgoUnit>(name));
}

// Replaces the mark "Upper" by the writing units of the algorithms listed before this one. With
// the list a, b, c, d, this unit in d and b unable to run beside it, a's units are added, b clears
// them, and only c's remain.
void AlgoUnit::expendExecuteUpper(const std::vector<std::string>& algoList, AlgoUnitMap& wUnits) {
    if (!findAlgoUnit(mExecuteArea, "Upper")) {
        VYN_LOGI(BLOCK, "%s NO start, don't need expend", mFuncName.c_str());
        return;
    }
    const auto own = std::find(algoList.begin(), algoList.end(), mSubAlgoName);
    if (own == algoList.end()) {
        VYN_LOGE(LOGIC, "target %s algo didn't exist!", mSubAlgoName.c_str());
        return;
    }
    // The mark itself must go, or it would be offered as if it were a unit. For the first
    // algorithm the area then stays empty and mAreaFilled is not set here.
    mExecuteArea.clear();
    if (own == algoList.begin()) {
        VYN_LOGI(BLOCK, "%s is first algo to run", mFuncName.c_str());
        return;
    }
    // Nothing before a unit that cannot run beside this one may stay.
    for (auto name = algoList.begin(); name != own; ++name) {
        const auto found = wUnits.find(*name);
        if (found == wUnits.end()) continue;
        for (const AlgoUnitPtr& w : found->second) {
            if (paralAvailable(w))
                fillExecuteAreaBack(w);
            else
                mExecuteArea.clear();
        }
    }
    mAreaFilled = true;
}

// The counterpart for the algorithms listed after this one, walked from the end of the list
// backwards. With a, b, c, d and this unit in a, the order is d, c, b, so the nearest algorithm
// comes last, just as in the upper case.
void AlgoUnit::expendExecuteLower(const std::vector<std::string>& algoList, AlgoUnitMap& wUnits) {
    if (!findAlgoUnit(mExecuteArea, "Lower")) {
        VYN_LOGI(BLOCK, "%s No end, don't need expend", mFuncName.c_str());
        return;
    }
    const auto own = std::find(algoList.begin(), algoList.end(), mSubAlgoName);
    if (own == algoList.end()) {
        VYN_LOGI(BLOCK, "target algo didn't exist!");
        return;
    }
    mExecuteArea.clear();
    if (own + 1 == algoList.end()) return;
    mAreaFilled = true;
    for (auto name = algoList.end() - 1; name != own; --name) {
        const auto found = wUnits.find(*name);
        if (found == wUnits.end()) continue;
        for (const AlgoUnitPtr& w : found->second) {
            // A unit of the same main algorithm ends the walk. If c holds one in the example, d
            // stays in the area and b is never reached.
            if (w->mMainAlgo == mMainAlgo) return;
            fillExecuteAreaBack(w);
        }
    }
}

// Keeps the area free of duplicates, of this unit's own name, of its main algorithm and of names
// on the black list.
bool AlgoUnit::mayEnterArea(const AlgoUnitPtr& unit) {
    return !findAlgoUnit(mExecuteArea, unit->mFuncName) && !isSameSp(unit) && unit->mMainAlgo != mMainAlgo &&
           !PipelineRuler::getRuler().inBlackList(unit->mFuncName);
}

// The end of the area counts in rSelectW, which falls back on the last unit; adding at the front
// leaves that choice unchanged unless the area was empty.
void AlgoUnit::fillExecuteAreaFront(const AlgoUnitPtr& unit) {
    if (!mayEnterArea(unit)) return;
    mExecuteArea.insert(mExecuteArea.begin(), unit);
    VYN_LOGI(BLOCK, "%s add %s to begin", mFuncName.c_str(), unit->mFuncName.c_str());
}

void AlgoUnit::fillExecuteAreaBack(const AlgoUnitPtr& unit) {
    if (!mayEnterArea(unit)) return;
    mExecuteArea.push_back(unit);
    VYN_LOGI(BLOCK, "%s add %s to end", mFuncName.c_str(), unit->mFuncName.c_str());
}

// Offers the fitting units of the area to the ruler and lets it choose the writing unit. An empty
// area gives a new unit without a name instead of null.
AlgoUnitPtr AlgoUnit::rSelectW(AlgoUnitMap& units) {
    if (mExecuteArea.empty()) return std::make_shared<AlgoUnit>();
    PipelineRuler& ruler = PipelineRuler::getRuler();
    // This is the ruler's own list, not a copy: the units pushed below are what its rSelectW can
    // work with, and entries already there stay.
    auto& offered = ruler.getExecuteAreaInRuler();
    std::string text = mFuncName + " selectW insert";
    for (const AlgoUnitPtr& unit : mExecuteArea) {
        // A frame consumer takes units of every data type; others need a matching one.
        const bool fits = mDataContainer.isFrameConsumer || isSameDataType(unit->mDataContainer.getDataType());
        if (!fits || ruler.inBlackList(unit->mFuncName)) continue;
        offered.push_back(unit);
        text += " " + unit->mFuncName;
    }
    VYN_LOGI(BLOCK, "%s", text.c_str());
    // With nothing on offer, this unit waits for the last one in its area instead of running
    // beside it.
    if (offered.empty()) {
        const AlgoUnitPtr& last = mExecuteArea.back();
        VYN_LOGI(BLOCK, "mExecuteAreaInRuler is empty, %s add dependency %s", mFuncName.c_str(),
                 last->mFuncName.c_str());
        fillDependency(last);
    }
    return ruler.rSelectW(PipelineRuler::getAlgoUnitBySubAlgoName(mSubAlgoName, mFuncName, units));
}

}  // namespace android::pipeline
