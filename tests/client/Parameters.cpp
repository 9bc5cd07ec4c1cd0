// The calls that are chosen by a number, and the road of deferred captures.

#include "client/NotingManager.h"

#include <pictral/AppRequests.h>

#include "base/RequestActions.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Calls the exported functions with a NotingManager, and for deferred captures a NotingGoverner,
// behind them and compares the noted calls with the expected ones. The Parameters tests cover
// functions that a number selects, including numbers that select nothing and a missing manager.
// DeferredCaptures sends the same four capture calls with and without a governor, to show which of
// the two receives them. The last test stands apart and checks the callback for requests to the
// app.
class Parameters : public NotingClient {};

TEST_F(Parameters, AreReadByProcessType) {
    const auto read = [](const char* type, int expected = 0) {
        KV out;
        EXPECT_EQ(camVynGetParameters({{"process_type", type}}, out), expected);
        return textOf(out);
    };
    // The figures are those of NotingManager::getRuntimeInfo(), in the order of its fields.
    EXPECT_EQ(read("1"),
              "runtimeinfo_mInputMemSize=10 runtimeinfo_mSingleAlgoMaxRunMem=20 "
              "runtimeinfo_mTotalTimeEstimate=30 runtimeinfo_mProcessCntPending=40");
    EXPECT_EQ(read("13"), "vynget_vyn_version=V001.000.000");
    // Other numbers, and text that is no number, succeed and leave the answer empty.
    for (const char* other : {"0", "2", "no number"}) EXPECT_EQ(read(other), "");
    g_manager = nullptr;
    EXPECT_EQ(read("1", -1), "");
}

TEST_F(Parameters, AreSetByProcessType) {
    // 14 reaches startCapture(), 11 beforeCapture() and 3 deinit(), the last with the module that
    // names the capture side.
    EXPECT_EQ(camVynSetParameters(14, {}, nullptr), 0);
    EXPECT_EQ(camVynSetParameters(11, {}, nullptr), 0);
    EXPECT_EQ(camVynSetParameters(3, {{"vyn_module", "2"}}, nullptr), 0);
    EXPECT_THAT(takeCalls(), ElementsAre("manager start", "manager before", "manager deinit"));
    for (const int nothing : {0, 4, 5, 6, 12, 99}) EXPECT_EQ(camVynSetParameters(nothing, {}, nullptr), 0);
    EXPECT_THAT(takeCalls(), IsEmpty());
    g_manager = nullptr;
    // Without a manager the types that need one fail instead of being passed over.
    for (const int type : {3, 11, 14}) EXPECT_EQ(camVynSetParameters(type, {{"vyn_module", "2"}}, nullptr), -1);
}

TEST_F(Parameters, CancelsSucceedUnlessTheManagerRefuses) {
    // A positive answer counts as success too: 1 becomes 0, and only the -1 comes through.
    for (const auto& [answer, expected] : {std::pair{0, 0}, {1, 0}, {-1, -1}}) {
        manager.result = answer;
        EXPECT_EQ(camVynSetParametersVector(6, {}, nullptr, nullptr, {}), expected);
    }
    EXPECT_EQ(takeCalls().size(), 3u);
    // Type 7 succeeds without reaching the manager.
    EXPECT_EQ(camVynSetParametersVector(7, {}, nullptr, nullptr, {}), 0);
    EXPECT_THAT(takeCalls(), IsEmpty());
    g_manager = nullptr;
    EXPECT_EQ(camVynSetParametersVector(6, {}, nullptr, nullptr, {}), -1);
}

// A client's number must never be read as an address of the library's.
TEST_F(Parameters, NeverBringAddressesOfTheLibrary) {
    // The three address keys stand before, between and after ordinary ones, so the filter must
    // remove 1, 3 and 4 and keep a and b in their order. Start, frame and process calls each have
    // to apply it.
    const KV params{{"preview_result_data_ptr", "1"},
                    {"a", "2"},
                    {"pre_proc_job_res_cb_ptr", "3"},
                    {"defer_job_depth_map_data", "4"},
                    {"b", "5"}};
    slogan_info_v watermark;
    KV answer;
    const std::vector<image_info_t> frames(1);
    EXPECT_EQ(camVynStartCapture(params), 0);
    EXPECT_EQ(textOf(manager.params), "a=2 b=5");
    EXPECT_EQ(camVynAddFrameBuff(frames, params, {}, answer), 0);
    EXPECT_EQ(textOf(manager.params), "a=2 b=5");
    EXPECT_EQ(camVynProcessSV(nullptr, params, frames, {}, watermark), 0);
    EXPECT_EQ(textOf(manager.params), "a=2 b=5");
}

class DeferredCaptures : public NotingClient {
protected:
    // One capture in the order of a client: start, frame, process, cancel. Each call gets the same
    // params, since the choice between manager and governor is made call by call.
    void take(const KV& params) {
        slogan_info_t watermark;
        KV answer;
        const std::vector<image_info_t> frames(1);
        EXPECT_EQ(camVynStartCapture(params), 0);
        EXPECT_EQ(camVynAddFrameBuff(frames, params, {}, answer), 0);
        EXPECT_EQ(camVynProcess(nullptr, params, frames, {}, watermark), 0);
        EXPECT_EQ(camVynCancelProcess(params, {}), 0);
    }
    // The key appears twice on purpose: "0" followed by "1" must count as deferred, whereas the
    // single "0" used further down is a live capture.
    const KV deferred{{"capture_job_type", "0"}, {"capture_job_type", "1"}};
};

