// Frames that a capture can do without go back before it is processed.

#include "model/InputSlots.h"
#include "reference/SelectorTest.h"

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;

// Fills a burst with frames of one or two cameras, lets the selector release some, and checks what
// is left. Several tests do this twice: once for a capture that is rearranged at once, and once
// for a recorded one, where updateParamsBeforExecuteDeferJob puts the slots in order later. Two
// records show the outcome: the slots of the burst, read by frames(), and closed(), the ids
// reported through the callback. newCapture() resets both, so a loop over cases has to call it for
// each one.
class ReleasedFrames : public SelectorTest {
protected:
    ReleasedFrames() { newCapture(); }
    void newCapture() {
        newBurst();
        // The list is static and outlives the burst, so ids of an earlier capture would otherwise
        // still be in it.
        closed() = {};
        set("need_call_add_frame", false);
        set("jni_custom_data_callback_ptr", reinterpret_cast<int64_t>(&onMessage));
    }
    // The callback is a plain function pointer and has no fixture at hand, so the ids need a
    // static place to go.
    static std::vector<int64_t>& closed() {
        static std::vector<int64_t> frames;
        return frames;
    }
    static void onMessage(int type, const std::vector<callback_data_t>& results, void*, const KV&) {
        EXPECT_EQ(type, 6);
        for (const image_info_t& image : *results.at(0).pInputImages) closed().push_back(image.frameId);
    }

    // Frames 1 to 4 of the first camera, 11 to 14 of the second.
    void addBoth() {
        // Role 0 fills slots 0 to 3 and role 1 slots 4 to 7, so frame 13 (10 * 1 + 3) stands in
        // slot 6.
        for (const int role : {0, 1})
            for (int i = 1; i <= 4; ++i) addFrame(10 * role + i, role);
    }
    // Enters one image twice under the same id, in a slot of the burst and in the app's list. Both
    // entries point to a single buffer.
    int addFrame(int64_t id, int role = 0) {
        const int index = add(picture(false, kNv21, 64, 32), role);
        VYNBufferInfo& slot = burst->vynInputBuff[index];
        slot.frameId = id;
        image_info_t& image = burst->appInputImages.emplace_back();
        image.frameId = id;
        image.role = role;
        image.imageBuffer = slot.imageBuffer;
        image.imageBufferObj = id;
        // Called for its side effect: the slot gets its metadata, which are created on first use.
        metadataOf(index);
        return index;
    }
    void addTuning(int index) {
        // A reference to the slot's own pointer, so that the allocation ends up in the burst.
        AHardwareBuffer*& tuning = burst->vynInputBuff[index].tdataBuffer;
        ASSERT_EQ(VYNMemTrace::HardwareBuff::allocate(4096, 1, 33, &tuning, 0x20003, "test", 1), 0);
    }
    void setEvs(const std::vector<int32_t>& evs) {
        burst->pParamsHolder->setArray("input_ev_list:", evs.data(), static_cast<int>(evs.size()));
    }
    // Frames by id, 0 for a slot without an image.
    std::vector<int64_t> frames(int count) const {
        // The id alone does not tell whether a slot is in use, as an emptied one can still carry
        // an id.
        std::vector<int64_t> ids;
        for (int i = 0; i < count; ++i)
            ids.push_back(burst->vynInputBuff[i].imageBuffer ? burst->vynInputBuff[i].frameId : 0);
        return ids;
    }
};

