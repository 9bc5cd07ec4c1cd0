// Users of the algorithms and of the resources that they share.

#include "algo/AlgoTest.h"

#include <chrono>
#include <cstdlib>
#include <thread>

namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

class Algorithms : public AlgoTest {};

// Asks for the algorithms without making the capture a user of the interface.
const KV kAlgosOnly = {{"init_or_uninit_only_algo", "1"}};

TEST_F(Algorithms, AreInitialisedForTheirFirstUserAndReleasedAfterTheLast) {
    makeInterface();
    // MFLL is in both captures and is initialised for the first alone, so the two inits give two
    // calls and not three.
    const auto one = capture({ALGO_TYPE_MFLL}), both = capture({ALGO_TYPE_MFLL, ALGO_TYPE_HDR});
    algos->init(one.get());
    algos->init(both.get());
    EXPECT_THAT(control.calls(), ElementsAre("init mfll", "init hdr"));
    // Message 5 follows the users, not the algorithms: each of the two captures causes one.
    EXPECT_EQ(messages(5).size(), 2u);
    control.forgetCalls();
    algos->uninit(one.get());
    // MFLL still has the other capture as its user, so nothing is released yet.
    EXPECT_THAT(control.calls(), IsEmpty());
    algos->uninit(both.get());
    EXPECT_THAT(control.calls(), ElementsAre("uninit mfll", "uninit hdr"));
}

TEST_F(Algorithms, AreAllReleasedWithTheLastUserOfTheInterface) {
    makeInterface();
    // Both want MFLL, but only the first counts as a user of the interface. When it leaves, MFLL
    // is released although the second has not given it up.
    const auto user = capture({ALGO_TYPE_MFLL}), further = capture({ALGO_TYPE_MFLL}, kAlgosOnly);
    algos->init(user.get());
    algos->init(further.get());
    EXPECT_EQ(messages(5).size(), 1u) << "a further algorithm is no new user";
    algos->uninit(user.get());
    EXPECT_THAT(control.calls(), ElementsAre("init mfll", "uninit mfll"));

    algos->uninit(user.get());  // of nobody
    // Neither of these two may take a count below zero or release anything twice. If one did, the
    // init that follows would not start MFLL again.
    algos->uninit(further.get());
    algos->init(user.get());
    EXPECT_THAT(control.calls(), ElementsAre("init mfll", "uninit mfll", "init mfll"));
}

TEST_F(Algorithms, MayBeMissing) {
    // An interface without a library must at least come into being and go again.
    const AlgoInterface none(nullptr, nullptr, nullptr, false);
    control.offered[testalgos::INIT][ALGO_TYPE_HDR] = false;
    makeInterface();
    // HDR has lost its init entry above, and the other two are bare numbers cast to the type. None
    // leads to a call.
    const auto record = capture({ALGO_TYPE_HDR, static_cast<AlgoType>(93), static_cast<AlgoType>(200)});
    algos->init(record.get());
    algos->init(nullptr);
    algos->uninit(nullptr);
    EXPECT_THAT(control.calls(), IsEmpty());
    // The capture still counts as a user though none of its algorithms could start; the null
    // records do not.
    EXPECT_EQ(messages(5).size(), 1u);
}

TEST_F(Algorithms, KeepThePhoneAwakeWhileTheyAreUsed) {
    configure(R"("com.kelmar.vyn.isp.wakelock.type": {"type": "int", "value": [1]})");
    makeInterface();
    algos->initWakelockGuard();
    algos->openIspDev(nullptr);
    algos->openIspDev(nullptr);
    algos->closeIspDev();
    // The lock has gone through 1, 2 and 1 users, and only the step from 0 to 1 is told.
    ASSERT_EQ(messages(17).size(), 1u);
    algos->closeIspDev();
    // If this surplus close were counted, the next open would reach 0 instead of 1 and the third
    // message would be missing.
    algos->closeIspDev();  // of nobody
    algos->openIspDev(nullptr);
    std::vector<std::string> actions;
    for (const Message& message : messages(17)) {
        ASSERT_EQ(message.results.size(), 1u);
        EXPECT_EQ(VYNParamsHolder::get(message.results[0].params, "wakelock_name"), "CAMERA_VYN_ISP");
        actions.push_back(VYNParamsHolder::get(message.results[0].params, "wakelock_action"));
    }
    // "0" is sent when the first user comes and "1" when the last one goes.
    EXPECT_THAT(actions, ElementsAre("0", "1", "0"));
}

