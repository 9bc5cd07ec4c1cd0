#pragma once

#include <pictral/DataTypeContainer.h>
#include <pictral/VYNRecords.h>

#include <cstdint>
#include <initializer_list>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace android::pipeline {

class AlgoUnit;
using AlgoUnitPtr = std::shared_ptr<AlgoUnit>;
using AlgoUnitMap = std::map<std::string, std::vector<AlgoUnitPtr>>;  // by sub-algorithm name
using AlgoUnitFunc = int (*)(PictralData*);

// The names of the hardware devices that units may run on.
class PICTRAL_API HWDeviceFactory {
public:
    static HWDeviceFactory* getInstance();
    static std::vector<std::string>& getHWDeviceList();
    static std::vector<std::string> sHWDeviceList;

private:
    HWDeviceFactory();
};

struct PICTRAL_API ParallelUnit {
    bool isParallel = false;
    bool sharedDevice = false;
    std::vector<AlgoUnitPtr> mParallelAlgos;

    void reset();  // leaves the flags
};

// One step of a capture: a function with its names, the place it may take among the other steps, and what it waits for.
// "Upper", "Lower", "NONE" and "bufferClasp" name no real unit; a unit without function stands for one resolved by name
// later.
class PICTRAL_API AlgoUnit {
public:
    AlgoUnit();
    explicit AlgoUnit(const std::string& name);
    AlgoUnit(const std::string& mainAlgo, const std::string& subAlgoName, const std::string& name, AlgoUnitFunc func,
             const std::string& area, AlgoFuncType funcType, bool isWrite);
    AlgoUnit(const std::string& mainAlgo, const std::string& subAlgoName, const std::string& name, AlgoUnitFunc func,
             const std::string& area, int wIndex, AlgoFuncType funcType, bool isWrite);
    AlgoUnit(const std::string& mainAlgo, const std::string& subAlgoName, AlgoUnitFunc func, AlgoFuncType funcType);
    AlgoUnit(const AlgoUnit& other);
    AlgoUnit& operator=(const AlgoUnit&) = delete;

    void readDataFromJson(const std::string& name);
    void initFuncTime(int time, int count);
    int updateFuncTime(const std::string& device, int time);
    int updateFuncTime(const AlgoUnitPtr& other);
    int expectedTime(const std::string& device);  // ms in the unit's capture mode; 0 when unknown
    void initExecuteArea(std::initializer_list<std::string> names);
    std::vector<AlgoUnitPtr>& getExecuteArea() { return mExecuteArea; }
    void regDependency(std::initializer_list<std::string> names);
    bool fillDependency(const AlgoUnitPtr& unit);
    bool fillDependency(const AlgoUnitPtr&& unit) { return fillDependency(unit); }
    bool fillDependency(const std::string& name, AlgoUnitMap& units);
    void mergeDependency(const AlgoUnitPtr& other);
    void addalgoUnitSpNodeAfter(const AlgoUnitPtr& a, const AlgoUnitPtr& b);
    void updatePreAlgo(const AlgoUnitPtr& w);
    void setParallelAlgo(const AlgoUnitPtr& unit);
    bool paralAvailable(const AlgoUnitPtr& unit);
    bool isSameSp(const AlgoUnitPtr& unit);
    bool isSameDataType(DataType type);
    void setDataType(DataType type);
    static bool findAlgoUnit(const std::vector<AlgoUnitPtr>& list, const std::string& name);
    bool isDependenedBy(const std::vector<AlgoUnitPtr>& list);
    void initialize(AlgoUnitMap& units);
    void expendExecuteUpper(const std::vector<std::string>& algoList, AlgoUnitMap& wUnits);
    void expendExecuteLower(const std::vector<std::string>& algoList, AlgoUnitMap& wUnits);
    void fillExecuteAreaFront(const AlgoUnitPtr& unit);
    void fillExecuteAreaBack(const AlgoUnitPtr& unit);
    AlgoUnitPtr rSelectW(AlgoUnitMap& units);
    void deleteRefFunobj();

    std::string mMainAlgo, mSubAlgoName, mFuncName, mDeviceName;
    std::string mFaceType = "modifyNoFace";  // or "modifyFace", "modifyBoth"
    std::vector<std::string> mCopyTargets;
    AlgoUnitFunc mFunc = nullptr;
    bool mIsWrite = false;
    bool mIsCopyTarget = false;
    int32_t mWIndex = 0;
    AlgoFuncType mFuncType = ALGO_FUNC_TOTAL;
    std::vector<AlgoUnitPtr> mExecuteArea;
    bool mAreaFilled = false;
    std::vector<AlgoUnitPtr> mDependency;
    std::vector<std::string> mNextPipelines;
    DataTypeContainer mDataContainer;
    std::mutex mDependencyMutex;                   // over mDependency
    std::mutex mTimeMutex;                         // over mFuncTime
    std::map<std::string, int32_t> mFuncTime[36];  // expected ms by device, for each capture mode
    int32_t mCapMode = 0;
    ParallelUnit mParallelUnit;

private:
    bool mayWaitFor(const AlgoUnitPtr& unit);  // false when it does so already, or the other one waits for it
    bool mayEnterArea(const AlgoUnitPtr& unit);
};

}  // namespace android::pipeline
