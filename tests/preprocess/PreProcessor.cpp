// Reference frames of stored captures are looked at in the background, and their replays get what was found.

#include "fixtures/TestAlgos.h"
#include "preprocess/PreProcessResultCache.h"
#include "preprocess/VYNPreProcessor.h"
#include "storage/StoreTest.h"

#include <pictral/AlgoInterface.h>
#include <pictral/PictralData.h>

#include <atomic>
#include <chrono>
#include <thread>

using namespace testalgos;
using namespace std::chrono_literals;
using android::VYNPreProcessorCore::JobStateMgr;
using android::VYNPreProcessorCore::PreProcessResultCache;
using android::VYNPreProcessorCore::PreProcJobState;
using testing::ElementsAre;

namespace {

constexpr AlgoType kDevelop = static_cast<AlgoType>(92);

TEST(JobStates, FollowTheirOrder) {
    using enum PreProcJobState;
    JobStateMgr states;
    EXPECT_FALSE(states.setJobState(1, DONE_FILE_GUARDED));
    for (const auto state : {PENDING, PROCESSING, CACHE, DONE_FILE_GUARDED, READING, CACHE, CANCELLING, CANCELLING})
        EXPECT_TRUE(states.setJobState(1, state)) << JobStateMgr::nameOf(state);
    EXPECT_FALSE(states.checkJobAvailable(1));
    EXPECT_FALSE(states.setJobState(1, PENDING));
    EXPECT_TRUE(states.setJobState(1, REMOVED));
    EXPECT_FALSE(states.hasJob(1));
    EXPECT_FALSE(states.setJobState(1, static_cast<PreProcJobState>(12)));
    EXPECT_TRUE(states.setJobState(1, PENDING));
    EXPECT_EQ(states.getProcessJobId(), 0);
    states.setJobState(2, PENDING);
    states.setJobState(2, PROCESSING);
    EXPECT_EQ(states.getProcessJobId(), 2);
    EXPECT_EQ(states.getJobCount(), 2u);
    states.clear();
    EXPECT_FALSE(states.hasJob(2));
}

TEST(ResultCache, KeepsWhatCameFromTheStoreLongest) {
    PreProcessResultCache cache(3);
    std::vector<int64_t> evicted, left;
    const auto ignore = [](int64_t) {};
    const auto push = [&](int64_t id, bool fromDisk) {
        cache.push(std::make_shared<VYNPreProcessorResult>(id, fromDisk), ignore,
                   [&](const auto& result) { evicted.push_back(result->getJobId()); });
    };
    push(1, true);
    push(2, false);
    EXPECT_FALSE(cache.full());
    push(3, false);
    EXPECT_TRUE(cache.full());
    push(4, true);
    EXPECT_THAT(evicted, ElementsAre(2));
    EXPECT_TRUE(cache.isResultLocked(1) && !cache.isResultLocked(2) && !cache.isResultLocked(3));
    EXPECT_EQ(cache.lockedCount(), 2u);
    EXPECT_EQ(cache.find(2), nullptr);
    EXPECT_EQ(cache.find(3)->getJobId(), 3);

    cache.resize(2);
    EXPECT_EQ(cache.size(), 2u);
    while (const auto result = cache.pop([&](int64_t id) { left.push_back(id); }))
        EXPECT_EQ(result->getJobId(), left.back());
    EXPECT_THAT(left, ElementsAre(3, 4));
    cache.resize(0);
    push(5, false);
    cache.clear();
    EXPECT_TRUE(cache.empty());
    EXPECT_THAT(evicted, ElementsAre(2));  // nothing of this is written to the store
}

class PreProcessor : public StoreTest {
protected:
    PreProcessor() {
        control().preProcessing = &steps;
        control().on(PROCESS, ALGO_TYPE_KELMAR_SEGMENT, {.run = [](PictralData* data) {
                         auto masks = std::make_unique<SegResultIOFormat>();
                         masks->Portrait.width = static_cast<int32_t>(data->identity);
                         masks->Portrait.height = 1;
                         masks->Portrait.luma = static_cast<uint8_t*>(VYN_MALLOC(data->identity));
                         memset(masks->Portrait.luma, 7, data->identity);
                         data->preProcResult->setNodeResult(PRE_PROC_NODE_SEGMENT, std::move(masks));
                         return 0;
                     }});
        open();
        begin();
    }
    ~PreProcessor() override {
        preProcessor.reset();
        control().on(PROCESS, ALGO_TYPE_KELMAR_SEGMENT, {});
        control().on(PROCESS, kDevelop, {});
    }
    void begin(VYNDataCallback client = nullptr) {
        preProcessor.reset();
        preProcessor = std::make_unique<VYNPreProcessor>(client, &algos, store.get(), library());
        control().forgetCalls();
    }
    // A stored capture whose second frame is the reference.
    void take(int64_t identity, const JobShape& shape = {}, const KV& more = {},
              const std::function<void(VYNParamsHolder&)>& atRequest = {}) {
        PictralData capture;
        VYNParamsHolderImpl params;
        capture.pParamsHolder = &params;
        for (const char* key : {"capture_job_type", "ref_frame_index"}) params.set(key, "1");
        params.set("burst_capture_type", "0");
        params.set("raw_remosaic_done", "1");  // the image of the quick picture was binned, the frame was not
        for (const auto& [key, value] : more) params.set(key, value);
        preProcessor->getRefObserver()->onStartCapture(&capture);
        capture.identity = identity;  // which the start may not know
        if (atRequest) atRequest(params);
        capture.frameNum = 2;
        for (int i = 0; i < 2; ++i) {
            capture.vynInputBuff[i].imageBuffer = newFrame(i, shape);
            capture.vynInputBuff[i].frameId = i;
            capture.logicMetadata[i] = newMetadata(i);
        }
        preProcessor->getRefObserver()->onRefGenerated(&capture);
        for (int i = 0; i < 2; ++i) {  // the camera has them back
            const PlaneLock lock(capture.vynInputBuff[i].imageBuffer, kLockReadWrite);
            memset(lock.planes.planes[0].data, 0, lock.planes.size);
        }
        capture.pParamsHolder = nullptr;
    }
    // What a replay gets: the identity in the mask, or 0.
    int64_t replay(int64_t identity) {
        if (!preProcessor->getDeferJobListener()->onJobProcessed(identity)) return 0;
        PictralData record;
        preProcessor->getResultCallback()->syncFetchResult(identity, &record);
        const auto result = record.preProcResult ? record.preProcResult->getNodeResult(PRE_PROC_NODE_SEGMENT) : nullptr;
        return result ? static_cast<SegResultIOFormat&>(*result).Portrait.width : 0;
    }
    static bool waitFor(const std::function<bool()>& isTrue) {
        for (int i = 0; i < 2000 && !isTrue(); ++i) std::this_thread::sleep_for(10ms);
        return isTrue();
    }
    static int64_t files(int64_t identity) {
        std::vector<long> jobs;
        std::vector<std::string> without;
        VYNFileStorage::getPreResList(kStore, jobs, without);
        return std::count_if(without.begin(), without.end(),
                             [&](const std::string& path) { return path.ends_with(std::to_string(identity)); });
    }
    static size_t runs() { return control().calls({"process kelmar_segment"}).size(); }

