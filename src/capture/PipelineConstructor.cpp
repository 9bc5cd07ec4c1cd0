/*
 * Builds and rearranges the graph of units for one capture. The constructor makes the units of
 * each listed algorithm and sorts them into maps that share the same objects, so a change to a
 * unit shows in each map that holds it. Later calls tie units to the end of the capture, remove
 * some, insert copies of the frame so that a unit can work beside a writing one, and spread time
 * over shared devices. The destructor cuts the links between units and empties the ruler's black
 * list.
 */
#include <pictral/PipelineConstructor.h>

#include "model/CaptureImages.h"
#include "model/Names.h"

#include <pictral/PictralData.h>
#include <pictral/PipelineRuler.h>
#include <pictral/ProcPipeline.h>
#include <pictral/VYNCoreLog.h>

#include <algorithm>
#include <utility>

namespace android::pipeline {
namespace {

constexpr char kCopyFrame[] = "vyn_subalgo_copyframe";
constexpr char kRaw2Yuv[] = "vyn_subalgo_raw2yuv";

bool isReal(const AlgoUnitPtr& unit) { return unit && unit->mFunc; }

bool changesFace(const AlgoUnit& unit) { return unit.mFaceType == "modifyBoth" || unit.mFaceType == "modifyFace"; }

// Null when no such maker is registered.
AlgoUnitPtr makeUnit(const FuncContainer::Creators& creators, const std::string& name) {
    const auto found = creators.find(name);
    return found == creators.end() ? nullptr : found->second();
}

// t gets its place among w's partners before the one on its device.
void addPartnerInFront(const AlgoUnitPtr& w, const AlgoUnitPtr& t) {
    if (!t->mFunc || t->mMainAlgo == w->mMainAlgo) {
        VYN_LOGE(LOGIC, "setParallelAlgo failed!, algoUnit is empty!!");
        return;
    }
    auto& partners = w->mParallelUnit.mParallelAlgos;
    // With p already on t's device, p is made to wait for t and t takes p's slot in the list. A
    // device not yet present simply adds a partner.
    const auto same = std::find_if(partners.begin(), partners.end(),
                                   [&](const AlgoUnitPtr& unit) { return unit->mDeviceName == t->mDeviceName; });
    if (same == partners.end()) {
        partners.push_back(t);
    } else {
        (*same)->fillDependency(t);
        *same = t;
    }
    w->mParallelUnit.isParallel = true;
}

}  // namespace

PipelineConstructor::PipelineConstructor(std::vector<std::string>& algoList, PictralData* data)
    : mAlgoList(algoList), mEndCaptureUnit(std::make_shared<AlgoUnit>(kEndCapturePipeline)) {
    classifyAlgoUnit(data->capMode);
    // The end unit is in none of the maps, so its capture mode is set here and its links are cut
    // separately in the destructor.
    mEndCaptureUnit->mCapMode = data->capMode;
    mNeedCallAddFrame = data->param<bool>("need_call_add_frame", true);
}

// The units name each other as predecessors, areas and partners: without this none would ever be released.
PipelineConstructor::~PipelineConstructor() {
    // A unit found in several maps is cleared more than once; the later rounds meet empty lists.
    for (auto* units : {&mWAlgoMap, &mRAlgoMap, &mTotalUsedMap, &mFaceMap})
        for (auto& [name, list] : *units)
            for (const AlgoUnitPtr& unit : list) unit->deleteRefFunobj();
    mEndCaptureUnit->deleteRefFunobj();
    // The black list belongs to the ruler, so it does not go away with this object.
    PipelineRuler::getRuler().removeAllBlackList();
}

// ---- the units of a capture

void PipelineConstructor::classifyAlgoUnit(int capMode) {
    VYN_LOGI(BLOCK, "E");
    for (const std::string& algoFlag : mAlgoList) {
        for (const auto& [name, create] : FuncContainer().getCreatorSet(algoFlag)) {
            AlgoUnitPtr unit = create();
            if (unit) {
                // The mode selects which of the unit's times apply, so it is set before the unit
                // enters a map.
                unit->mCapMode = capMode;
                PipelineRuler::getRuler().needSetBlackList(unit);
            }
            algoUnitInsert(mTotalUsedMap, unit);
            // Nulls and units without a function end here; algoUnitInsert has already turned them
            // away.
            if (!isReal(unit)) continue;
            if (changesFace(*unit)) algoUnitInsert(mFaceMap, unit);
            // Each real unit lands in exactly one of the write and read maps, whether or not it is
            // in the face map too.
            algoUnitInsert(unit->mIsWrite ? mWAlgoMap : mRAlgoMap, unit);
        }
    }
    printAlgoUnitInfo(mTotalUsedMap, "totalUsed");
    printAlgoUnitInfo(mWAlgoMap, "\nWrite");
    printAlgoUnitInfo(mRAlgoMap, "Read");
    printAlgoUnitInfo(mFaceMap, "FaceModify");
    // Names are resolved only after the loop over all algorithms, since a unit may name one from
    // an algorithm further down the list.
    for (auto& [name, list] : mTotalUsedMap)
        for (const AlgoUnitPtr& unit : list) unit->initialize(mTotalUsedMap);
}

void PipelineConstructor::algoUnitInsert(AlgoUnitMap& units, const AlgoUnitPtr& unit) {
    if (!isReal(unit)) {
        VYN_LOGI(BLOCK, "insert AlgoUnit  is nullptr");
        return;
    }
    units[unit->mSubAlgoName].push_back(unit);
    VYN_LOGI(BLOCK, "subAlgoName: %s", unit->mSubAlgoName.c_str());
}

void PipelineConstructor::printAlgoUnitInfo(AlgoUnitMap& units, std::string title) {
    title += " algoUnit:";
    for (const auto& [name, list] : units)
        for (const AlgoUnitPtr& unit : list) title += " " + unit->mFuncName;
    VYN_LOGI(BLOCK, "%s", title.c_str());
}

// An unknown name gets a new empty list in the map, so the reference is valid in that case too.
std::vector<AlgoUnitPtr>& PipelineConstructor::getAlgoUnitSpListBySubAlgoName(std::string& subAlgoName) {
    return mTotalUsedMap[subAlgoName];
}

// ---- the end of the capture

void PipelineConstructor::initEndCaptureUnit() {
    // Replaces the device and times that the one-name constructor read for this unit.
    mEndCaptureUnit->mDeviceName = "CPU";
    mEndCaptureUnit->initFuncTime(PipelineRuler::getRuler().mEndCaptureTime, 4);
}

// The given unit waits for the end unit, not the other way round.
void PipelineConstructor::setEndCaptureDependency(AlgoUnitPtr unit) { unit->fillDependency(mEndCaptureUnit); }

void PipelineConstructor::setEndCaptureDataType(DataType type) {
    const DataType current = mEndCaptureUnit->mDataContainer.getDataType();
    // RAW meeting YUV becomes DATA_TYPE_IGNORE, which isSameDataType accepts beside every type.
    const bool isMixed =
        (type == DATA_TYPE_YUV && current == DATA_TYPE_RAW) || (type == DATA_TYPE_RAW && current == DATA_TYPE_YUV);
    const DataType next = isMixed ? DATA_TYPE_IGNORE : type;
    VYN_LOGI(BLOCK, "inputDataType: %s, curDataType: %s, setDataType: %s", dataType2String(type).c_str(),
             dataType2String(current).c_str(), dataType2String(next).c_str());
    mEndCaptureUnit->setDataType(next);
}

// When frames need not be added by call, consumers stop counting them and wait for the end unit
// instead. Otherwise nothing changes.
void PipelineConstructor::clearDataDependency(AlgoUnitMap& units) {
    if (mNeedCallAddFrame) return;
    for (auto& [name, list] : units) {
        for (const AlgoUnitPtr& unit : list) {
            DataTypeContainer& container = unit->mDataContainer;
            if (!container.isFrameConsumer) continue;
            container.frames.clear();
            container.dataNum = 0;
            VYN_LOGI(LOGIC, "sugalgoName: %s, dependency number: %d", unit->mFuncName.c_str(), container.dataNum);
            unit->fillDependency(mEndCaptureUnit);
        }
    }
}

// ---- removing units

void PipelineConstructor::setRemoveAlgoUnitList(std::vector<std::string>& names) { mRemoveAlgoUnitList = names; }

// No unit may be linked to a removed one: it would wait for ever.
void PipelineConstructor::modifyAlgoInfo(const std::vector<std::string>& names) {
    // The maps share units, so a name has to be taken out of every one of them.
    for (const std::string& name : names)
        for (auto* units : {&mTotalUsedMap, &mWAlgoMap, &mRAlgoMap, &mFaceMap}) removeAlgoUnit(*units, name);
}

void PipelineConstructor::removeAlgoUnit(AlgoUnitMap& units, const std::string& name) {
    VYN_LOGI(BLOCK, "removeAlgoUnit");
    for (auto& [subAlgoName, list] : units) {
        std::erase_if(list, [&](const AlgoUnitPtr& unit) {
            // Done for each unit before the name test, because the units that stay are the ones
            // that could still wait for the removed one.
            removeAlgoUnitFromDependency(unit->mDependency, name);
            if (unit->mFuncName != name) return false;
            // Other holders may keep the object alive after it leaves this list; without its links
            // it no longer holds on to further units.
            unit->deleteRefFunobj();
            VYN_LOGI(BLOCK, "%s erase %s", unit->mFuncName.c_str(), name.c_str());
            return true;
        });
    }
}

void PipelineConstructor::removeAlgoUnitFromDependency(std::vector<AlgoUnitPtr>& list, const std::string& name) {
    std::erase_if(list, [&](const AlgoUnitPtr& unit) {
        if (unit->mFuncName != name) return false;
        VYN_LOGI(BLOCK, "%s dependency removeObj %s", unit->mFuncName.c_str(), name.c_str());
        return true;
    });
}

// ---- copies of the frame

bool PipelineConstructor::needCopyFrame(const AlgoUnitPtr& unit, const AlgoUnitPtr& w) {
    // A copy makes sense only for two units without an order between them: neither may be among
    // the other's predecessors, at any depth, and their face types must let them run side by side.
    return !unit->isDependenedBy(w->mDependency) && !w->isDependenedBy(unit->mDependency) && w->mFunc &&
           unit->paralAvailable(w);
}

AlgoUnitPtr PipelineConstructor::getCopyFromAlgoUnit(const std::vector<AlgoUnitPtr>& list) {
    // The sub-algorithm name is compared because addCopyFrameToNode lengthens the function name.
    // When nothing matches, the result has no function, so isReal rejects it.
    const auto found = std::find_if(list.begin(), list.end(),
                                    [](const AlgoUnitPtr& unit) { return unit->mSubAlgoName == kCopyFrame; });
    return found == list.end() ? std::make_shared<AlgoUnit>() : *found;
}

// Lets a frame consumer reuse a copy already planned for one of its predecessors. A writing
// predecessor rules this out. On success the unit is also entered among the copy's targets, so
// this is more than a query.
bool PipelineConstructor::needToSetCopyTarget(const AlgoUnitPtr& unit) {
    if (!unit->mDataContainer.isFrameConsumer) return false;
    AlgoUnitPtr copy;
    for (const AlgoUnitPtr& before : unit->mDependency) {
        if (before->mIsWrite) return false;
        // The marked predecessor is not the copy itself; the copy is one step further back, as
        // conversion waits for copy. With several marked predecessors the last one decides.
        if (before->mIsCopyTarget) copy = getCopyFromAlgoUnit(before->mDependency);
    }
    if (!isReal(copy)) return false;
    copy->mCopyTargets.push_back(unit->mFuncName);
    return true;
}

// The copy is made before w starts to change the frame; then the conversion and the unit work on the copy beside w.
int PipelineConstructor::addCopyFrameToNode(const AlgoUnitPtr& unit, const AlgoUnitPtr& w) {
    FuncContainer container;
    const auto& copiers = container.getCreatorSet(kCopyFrame);
    if (copiers.empty()) VYN_LOGE(LOGIC, "copyFrameNode lost ,what's wrong???");
    const auto& converters = container.getCreatorSet(kRaw2Yuv);
    if (converters.empty()) VYN_LOGE(LOGIC, "rtoyProcessParallel lost ,what's wrong???");
    const AlgoUnitPtr copy = makeUnit(copiers, "doCopyFrameItf");
    const AlgoUnitPtr conversion = makeUnit(converters, "rtoyProcessParallel");
    // Nothing has been linked or entered in a map up to here, so returning 0 leaves the graph as
    // it was.
    if (!isReal(unit) || !isReal(copy) || !isReal(conversion)) return 0;

    // Being in mTotalUsedMap is also what gets the links of both new units cut by the destructor.
    algoUnitInsert(mTotalUsedMap, copy);
    algoUnitInsert(mTotalUsedMap, conversion);
    // Links are checked by function name, so the names are made distinct before linking. For a
    // unit "x" the copy becomes "doCopyFrameItfx"; a second copy under the bare name would be
    // taken for the first.
    copy->mFuncName += unit->mFuncName;
    conversion->mFuncName += unit->mFuncName;
    copy->mCopyTargets.push_back(unit->mFuncName);
    copy->mCopyTargets.push_back(conversion->mFuncName);
    conversion->mIsCopyTarget = true;
    unit->mIsCopyTarget = true;

    // These calls ask for this order: what w waited for, then copy, then w and conversion side by
    // side, then unit after conversion as w's partner.
    conversion->fillDependency(copy);
    copy->mergeDependency(w);
    w->fillDependency(copy);
    unit->fillDependency(conversion);
    w->setParallelAlgo(unit);
    // The result is what w has left on the unit's device: 40 left and 50 needed give -10, an
    // overrun.
    return w->updateFuncTime(unit);
}

// ---- time on shared devices

void PipelineConstructor::updateNegativeTime(const std::string& algoFlag, const AlgoUnitPtr& unit, int& time) {
    // A negative time is an overrun that is passed on to the writing units from algoFlag onwards
    // in the list. If no unit can absorb it, time is still negative when the call returns.
    if (time >= 0 || !isReal(unit) || algoFlag.empty()) return;
    VYN_LOGI(BLOCK, "%s need to shared Device time with %s ", algoFlag.c_str(), unit->mFuncName.c_str());
    const auto& parallelDevices = PipelineRuler::getRuler().getParallelDevice();
    const std::string& device = unit->mDeviceName;
    const bool mayShare = std::find(parallelDevices.begin(), parallelDevices.end(), device) != parallelDevices.end();
    for (auto entry = std::find(mAlgoList.begin(), mAlgoList.end(), algoFlag); entry != mAlgoList.end(); ++entry) {
        for (const AlgoUnitPtr& w : mWAlgoMap[*entry]) {
            // On a device that cannot be shared the two must run one after the other: w waits for
            // the unit, and the overrun is settled.
            if (w->mDeviceName == device && !mayShare) {
                w->fillDependency(unit);
                time = 0;
            } else {
                // With -20 owed, a w with 50 left goes to 30 and the search ends. A w with 15 left
                // goes to -5, and the next one is asked for only those 5.
                time = w->updateFuncTime(device, time);
                addPartnerInFront(w, unit);
            }
            if (time >= 0) return;
        }
    }
}

}  // namespace android::pipeline