// A client may stop the library, then give it up, while a picture is with it.
TEST_F(Algorithms, LeaveTheEncodersToTheOtherUsersAtTheirEnd) {
    configure(R"("com.kelmar.vyn.isp.wakelock.type": {"type": "int", "value": [1]})");
    makeInterface();
    algos->initWakelockGuard();
    const auto record = capture({});
    // Both pairs of methods must behave alike, so the same steps run through pointers to members.
    const struct {
        void (AlgoInterface::*begin)(void*);
        void (AlgoInterface::*end)(void*);
    } managers[] = {{&AlgoInterface::initResource, &AlgoInterface::deinitResource},
                    {&AlgoInterface::init, &AlgoInterface::uninit}};
    size_t changes = 0;  // encoders and wake lock go together
    for (const auto& [begin, end] : managers) {
        (*algos.*begin)(record.get());
        algos->openIspDev(record.get());
        // The second end has no begin of its own and must not use up the place of openIspDev. So
        // one message has come after both ends, the second follows closeIspDev, and the next pair
        // brings the third and fourth.
        for (int i = 0; i < 2; ++i) (*algos.*end)(record.get());
        EXPECT_EQ(messages(17).size(), ++changes);
        algos->closeIspDev();
        EXPECT_EQ(messages(17).size(), ++changes);
    }
}

class Runtime : public AlgoTest {
protected:
    // Puts the companion library where the phone would have it and collects what it logs under its
    // own tag. The unloading comes later than the calls of the test, so the lines are shared under
    // a mutex.
    Runtime() {
        phone.library("/odm/lib64/libZOLT.so", COMPANIONS_DIR "/libZOLT.so");
        standin::logTo([this](int, const char* tag, const char* text) {
            if (std::string(tag) != "ZOLT") return;
            std::lock_guard lock(mutex);
            lines.push_back(text);
        });
    }
    // The hook uses the mutex and the lines of this class, which are gone before the base class
    // releases the interface. It has to be taken out first.
    ~Runtime() override { standin::logTo(nullptr); }
    std::vector<std::string> changes() {
        std::lock_guard lock(mutex);
        return lines;
    }
    std::mutex mutex;
    std::vector<std::string> lines;
};

TEST_F(Runtime, IsUnloadedSomeTimeAfterItsLastUser) {
    makeInterface();
    EXPECT_THAT(changes(), IsEmpty());
    // Each open comes before the delay of the previous close has passed, so the three rounds load
    // the library once.
    for (int i = 0; i < 3; ++i) {
        algos->openIspDev(nullptr);
        algos->closeIspDev();
    }
    // Taken after the last close, so the time measured below is that of the delay. The loop stops
    // after ten seconds, so a library that stays loaded fails the test instead of hanging it.
    const auto start = std::chrono::steady_clock::now();
    EXPECT_THAT(changes(), ElementsAre("load, users of the skeleton: 1"));
    while (changes().size() < 2 && std::chrono::steady_clock::now() < start + 10s) std::this_thread::sleep_for(20ms);
    EXPECT_GE(std::chrono::steady_clock::now() - start, 2900ms);
    EXPECT_THAT(changes(), ElementsAre("load, users of the skeleton: 1", "unload, users of the skeleton: 0"));
    // The unloading is not final: a new user causes a third line.
    algos->openIspDev(nullptr);
    EXPECT_EQ(changes().size(), 3u);
}

TEST_F(Runtime, ThatCannotBeUnloadedStaysForTheLifeOfTheInterface) {
    // Must be set before the library is loaded by the first open.
    setenv("ZOLT_PERMANENT", "1", 1);
    makeInterface();
    algos->openIspDev(nullptr);
    algos->closeIspDev();
    // Closing alone does not unload it in this mode; the end of the interface does.
    algos.reset();
    EXPECT_THAT(changes(),
                ElementsAre("load for good, users of the skeleton: 1", "unload for good, users of the skeleton: 0"));
}

class CapturesInProgress : public AlgoTest {
protected:
    // The infos are handed to the interface, and the test does not delete them itself.
    static AlgoCaptureProcessDataInfo* newInfo() { return VYN_NEW(AlgoCaptureProcessDataInfo); }
};

