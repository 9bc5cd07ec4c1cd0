// Which algorithms count as initialised, and how they are released.

#include <pictral/AlgoUnitStatusMgr.h>
#include <pictral/companion/quillalgos.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// The release functions are plain pointers without an object of their own, so they leave their
// names here. The fixture empties it, as it is shared by the tests.
std::vector<std::string> calls;

// One function for each letter, so that each has an address of its own to be recognised by.
template <char Name>
int release(PictralData*) {
    calls.emplace_back(1, Name);
    return 0;
}
constexpr auto a = release<'a'>, b = release<'b'>, context = release<'C'>, otherContext = release<'D'>;

class UnitStatus : public testing::Test {
protected:
    UnitStatus() { calls.clear(); }
    // Gives the calls of this pass alone, in their order. Null instead of counts means a pass that
    // also releases contexts.
    std::vector<std::string> releaseAll(const uint32_t* serialUsers = nullptr) {
        calls.clear();
        status.executeAllAlgoUninitLocked(nullptr, serialUsers);
        return calls;
    }

    AlgoUnitStatusMgr status;
    // One count for each main algorithm, with its type as the index.
    uint32_t users[kAlgoTypeCount]{};
};

TEST_F(UnitStatus, AlgorithmsAreReleasedOnceAndInReverseOrder) {
    EXPECT_EQ(status.addInitStatusLocked(ALGO_TYPE_HDR, SUB_ALGO_STEP_HDR, a, context, false), 0);
    EXPECT_EQ(status.addInitStatusLocked(ALGO_TYPE_MFLL, SUB_ALGO_STEP_BOKEH, b, nullptr, false), 0);
    EXPECT_TRUE(status.isInitedLocked(SUB_ALGO_STEP_HDR, a, nullptr));
    EXPECT_TRUE(status.isMainAlgoInitedLocked(ALGO_TYPE_HDR));
    EXPECT_FALSE(status.isInitedLocked(SUB_ALGO_STEP_HDR, nullptr, nullptr));

    // The last one added goes first, and a context goes after the algorithm that works in it. The
    // records are used up by this, so the next pass releases nothing.
    EXPECT_THAT(releaseAll(), ElementsAre("b", "a", "C"));
    EXPECT_FALSE(status.isInitedLocked(SUB_ALGO_STEP_HDR, a, nullptr));
    EXPECT_THAT(releaseAll(), IsEmpty());
}

TEST_F(UnitStatus, EachFunctionIsRecordedOnce) {
    EXPECT_EQ(status.addInitStatusLocked(ALGO_TYPE_HDR, SUB_ALGO_STEP_HDR, a, nullptr, false), 0);
    EXPECT_EQ(status.addInitStatusLocked(ALGO_TYPE_HDR, SUB_ALGO_STEP_HDR, a, nullptr, false), -1);
    // The algorithm is known already, but its context is new, so the call succeeds and adds only
    // the context. A call fails if the one function it names is already recorded, or if it names
    // none.
    EXPECT_EQ(status.addInitStatusLocked(ALGO_TYPE_HDR, SUB_ALGO_STEP_HDR, a, context, false), 0);
    EXPECT_EQ(status.addInitStatusLocked(ALGO_TYPE_HDR, SUB_ALGO_STEP_HDR, nullptr, context, false), -1);
    EXPECT_EQ(status.addInitStatusLocked(ALGO_TYPE_HDR, SUB_ALGO_STEP_HDR, nullptr, nullptr, false), -1);
    EXPECT_THAT(releaseAll(), ElementsAre("a", "C"));
}