// The partner is counted from slot 4 on. Base 2 gives slot 4 + 2 = 6, frame 13; with type 61 it is
// 4 + 2 / 2 = 5, frame 12. Base 9 lies beyond the four frames, and the last one, 14, serves.
TEST_F(ReleasedFrames, OfTheSecondCameraOnlyTheBaseFramesPartnerStays) {
    const struct {
        int featureType, base;
        int64_t partner;
        std::vector<int64_t> others;
    } cases[] = {{2, 2, 13, {11, 12, 14}},
                 {61, 2, 12, {11, 13, 14}},  // pairs of exposures share a partner
                 {2, 0, 11, {12, 13, 14}},
                 {2, 9, 14, {11, 12, 13}}};
    for (const auto& one : cases) {
        SCOPED_TRACE(testing::Message() << one.featureType << " " << one.base);
        // Both ways have to end with the same slots. The recorded capture reports the same frames,
        // but keeps all eight slots until it is replayed.
        for (const bool isRecorded : {false, true}) {
            SCOPED_TRACE(isRecorded);
            newCapture();
            set("capture_feature_type", one.featureType);
            set("capture_job_type", isRecorded ? 1 : 0);
            addBoth();
            VYNRefFrameSelector::releaseSlaveBuffer(burst.get(), one.base, -1);
            EXPECT_EQ(closed(), one.others);
            if (isRecorded) {
                EXPECT_EQ(burst->frameNum, 8);
                EXPECT_EQ(burst->appInputImages.size(), 8u);
                burst->algoFlag = {ALGO_TYPE_MFNR, ALGO_TYPE_BOKEH};
                set("ref_frame_index", one.base);
                // The replay gets no base as an argument. ref_frame_index has to name the same
                // one, or another partner would be kept.
                VYNRefFrameSelector::updateParamsBeforExecuteDeferJob(burst.get());
            }
            EXPECT_EQ(burst->frameNum, 4);
            // Slot 4 loses its image and the partner moves to slot 5. frameNum is 4 and does not
            // count the partner, which is found through slave_base_index.
            EXPECT_EQ(frames(8), (std::vector<int64_t>{1, 2, 3, 4, 0, one.partner, 0, 0}));
            EXPECT_EQ(burst->param("slave_base_index"), "5");
            // With base 9 there is no base frame whose id slot 4 could carry.
            if (one.base < 4) {
                EXPECT_EQ(burst->vynInputBuff[4].frameId, one.base + 1) << "describes the base frame";
            }
        }
    }
}

// The algorithms of a parallel capture read its images through a record of their own; a stored one is still to bring
// them each frame.
TEST_F(ReleasedFrames, ImagesThatOthersReadStayOpen) {
    for (const bool isRecorded : {false, true}) {
        SCOPED_TRACE(isRecorded);
        newCapture();
        set("need_call_add_frame", true);
        set("capture_job_type", isRecorded ? 1 : 0);
        setEvs({0, -6, 0});
        addBoth();
        uint64_t bytes = 0;
        int masters = 4;
        // The exposure list holds a darker frame, which could otherwise be a reason to take one
        // out.
        VYNRefFrameSelector::releaseLastBuffer(burst.get(), bytes, masters);
        EXPECT_EQ(frames(8), (std::vector<int64_t>{1, 2, 3, 4, 11, 12, 13, 14}));
        EXPECT_EQ(burst->frameNum, 8);
        VYNRefFrameSelector::releaseSlaveBuffer(burst.get(), 0, masters);
        // Only the recorded capture's slots are compared again. For both kinds no frame is
        // reported and the app's list stays whole.
        if (isRecorded) {
            EXPECT_EQ(frames(8), (std::vector<int64_t>{1, 2, 3, 4, 11, 12, 13, 14}));
        }
        EXPECT_THAT(closed(), ElementsAre());
        EXPECT_EQ(burst->appInputImages.size(), 8u);
        EXPECT_FALSE(VYNRefFrameSelector::canReleaseFrames(burst.get()));
    }
}

TEST_F(ReleasedFrames, TheSecondCamerasMayBeFewer) {
    for (const bool isRecorded : {false, true}) {
        newCapture();
        set("capture_job_type", isRecorded ? 1 : 0);
        for (const int id : {1, 2, 3, 4}) addFrame(id);
        for (const int id : {11, 12}) addFrame(id, 1);
        // Base 1 makes frame 12 the partner. It already stands in slot 4 + 1 = 5, where a partner
        // belongs, so only slot 4 is emptied.
        VYNRefFrameSelector::releaseSlaveBuffer(burst.get(), 1, -1);
        if (isRecorded) {
            burst->algoFlag = {ALGO_TYPE_MFLL, ALGO_TYPE_BOKEH};
            set("ref_frame_index", 1);
            VYNRefFrameSelector::updateParamsBeforExecuteDeferJob(burst.get());
        }
        EXPECT_EQ(burst->frameNum, 4);
        EXPECT_THAT(frames(6), ElementsAre(1, 2, 3, 4, 0, 12)) << isRecorded;
    }
}

// Also when the metadata name another camera than the one that took it.
TEST_F(ReleasedFrames, TheOnlyOneIsTheFirstCameras) {
    for (const int start : {-1, 0}) {
        newCapture();
        addFrame(1);
        // A start of 0 would count the whole burst as the second camera's, and -1 gives no
        // boundary at all. Neither may cost the capture its only image.
        VYNRefFrameSelector::releaseSlaveBuffer(burst.get(), 0, start);
        EXPECT_THAT(frames(burst->frameNum), ElementsAre(1));
    }
}

