// What a recorded capture consists of.

#include "deferred/DeferJob.h"

#include <pictral/VYNMemTrace.h>
#include <pictral/VYNParamsHolder.h>

#include <gtest/gtest.h>

#include <optional>
#include <string>
#include <vector>

namespace {

// The burst keys of one call.
struct Call {
    int type = 0;
    int64_t group = 0;
    // The title follows the identity, so a job's title tells which call it was taken from.
    KV params(const char* identity) const {
        return {{"identity", identity},
                {"picture_title", std::string("IMG_") + identity},
                {"burst_capture_type", std::to_string(type)},
                {"defer_job_group_id", std::to_string(group)}};
    }
};

class Recording : public testing::Test {
protected:
    // Makes the calls of a live capture and builds a CaptureData with the same parameters and
    // images beside them, which fillJob() then has to accept.
    void record(const Call& start, const std::vector<Call>& frames, const Call& request, slogan_info_v watermark = {}) {
        const std::vector<image_info_t> images(1);
        CaptureData capture;
        job.emplace(nullptr, nullptr, nullptr);
        job->startCapture(start.params("0"), {}, {});
        // The start goes by "0" and the frames count from 7. The request names 7 too, which is the
        // id expected of each item.
        int number = 7;
        for (const Call& frame : frames) {
            const KV params = frame.params(std::to_string(number++).c_str());
            EXPECT_EQ(job->addFrame(images, params), 0);
            capture.frameItems.push_back({params, images, {}, {}});
        }
        EXPECT_EQ(job->processImage(request.params("7"), images), 0);
        capture.processItem = {request.params("7"), {}, std::move(watermark), {}};
        EXPECT_TRUE(job->fillJob(capture));
    }
    // Frames first, then the items of the three other calls, so that a test can check the whole
    // job in one loop.
    std::vector<CacheItem> items() {
        std::vector<CacheItem> all = job->getAddFrameItems();
        for (const CacheItem& item : {job->getInitItem(), job->getStartCaptureItem(), job->getProcessImageItem()})
            all.push_back(item);
        return all;
    }

    // Built anew for each case, as a job goes through a single capture.
    std::optional<DeferJob> job;
};

TEST_F(Recording, NamesItsBurstInEachItem) {
    // Type 0 drops its group, even when all calls name 5. In the fourth row the start says
    // nothing, so the type comes from the later calls and the group 6 from the request. For type 2
    // the start's 5 outlasts both 6 and 7.
    const struct {
        Call start, first, second, request;
        int type;
        int64_t group;
    } cases[] = {
        {{}, {}, {}, {}, 0, 0},
        {{0, 5}, {0, 5}, {0, 5}, {0, 5}, 0, 0},
        {{1, 5}, {1, 5}, {1, 5}, {1, 5}, 1, 5},
        {{}, {1, 5}, {1, 5}, {1, 6}, 1, 6},
        {{2, 5}, {2, 6}, {2, 6}, {2, 7}, 2, 5},  // later frames belong to the burst of the start
    };
    for (const auto& [start, first, second, request, type, group] : cases) {
        SCOPED_TRACE(std::to_string(type) + " " + std::to_string(group));
        record(start, {first, second}, request);
        EXPECT_EQ(job->describe().pictureTitle, "IMG_7") << "the first frame names the job";
        for (const CacheItem& item : items()) {
            EXPECT_EQ(item.jobType, type);
            EXPECT_EQ(item.groupId, group);
            EXPECT_EQ(item.jobId, 7);
            EXPECT_EQ(item.task.cnt, 5u);
        }
    }
}

TEST_F(Recording, TakesOnlyAWatermarkThatDrawsSomething) {
    // A width of 0 leaves nothing to draw, so the item must hold no watermark at all.
    for (const int width : {0, 8}) {
        slogan_info_v watermark;
        watermark.sloganInfos[0] = {8, 8, width, VYN_MALLOC(160), {}};
        record({}, {{}}, {}, watermark);
        EXPECT_EQ(job->getProcessImageItem().sloganInfo != nullptr, width != 0);
    }
}

TEST_F(Recording, RefusesWhatDoesNotFitItsCalls) {
    const std::vector<image_info_t> images(1);
    job.emplace(nullptr, nullptr, nullptr);
    EXPECT_EQ(job->addFrame(images, {}), -1) << "before the start";
    // From here on frames are taken until processImage(), but a call without images is still
    // refused.
    job->startCapture({}, {}, {});
    EXPECT_EQ(job->addFrame({}, {}), -1);
    EXPECT_EQ(job->addFrame(images, {{"identity", "3"}}), 0);
    EXPECT_EQ(job->processImage({}, images), 0);
    EXPECT_EQ(job->addFrame(images, {}), -1) << "after the request";
    // Has no frame items, while the job has accepted one frame.
    CaptureData capture;
    EXPECT_FALSE(job->fillJob(capture)) << "a frame is missing";
    // Cancelling drops the frames, and nothing is left to save.
    job->cancelProcess({});
    EXPECT_TRUE(job->getAddFrameItems().empty());
    EXPECT_EQ(job->saveJob(), DeferJob::NOT_SAVED);
}

}  // namespace
