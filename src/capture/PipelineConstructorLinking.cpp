// Who waits for whom: units that change the frame form a chain, units that only read it run beside that chain.

#include <pictral/PipelineConstructor.h>

#include <pictral/PipelineRuler.h>
#include <pictral/ProcPipeline.h>
#include <pictral/VYNCoreLog.h>

#include <algorithm>
#include <utility>

namespace android::pipeline {

// The order matters: linkRAlgoUnit looks at the dependencies that the two earlier steps have laid
// down, and units are taken out only once the links are made. Whatever the caller had in out ends
// up in mTotalUsedMap through the swap.
void PipelineConstructor::createPipeline(AlgoUnitMap& out) {
    initEndCaptureUnit();
    linkWAlgoUnit();
    linkAreaUnit();
    linkRAlgoUnit();
    for (const std::string& name : mRemoveAlgoUnitList) removeAlgoUnit(mTotalUsedMap, name);
    out.swap(mTotalUsedMap);
}

void PipelineConstructor::printPipeline() {
    VYN_LOGI(BLOCK, "E");
    for (const std::string& algoFlag : mAlgoList) {
        const auto found = mTotalUsedMap.find(algoFlag);
        if (found == mTotalUsedMap.end()) continue;
        for (const AlgoUnitPtr& unit : found->second) {
            std::string before;
            for (const AlgoUnitPtr& one : unit->mDependency) before += one->mFuncName + "_";
            VYN_LOGI(BLOCK, "Pipeline Name %s, pipeline internal dependency %s, dataDependency %d",
                     unit->mFuncName.c_str(), before.c_str(), static_cast<int>(unit->mDataContainer.frames.size()));
        }
    }
    VYN_LOGI(BLOCK, "X");
}

// The open units of a sub-algorithm follow the last writing unit of the nearest one before it.
void PipelineConstructor::linkWAlgoUnit() {
    if (mAlgoList.empty() || mWAlgoMap.empty()) {
        VYN_LOGW(LOGIC, "algoFlag is empty or walgo is empty");
        return;
    }
    // The walk goes from the last sub-algorithm to the first. One without writing units is stepped
    // over while next stays put: in a list A, B, C where B writes nothing, C's units are tied to
    // A's last writer. A non-empty list is needed here, since next + 1 on an empty one would run
    // past rend.
    auto next = mAlgoList.rbegin();
    for (auto cur = next + 1; cur != mAlgoList.rend(); ++cur) {
        VYN_LOGI(BLOCK, "algoFlag is %s, next algoFlag is %s", cur->c_str(), next->c_str());
        auto& writers = mWAlgoMap[*cur];
        if (writers.empty()) {
            if (mRAlgoMap[*cur].empty()) VYN_LOGW(LOGIC, "algoFlag %s is not register", cur->c_str());
            continue;
        }
        // The sort has to come before writers.back(), which is meant to be the writer with the
        // highest mWIndex. Writers with equal indexes keep their former order.
        std::stable_sort(writers.begin(), writers.end(),
                         [](const AlgoUnitPtr& a, const AlgoUnitPtr& b) { return a->mWIndex < b->mWIndex; });
        for (const AlgoUnitPtr& unit : mTotalUsedMap[*next]) unit->updatePreAlgo(writers.back());
        next = cur;
    }
}

// Units that change faces run one after another.
void PipelineConstructor::linkAreaUnit() {
    if (mAlgoList.empty() || mFaceMap.empty()) {
        VYN_LOGW(LOGIC, "mFaceMap is empty or algoFlagName is empty");
        return;
    }
    // next moves on when it has no face units itself or once it has been linked. If it has some
    // but cur has none, it stays and the search goes further forward: with faces in A and C of A,
    // B, C, the step at B does nothing and the step at A makes C's units wait for A's last one.
    auto next = mAlgoList.rbegin();
    for (auto cur = next + 1; cur != mAlgoList.rend(); ++cur) {
        const auto& later = mFaceMap[*next];
        const auto& earlier = mFaceMap[*cur];
        if (later.empty()) {
            VYN_LOGI(BLOCK, "current %s is not faceRelated", next->c_str());
            next = cur;
        } else if (!earlier.empty()) {
            const AlgoUnitPtr& last = earlier.back();
            for (const AlgoUnitPtr& unit : later) {
                VYN_LOGI(BLOCK, "fill %s to %s's dependency", last->mFuncName.c_str(), unit->mFuncName.c_str());
                unit->fillDependency(last);
            }
            next = cur;
        }
    }
}

void PipelineConstructor::linkRAlgoUnit() {
    for (const std::string& algoFlag : mAlgoList) {
        // The time left over from one pairing is handed to updateNegativeTime before the next unit
        // chooses its partner. A fresh record for each sub-algorithm keeps that time from passing
        // into the next one.
        Excess excess;
        for (const AlgoUnitPtr& unit : mRAlgoMap[algoFlag]) {
            fillExecuteArea(unit);
            updateNegativeTime(excess.partner, excess.unit, excess.time);
            const AlgoUnitPtr w = unit->rSelectW(mRAlgoMap);
            // A true partner needs a filled area, a function to run and another main algorithm.
            // The capture's end unit is accepted by its name alone, so units placed beside it pass
            // without these three conditions.
            const bool isPartner = unit->mAreaFilled && w->mFunc && w->mMainAlgo != unit->mMainAlgo;
            if (isPartner || w->mFuncName == kEndCapturePipeline)
                excess = {w->mMainAlgo, unit, runBeside(unit, w)};
            else if (!unit->mAreaFilled && w->mFunc && needToSetCopyTarget(unit))
                VYN_LOGI(BLOCK, "%s setCopyTarget", unit->mFuncName.c_str());
        }
    }
}

void PipelineConstructor::fillExecuteArea(const AlgoUnitPtr& unit) {
    // This is a reference, so the clear below empties the unit's own area. Either of the two
    // placeholders sets off both expansions, and an area that holds neither is dropped.
    auto& area = unit->getExecuteArea();
    if (AlgoUnit::findAlgoUnit(area, "Upper") || AlgoUnit::findAlgoUnit(area, "Lower")) {
        unit->expendExecuteUpper(mAlgoList, mWAlgoMap);
        unit->expendExecuteLower(mAlgoList, mWAlgoMap);
    } else {
        area.clear();
    }
    // Frames of another type than the last ones come earlier than the capture's end.
    if (unit->mDataContainer.isFrameConsumer && unit->mDependency.empty() &&
        !unit->isSameDataType(mEndCaptureUnit->mDataContainer.getDataType()))
        unit->fillExecuteAreaFront(mEndCaptureUnit);
}

int PipelineConstructor::runBeside(const AlgoUnitPtr& unit, const AlgoUnitPtr& w) {
    const char* name = unit->mFuncName.c_str();
    const char* partner = w->mFuncName.c_str();
    VYN_LOGI(BLOCK, "%s actually parallel with %s", name, partner);
    // needCopyFrame is asked only for units that consume frames. If it agrees, addCopyFrameToNode
    // does the linking in place of parallelAlgoUnit, so exactly one of the two runs.
    const bool readsCopy = unit->mDataContainer.isFrameConsumer && needCopyFrame(unit, w);
    const int time = readsCopy ? addCopyFrameToNode(unit, w) : parallelAlgoUnit(w, unit);
    if (time < 0)
        VYN_LOGE(LOGIC, "%s parallel %s cause time negtive, %s is %s algo, %s is %s algo, %s cost %d time", partner,
                 name, partner, w->mDeviceName.c_str(), name, unit->mDeviceName.c_str(), name,
                 unit->expectedTime(unit->mDeviceName));
    // A negative time is logged but still returned, because linkRAlgoUnit passes it on when it
    // comes to the next unit.
    return time;
}

// Partners on one device form a chain beside w; those on different devices run side by side.
int PipelineConstructor::parallelAlgoUnit(const AlgoUnitPtr& w, const AlgoUnitPtr& unit) {
    const char* name = unit->mFuncName.c_str();
    const char* device = unit->mDeviceName.c_str();
    const auto& partners = w->mParallelUnit.mParallelAlgos;
    const auto same = std::find_if(partners.begin(), partners.end(),
                                   [&](const AlgoUnitPtr& one) { return one->mDeviceName == unit->mDeviceName; });
    if (same != partners.end()) {
        // The pointer is copied, so the partner stays valid even if w's list is changed
        // afterwards.
        const AlgoUnitPtr partner = *same;
        VYN_LOGI(BLOCK, "%s using same %s with %s", name, device, partner->mFuncName.c_str());
        const auto& chain = partner->mParallelUnit.mParallelAlgos;
        // The new unit waits for the end of the partner's chain. With P beside w and Q already
        // chained to P, a third unit on that device waits for Q; without Q it waits for P. If the
        // dependency is refused, the unit joins no chain and 0 reports no shortage of time.
        if (!unit->fillDependency(chain.empty() ? partner : chain.back())) return 0;
        partner->setParallelAlgo(unit);
        // Though the unit was added to the partner's chain, its time is charged to w, beside which
        // the whole chain runs.
        return w->updateFuncTime(unit);
    }
    // This is read before setParallelAlgo so that it tells the state without the new unit. It only
    // chooses the log text.
    const bool isFirst = !w->mParallelUnit.isParallel;
    unit->mergeDependency(w);
    w->setParallelAlgo(unit);
    if (isFirst)
        VYN_LOGI(BLOCK, "%s is not parallel yet: target %s", w->mFuncName.c_str(), name);
    else
        VYN_LOGI(BLOCK, "%s 's device %s is differ from %s", name, device, w->mFuncName.c_str());
    return w->updateFuncTime(unit);
}

}  // namespace android::pipeline