    android::pipeline::ProcPipelineC steps =
        pipelineRecord("segment", {{SUB_ALGO_STEP_KELMAR_SEGMENT, {}}, {SUB_ALGO_STEP_SP_SEGMENT, {}}}, {});
    AlgoInterface algos{nullptr, nullptr, library(), false};
    std::unique_ptr<VYNPreProcessor> preProcessor;
};

TEST_F(PreProcessor, GivesReplaysWhatWasFound) {
    std::atomic<int64_t> frame{-1};
    std::atomic<bool> isWhole{false};
    control().on(PROCESS, kDevelop, {.run = [&](PictralData* data) {
                     const BufferRef taken(newFrame(1));
                     const PlaneLock expected(taken.get(), kLockRead);
                     const PlaneLock found(data->vynInputBuff[0].imageBuffer, kLockRead);
                     isWhole =
                         memcmp(expected.planes.planes[0].data, found.planes.planes[0].data, expected.planes.size) == 0;
                     frame = data->vynInputBuff[0].frameId;
                     EXPECT_FALSE(data->param("raw_remosaic_done", false));
                     return 0;
                 }});
    preProcessor->getRefObserver()->setQuickTaskBlock(true);
    take(5);
    preProcessor->getRefObserver()->setQuickTaskBlock(false);
    ASSERT_TRUE(waitFor([] { return files(5) == 1; }));
    EXPECT_TRUE(isWhole);
    EXPECT_EQ(replay(5), 5);
    EXPECT_EQ(frame, 1);
    EXPECT_EQ(replay(5), 0) << "each result is given once";
    EXPECT_EQ(replay(6), 0) << "never taken";

    preProcessor->getDeferJobListener()->onJobCancelled(5);  // the replay was stopped, so there will be another one
    EXPECT_EQ(replay(5), 5);
    preProcessor->getDeferJobListener()->onJobDeleted(5);
    preProcessor->getDeferJobListener()->onJobCancelled(5);
    EXPECT_EQ(replay(5), 0);

    // The algorithm is there for all captures, and goes with the last one.
    preProcessor.reset();
    const auto calls = control().calls({"init kelmar_segment", "uninit kelmar_segment"});
    EXPECT_THAT(calls, ElementsAre("init kelmar_segment", "uninit kelmar_segment"));
}

// The process may die at any time, and a job may be deleted at any time.
TEST_F(PreProcessor, StoresWhatWasFoundAtOnceAndForTheJobOnly) {
    take(5);
    EXPECT_TRUE(waitFor([&] { return files(5) == 1; }));
    preProcessor->getDeferJobListener()->onJobDeleted(5);
    EXPECT_TRUE(waitFor([&] { return files(5) == 0; }));
    for (const int64_t identity : {6, 7, 8, 9, 10, 11}) {
        take(identity);
        EXPECT_TRUE(waitFor([&] { return files(identity) == 1; })) << identity;
    }
    for (const int64_t identity : {6, 7, 8, 9, 10, 11}) EXPECT_EQ(replay(identity), identity);
}

// Some cameras deliver raw frames with twice the view. The store keeps all of it, a replay shows the middle.
TEST_F(PreProcessor, LooksAtWhatTheReplayWillSee) {
    configure("com.kelmar.vyn.raw.input.crop.support", 1);
    std::atomic<uint32_t> width{0};
    std::atomic<int32_t> right{0};
    control().on(PROCESS, kDevelop, {.run = [&](PictralData* data) {
                     width = PlaneLock(data->vynInputBuff[0].imageBuffer, kLockRead).planes.width;
                     right = data->cropRect.right;
                     return 0;
                 }});
    take(5, {.width = 640, .height = 480, .format = kRaw16Format}, {{"operation_mode", "32816"}});
    ASSERT_TRUE(waitFor([] { return runs() == 1; }));
    EXPECT_EQ(width, 320u);
    EXPECT_EQ(right, 320);
}

TEST_F(PreProcessor, FreesWhatAlgorithmsTellOfTheFrame) {
    VYNMemTrace::s_dumpEnable = true;
    const uint64_t before = VYNMemTrace::s_nativeUsingSize;
    control().on(PROCESS, kDevelop, {.run = [](PictralData* data) {
                     auto* const told = static_cast<LocalAwbDebugData*>(VYN_MALLOC(sizeof(LocalAwbDebugData)));
                     *told = {4, static_cast<uint8_t*>(VYN_MALLOC(4))};
                     data->pParamsHolder->set("local_awb_debuginfo", std::to_string(reinterpret_cast<intptr_t>(told)));
                     return 0;
                 }});
    take(5);
    ASSERT_TRUE(waitFor([] { return runs() == 1; }));
    EXPECT_EQ(replay(5), 5);
    preProcessor.reset();
    EXPECT_EQ(VYNMemTrace::s_nativeUsingSize, before);
    VYNMemTrace::s_dumpEnable = false;
}

TEST_F(PreProcessor, KeepsNoResultOfAFailure) {
    for (const AlgoType failing : {kDevelop, ALGO_TYPE_KELMAR_SEGMENT}) {
        control().on(PROCESS, failing, {.result = -1});
        const int64_t identity = failing + 1;
        control().forgetCalls();
        take(identity);
        ASSERT_TRUE(waitFor([&] { return !control().calls({"process "}).empty(); }));
        EXPECT_EQ(replay(identity), 0);
        control().on(PROCESS, kDevelop, {});
    }
}

// What the start initialised serves nobody then.
TEST_F(PreProcessor, ReleasesTheAlgorithmWhenTheRequestNeedsNoMask) {
    take(5, {}, {}, [](VYNParamsHolder& request) { request.set("force_start", "1"); });
    EXPECT_TRUE(waitFor([] { return control().calls({"uninit kelmar_segment"}).size() == 1; }));
    take(6, {}, {}, [](VYNParamsHolder&) { control().preProcessing = nullptr; });
    EXPECT_TRUE(waitFor([] { return control().calls({"uninit kelmar_segment"}).size() == 2; }));
    EXPECT_EQ(runs(), 0u);
}

// The client refuses until the replay needs the result.
TEST_F(PreProcessor, AsksTheClientFirst) {
    begin(onData);
    take(5);
    ASSERT_TRUE(waitFor([] { return !messages(CALLBACK_MSG_GET_JOB_DECISION).empty(); }));
    EXPECT_THAT(messages(CALLBACK_MSG_GET_JOB_DECISION).front().texts, ElementsAre("decision_type", "algo_preprocess"));
    EXPECT_EQ(runs(), 0u);
    EXPECT_EQ(replay(5), 5);
}

TEST_F(PreProcessor, TakesTheNewestCaptureFirstAndStoresWhatHasNoRoom) {
    IRefFrameProcessorObserver* const observer = preProcessor->getRefObserver();
    observer->setQuickTaskBlock(true);
    for (const int64_t identity : {1, 2, 3, 4}) take(identity);  // three have room
    EXPECT_EQ(runs(), 0u);
    observer->setQuickTaskBlock(false);
    ASSERT_TRUE(waitFor([] { return runs() == 3; }));
    for (const int64_t identity : {5, 6}) {
        take(identity);
        ASSERT_TRUE(waitFor([&] { return runs() == static_cast<size_t>(identity - 1); }));
    }
    EXPECT_EQ(replay(1), 0);
    for (const int64_t identity : {4, 3, 2, 5, 6}) EXPECT_EQ(replay(identity), identity);
}

TEST_F(PreProcessor, EndsSoundlyWhateverComesAtOnce) {
    control().on(PROCESS, ALGO_TYPE_KELMAR_SEGMENT, {.delayMs = 1});
    std::vector<std::thread> threads;
    for (int t = 0; t < 4; ++t)
        threads.emplace_back([this, t] {
            IDeferJobListener* const listener = preProcessor->getDeferJobListener();
            for (int64_t i = 1; i <= 25; ++i) {
                const int64_t identity = i * 4 + t;
                take(identity);
                if (i % 3 == 0) listener->onJobLoaded(identity);
                if (i % 4 == 0) listener->onJobCancelled(identity);
                if (i % 2 == 0) replay(identity);
                if (i % 5 == 0) listener->onJobDeleted(identity);
            }
        });
    for (std::thread& thread : threads) thread.join();
}

}  // namespace
