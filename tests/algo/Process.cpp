// A capture's algorithms, one after the other, and deferred jobs between them.

#include "algo/AlgoTest.h"
#include "base/VYNErrorCode.h"
#include "base/VYNTimer.h"

#include <chrono>
#include <future>
#include <thread>

namespace {

using namespace std::chrono_literals;
using testalgos::CANCEL;
using testalgos::PROCESS;
using testing::ElementsAre;
using testing::IsEmpty;

class Processing : public AlgoTest {
protected:
    // Runs before the constructor of a derived fixture, so algos exists when that one registers a
    // job with it.
    Processing() { makeInterface(); }

    // Gives each algorithm type one user, except the types in unused, which get 0 and are then
    // left out of the run even if the record lists them. The result is 1 for a run that went to
    // its end, also when algorithms failed in it, and 0 for a deferred job that was stopped.
    int process(PictralData& record, std::initializer_list<AlgoType> unused = {}) {
        unsigned users[kAlgoTypeCount];
        std::fill(std::begin(users), std::end(users), 1);
        for (const AlgoType type : unused) users[type] = 0;
        return algos->parallelProcess(&record, users);
    }

    // Tells which of three timer keys the result carries, in the order of its params. The prefix
    // has 9 characters and sizeof counts its closing zero too, hence the 1 taken off:
    // "cb_timer_MFLL" becomes "MFLL". Other timers, such as cb_timer_reprocess_time, are passed
    // over.
    std::vector<std::string> timedAlgos(const callback_data_t& result) {
        std::vector<std::string> names;
        for (const auto& [key, value] : result.params)
            for (const char* name : {"cb_timer_MFLL", "cb_timer_HDR", "cb_timer_FL"})
                if (key == name) names.push_back(key.substr(sizeof("cb_timer_") - 1));
        return names;
    }
};

TEST_F(Processing, RunsWhatIsInitialisedAndReportsWhatFails) {
    control.on(PROCESS, ALGO_TYPE_MFLL, {.result = 11});
    control.on(PROCESS, ALGO_TYPE_FILTER, {.result = 12});
    // The unpacking is listed second but has to run first, since the others work on what it
    // unpacks. The watermark is listed too, but has no user.
    const auto record =
        capture({ALGO_TYPE_MFLL, ALGO_TYPE_UNPACK_MIPI_RAW, ALGO_TYPE_HDR, ALGO_TYPE_WATERMARK, ALGO_TYPE_FILTER});
    // MFLL and the filter return errors, yet the algorithms after them still run and the result
    // stays 1.
    EXPECT_EQ(process(*record, {ALGO_TYPE_WATERMARK}), 1);
    EXPECT_THAT(control.calls(),
                ElementsAre("process unpack_mipi_raw", "process mfll", "process hdr", "process filter"));

    ASSERT_EQ(record->algoErrors.size(), 2u);
    // Key is the number of the algorithm type and value what it returned: MFLL is 23 and gave 11,
    // the filter is 17 and gave 12.
    EXPECT_EQ(record->algoErrors[0].key + ":" + record->algoErrors[0].value, "23:11");
    EXPECT_EQ(record->algoErrors[1].key + ":" + record->algoErrors[1].value, "17:12");
    KV errors;
    bool trigger;
    VYNErrorCode::getErrorCodeList(errors, trigger);
    // The joined code does not keep the order of failure: 17 stands before 23 although MFLL failed
    // first.
    EXPECT_THAT(VYNParamsHolder::get(errors, "capture_error_code"), "17:12;23:11");

    ASSERT_EQ(messages(0).size(), 1u);
    EXPECT_THAT(timedAlgos(messages(0)[0].results[0]), ElementsAre("MFLL", "HDR", "FL"));
    EXPECT_EQ(algos->process(nullptr), 1);
}

TEST_F(Processing, TellsTheTimesOfANightCapturesFirstStage) {
    const auto record = capture({ALGO_TYPE_HDR, ALGO_TYPE_FILTER}, {{"night_algo_process_time", "5000"},
                                                                    {"reprocess_time", "77"},
                                                                    {"quick_jpeg", "1"},
                                                                    {"cb_timer_preprocess", "9"}});
    process(*record);
    const KV params = messages(0).at(0).results.at(0).params;
    EXPECT_EQ(VYNParamsHolder::get(params, "cb_timer_reprocess_time"), "77");
    EXPECT_EQ(VYNParamsHolder::get(params, "cb_timer_pre_hdr"), "9");
    // The 5000 of the earlier stage is added to the first algorithm of the list, so HDR shows at
    // least that much and the filter after it just its own time.
    EXPECT_GE(VYNParamsHolder::get(params, "cb_timer_HDR", 0), 5000);
    EXPECT_LT(VYNParamsHolder::get(params, "cb_timer_FL", 0), 5000);
}

TEST_F(Processing, KeepsOverlappingCapturesApart) {
    // 20 ms in each algorithm make the captures of the two threads overlap.
    for (const AlgoType type : {ALGO_TYPE_MFLL, ALGO_TYPE_HDR}) control.on(PROCESS, type, {.delayMs = 20});
    // Each record lists both algorithms but has a user for one. A timer that strayed in from the
    // other thread's capture would show up as a second or a wrong name.
    const auto run = [&](int64_t identity, AlgoType type, AlgoType other) {
        for (int i = 0; i < 5; ++i) {
            const auto record = capture({type, other});
            record->identity = identity;
            process(*record, {other});
        }
    };
    std::thread thread(run, 1, ALGO_TYPE_MFLL, ALGO_TYPE_HDR);
    run(2, ALGO_TYPE_HDR, ALGO_TYPE_MFLL);
    thread.join();
    // Five captures from each of two threads. The identity comes back as the result's timeStamp,
    // which tells below whose message it is.
    ASSERT_EQ(messages(0).size(), 10u);
    for (const Message& message : messages(0))
        EXPECT_THAT(timedAlgos(message.results[0]), ElementsAre(message.results[0].timeStamp == 1 ? "MFLL" : "HDR"));
}

uint16_t firstSample(const PictralData& record) {
    const PlaneLock lock(record.vynInputBuff[0].imageBuffer, kLockRead);
    return *reinterpret_cast<const uint16_t*>(lock.planes.planes[0].data);
}

// Writes 64 samples of 16 bits, so the first plane must hold at least 128 bytes.
void setSamples(const PictralData& record, uint16_t value) {
    const PlaneLock lock(record.vynInputBuff[0].imageBuffer, kLockReadWrite);
    std::fill_n(reinterpret_cast<uint16_t*>(lock.planes.planes[0].data), 64, value);
}

TEST_F(Processing, ShowsAlgorithmsTenBitSamplesInTheLowBits) {
    uint16_t seen = 0;
    // The comma keeps the sample for the test and still returns 0, which stands for success.
    control.on(PROCESS, ALGO_TYPE_HDR, {.run = [&](PictralData* record) { return seen = firstSample(*record), 0; }});
    // A sample of 64 is a 1 that sits six bits up in its 16 bits, so shifting it down gives 64 >>
    // 6 = 1. In professional mode the algorithm sees 1 with either parallel setting; a common
    // capture in parallel mode keeps its 64.
    const struct {
        const char* parallel;
        VYNCapMode mode;
        uint16_t expected;
    } cases[] = {{"0", CAP_MODE_PROFESSIONAL, 1}, {"1", CAP_MODE_PROFESSIONAL, 1}, {"1", CAP_MODE_COMMON, 64}};
    for (const auto& each : cases) {
        const auto record = capture({ALGO_TYPE_HDR}, {{"is_vyn_parallel_mode", each.parallel}});
        addFrame(*record, 1, 0, 54);
        setSamples(*record, 64);
        record->capMode = each.mode;
        process(*record);
        EXPECT_EQ(seen, each.expected) << each.parallel << ", mode " << each.mode;
    }
}

// ---- deferred jobs

class DeferredJob : public Processing {
protected:
    // The members below are initialised before this body runs, so record is already filled when it
    // gets its identity and the job is registered under 5.
    DeferredJob() {
        record->identity = 5;
        record->captureSequenceId = 6;
        info->mPictralData = record;
        algos->addAlgoCaptureProcessDataByIdentity(5, info);
    }
    ~DeferredJob() override { algos->removeAlgoCaptureProcessDataInfo(capture5().get()); }
    // A second record with the job's identity 5 and sequence id 6, enough to name the job when it
    // is removed.
    static std::unique_ptr<PictralData> capture5() {
        auto key = capture({});
        key->identity = 5;
        key->captureSequenceId = 6;
        return key;
    }
    // The job's algorithms; `during` runs on another thread while the first one runs.
    int processWith(const std::function<void()>& during) {
        // begun lets the other thread wait until MFLL is inside its run, and go holds MFLL there
        // until during has returned. MFLL must be in the record's algoFlag, or both the other
        // thread and the join below wait for good.
        std::promise<void> begun, go;
        control.on(PROCESS, ALGO_TYPE_MFLL, {.run = [&](PictralData*) {
                       begun.set_value();
                       go.get_future().wait();
                       return 0;
                   }});
        std::thread other([&] {
            begun.get_future().wait();
            during();
            go.set_value();
        });
        const int result = process(*record);
        // The thread refers to the promises and to during, so it has to end before they go out of
        // scope.
        other.join();
        return result;
    }

