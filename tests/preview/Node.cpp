// What nodes share with the pipeline and among each other.

#include <pictral/VYNAlgoNode.h>
#include <pictral/VYNAlgoNodeBuffer.h>
#include <pictral/VYNAlgoPipeline.h>
#include <pictral/VYNMemTrace.h>

#include <gtest/gtest.h>

#include <memory>
#include <thread>

namespace {

// The least that makes a node concrete, so that what the base class does can be tested without an
// algorithm.
class Idle : public VYNAlgoNode {
public:
    int doProcess(AlgoPreviewProcessData*) override { return 0; }
    void doCancel(AlgoPreviewProcessData*) override {}
};

TEST(Node, FacesFollowThePictureThatTheyStandOn) {
    // The picture is scaled by the larger of the two ratios and centred, and the overhang is cut.
    // In the first case the ratios are 3 and 2.25, so 480 rows become 1440, of which 360 are too
    // many and 180 go at the top: top is 200 * 3 - 180 = 420. A detection width of 0 leaves the
    // faces as they are.
    const struct {
        int fdWidth, fdHeight, width, height;
        uint32_t left, top, faceWidth;
        int x, y;
    } cases[] = {{640, 480, 1920, 1080, 300, 420, 90, 30, 420},  // the width fills: 180 rows are cut at the top
                 {640, 480, 480, 480, 20, 200, 30, -70, 200},    // the height does: 80 columns at the left
                 {640, 480, 320, 240, 50, 100, 15, 5, 100},
                 {0, 480, 320, 240, 100, 200, 30, 10, 200}};
    for (const auto& each : cases) {
        auto faces = std::make_unique<PlatformFaceROIInfo>();
        faces->faceCount = 12;  // more than there is room for
        faces->fdDimensionW = each.fdWidth;
        faces->fdDimensionH = each.fdHeight;
        // The tenth slot must be scaled although the count claims twelve faces. Landmarks may
        // leave the picture: x = 10 becomes -70 when 80 columns are cut.
        faces->resultROI[9].faceRect = {100, 200, 30, 40};
        faces->landmarks[9].x[136] = 10;
        faces->landmarks[9].y[0] = 200;
        Idle().scaleFaceData2PreviewSize(each.width, each.height, *faces);
        EXPECT_EQ(faces->resultROI[9].faceRect.left, each.left) << each.width;
        EXPECT_EQ(faces->resultROI[9].faceRect.top, each.top);
        EXPECT_EQ(faces->resultROI[9].faceRect.width, each.faceWidth);
        EXPECT_EQ(faces->landmarks[9].x[136], each.x);
        EXPECT_EQ(faces->landmarks[9].y[0], each.y);
    }
}

// A recording may be switched on while the threads of its nodes start.
TEST(Node, FramesWaitForTheInitialisation) {
    // Holds the node's thread back in getPriority() until something is queued, to provoke the case
    // in which frames arrive before doInit() has run.
    struct Late : Idle {
        int getPriority() override {  // is asked before the first command
            while (getProcessQueueLength() == 0) std::this_thread::yield();
            return 0;
        }
        int doInit(AlgoPreviewProcessData*) override {
            isReady = true;
            return 0;
        }
        int doProcess(AlgoPreviewProcessData*) override {
            EXPECT_TRUE(isReady);
            return 0;
        }
        bool isReady = false;
    };
    VYNAlgoPipeline pipeline(nullptr, nullptr, "pipeline_video", nullptr, nullptr);
    Late node;
    VYNNodeCreateInfo info{"late", VYN_NEW(AlgoPreviewProcessData), &pipeline};
    ASSERT_EQ(node.init(&info), 0);
    for (int i = 0; i < 2; ++i) node.process(VYN_NEW(AlgoPreviewProcessData));
    // isReady is a plain bool that the node's own calls write, so the test reads it only after
    // exit().
    node.exit();
    EXPECT_TRUE(node.isReady);
}

TEST(Node, BuffersAreUsedAgainForTheSameSizeAndFormat) {
    VYNAlgoPipeline pipeline(nullptr, nullptr, "pipeline_preview", nullptr, nullptr);
    VYNAlgoNodeBuffer* const first = pipeline.getAlgoNodeBuffer(64, 48, 17);
    ASSERT_NE(first, nullptr);
    EXPECT_NE(pipeline.getAlgoNodeBuffer(64, 48, 17), first) << "it is in use";
    EXPECT_EQ(pipeline.releaseBuffer(first->getBuffer()), 0);
    // A pointer that is none of the pipeline's buffers, here the pipeline itself, must be refused.
    EXPECT_EQ(pipeline.releaseBuffer(&pipeline), -1);
    EXPECT_NE(pipeline.getAlgoNodeBuffer(64, 48, 35), first);
    EXPECT_EQ(pipeline.getAlgoNodeBuffer(64, 48, 17), first);
    // Three buffers exist by now: two of format 17 and one of format 35. The loop adds 197, which
    // makes 200, and the next request must fail.
    for (int i = 3; i < 200; ++i) EXPECT_NE(pipeline.getAlgoNodeBuffer(8, 8, 17), nullptr);
    EXPECT_EQ(pipeline.getAlgoNodeBuffer(8, 8, 17), nullptr) << "too many";
}

}  // namespace
