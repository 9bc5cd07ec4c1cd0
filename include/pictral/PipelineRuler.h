/*
 * Keeps the state shared by the arranging of algorithm units: a scratch list of units, device
 * names, a black list and a comparison of two ints. The makers of units stand apart from it in a
 * static map, looked up by sub-algorithm name and then by unit name. The scope classes at the end
 * each change one rule for as long as their object lives, and the change holds for all users of
 * the ruler, not just for the caller.
 */
#pragma once

#include <pictral/AlgoUnit.h>

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace android::pipeline {

// The process-wide rules of pipeline construction. One construction at a time: its scratch list is shared.
class PICTRAL_API PipelineRuler {
public:
    static PipelineRuler& getRuler();

    // Gives the ruler's own list, not a copy, so units left in it stay alive and are still there
    // for the next construction.
    std::vector<AlgoUnitPtr>& getExecuteAreaInRuler() { return mExecuteAreaInRuler; }
    std::vector<std::string>& getParallelDevice() { return mParallelDeviceList; }
    // Takes no lock, unlike setBlackList and removeBlackList, so do not walk the list while
    // another thread may change it.
    std::vector<std::string>& getBlackList() { return mBlackList; }
    void setBlackList(const std::string& name);
    void removeBlackList(const std::string& name);
    void removeAllBlackList();
    bool inBlackList(const std::string& name);
    static void removeParallelDevice(const std::string& name);
    static std::function<bool(int, int)>& getCompFunction();
    static void setCompFunction(std::function<bool(int, int)> comp);
    static bool comp(int a, int b);
    void needSetBlackList(AlgoUnitPtr& unit);
    // The parameter hides the static comp inside the body, so the order used is the caller's
    // choice.
    int getWIndex(std::vector<AlgoUnitPtr>& list, const AlgoUnitPtr& unit, std::function<bool(int, int)> comp);
    static AlgoUnitPtr getAlgoUnitBySubAlgoName(const std::string& name, AlgoUnitMap& units);
    static AlgoUnitPtr getAlgoUnitBySubAlgoName(const std::string& subAlgoName, const std::string& name,
                                                AlgoUnitMap& units);
    AlgoUnitPtr rSelectW(const AlgoUnitPtr& unit);

    int32_t mEndCaptureTime = 0;
    static std::function<bool(int, int)> sFuncComp;

private:
    PipelineRuler();
    std::vector<AlgoUnitPtr> mExecuteAreaInRuler;
    std::vector<std::string> mParallelDeviceList{"CPU"};
    std::vector<std::string> mBlackList;
    std::mutex mRulerMutex;  // taken by setBlackList and removeBlackList
};

// Where companion libraries register the makers of their units.
class PICTRAL_API FuncContainer {
public:
    using Creators = std::map<std::string, std::function<AlgoUnitPtr()>>;  // by unit name
    static std::map<std::string, Creators> sAlgoUnitMap;                   // by sub-algorithm name
    static Creators empty;

    const Creators& getCreatorSet(std::string subAlgoName);
    static AlgoUnitPtr getFuncCreator(const std::string& subAlgoName, const std::string& name);
};

// Changes of the rules until the end of the scope.
class PICTRAL_API SetBlackList {
public:
    // Give the object a name: an unnamed temporary ends with its own statement, and the rule with
    // it.
    explicit SetBlackList(std::string name);
    ~SetBlackList();
    SetBlackList(const SetBlackList&) = delete;
    SetBlackList& operator=(const SetBlackList&) = delete;

private:
    std::string mName;
};
class PICTRAL_API SetPipelineComp {
public:
    explicit SetPipelineComp(std::function<bool(int, int)> comp);
    ~SetPipelineComp();
    SetPipelineComp(const SetPipelineComp&) = delete;
    SetPipelineComp& operator=(const SetPipelineComp&) = delete;

private:
    // Nested objects must end in reverse order, or an outer comparison is replaced by a stale one.
    std::function<bool(int, int)> mFormer;
};
class PICTRAL_API AddParallelDevice {
public:
    explicit AddParallelDevice(std::string name);
    ~AddParallelDevice();
    AddParallelDevice(const AddParallelDevice&) = delete;
    AddParallelDevice& operator=(const AddParallelDevice&) = delete;

private:
    std::string mName;
};
class PICTRAL_API RemoveParallelDevice {
public:
    explicit RemoveParallelDevice(std::string name);
    ~RemoveParallelDevice();
    RemoveParallelDevice(const RemoveParallelDevice&) = delete;
    RemoveParallelDevice& operator=(const RemoveParallelDevice&) = delete;

private:
    std::string mName;
};

}  // namespace android::pipeline
