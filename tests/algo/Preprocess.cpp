// The base frame, the order of the frames, and when a capture goes on.

#include "algo/AlgoTest.h"
#include "manager/VYNManagerBase.h"

#include <system/camera_metadata.h>

#include <atomic>
#include <chrono>
#include <thread>

namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

constexpr uint32_t kGolden = 0x80000000, kSensorTime = 0x80000001;
std::map<std::string, uint32_t> tags{{"com.mediatek.mfnrfeature.goldenindex", kGolden},
                                     {"com.kelmar.sensor.timestamp", kSensorTime}};

camera_metadata* metadata(int32_t golden, int64_t sensorTime = 0) {
    camera_metadata* made = allocate_camera_metadata(2, 32);
    if (golden >= 0) add_camera_metadata_entry(made, kGolden, &golden, 1);
    if (sensorTime) add_camera_metadata_entry(made, kSensorTime, &sensorTime, 1);
    camera_metadata* copy = VYNMetadata::copyMetadata(made);
    free_camera_metadata(made);
    return copy;
}

class Preprocess : public AlgoTest {
protected:
    Preprocess() {
        standin::tagTypes({{kGolden, TYPE_INT32}, {kSensorTime, TYPE_INT64}});
        ends = 0;
    }

    static std::unique_ptr<PictralData> burst(int frames, const std::vector<AlgoType>& list, const KV& params = {}) {
        auto record = capture(list, params);
        record->pVendorTAG = &tags;
        for (int i = 0; i < frames; ++i) addFrame(*record, i + 1);
        return record;
    }
    static void count(PictralData*) { ++ends; }
    static std::string baseOf(const PictralData& record) { return record.param("ref_frame_index"); }

    static inline std::atomic<int> ends{0};
};

