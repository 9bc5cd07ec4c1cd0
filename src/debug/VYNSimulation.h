#pragma once

#include <pictral/VYNRecords.h>
#include <pictral/VYNSimulationCase.h>

#include <atomic>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace android {

enum SimulationState : int32_t { SIMULATION_NONE = 0, SIMULATION_RECORD = 1, SIMULATION_REPLAY = 2 };

// What a request, the debug properties and the configuration say of recording and replaying.
struct SimulationSettings {
    std::string caseId;
    int32_t state = SIMULATION_NONE;
    int32_t times = 1;        // how often a case can be replayed
    bool isMultiple = false;  // one case for several captures
};

// A capture with all that it consumes, written to a folder, or read from there in place of the live inputs. Without an
// instance no hook runs. Hooks lock the instance, so that preview threads may call them during a capture; they call no
// manager. Whoever calls one holds a reference.
class VYNSimulation {
public:
    using PreviewResultFunc = ProcessDataResult (*)(int64_t frameId);

    virtual ~VYNSimulation() = default;
    VYNSimulation(const VYNSimulation&) = delete;
    VYNSimulation& operator=(const VYNSimulation&) = delete;

    // The newest one that replays, or records a capture which still awaits its request; mostly null.
    static std::shared_ptr<VYNSimulation> current();
    // Begins what the settings of the request ask for, if that is the given state. Gives the state asked for.
    static int simulationInit(const KV& params, PreviewResultFunc previewResult, int state, const KV& vendorTags);
    static void keepVendorTags(const KV& tags);        // of an initialisation whose part for captures comes later
    static void simulationDestroyInstance(int state);  // the oldest one begun for the state; -1: for any
    static SimulationSettings simulationAcquireInitParams(const KV& params);

    static std::string recordingOf(int64_t identity);  // the case that waits for this capture's picture; "": none
    static void endRecordingOf(int64_t identity);

    // Hooks of the client's calls. They change the lists, which must not be the client's own.
    virtual void simulationStartCapture(KV& params) = 0;
    virtual void simulationAddFrameBuff(std::vector<image_info_t>& frames, KV& params) = 0;
    virtual void simulationProcessImages(std::vector<image_info_t>& frames, KV& params) = 0;
    // Afterwards, with what the client handed in and what the manager got: releases whichever nobody took.
    virtual void simulationFramesSent(const std::vector<image_info_t>&, const std::vector<image_info_t>&, bool) {}
    virtual void simulationAfterProcess() {}
    virtual uint32_t preloadedCount() { return 0; }
    virtual void simulationPreviewDecision(decisionResult_info_t& result, const void* metadata, const KV& params) = 0;

    // For the capture manager.
    static void simulationPreviewDataResult(int64_t frameId, ProcessDataResult& result);  // unchanged: none recorded

    int32_t state() const { return mState; }
    const std::string& caseId() const { return mCaseId; }

    static std::string m_VYNVersion;  // of the client's interface; frames come with the request in version 3

protected:
    VYNSimulation(const SimulationSettings& settings, SimulationState state);

    virtual void prepare(int) {}  // for as many captures
    virtual bool previewResult(int64_t, ProcessDataResult&) { return false; }

    // The name of a frame's files behind the word for their kind: frames with the same buffers are numbered.
    std::string frameName(const image_info_t& frame, int capture);
    std::string paramsPath(const char* call, int capture) const;
    std::string decisionPath(int capture) const;
    static bool comesWithRequest() { return m_VYNVersion == "VYNVersion3"; }
    static VYNVendorTagMap liveVendorTags();
    void closeCapture(int64_t identity);  // of a recording, at its request

    std::mutex mMutex;  // over everything below
    const std::string mCaseId;
    std::string mCaseDir;  // ends with "/"
    const bool mIsMultiple;
    std::atomic<int32_t> mState;
    std::map<std::string, int> mFrameCounts;  // by name, of this capture

private:
    friend bool android::VYNSimulationCaseIdChange(const decisionInput_info_t&, int32_t, bool);
    static std::shared_ptr<VYNSimulation> make(const SimulationSettings& settings, PreviewResultFunc previewResult);
    static void begin(const SimulationSettings& settings, PreviewResultFunc previewResult);
    static std::shared_ptr<VYNSimulation> waitingFor(int64_t identity);
    static std::shared_ptr<VYNSimulation> dropOldest(
        const std::function<bool(const std::shared_ptr<VYNSimulation>&)>& isMeant);
    static int countBegunFor(int state);
    static int referencesTo(const std::shared_ptr<VYNSimulation>& instance);
    static bool isInside(const std::string& caseId);  // it becomes a folder below that of all cases

    static constexpr int32_t kMostTimes = 10;

    const int32_t mBegunFor;  // its first state: a replay without images is switched off

    // The captures of a recording, guarded by the mutex of all instances.
    bool mIsOpen = false;                 // one awaits its request
    std::deque<int64_t> mWithoutPicture;  // identities of those requested
};

}  // namespace android
using android::SimulationState;
using android::VYNSimulation;
using enum android::SimulationState;
