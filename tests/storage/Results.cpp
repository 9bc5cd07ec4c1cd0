// Results of the pre-processor: handed over between threads, and stored beside their job.

#include "storage/StoreTest.h"

#include <pictral/VYNPreProcessorResult.h>

#include <filesystem>
#include <fstream>
#include <future>
#include <iterator>

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// Takes results of the pre-processor through memory and disk: small masks with readable planes are
// built, written by the controller beside their job, read back, damaged, listed and deleted.
// writeResult() and readResult() wrap the controller's callbacks, so that a test sees a plain call
// that has ended when it returns. Both need open() first. The last two tests need no store: they
// cover waiting between threads and copying in memory.
SegResult::Mask newMask(const char* text, int32_t width, int32_t height, const char* chroma = nullptr) {
    // Copies the letters without the closing zero into memory from VYN_MALLOC, to match the
    // VYN_FREE that planes are released with. The block is only as long as the text, so a text
    // must fill its mask: 4 x 2 takes 8 letters.
    const auto block = [](const char* from) {
        return from ? static_cast<uint8_t*>(memcpy(VYN_MALLOC(strlen(from)), from, strlen(from))) : nullptr;
    };
    return {block(text), block(chroma), 1, 2, width, height};
}

class PreProcessorResults : public StoreTest {
protected:
    // Portrait, hair and pet, in this order. The empty hair in the middle shows that a missing
    // mask does not shift the one after it.
    static std::unique_ptr<SegResultIOFormat> masks() {
        return std::make_unique<SegResultIOFormat>(
            SegResult{newMask("portrait", 4, 2), newMask(nullptr, 0, 0), newMask("the pets", 4, 2)});
    }
    void writeResult(int64_t identity) {
        VYNPreProcessorResult result(identity, false);
        result.setNodeResult(PRE_PROC_NODE_SEGMENT, masks());
        bool isWritten = false;
        // The controller gets the address of a local result and the callback writes to a local
        // flag, so the flush below must come before this method returns.
        store->asyncSavePreProcessResult(&result, {0, 0, identity, true}, [&](VYNPreProcessorResult* same, bool ok) {
            isWritten = ok && same == &result;
        });
        store->flushPreProcessResultIO(VYNIOController::PRE_PROC_WRITE);
        EXPECT_TRUE(isWritten);
    }
    std::unique_ptr<VYNPreProcessorResult> readResult(int64_t identity) {
        std::unique_ptr<VYNPreProcessorResult> found;
        int calls = 0;
        // The callback is called once even if nothing is found, then with a null result. A result
        // that it does get belongs to the receiver, hence the unique_ptr.
        store->syncLoadPreProcessResult({0, 0, identity, true}, [&](VYNPreProcessorResult* result, bool ok) {
            EXPECT_EQ(ok, result != nullptr);
            found.reset(result);
            ++calls;
        });
        EXPECT_EQ(calls, 1);
        return found;
    }
    std::string resultPath(int64_t identity) const {
        return folder("job_0_0_" + std::to_string(identity)) + "/_pp_0_1";
    }
};

TEST_F(PreProcessorResults, ComeBackFromTheirFile) {
    open();
    // Nothing is stored yet, which has to give null rather than an error.
    EXPECT_EQ(readResult(7), nullptr);
    writeResult(7);
    EXPECT_EQ(fs::file_size(resultPath(7)), 128u);
    const auto result = readResult(7);
    ASSERT_NE(result, nullptr);
    EXPECT_TRUE(result->isFromDisk() && result->isCompleted());
    const auto node = result->getNodeResult(PRE_PROC_NODE_SEGMENT);
    const auto* found = dynamic_cast<SegResultIOFormat*>(node.get());
    ASSERT_NE(found, nullptr);
    EXPECT_EQ(memcmp(found->Pet.luma, "the pets", 8), 0);
    EXPECT_EQ(found->Hair.luma, nullptr);
    EXPECT_EQ(found->Portrait.auxHeight, 2);
    EXPECT_EQ(result->getNodeResult(PRE_PROC_NODE_SEGMENT), nullptr);  // handed out once
}

TEST_F(PreProcessorResults, ThatAreDamagedAreRefusedAndRemoved) {
    open();
    writeResult(7);
    std::ifstream file(resultPath(7), std::ios::binary);
    // Kept in memory, because a refused file is deleted and each try has to write it anew.
    const std::string whole{std::istreambuf_iterator<char>(file), {}};
    const auto isRefused = [&](const std::string& bytes) {
        std::ofstream(resultPath(7), std::ios::binary) << bytes;
        return readResult(7) == nullptr;
    };
    // Each cut gets the same two closing bytes, so a look at the ending alone would not find it.
    // The longest has 125 + 2 = 127 bytes, one less than the whole.
    for (size_t size = 0; size < whole.size() - 2; ++size) ASSERT_TRUE(isRefused(whole.substr(0, size) + "\xFF\xD9"));
    EXPECT_FALSE(fs::exists(resultPath(7)));
    // Flips the top bit of the fourth byte from each offset. In a little-endian number of 32 bits
    // that is the sign, so a small value becomes negative or huge.
    for (const size_t field : {2, 10, 14, 30, 46, 50, 54, 86}) {
        std::string damaged = whole;
        damaged[field + 3] ^= 0x80;
        EXPECT_TRUE(isRefused(damaged)) << field;
    }
    // The undamaged bytes are still accepted, so the refusals above came from the damage. It also
    // shows that the directory outlived them, for otherwise nothing could have been written here.
    EXPECT_FALSE(isRefused(whole));
}