// Here the partner follows the first camera's frames without an empty slot, and frameNum counts
// it: with 4 masters five frames remain and 13 is in slot 4. With fewer masters more of the second
// camera's frames stay, at 2 all of them.
TEST_F(ReleasedFrames, OlderPhonesKeepThePartnerAmongTheFrames) {
    // The configuration belongs to the phone and not to a burst, so one call serves all captures
    // below.
    configure(R"("com.kelmar.vyn.version": {"type": "int", "value": [3]},
                 "com.kelmar.mdhdr.enable": {"type": "int", "value": [1]})");
    const struct {
        int masters;
        std::vector<int64_t> frames;
    } cases[] = {{4, {1, 2, 3, 4, 13}}, {3, {1, 2, 3, 4, 13, 14}}, {2, {1, 2, 3, 4, 11, 12, 13, 14}}};
    for (const auto& one : cases)
        for (const bool isRecorded : {false, true}) {
            newCapture();
            burst->capMode = CAP_MODE_PORTRAIT;
            burst->algoFlag = {ALGO_TYPE_TURBO_HDR};
            set("capture_mfnr_num", one.masters);
            set("capture_job_type", isRecorded ? 1 : 0);
            addBoth();
            VYNRefFrameSelector::releaseSlaveBuffer(burst.get(), 2, -1);
            if (isRecorded) {
                EXPECT_EQ(burst->frameNum, 8);
                VYNRefFrameSelector::updateParamsBeforExecuteDeferJob(burst.get());
            }
            EXPECT_EQ(frames(burst->frameNum), one.frames) << isRecorded;
            // The frames that leave are not reported to the callback in this arrangement.
            EXPECT_THAT(closed(), ElementsAre());
        }
}

// At most one frame leaves, and those behind it move up. With {0, 6, -6, 0} frame 5 goes and frame
// 6 moves from slot 5 to slot 4. Without a negative value the first frame goes, and with the
// negative value at the end none does, written as gone = 0.
TEST_F(ReleasedFrames, TheDarkerFrameFromBeforeTheShotIsLeftOut) {
    const struct {
        std::vector<int32_t> evs;
        std::vector<int64_t> left;
        int64_t gone;
    } cases[] = {
        {{0, 6, -6, 0}, {1, 2, 3, 4, 6}, 5}, {{0, 0, 0}, {2, 3, 4, 5, 6}, 1}, {{0, 0, 0, -6}, {1, 2, 3, 4, 5, 6}, 0}};
    for (const auto& one : cases) {
        newCapture();
        setEvs(one.evs);
        for (int id = 1; id <= 6; ++id) addFrame(id);
        // The last of six slots, so the index has to be lowered as soon as one frame is taken out.
        burst->metaIndex = 5;
        uint64_t bytes = 0;
        int masters = 6;
        VYNRefFrameSelector::releaseLastBuffer(burst.get(), bytes, masters);
        EXPECT_EQ(frames(burst->frameNum), one.left);
        EXPECT_EQ(masters, burst->frameNum);
        EXPECT_LT(burst->metaIndex, burst->frameNum);
        // NV21 takes one and a half bytes for a pixel, here 64 * 32 * 3 / 2 = 3072.
        EXPECT_EQ(bytes, one.gone ? 64 * 32 * 3 / 2 : 0);
        ASSERT_EQ(burst->appInputImagesClosed.size(), one.gone ? 1u : 0u);
        if (one.gone) {
            EXPECT_EQ(burst->appInputImagesClosed[0].frameId, one.gone);
        }
    }
}

TEST_F(ReleasedFrames, TheOnlyFrameStays) {
    setEvs({0});
    addFrame(1);
    uint64_t bytes = 0;
    int masters = 1;
    // With no negative value the first frame would be the one to go, as {0, 0, 0} shows above, but
    // then nothing would be left to process.
    VYNRefFrameSelector::releaseLastBuffer(burst.get(), bytes, masters);
    EXPECT_THAT(frames(1), ElementsAre(1));
    EXPECT_EQ(burst->frameNum, 1);
    EXPECT_EQ(masters, 1);
}

// The list tells of the first camera's frames only.
TEST_F(ReleasedFrames, TheSecondCameraHasNoSuchFrame) {
    const std::vector<int64_t> all{1, 2, 3, 4, 11, 12, 13, 14};
    setEvs({0, 0, 0, -6});
    addBoth();
    uint64_t bytes = 0;
    int masters = 4;
    VYNRefFrameSelector::releaseLastBuffer(burst.get(), bytes, masters);
    EXPECT_EQ(frames(8), all);
    EXPECT_EQ(masters, 4);

    set("ais_state", 7);
    burst->algoFlag = {ALGO_TYPE_TURBO_HDR};
    // Slot 7 holds frame 14. Its gap stays open in the replay, where a gap among the first
    // camera's frames can be closed.
    burst->releaseInputBuffer(7);
    VYNRefFrameSelector::updateParamsBeforExecuteDeferJob(burst.get());
    EXPECT_THAT(frames(8), ElementsAre(1, 2, 3, 4, 11, 12, 13, 0));
}