TEST_F(DeferredCaptures, AreTheGovernorsWhoHearsOfLiveOnes) {
    take(deferred);
    // Without a governor even a deferred capture goes to the manager, and executing a deferred job
    // fails with -1.
    EXPECT_THAT(takeCalls(), ElementsAre("manager start", "manager frame", "manager process", "manager cancel"));
    KV answer;
    EXPECT_EQ(camVynExcuteDeferJob(9, {}, answer), -1);

    g_pGoverner = &governer;
    take(deferred);
    EXPECT_THAT(takeCalls(), ElementsAre("governor start", "governor frame", "governor process", "governor cancel"));
    take({{"capture_job_type", "0"}});
    // For a live capture the governor hears status 0 before the start and status 1 after the
    // processing. The cancel goes to the governor here although the manager did the rest.
    EXPECT_THAT(takeCalls(), ElementsAre("governor status 0", "manager start", "manager frame", "manager process",
                                         "governor status 1", "governor cancel"));
    EXPECT_EQ(camVynExcuteDeferJob(9, {}, answer), 0);
    EXPECT_THAT(takeCalls(), ElementsAre("governor execute 9"));
}

TEST_F(NotingClient, KeepsWhatARefusedCallDidNotTake) {
    slogan_info_t watermark;
    watermark.sloganWidth = 12;
    manager.result = -1;
    EXPECT_EQ(camVynProcess(nullptr, {}, std::vector<image_info_t>(1), {}, watermark), -1);
    // A refused call leaves the caller's watermark at 12, so the caller can still use it; the
    // accepted call below takes it and leaves 0 behind.
    EXPECT_EQ(watermark.sloganWidth, 12);
    manager.result = 0;
    EXPECT_EQ(camVynProcess(nullptr, {}, std::vector<image_info_t>(1), {}, watermark), 0);
    EXPECT_EQ(watermark.sloganWidth, 0);
}

TEST_F(DeferredCaptures, NeedTheGovernorsInitialisationAroundTheManagers) {
    g_pGoverner = &governer;
    EXPECT_EQ(camVynInit(nullptr, {}, {}, nullptr), 0);
    EXPECT_EQ(camVynDeinit(nullptr, {}), 0);
    // The governor is initialised first and ended last. Its saveInitParams() follows the manager's
    // init.
    EXPECT_THAT(takeCalls(), ElementsAre("governor init", "manager init", "governor saveInitParams", "manager deinit",
                                         "governor deInit"));
    camVynDestroy();
    EXPECT_EQ(g_manager, &manager) << "stays with its governor";
}

TEST_F(DeferredCaptures, CountAsMemoryAndAsHeldBuffers) {
    g_pGoverner = &governer;
    runtime_info_t info;
    // The governor counts bytes and mInputMemSize megabytes, so 6144 << 20 bytes add 6144 to the
    // manager's 10. That many bytes don't fit into 32 bits, which would show a narrowing on the
    // way.
    for (const int64_t megabytes : {0, 3, 6144}) {
        governer.cacheMemory = megabytes << 20;
        EXPECT_EQ(camVynGetRuntimeInfo(nullptr, info), 0);
        EXPECT_EQ(info.mInputMemSize, 10 + megabytes);
    }
    // The governor's 100 and the manager's 7 are added; without a governor the 7 remains, and
    // without a manager the answer is 0.
    EXPECT_EQ(camVynGetHoldBuffers(nullptr, 7), 107);
    g_pGoverner = nullptr;
    EXPECT_EQ(camVynGetHoldBuffers(nullptr, 7), 7);
    g_manager = nullptr;
    EXPECT_EQ(camVynGetHoldBuffers(nullptr, 7), 0);
}

TEST_F(DeferredCaptures, CountWhenTheNextOneIsDecided) {
    const auto figures = [] {
        decisionResult_info_t decision;
        // The decision call writes its figures into params, which starts empty, so the text shows
        // exactly what was added.
        KV params, unused;
        EXPECT_EQ(camVynPreviewDecision(decision, nullptr, params, unused), 0);
        return textOf(params);
    };
    // Done while there is no governor, so the figures below are first seen as -1, the mark for a
    // missing governor.
    camVynInit(nullptr, {}, {}, nullptr);
    EXPECT_EQ(figures(),
              "vyn_cache_memory=-1 defer_job_amount=-1 govern_capture_times=-1 burst_defer_job_amount=-1");
    g_pGoverner = &governer;
    // Here the figure stays in bytes: 3 << 30 is 3221225472, more than a signed 32-bit number
    // holds.
    governer.cacheMemory = int64_t{3} << 30;
    EXPECT_EQ(figures(),
              "vyn_cache_memory=3221225472 defer_job_amount=4 govern_capture_times=6 burst_defer_job_amount=5");
}

TEST(AppRequests, ReachTheLatestFunction) {
    TransactMap request{{"question", {"6"}}}, reply;
    // Has to come before any callback is set, since the refusal depends on there being none.
    EXPECT_FALSE(requestAction(JNI_ACTION_NEW_GLOBAL_REF, &request, &reply));
    setRequestActionCallback([](JNIAction, TransactMap*, TransactMap*) { return 0; });
    // Replaces the function set just before. Its -1 doesn't make requestAction() fail, which
    // reports only that there was a function to call.
    setRequestActionCallback([](JNIAction action, TransactMap* in, TransactMap* out) {
        (*out)["answer"] = {std::to_string(action) + in->at("question").at(0)};
        return -1;
    });
    EXPECT_TRUE(requestAction(JNI_ACTION_NEW_GLOBAL_REF, &request, &reply));
    // The first 6 is the action's number, the second the question's text.
    EXPECT_EQ(reply["answer"], std::vector<std::string>{"66"});
}

}  // namespace