TEST_F(PreProcessorResults, AreListedWithTheirJobs) {
    open();
    save(1);
    save(2);
    save(3, {.type = 1, .group = 5});
    store->forcewriteJob(true);
    // Job 4 was never saved, so its result is an orphan. Job 3 was saved with type 1 and group 5,
    // but its result is written with 0 and 0 and must still be matched by identity.
    for (const int64_t identity : {1, 2, 3, 4}) writeResult(identity);
    fs::rename(resultPath(2), folder("job_0_0_2/_pp_0_2"));  // of another version
    std::vector<long> valid;
    std::vector<std::string> orphans;
    // Listing also cleans up: the file of the other version is deleted, while job 2 itself stays
    // loadable.
    VYNFileStorage::getPreResList(kStore, valid, orphans);
    EXPECT_THAT(valid, ElementsAre(1, 3));
    EXPECT_THAT(orphans, ElementsAre(std::string(kStore) + "/job_0_0_4"));
    EXPECT_FALSE(fs::exists(folder("job_0_0_2/_pp_0_2")));
    EXPECT_TRUE(load(*store, 1).is(1) && load(*store, 2).is(2));

    // They go with their job, also from a directory of their own, and when only the job's identity is known.
    save(5, {.type = 1, .group = 5});
    store->forcewriteJob(true);
    writeResult(5);
    // Job 3 is named in full, while job 5 is named with type and group 0 although it was saved
    // with 1 and 5.
    for (const JobInfo& job : {JobInfo{0, 0, 1, false}, JobInfo{1, 5, 3, false}, JobInfo{0, 0, 5, false}})
        store->deleteJob(job, "finish");
    store->forcewriteJob(true);
    EXPECT_THAT(stored(), testing::UnorderedElementsAre("job_0_0_2", "job_0_0_4"));
}

TEST_F(PreProcessorResults, GoWithoutTheirJob) {
    open();
    save(1);
    store->forcewriteJob(true);
    // Identity 1 has a job and 2 has none. Deleting the result leaves the first directory with its
    // job, but takes the second directory away altogether.
    for (const int64_t identity : {1, 2}) {
        writeResult(identity);
        store->deletePreProcessResult({0, 0, identity, true});
        EXPECT_EQ(readResult(identity), nullptr);
    }
    EXPECT_THAT(stored(), ElementsAre("job_0_0_1"));
    EXPECT_TRUE(load(*store, 1).is(1));
}

TEST_F(PreProcessorResults, OfOutdatedVersionsAreKnownByTheirTag) {
    // These tags look like what follows _pp in a file's name: _pp_0_1 is current, and _pp_0_2 is
    // the one that listing throws out.
    for (const auto& [tag, isGood] : std::initializer_list<std::pair<const char*, bool>>{{"_0_1", true},
                                                                                         {"abc", true},
                                                                                         {"_0_2", false},
                                                                                         {"_0", false},
                                                                                         {"", false},
                                                                                         {"_x_1", false},
                                                                                         {"_1_", false}})
        EXPECT_EQ(VYNPreProcessorResult::checkResultVersions(tag), isGood) << tag;
}

TEST_F(PreProcessorResults, WakeWhoeverWaits) {
    VYNPreProcessorResult result(7, false);
    // A wait of zero returns at once with null, as nothing has been set.
    EXPECT_EQ(result.getNodeResult(PRE_PROC_NODE_SEGMENT, std::chrono::milliseconds(0)), nullptr);
    const auto shared = result.share();
    auto first = std::async(std::launch::async, [&] { return shared->getNodeResult(PRE_PROC_NODE_SEGMENT); });
    result.setNodeResult(PRE_PROC_NODE_SEGMENT, masks());
    // The first waiter must have its result before the second starts. A result is handed out once,
    // so the second finds none and waits until setEnded() releases it with null.
    EXPECT_NE(first.get(), nullptr);
    auto second = std::async(std::launch::async, [&] { return shared->getNodeResult(PRE_PROC_NODE_SEGMENT); });
    result.setEnded();
    EXPECT_EQ(second.get(), nullptr);
    EXPECT_FALSE(shared->isCompleted());
}

TEST_F(PreProcessorResults, AreCopiedWithTheirPlanes) {
    SegResultIOFormat original(
        SegResult{newMask("luma....", 4, 2, "uvuv"), newMask(nullptr, 0, 0), newMask("12345678", 4, 2)});
    const std::unique_ptr<IPreProcNodeRes> copy(original.deepCopy());
    const auto& masks = dynamic_cast<SegResultIOFormat&>(*copy);
    // The original has two blocks, the copy a single one: 8 bytes of luma and right behind them 4
    // of chroma, 12 in all.
    EXPECT_EQ(memcmp(masks.Portrait.luma, "luma....uvuv", 12), 0);
    EXPECT_EQ(masks.Portrait.chroma, masks.Portrait.luma + 8);
    EXPECT_EQ(masks.Pet.chroma, nullptr);
    SegResult taken;
    // Moves the planes out instead of copying them, which leaves the original with null and the
    // caller with the duty to free them. The planes not named below were null from the start.
    original.GetSegResultFromIOFormat(taken);
    EXPECT_EQ(original.Portrait.luma, nullptr);
    for (uint8_t* plane : {taken.portrait.luma, taken.portrait.chroma, taken.pet.luma}) VYN_FREE(plane);
}

}  // namespace
