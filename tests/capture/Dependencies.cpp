// When a pipeline becomes ready.

#include <pictral/VYNCaptureModeManager.h>

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

using android::pipeline::DataFrame;
using android::pipeline::ProcPipeline;

constexpr int kAny = DATA_TYPE_IGNORE, kAnyEv = EV_TYPE_IGNORE;

class Dependencies : public testing::Test {
protected:
    // dependencyNum is the number of frame kinds, not the sum of their counts: kinds with counts
    // 1, 1 and 0 give 3.
    static ProcPipeline waiting(const std::vector<std::string>& after, const std::vector<DataFrame>& frames) {
        ProcPipeline pipeline;
        pipeline.pipelineName = "last";
        pipeline.flowDependency = after;
        pipeline.dependencyNum = static_cast<int>(frames.size());
        for (size_t i = 0; i < frames.size(); ++i) pipeline.dataDependency[i] = frames[i];
        return pipeline;
    }
    static ProcPipeline named(const char* name) {
        ProcPipeline pipeline;
        pipeline.pipelineName = name;
        return pipeline;
    }
    bool frame(ProcPipeline& pipeline, int dataType, int evType) {
        DataFrame arrived{dataType, evType, 1};
        return manager.checkDependency(pipeline, UPDATE_FRAME_ARRIVED, &arrived, nullptr);
    }
    // Taken by value so that a temporary from named() has an address to pass on.
    bool done(ProcPipeline& pipeline, ProcPipeline finished) {
        return manager.checkDependency(pipeline, UPDATE_PIPELINE_DONE, nullptr, &finished);
    }

    VYNCaptureModeManager& manager = *VYNCaptureModeManager::getInstance();
};

// Each finished pipeline strikes out one entry of its name. From a, b, a the first "a" leaves b,
// a; "c" strikes nothing; "b" leaves a; the second "a" empties the list.
TEST_F(Dependencies, PipelinesAreAwaitedAsOftenAsTheyAreNamed) {
    ProcPipeline pipeline = waiting({"a", "b", "a"}, {});
    EXPECT_FALSE(done(pipeline, named("a")));
    EXPECT_FALSE(done(pipeline, named("c")));
    EXPECT_FALSE(done(pipeline, named("b")));
    EXPECT_TRUE(done(pipeline, named("a")));
}

TEST_F(Dependencies, FramesMatchByKindAndExposure) {
    struct Case {
        DataFrame awaited;
        std::vector<DataFrame> arriving;  // the last one completes the pipeline, no earlier one
    };
    // In the first case two YUV frames of any exposure are awaited, so the RAW frame between them
    // does not count. In the last case both fields are wildcards, and even a frame with invalid
    // type and exposure counts.
    const Case cases[] = {
        {{DATA_TYPE_YUV, kAnyEv, 2},
         {{DATA_TYPE_YUV, EV_TYPE_EV0, 1}, {DATA_TYPE_RAW, EV_TYPE_EV0, 1}, {DATA_TYPE_YUV, EV_TYPE_EV_PLUS, 1}}},
        {{kAny, EV_TYPE_EV_MINUS, 1}, {{DATA_TYPE_RAW, EV_TYPE_EV0, 1}, {DATA_TYPE_RAW, EV_TYPE_EV_MINUS, 1}}},
        {{kAny, kAnyEv, 2}, {{DATA_TYPE_RAW, EV_TYPE_EV0, 1}, {DATA_TYPE_INVAILD, EV_TYPE_INVAILD, 1}}},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(&test - cases);
        ProcPipeline pipeline = waiting({}, {test.awaited});
        // Addresses are compared, not values, so only the last element is expected to complete the
        // pipeline, even if an earlier one equals it.
        for (const DataFrame& arrived : test.arriving)
            EXPECT_EQ(frame(pipeline, arrived.dataType, arrived.evType), &arrived == &test.arriving.back());
    }
}