TEST_F(CapturesInProgress, AreForgottenUnderEveryKeyWhenOneEnds) {
    makeInterface();
    auto *info = newInfo(), *other = newInfo();
    algos->addAlgoCaptureProcessDataByIdentity(7, info);
    algos->addAlgoCaptureProcessDataBySeqId(1, info);
    // Refused, since the sequence number is taken. The info itself stays usable and is entered
    // under 2 below.
    algos->addAlgoCaptureProcessDataBySeqId(1, other);
    EXPECT_EQ(algos->getAlgoCaptureProcessDataInfoBySeqId(1), info) << "the first one stays";
    algos->addAlgoCaptureProcessDataBySeqId(2, other);

    const auto end = capture({});
    // The lookup must therefore succeed through the sequence number alone.
    end->identity = -1;  // not the one that it began with
    end->captureSequenceId = 1;
    EXPECT_EQ(algos->getAlgoCaptureProcessDataInfo(end.get()), info);
    algos->removeAlgoCaptureProcessDataInfo(end.get());
    // The info was also known as 7, a key that the ending capture never mentions. Left behind, it
    // would lead to an info that has been removed.
    EXPECT_EQ(algos->getAlgoCaptureProcessDataInfo(7), nullptr);
    EXPECT_EQ(algos->getAlgoCaptureProcessDataInfo(end.get()), nullptr);
    EXPECT_FALSE(algos->isDeferJobStopped(7));
    EXPECT_EQ(algos->getAlgoCaptureProcessDataInfoBySeqId(2), other);
    end->captureSequenceId = 2;
    // Takes out the second info too, so that none is left at the end.
    algos->removeAlgoCaptureProcessDataInfo(end.get());
}

class Bitmaps : public AlgoTest {};

TEST_F(Bitmaps, RunThroughTheListAndGiveTheLastError) {
    control.offered[testalgos::PROCESS][ALGO_TYPE_FILTER] = false;
    control.on(testalgos::PROCESS, ALGO_TYPE_MFLL, {.result = 3});
    control.on(testalgos::PROCESS, ALGO_TYPE_HDR, {.result = 5});
    makeInterface();
    // With nothing to run the result is -1, be the list empty or made only of algorithms that the
    // library does not offer.
    EXPECT_EQ(algos->pictral(capture({}).get()), -1);
    EXPECT_EQ(algos->pictral(capture({ALGO_TYPE_FILTER, static_cast<AlgoType>(93)}).get()), -1);
    // MFLL gives 3 and HDR gives 5. The filter is not offered and leaves the 5 alone.
    EXPECT_EQ(algos->pictral(capture({ALGO_TYPE_MFLL, ALGO_TYPE_HDR, ALGO_TYPE_FILTER}).get()), 5);
    // A later success does not wipe out the earlier error.
    EXPECT_EQ(algos->pictral(capture({ALGO_TYPE_MFLL, ALGO_TYPE_AINR}).get()), 3);
    EXPECT_THAT(control.calls(), ElementsAre("process mfll", "process hdr", "process mfll", "process ainr"));
}

TEST_F(Bitmaps, CostIsTheSumOfTimesAndTheLargestMemory) {
    control.offered[testalgos::COST][ALGO_TYPE_MFLL] = control.offered[testalgos::COST][ALGO_TYPE_HDR] = true;
    control.costs = {{ALGO_TYPE_MFLL, {100, 300}}, {ALGO_TYPE_HDR, {50, 200}}};
    makeInterface();
    // The filter has no cost entry and adds nothing: 100 + 50 = 150 for the time, and the larger
    // of 300 and 200 for the memory.
    const auto record = capture({ALGO_TYPE_MFLL, ALGO_TYPE_FILTER, ALGO_TYPE_HDR});
    addFrame(*record, 1);
    algos->algoCostEstimate(record.get());
    EXPECT_EQ(record->totalTimeEstimate, 150u);
    EXPECT_EQ(record->singleAlgoMaxRunMem, 300u);
    // A second estimate starts from zero and does not add to the first.
    record->algoFlag.clear();
    algos->algoCostEstimate(record.get());
    EXPECT_EQ(record->totalTimeEstimate, 0u);
    EXPECT_EQ(record->singleAlgoMaxRunMem, 0u);
}

}  // namespace
