// What the library looks up by name.

#include "algos/Algorithms.h"
#include "algos/Objects.h"
#include "algos/Table.h"

#include <pictral/AlgoInterface.h>

#include <algorithm>
#include <set>

using android::pipeline::SubAlgoInfo;

namespace {

// Encodes the finished picture of a parallel capture and hands it to the client.
int deliver(PictralData* record) {
    // The list for the library is all zeros. Without a record or its interface there is nothing to
    // call, and the result is NO_PICTURE.
    unsigned noFurtherAlgorithm[kAlgoTypeCount]{};
    return record && record->pAlgoInterface ? record->pAlgoInterface->parallelProcess(record, noFurtherAlgorithm)
                                            : algos::NO_PICTURE;
}

// Filled once at the first call, even when threads meet here. Nothing is added later, so the
// pointers that findSubAlgo gives away stay valid.
std::vector<SubAlgoInfo>& subAlgos() {
    static auto& infos = *new auto([] {  // stays: a process may exit while captures run
        // Delivery belongs to no main algorithm and has only a function to process.
        std::vector<SubAlgoInfo> all = {
            {android::SUB_ALGO_POST_PROCESS, android::ALGO_TYPE_NONE, {}, {nullptr, nullptr, nullptr, deliver}}};
        for (const auto& [words, sub, name, isEarly] : algos::algorithms())
            all.push_back(
                {sub, static_cast<uint32_t>(words.type), {}, {words.init, words.uninit, nullptr, words.process}});
        return all;
    }());
    return infos;
}

// The member chooses the key, the id or the main algorithm. The first match wins.
SubAlgoInfo* findSubAlgo(uint32_t SubAlgoInfo::*member, uint32_t number) {
    const auto found = std::find_if(subAlgos().begin(), subAlgos().end(),
                                    [&](const SubAlgoInfo& info) { return info.*member == number; });
    return found == subAlgos().end() ? nullptr : &*found;
}

}  // namespace

// Fills as many entries as fit whole into the given bytes and returns their number. Types without
// an algorithm get an empty entry.
PICTRAL_COMPANION_API int getAlgoWrapperList(AlgoInterfaceFunc* table, size_t bytes) {
    const size_t count = bytes / sizeof(AlgoInterfaceFunc);
    for (size_t type = 0; type < count; ++type) {
        const AlgoType same = type == android::ALGO_TYPE_PRE_RAW2YUV ? android::ALGO_TYPE_RAW2YUV : AlgoType(type);
        const algos::Algorithm* algorithm = algos::findAlgorithm(same);
        table[type] = algorithm ? algorithm->words : AlgoInterfaceFunc();
        // Set after the copy, since ALGO_TYPE_PRE_RAW2YUV borrows the functions of
        // ALGO_TYPE_RAW2YUV but must carry its own number.
        table[type].type = type;
    }
    return static_cast<int>(count);
}

PICTRAL_COMPANION_API void InitItfLogInfoFunc() {}  // the library's own log switches hold here

// The caller owns the new client; the number makes no difference.
PICTRAL_COMPANION_API AlgoClient* createClient(int) { return algos::newClient().release(); }
// This and the trigger are shared objects that the caller must not delete.
PICTRAL_COMPANION_API PipelineManager* getPipelineInstance() { return &algos::pipelines(); }
PICTRAL_COMPANION_API VYNCaptureAlgoTriggerInterfaceBase* getAlgoTriggerInstance() { return &algos::trigger(); }

PICTRAL_COMPANION_API CaptureDecision* getPreProcCaptureDecision() { return algos::newDecision().release(); }

PICTRAL_COMPANION_API SubAlgoInfo* getSubAlgoInfoById(SubAlgoType type) { return findSubAlgo(&SubAlgoInfo::id, type); }
PICTRAL_COMPANION_API SubAlgoInfo* getSubAlgoInfoByMainAlgo(AlgoType type) {
    // The entry for delivery also has ALGO_TYPE_NONE and would be found otherwise.
    return type == android::ALGO_TYPE_NONE ? nullptr : findSubAlgo(&SubAlgoInfo::mainAlgo, type);
}

// Replaces entries of the same name and leaves others in the map. Delivery isn't among them.
PICTRAL_COMPANION_API void getEachSubAlgoUninit(std::map<std::string, int (*)(PictralData*)>* byName) {
    for (const algos::Algorithm& algorithm : algos::algorithms()) (*byName)[algorithm.subName] = algorithm.words.uninit;
}

// Of two entries with one id findSubAlgo would reach only the first, so a repeated id gives -1.
PICTRAL_COMPANION_API int checkSubAlgoUnique() {
    std::set<uint32_t> ids;
    for (const SubAlgoInfo& info : subAlgos())
        if (!ids.insert(info.id).second) return -1;
    return 0;
}