// Whatever merges them. One that was kept while they were recorded stays, though another one went.
TEST_F(ReleasedFrames, ReplaysLeaveTheSameFrameOut) {
    const struct {
        AlgoType type;
        int gone;
        std::vector<int64_t> left;
    } cases[] = {{ALGO_TYPE_TURBO_HDR, 2, {1, 2, 4, 5}},
                 {ALGO_TYPE_SUPERNIGHT, 2, {1, 2, 4, 5}},
                 {ALGO_TYPE_TURBO_HDR, 3, {1, 2, 3, 0, 5}}};
    for (const auto& one : cases) {
        newCapture();
        set("capture_job_type", 1);
        set("ais_state", 7);
        setEvs({0, -6, 0});
        burst->algoFlag = {one.type};
        for (int id = 1; id <= 5; ++id) addFrame(id);
        // Does what the recording did before the replay: slot 2 is frame 3, slot 3 is frame 4.
        burst->releaseInputBuffer(one.gone);
        VYNRefFrameSelector::updateParamsBeforExecuteDeferJob(burst.get());
        // An empty slot 2 is closed up and the count falls to 4. With slot 3 empty instead, the
        // gap stays and the count remains 5, so no second frame is lost.
        EXPECT_EQ(frames(burst->frameNum), one.left) << one.type;
    }
}

// Whatever a portrait is merged with, it was recorded without the second camera's other frames.
TEST_F(ReleasedFrames, ReplaysOfPortraitsPutThePartnerBehind) {
    for (const AlgoType type : {ALGO_TYPE_TURBO_HDR, ALGO_TYPE_SUPERNIGHT, ALGO_TYPE_HYBRIDRAW}) {
        newCapture();
        set("capture_job_type", 1);
        set("ref_frame_index", 2);
        burst->capMode = CAP_MODE_PORTRAIT;
        burst->algoFlag = {type, ALGO_TYPE_BOKEH};
        addBoth();
        // Base 2 with a second camera from slot 4 on makes slot 6, frame 13, the partner. The
        // replay then moves it to slot 5, behind an empty slot 4.
        VYNRefFrameSelector::releaseSlaveBuffer(burst.get(), 2, 4);
        VYNRefFrameSelector::updateParamsBeforExecuteDeferJob(burst.get());
        EXPECT_THAT(frames(6), ElementsAre(1, 2, 3, 4, 0, 13)) << type;
    }
}

TEST_F(ReleasedFrames, UselessFramesLeaveAnEmptySlotAndTheirTuningDataToThePair) {
    set("capture_feature_type", 50);
    set("process_aidl_bpc", 1);
    set("capture_mem_size", 5000);
    // Slots 0 and 1 form one pair and slots 2 and 3 the other, and the first slot of each gets the
    // tuning data.
    for (const int id : {1, 1, 2, 2}) addFrame(id);
    addTuning(0);
    addTuning(2);
    AHardwareBuffer* const tuning = burst->vynInputBuff[2].tdataBuffer;
    uint64_t bytes = 0;
    // Handed over before slot 2 is released, so that slot 3 holds the very same buffer afterwards.
    VYNRefFrameSelector::checkTransferTdatabufferToNext(burst.get(), 2);
    VYNRefFrameSelector::releaseUselessFrame(burst.get(), 2, bytes);
    EXPECT_EQ(burst->vynInputBuff[3].tdataBuffer, tuning);
    // The frame behind the gap does not move up, so the other indexes stay valid for the next
    // release.
    EXPECT_THAT(frames(4), ElementsAre(1, 1, 0, 2));
    VYNRefFrameSelector::lowerMemorySize(burst.get(), bytes);
    EXPECT_EQ(burst->param("capture_mem_size"), std::to_string(5000 - 64 * 32 * 3 / 2));
    VYNRefFrameSelector::releaseUselessFrame(burst.get(), 0, bytes);
    VYNRefFrameSelector::lowerMemorySize(burst.get(), bytes);
    // 5000 - 3072 leaves 1928, which is less than another frame of 3072 bytes, so the size stops
    // at 0 and does not turn negative.
    EXPECT_EQ(burst->param("capture_mem_size"), "0");
}

}  // namespace