TEST_F(Dependencies, EveryKindOfFrameMustHaveCome) {
    // The kind with count 0 is met from the start, so its frame changes nothing. The second EV0
    // frame must not stand in for the missing EV_PLUS one.
    ProcPipeline pipeline =
        waiting({}, {{kAny, EV_TYPE_EV0, 1}, {kAny, EV_TYPE_EV_PLUS, 1}, {kAny, EV_TYPE_EV_MINUS, 0}});
    EXPECT_FALSE(frame(pipeline, DATA_TYPE_YUV, EV_TYPE_EV0));
    EXPECT_FALSE(frame(pipeline, DATA_TYPE_YUV, EV_TYPE_EV0)) << "of a kind that is complete already";
    EXPECT_FALSE(frame(pipeline, DATA_TYPE_YUV, EV_TYPE_EV_MINUS));
    EXPECT_TRUE(frame(pipeline, DATA_TYPE_YUV, EV_TYPE_EV_PLUS));
}

// Frames that come with the end of a capture are never announced one by one.
TEST_F(Dependencies, APipelineThatAwaitsNoFrameNeedsNone) {
    ProcPipeline pipeline = waiting({"endCaptureParallelProc"}, {{kAny, kAnyEv, 0}});
    EXPECT_TRUE(done(pipeline, named("endCaptureParallelProc")));
}

TEST_F(Dependencies, FinishedPipelinesHandOnTheirFrames) {
    ProcPipeline before = named("before");
    before.nextPipeline = {"last"};
    before.portNum = 2;
    before.dataDependency[0].dataType = DATA_TYPE_RAW;

    // With its own portNum left alone, the heir takes over the ports and the type of the finished
    // pipeline, and its 5 awaited frames drop to 0.
    ProcPipeline heir = waiting({}, {{DATA_TYPE_YUV, kAnyEv, 5}});
    EXPECT_TRUE(done(heir, before));
    EXPECT_EQ(heir.portNum, 2);
    EXPECT_EQ(heir.dataDependency[0].dataType, DATA_TYPE_RAW);
    EXPECT_EQ(heir.dataDependency[0].count, 0);

    // With a port of its own and another data type, the count falls by the ports handed on: 3 - 2
    // = 1, then 1 - 2 stops at 0 and completes it.
    ProcPipeline counting = waiting({}, {{DATA_TYPE_YUV, kAnyEv, 3}});
    counting.portNum = 1;
    EXPECT_FALSE(done(counting, before));
    EXPECT_EQ(counting.dataDependency[0].count, 1);
    EXPECT_TRUE(done(counting, before));
    EXPECT_EQ(counting.dataDependency[0].count, 0);

    // With the same data type the ports add up instead, 1 + 2 = 3, and the awaited frame is still
    // missing.
    ProcPipeline adding = waiting({}, {{DATA_TYPE_RAW, kAnyEv, 1}});
    adding.portNum = 1;
    EXPECT_FALSE(done(adding, before));
    EXPECT_EQ(adding.portNum, 3);
}

TEST_F(Dependencies, UnknownEventsChangeNothing) {
    ProcPipeline pipeline = waiting({"a"}, {{kAny, kAnyEv, 1}});
    // An event value beyond the two used above, or a known event without its argument, must leave
    // both the names and the counter as they were.
    EXPECT_FALSE(manager.checkDependency(pipeline, static_cast<android::updateType>(2), nullptr, nullptr));
    EXPECT_FALSE(manager.checkDependency(pipeline, UPDATE_FRAME_ARRIVED, nullptr, nullptr));
    EXPECT_FALSE(manager.checkDependency(pipeline, UPDATE_PIPELINE_DONE, nullptr, nullptr));
    EXPECT_EQ(pipeline.flowDependency.size(), 1u);
    EXPECT_EQ(pipeline.satisfyingNum, 0);

    PictralData unknown;
    EXPECT_EQ(manager.updateDependency(&unknown, UPDATE_FRAME_ARRIVED, nullptr, nullptr), -1);
}

}  // namespace