// Their main algorithm's context goes with the last of them.
TEST_F(UnitStatus, SubAlgorithmsOfOneMainAlgorithmAreAllReleased) {
    status.addInitStatusLocked(ALGO_TYPE_HDR, SUB_ALGO_STEP_HDR, a, context, false);
    EXPECT_EQ(status.addInitStatusLocked(ALGO_TYPE_HDR, SUB_ALGO_STEP_COUPLE_HDR, b, context, false), 0);
    // Here both functions are known already, and that is no failure. It adds no record either: b
    // is released once.
    EXPECT_EQ(status.addInitStatusLocked(ALGO_TYPE_HDR, SUB_ALGO_STEP_COUPLE_HDR, b, context, false), 0);
    EXPECT_TRUE(status.isInitedLocked(SUB_ALGO_STEP_HDR, a, nullptr));
    EXPECT_TRUE(status.isInitedLocked(SUB_ALGO_STEP_COUPLE_HDR, b, nullptr));
    EXPECT_THAT(releaseAll(), ElementsAre("b", "a", "C"));
}

TEST_F(UnitStatus, SomeSubAlgorithmsAreSpecial) {
    EXPECT_EQ(status.addInitStatusLocked(ALGO_TYPE_HDR, SUB_ALGO_STEP_HDRUNION, a, nullptr, false), -1);
    // This one is recorded for release although it never counts as initialised.
    status.addInitStatusLocked(ALGO_TYPE_SUPERPHOTO, SUB_ALGO_STEP_SP_SEGMENT, b, nullptr, false);
    EXPECT_FALSE(status.isInitedLocked(SUB_ALGO_STEP_SP_SEGMENT, b, nullptr)) << "initialised anew each time";
    EXPECT_THAT(releaseAll(), ElementsAre("b"));
}

TEST_F(UnitStatus, SerialUsersKeepTheirAlgorithm) {
    status.addInitStatusLocked(ALGO_TYPE_HDR, SUB_ALGO_STEP_HDR, a, context, true);
    status.addInitStatusLocked(ALGO_TYPE_MFLL, SUB_ALGO_STEP_BOKEH, b, otherContext, false);
    users[ALGO_TYPE_HDR] = 2;
    EXPECT_THAT(releaseAll(users), ElementsAre("b")) << "contexts wait for a pass without counts";
    // The algorithm with two users was added for serial mode. That mark still holds it and its
    // context in a pass without counts, so only D is released.
    EXPECT_THAT(releaseAll(), ElementsAre("D"));
    users[ALGO_TYPE_HDR] = 0;
    // With the count at zero the algorithm goes, but its context C stays behind, since counts were
    // given.
    EXPECT_THAT(releaseAll(users), ElementsAre("a"));

    // Its next serial user finds the context, and the algorithm must stay for it, too.
    EXPECT_TRUE(status.setMainAlgoUsedBySerialModeLocked(ALGO_TYPE_HDR, false));
    EXPECT_EQ(status.addInitStatusLocked(ALGO_TYPE_HDR, SUB_ALGO_STEP_HDR, a, context, true), 0);
    users[ALGO_TYPE_HDR] = 2;
    EXPECT_THAT(releaseAll(users), IsEmpty());
    // Taking the mark away lets the next pass without counts release both. The call tells whether
    // the main algorithm has a record, so it is false for one that was never added.
    EXPECT_TRUE(status.setMainAlgoUsedBySerialModeLocked(ALGO_TYPE_HDR, false));
    EXPECT_FALSE(status.setMainAlgoUsedBySerialModeLocked(ALGO_TYPE_FUSION, false));
    EXPECT_THAT(releaseAll(), ElementsAre("a", "C"));
}

TEST_F(UnitStatus, RecordsCanBeTakenOut) {
    status.addInitStatusLocked(ALGO_TYPE_HDR, SUB_ALGO_STEP_HDR, a, nullptr, false);
    // Once taken out, the function is not called by a later pass, and a second removal finds
    // nothing.
    EXPECT_EQ(status.removeInitStatusLocked(SUB_ALGO_STEP_HDR), 0);
    EXPECT_EQ(status.removeInitStatusLocked(SUB_ALGO_STEP_HDR), -1);
    EXPECT_THAT(releaseAll(), IsEmpty());
}

}  // namespace
