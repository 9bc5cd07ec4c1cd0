// Which pipelines of a cancelled deferred job may be left out, and which algorithms of a job are running.

#include <pictral/VYNCaptureModeManager.h>

#include "model/Names.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNDump.h>

#include <algorithm>

namespace android {

using pipeline::ProcPipeline;

namespace {

// Keeps three records of a deferred job's algorithms: a set of those that have begun, a list with
// one entry for each start still running, and a list of those the interrupt check concerns.
// addRunningAlgo fills them and removeRunningAlgo shortens the two lists, while
// stopParallelDeferJob reads all three to decide whether a stop takes effect. The records are
// guarded by mDeferJobMutex and the pipeline lists by mDispatchMutex, which is taken second where
// both are needed. The bypass checks judge a pipeline by its main algorithms and by its name.
template <class T>
bool removeFirst(std::vector<T>& list, const T& value) {
    const auto found = std::find(list.begin(), list.end(), value);
    if (found == list.end()) return false;
    list.erase(found);
    return true;
}

}  // namespace

bool VYNCaptureModeManager::isBelongToCheckCancelList(ProcPipeline* pipeline) {
    for (int i = 0; i < static_cast<int>(pipeline->unitDescs.size()); ++i)
        if (isOnCheckList(pipeline->getMainAlgo(i))) return true;
    return false;
}

bool VYNCaptureModeManager::isBelongToForbiddenList(const ProcPipeline* pipeline) {
    return std::find(mBypassForbiddenList.begin(), mBypassForbiddenList.end(), pipeline->pipelineName) !=
           mBypassForbiddenList.end();
}

bool VYNCaptureModeManager::isAllowedToBypass(ProcPipeline* pipeline) {
    return !isBelongToCheckCancelList(pipeline) && !isBelongToForbiddenList(pipeline);
}

// Needs mDeferJobMutex. Units without a main algorithm count only when they deliver the picture.
void VYNCaptureModeManager::addRunningAlgo(AlgoType algo, SubAlgoType sub, PictralData* data) {
    Progress* const progress = findWithCopy(data, __func__);
    const AlgoType running = runningAlgo(algo, sub);
    if (!progress || running == ALGO_TYPE_NONE) return;
    // The set keeps an algorithm after its end, because ranExemptAlgo and releaseResource ask what
    // has begun. The list takes duplicates: two units of one algorithm give two entries and need
    // two removals.
    progress->mRunningAlgoSet.insert(running);
    progress->mRunningAlgos.push_back(running);
    auto& checked = progress->mRunningCheckAlgos;
    if (algo != ALGO_TYPE_NONE && isOnCheckList(algo) &&
        std::find(checked.begin(), checked.end(), algo) == checked.end())
        checked.push_back(algo);
}

AlgoType VYNCaptureModeManager::runningAlgo(AlgoType algo, SubAlgoType sub) {
    if (algo != ALGO_TYPE_NONE) return algo;
    return sub == SUB_ALGO_POST_PROCESS || sub == SUB_ALGO_STEP_POST_PROC ? ALGO_TYPE_POST_PROC : ALGO_TYPE_NONE;
}

void VYNCaptureModeManager::removeRunningAlgo(AlgoType algo, PictralData* data) {
    Progress* const progress = findWithCopy(data, __func__);
    if (!progress) return;
    const std::lock_guard lock(mDeferJobMutex);
    const auto found = std::find(progress->mRunningAlgos.begin(), progress->mRunningAlgos.end(), algo);
    if (found == progress->mRunningAlgos.end()) return;
    const std::string name = algoTypeToString(algo);
    if (isOnCheckList(algo)) {
        const std::lock_guard dispatchLock(mDispatchMutex);
        // While a waiting or ready pipeline still has this main algorithm, the entry stays, so a
        // stop request sends a cancel and leaves the job unstopped. Once no pipeline is found, the
        // next stop request can end the job.
        if (checkRemoveAlgo(algo, progress->mProcPipelineV) || checkRemoveAlgo(algo, progress->mReadyPipelines))
            VYN_LOGI(LOGIC, "Check Algo %s not ready for remove", name.c_str());
        else if (removeFirst(progress->mRunningCheckAlgos, algo))
            VYN_LOGI(LOGIC, "Check Algo: %s is removed", name.c_str());
    }
    // The iterator is still valid here, as the steps since the search change mRunningCheckAlgos
    // and not this list. One entry goes for each call.
    progress->mRunningAlgos.erase(found);
    VYN_LOGI(LOGIC, "RunningAlgo: %s removed", name.c_str());
}

bool VYNCaptureModeManager::checkRemoveAlgo(AlgoType algo, std::vector<ProcPipeline>& pipelines) {
    for (ProcPipeline& pipeline : pipelines) {
        for (int i = 0; i < static_cast<int>(pipeline.unitDescs.size()); ++i) {
            const AlgoType main = pipeline.getMainAlgo(i);
            VYN_LOGI(LOGIC, "Pipeline mainAlgo %s", algoTypeToString(main).c_str());
            if (main == algo) return true;
        }
    }
    return false;
}

void VYNCaptureModeManager::dumpProcess(int funcType, unsigned algo, const char* stage, PictralData* data,
                                        unsigned index) {
    if (funcType == ALGO_FUNC_PRE_PROCESS || funcType == ALGO_FUNC_PROCESS)
        VYNDump::dumpProcess(algo, stage, data, index);
}

}  // namespace android