    PictralData* const record = VYN_NEW(PictralData);
    AlgoCaptureProcessDataInfo* const info = [] { return VYN_NEW(AlgoCaptureProcessDataInfo); }();
    // Holds no information; its initialiser is there to fill the record. It must stay below
    // record, because members are initialised in the order of their declaration.
    const bool filled = [this] {
        record->pParamsHolder = VYN_NEW(VYNParamsHolderImpl);
        record->pParamsHolder->set("capture_job_type", std::string("1"));
        record->algoFlag = {ALGO_TYPE_MFLL, ALGO_TYPE_HDR};
        return true;
    }();
};

TEST_F(DeferredJob, StopsBeforeItsNextAlgorithmAndCanRunAgain) {
    std::vector<std::string> cancels;
    control.on(CANCEL, ALGO_TYPE_MFLL, {.run = [&](PictralData* data) {
                   cancels.push_back(data->param("algo_cancel_status"));
                   return 0;
               }});
    addFrame(*record, 1, 0, 54);
    setSamples(*record, 64);
    // The stop arrives while MFLL runs and names it as the algorithm it met. MFLL finishes, HDR is
    // not begun, and process() returns 0 without a message.
    EXPECT_EQ(processWith([&] {
                  EXPECT_EQ(algos->stopDeferJob(5), ALGO_TYPE_MFLL);
                  EXPECT_TRUE(algos->isDeferJobStopped(5));
              }),
              0);
    EXPECT_THAT(control.calls({"process"}), ElementsAre("process mfll"));
    // "1" announces the cancel and "0" takes it back, so that the algorithm can work again in the
    // next run.
    EXPECT_THAT(cancels, ElementsAre("1", "0"));
    EXPECT_THAT(messages(0), IsEmpty());
    EXPECT_FALSE(algos->isDeferJobStopped(5));
    // Samples left shifted down would read 1 here, and the next run would shift them once more.
    EXPECT_EQ(firstSample(*record), 64) << "a job kept in memory comes again with the same images";

    // The handler from processWith refers to locals that are gone, and a promise can be set just
    // once. It has to be replaced before MFLL runs again.
    control.on(PROCESS, ALGO_TYPE_MFLL, {});
    EXPECT_EQ(process(*record), 1);
    EXPECT_EQ(messages(0).size(), 1u);
}

// What the algorithm had made until then is no picture.
TEST_F(DeferredJob, StopsAlsoInItsLastAlgorithm) {
    record->algoFlag = {ALGO_TYPE_MFLL};
    addFrame(*record, 1);
    // No further algorithm is there to be held back, so 0 and the absent message show that a stop
    // also counts after the last one.
    EXPECT_EQ(processWith([&] { EXPECT_EQ(algos->stopDeferJob(5), ALGO_TYPE_MFLL); }), 0);
    EXPECT_THAT(messages(0), IsEmpty());
    control.on(PROCESS, ALGO_TYPE_MFLL, {});
    EXPECT_EQ(process(*record), 1);
    EXPECT_EQ(messages(0).size(), 1u);
}

TEST_F(DeferredJob, IsNotStoppedInAnExemptAlgorithmNorAfterItsDelivery) {
    // 23 is MFLL, the algorithm that runs when the stop arrives. The stop is turned down with
    // ALGO_TYPE_NONE and the job goes on to its end.
    configure(R"("com.kelmar.vyn.interrrupt.exemption.list": {"type": "int", "value": [23]})");
    EXPECT_EQ(processWith([&] { EXPECT_EQ(algos->stopDeferJob(5), ALGO_TYPE_NONE); }), 1);
    EXPECT_FALSE(info->mStopped);
    info->mDelivered = true;
    EXPECT_EQ(algos->stopDeferJob(5), ALGO_TYPE_NONE);
    EXPECT_FALSE(info->mStopped);
    // No job is registered under 99, which gives the same answer as an exempt or a delivered one.
    EXPECT_EQ(algos->stopDeferJob(99), ALGO_TYPE_NONE);
    EXPECT_THAT(control.calls({"cancel"}), IsEmpty());
}

TEST_F(DeferredJob, MayPauseForLongerThanAnAlgorithmMayTake) {
    // The pause of 1.5 seconds is longer than the one second allowed for processing, so time spent
    // paused must not run against that limit.
    g_vynTimerSeconds[VYN_TIMER_PROCESS] = 1;
    algos->pauseDeferJob();
    std::thread other([&] {
        std::this_thread::sleep_for(1500ms);
        EXPECT_THAT(control.calls(), IsEmpty());
        algos->resumeDeferJob();
    });
    EXPECT_EQ(process(*record), 1);
    other.join();
    EXPECT_THAT(control.calls(), ElementsAre("process mfll", "process hdr"));
}

TEST_F(Processing, TellsAlgorithmsOfACancelWithoutARecord) {
    std::string status;
    control.on(CANCEL, ALGO_TYPE_HDR, {.run = [&](PictralData* data) {
                   status = data->param("algo_cancel_status");
                   return 0;
               }});
    // The handler reads a param from its record, so it must be given one even though the caller
    // passes null. The entry 93, for which nothing is set up here, does not keep HDR behind it
    // from being told.
    algos->sendCancelStatusToAlgo(nullptr, {static_cast<AlgoType>(93), ALGO_TYPE_HDR}, true);
    EXPECT_EQ(status, "1");
}

}  // namespace