TEST_F(Preprocess, TakesTheFrameThatTheCameraNames) {
    makeInterface();
    const struct {
        const char* count;  // of the frames that the camera looked at
        int frames, slotWithIndex;
        bool isPhysical;
        int32_t golden;
        const char* base;
    } cases[] = {
        {"0", 8, 5, false, 3, "3"},  {"0", 3, 2, false, 1, "1"}, {"4", 8, 3, true, 2, "2"},
        {"0", 3, 1, false, 1, "0"},  {"0", 3, 2, false, 3, "0"},  // in another slot; no such frame
        {"99", 3, 2, false, 1, "0"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(testing::Message() << each.count << " of " << each.frames << ", slot " << each.slotWithIndex);
        const auto record = burst(each.frames, {ALGO_TYPE_FILTER}, {{"capture_mfnr_num", each.count}});
        (each.isPhysical ? record->physicMetadata : record->logicMetadata)[each.slotWithIndex] = metadata(each.golden);
        ends = 0;
        EXPECT_EQ(algos->preprocess(record.get(), count), -1) << "without a quick result there is no reference time";
        EXPECT_EQ(baseOf(*record), each.base);
        EXPECT_EQ(ends, 1);
    }
}

TEST_F(Preprocess, GivesTheTimeOfTheBaseFrameForAQuickResult) {
    control.offered[testalgos::PREPROCESS][ALGO_TYPE_MFLL] = true;
    makeInterface();
    const auto record = burst(3, {ALGO_TYPE_MFLL}, {{"quick_jpeg", "1"}});
    record->logicMetadata[1] = metadata(-1, 777);
    record->logicMetadata[2] = metadata(1);
    EXPECT_EQ(algos->preprocess(record.get(), count), 777);
    EXPECT_EQ(record->param("ref_frame_timestamp"), "777");
    EXPECT_EQ(baseOf(*record), "1");
    EXPECT_EQ(record->cropRect.right, 64);

    const auto parallel = burst(3, {ALGO_TYPE_MFLL}, {{"quick_jpeg", "1"}, {"is_vyn_parallel_mode", "1"}});
    EXPECT_EQ(algos->preprocess(parallel.get(), count), -1);
    EXPECT_FALSE(parallel->pParamsHolder->contains("ref_frame_timestamp"));
    const auto cancelled = burst(1, {}, {{"quick_jpeg", "1"}, {"need_clear_pipeline", "1"}});
    EXPECT_EQ(algos->preprocess(cancelled.get(), count), -1);
    EXPECT_EQ(ends, 3);
    EXPECT_THAT(control.calls(), testing::IsEmpty());
}

// The manager hands the capture on, and destroys its record, as soon as it is told of the end.
TEST_F(Preprocess, KeepsTheRecordUntilItHasFinishedThoughTheAlgorithmEndsEarlier) {
    control.offered[testalgos::PREPROCESS][ALGO_TYPE_MFLL] = true;
    makeInterface();
    algos->openIspDev(nullptr);
    const auto end = [](PictralData* data) {
        ++ends;
        delete data;
    };
    std::thread late;
    control.preprocess = [&](PictralData* data, void (*done)(PictralData*)) {
        done(data);
        return 1;
    };
    EXPECT_EQ(algos->preprocess(burst(2, {ALGO_TYPE_MFLL}, {{"quick_jpeg", "1"}}).release(), end), 2000);
    EXPECT_EQ(ends, 1);

    control.preprocess = [&](PictralData* data, void (*done)(PictralData*)) {
        late = std::thread([=] {
            std::this_thread::sleep_for(100ms);
            done(data);
        });
        return 24;  // no such frame
    };
    EXPECT_EQ(algos->preprocess(burst(2, {ALGO_TYPE_MFLL}, {{"quick_jpeg", "1"}}).release(), end), -1);
    EXPECT_EQ(ends, 1);
    late.join();
    EXPECT_EQ(ends, 2);
    algos->closeIspDev();
}

TEST_F(Preprocess, LeavesADeferredJobAsItWasStored) {
    makeInterface();
    const auto job = burst(2, {ALGO_TYPE_MFLL},
                           {{"capture_job_type", "1"}, {"ref_frame_timestamp", "42"}, {"is_vyn_parallel_mode", "1"}});
    EXPECT_EQ(algos->preprocess(job.get(), count), 42);
    EXPECT_EQ(baseOf(*job), "");
    EXPECT_EQ(ends, 1);
}

TEST_F(Preprocess, PutsTheMasterCamerasFramesFirstAndEachCamerasInOrder) {
    makeInterface();
    const auto record = capture({}, {{"master_role", "2"}});
    const std::pair<int64_t, int> frames[] = {{5, 0}, {9, 2}, {4, 0}, {8, 2}, {7, 2}};
    for (const auto& [id, role] : frames) {
        addFrame(*record, id, role);
        record->logicMetadata[record->frameNum - 1] = metadata(static_cast<int32_t>(id));
    }
    record->pVendorTAG = &tags;
    algos->preprocess(record.get(), count);
    std::vector<int64_t> order;
    for (int i = 0; i < record->frameNum; ++i) {
        order.push_back(record->vynInputBuff[i].frameId);
        EXPECT_EQ(VYNMetadata::getValue(record->logicMetadata[i], kGolden, -1), order.back()) << "metadata moves along";
    }
    EXPECT_THAT(order, ElementsAre(7, 8, 9, 4, 5));
}

TEST_F(Preprocess, LeavesTheExposuresOfOneFrameInTheirOrder) {
    makeInterface();
    const auto record = capture({});
    for (int i = 0; i < kMaxInputFrames; ++i) addFrame(*record, 100 - i / 2).evValue = i % 2;
    algos->adjustInputSeq(record.get());
    for (int i = 0; i < kMaxInputFrames; ++i) {
        EXPECT_EQ(record->vynInputBuff[i].frameId, 100 - kMaxInputFrames / 2 + 1 + i / 2);
        EXPECT_EQ(record->vynInputBuff[i].evValue, i % 2) << i;
    }
}

TEST_F(Preprocess, TakesFramesOf3ASyncOutOfTheCapture) {
    makeInterface();
    const auto record = capture({}, {{"ref_frame_index", "3"}});
    record->pVendorTAG = &tags;
    for (const int role : {0, 200, 200, 0}) addFrame(*record, record->frameNum + 1, role);
    record->physicMetadata[2] = metadata(-1);
    algos->debug3ASyncProcess(record.get(), 3000);
    EXPECT_EQ(record->frameNum, 2);
    EXPECT_EQ(record->vynInputBuff[1].frameId, 4);
    EXPECT_EQ(record->vynInputBuff[2].imageBuffer, nullptr);
    EXPECT_EQ(baseOf(*record), "1") << "still the same frame";
    EXPECT_THAT(control.calls(), ElementsAre("process raw2yuv", "process rotate_mirror"));
    EXPECT_EQ(messages(0).size(), 1u);
    EXPECT_EQ(standin::liveBuffers(), 2u);
}

}  // namespace
