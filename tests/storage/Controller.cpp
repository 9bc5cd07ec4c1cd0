// Jobs through the store's front: where they are, how they come back, and what happens when the disk refuses them.

#include "storage/StoreTest.h"

#include <sys/resource.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <fstream>

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

namespace {

TEST_F(StoreTest, KeepsTheLatestJobsInMemoryAndWritesTheSmallestIdentity) {
    open();
    store->init({{"total_memory", "14000000001"}});
    for (const int64_t identity : {5, 3, 8}) save(identity);
    EXPECT_EQ(load(*store, 99).result, IO_NOT_FOUND);  // all writes before it are done
    // Job 3 went to disk although 5 came first: what counts is the smallest identity, not the age.
    EXPECT_THAT(stored(), ElementsAre("job_0_0_3"));
    EXPECT_EQ(store->getHoldBuffers(10), 2);
    // Two jobs of two frames, each 64 x 48 with 3/2 bytes for a sample: 18432 bytes. The written
    // job no longer counts.
    EXPECT_EQ(store->getMemSize(), 2 * 2 * 64 * 48 * 3 / 2);
    EXPECT_TRUE(store->hasCache());

    const Loaded cached = load(*store, 5), written = load(*store, 3);
    EXPECT_EQ(cached.source, DEFER_DATA_FROM_CACHE);
    EXPECT_EQ(written.source, DEFER_DATA_FROM_DISK);
    EXPECT_TRUE(cached.is(5) && written.is(3));
    store->forcewriteJob(true);
    EXPECT_FALSE(store->hasCache());
    EXPECT_EQ(store->getMemSize(), 0);
    EXPECT_EQ(store->getHoldBuffers(10), 0);
    // Job 5 is missing because load() took it out of memory, and then there was nothing left to
    // write. Loading job 3 left its files where they were.
    EXPECT_THAT(stored(), UnorderedElementsAre("job_0_0_3", "job_0_0_8"));
}

TEST_F(StoreTest, JobsOutliveTheProcess) {
    // A size that is no multiple of 64 or 16, and a negative group, have to survive the way to the
    // disk and back.
    const JobShape burst{.frames = 5, .width = 66, .height = 34, .type = 1, .group = -7};
    open();
    save(1);
    EXPECT_TRUE(store->hasCache());  // at once
    save(2, burst);
    reopen();
    EXPECT_FALSE(store->hasCache());
    // The jobs are found again from the folder alone; nothing of the former store is left to ask.
    const std::vector<JobInfo> jobs = VYNFileStorage::getDiskJobInfo(kStore);
    ASSERT_EQ(jobs.size(), 2u);
    EXPECT_TRUE(jobs[0].valid && jobs[1].valid);
    EXPECT_EQ(jobs[1].groupId, -7);
    EXPECT_TRUE(load(*store, jobs[0]).is(1));
    EXPECT_TRUE(load(*store, jobs[1]).is(2, burst));
}

TEST_F(StoreTest, SmallItemsComeBeforeTheJobIsComplete) {
    open();
    save(1);
    store->forcewriteJob(true);
    std::mutex mutex;
    std::vector<int> early;
    Loaded loaded;
    store->loadJob({0, 0, 1, false}, loaded.items, loaded.result, loaded.source, [&](CacheItem* item) {
        // The lock allows for calls from several threads, which is also why the order isn't
        // checked.
        const std::lock_guard lock(mutex);
        early.push_back(item->task.type);
    });
    EXPECT_THAT(early, UnorderedElementsAre(DEFER_INIT, DEFER_START, DEFER_ADD, DEFER_ADD, DEFER_END));
    // What came early is part of the job and not in addition to it: the same five items are in the
    // list at the end.
    EXPECT_EQ(loaded.items.size(), 5u);
}

TEST_F(StoreTest, RefusesWhatIsNotOneWholeJob) {
    open();
    std::vector<CacheItem> items = newJob(1);
    const CacheItem last = items.back();
    items.pop_back();
    // A job runs from its first item to the closing one. Here the closing one is missing.
    EXPECT_FALSE(store->saveJob(items));
    items.push_back(last);
    // Complete again, but one item now names another job.
    items[1].jobId = 2;
    EXPECT_FALSE(store->saveJob(items));
    EXPECT_EQ(store->getMemSize(), 0);
    // A refused job stays with the caller, who has to release its frames.
    release(items);
}

constexpr char kPacking[] = "com.kelmar.vyn.deferjob.raw16.compression";

TEST_F(StoreTest, RawFramesComeBackPackedOrNot) {
    const auto frameSize = [&](int64_t identity) {
        return fs::file_size(phone.path(taskPath(identity, DEFER_ADD).c_str()));
    };
    open();
    // Gaps between the rows aren't packed; 102 x 62 samples fill no whole number of blocks.
    const JobShape raw{.frames = 1, .width = 102, .height = 62, .format = kRaw16Format};
    // Job 1 is written unpacked and gives the size to compare with.
    configure(kPacking, 0);
    save(1, raw);
    store->forcewriteJob(true);
    configure(kPacking, 1);
    // The second round has gaps between the rows, yet the file must come out just as small.
    for (const uint32_t padding : {0, 64}) {
        standin::alignment(kRaw16Format, padding, 0);
        const int64_t identity = padding ? 3 : 2;
        save(identity, raw);
        store->forcewriteJob(true);
        EXPECT_TRUE(load(*store, identity).is(identity, raw)) << padding;
        // 6324 samples take 12648 bytes with two bytes each and 7905 with ten bits each, so
        // packing saves 4743.
        EXPECT_EQ(frameSize(1) - frameSize(identity), 102 * 62 * 2 - 102 * 62 * 10 / 8u) << padding;
    }
    // Stored without gaps, read by a phone that has them.
    Loaded loaded = load(*store, 1);
    ASSERT_EQ(loaded.result, IO_OK);
    EXPECT_TRUE(loaded.is(1, raw));
    standin::alignment(kRaw16Format, 0, 0);
}

// Cameras don't always tell how many bits their samples have.
TEST_F(StoreTest, RawFramesThatNeedMoreBitsAreNotPacked) {
    configure(kPacking, 1);
    open();
    std::vector<CacheItem> items = newJob(1, {.frames = 1, .format = kRaw16Format});
    // Needs twelve bits, two more than packing keeps.
    constexpr uint16_t kBright = 0x0FFF;
    const auto lastSample = [](const CacheItem& item) {
        const PlaneLock lock(item.imageInfo.imageBuffer, kLockReadWrite);
        // The very last sample, so a look at the beginning of the frame would not be enough to
        // decide.
        return reinterpret_cast<uint16_t*>(lock.planes.planes[0].data) + 64 * 48 - 1;
    };
    *lastSample(items[2]) = kBright;
    ASSERT_TRUE(store->saveJob(items));
    store->forcewriteJob(true);
    const Loaded loaded = load(*store, 1);
    // Three items around one frame, so the frame is item 2.
    ASSERT_EQ(loaded.items.size(), 4u);
    EXPECT_EQ(*lastSample(loaded.items[2]), kBright);
}

TEST_F(StoreTest, DeletedJobsAreGoneWhereverTheyWere) {
    open();
    save(1);
    save(2, {.type = 2, .group = 9});
    save(3);
    store->forcewriteJob(true);
    save(4);
    // Two of these are on disk, one of them with a type and a group, and job 4 is still in memory.
    for (const int64_t identity : {1, 2, 4}) store->deleteJob({0, 0, identity, false}, "finish");
    // No such job. That must do no harm to the others.
    store->deleteJob({0, 0, 0, false}, "finish");
    store->forcewriteJob(true);
    EXPECT_THAT(stored(), ElementsAre("job_0_0_3"));
    EXPECT_FALSE(store->hasCache());
    EXPECT_EQ(load(*store, 4).result, IO_NOT_FOUND);
    // Four jobs of two frames. Job 3 counts too: its images were released when it was written,
    // though the job itself remains.
    EXPECT_EQ(messages(CALLBACK_MSG_RELEASE_IMAGES).size(), 8u);  // each frame once
}

TEST_F(StoreTest, KeptJobsMoveOutOfTheStore) {
    standin::property("vendor.kelmar.camera.debug.keep_raw_data", "1");
    standin::property("vendor.kelmar.camera.debug.keep_raw_data.unpack", "1");
    standin::property("vendor.kelmar.camera.debug.keep_raw_data.trash_max_count", "2");
    open();
    for (const int64_t identity : {1, 2, 3, 4, 5}) save(identity);
    store->forcewriteJob(true);
    store->deleteJob({0, 0, 1, false}, "finish");
    // Three jobs for a folder that holds two, so the first of them, 2, has to go.
    for (const int64_t identity : {2, 3, 4}) store->deleteJob({0, 0, identity, false}, "trash");
    // A reason becomes the name of a folder. One that would lead out of the backup ends up under
    // "unkown".
    store->deleteJob({0, 0, 5, false}, "../x");
    store->forcewriteJob(true);
    EXPECT_THAT(stored(), ElementsAre("backup"));
    EXPECT_THAT(VYNFileStorage::listFolders((std::string(kStore) + "/backup/trash").c_str()),
                UnorderedElementsAre("IMG_UNKOWN3", "IMG_UNKOWN4"));
    const std::string kept = folder("backup/unkown/IMG_UNKOWN5");
    EXPECT_TRUE(fs::exists(kept + "/job_0_0_5"));
    // 6144 bytes instead of 4608: the buffer has 64 rows, though the picture has 48.
    EXPECT_EQ(fs::file_size(kept + "/unpack/IMG_UNKOWN5_64x48_stride_64_format_17_" +
                            VYNFileStorage::getStr(Task{DEFER_ADD, 0, 5002, 2, 5}) + ".raw"),
              64 * 64 * 3 / 2u);  // with its padding
}

TEST_F(StoreTest, ReadsAhead) {
    open();
    for (const int64_t identity : {1, 2, 3}) save(identity);
    store->preloadJob({0, 0, 3, false});  // in memory: stays there
    store->preloadJob({0, 0, 1, false});
    // Two more jobs crowd the memory. Small identities are written first, so 3 would soon have had
    // to go, but reading ahead holds it there.
    save(4);
    save(5);
    const Loaded ahead = load(*store, 1), locked = load(*store, 3);
    EXPECT_TRUE(ahead.is(1) && locked.is(3));
    EXPECT_EQ(locked.source, DEFER_DATA_FROM_CACHE);
    EXPECT_TRUE(load(*store, 4).is(4));
    EXPECT_EQ(messages(CALLBACK_MSG_NOTIFY_ERROR).size(), 0u);
}

TEST_F(StoreTest, WithoutADirectoryJobsStayInMemory) {
    fs::remove_all(phone.path(kStore));
    // A plain file stands where the folder should be, so the folder can't be made.
    std::ofstream(phone.path(kStore)) << "no folder";
    open();
    for (const int64_t identity : {1, 2, 3}) save(identity);
    store->forcewriteJob(true);
    // Writing failed, and the jobs must not be dropped for that.
    EXPECT_TRUE(store->hasCache());
    EXPECT_TRUE(load(*store, 1).is(1));

    fs::remove(phone.path(kStore));
    // The folder is tried again with each such call, so the jobs get to disk as soon as the way is
    // free.
    store->forcewriteJob(true);
    EXPECT_FALSE(store->hasCache());
    // Job 1 was loaded from memory above and is no longer the store's.
    EXPECT_THAT(stored(), UnorderedElementsAre("job_0_0_2", "job_0_0_3"));
}

// The limit stands for a full disk: small files fit, frames don't.
TEST_F(StoreTest, AFullDiskIsToldAndLeavesNoHalfFrame) {
    for (const bool direct : {false, true}) {
        open();
        // The second round writes under other conditions, and the outcome has to be the same.
        if (direct) store->updateEnvParams({{"avai_memory", "1000000000"}, {"pulvane_pressure_io_level", "0"}});
        // A frame takes 460800 bytes, far above the limit of 65536 set below.
        const JobShape large{.frames = 2, .width = 640, .height = 480};
        const int64_t identity = 1 + direct;
        save(identity, large);
        rlimit before;
        getrlimit(RLIMIT_FSIZE, &before);
        // By default this signal ends the process. Ignored, it lets the write fail with an error
        // that the store can handle.
        const auto formerHandler = signal(SIGXFSZ, SIG_IGN);
        // Just the soft limit is lowered. A process may raise that again, up to the hard one, but
        // not the hard one itself.
        const rlimit full{64 * 1024, before.rlim_max};
        setrlimit(RLIMIT_FSIZE, &full);
        store->forcewriteJob(true);
        setrlimit(RLIMIT_FSIZE, &before);
        signal(SIGXFSZ, formerHandler);

        const std::string id = std::to_string(identity);
        EXPECT_EQ(messages(CALLBACK_MSG_NOTIFY_ERROR).back(),
                  (Message{CALLBACK_MSG_NOTIFY_ERROR, {"identity", id, "failed_reason", "REASON_FILE_INVALID"}}));
        // Of five items the three without a frame are left; neither frame leaves a file behind.
        EXPECT_EQ(VYNFileStorage::listFiles((std::string(kStore) + "/job_0_0_" + id).c_str()).size(), 3u);
        EXPECT_EQ(load(*store, identity).result, IO_WRONG_COUNT);
        EXPECT_EQ(store->getMemSize(), 0);
        // The first round's job is still in the folder, so in the second round the new one is at
        // place 1.
        EXPECT_FALSE(VYNFileStorage::getDiskJobInfo(kStore).at(direct).valid);
        store.reset();
    }
}

// The client would delete the photo.
TEST_F(StoreTest, WantOfMemoryOrDescriptorsIsNoDamage) {
    open();
    save(1);
    store->forcewriteJob(true);
    // A failed allocation has to be told apart from a damaged job.
    standin::failAllocations(1, 1);
    EXPECT_EQ(load(*store, 1).result, IO_NO_MEMORY);

    rlimit before;
    getrlimit(RLIMIT_NOFILE, &before);
    // dup() takes the lowest free number. With that number as the limit, not one more file can be
    // opened, and each step above it allows one more.
    const int next = dup(STDERR_FILENO);
    close(next);
    int result = IO_NO_MEMORY, spare = 0;
    // One more descriptor each time, so that every place that opens something fails once before
    // the load succeeds.
    for (; result != IO_OK && spare < 50; ++spare) {
        const rlimit few{static_cast<rlim_t>(next + spare), before.rlim_max};
        setrlimit(RLIMIT_NOFILE, &few);
        result = load(*store, 1).result;
        const std::vector<JobInfo> jobs = VYNFileStorage::getDiskJobInfo(kStore);
        // Set back before the checks, which may need descriptors themselves.
        setrlimit(RLIMIT_NOFILE, &before);
        EXPECT_TRUE(result == IO_OK || result == IO_NO_MEMORY) << result << " with " << spare;
        EXPECT_TRUE(jobs.empty() || jobs[0].valid);
    }
    // At least two rounds must have failed, or the limit had no effect and the loop proved
    // nothing.
    EXPECT_GT(spare, 2);
    EXPECT_TRUE(load(*store, 1).is(1));

    const rlimit none{static_cast<rlim_t>(next), before.rlim_max};
    setrlimit(RLIMIT_NOFILE, &none);
    // Deleting needs descriptors as well. The job must be gone in the end even though none was
    // free.
    store->deleteJob({0, 0, 1, false}, "finish");
    store->forcewriteJob(true);
    setrlimit(RLIMIT_NOFILE, &before);
    EXPECT_THAT(VYNFileStorage::getDiskJobInfo(kStore), IsEmpty());
}

// Nor is an error of the disk, wherever in a file it comes. Some phones unpack raw frames while they read them.
TEST_F(StoreTest, AnErrorOfTheDiskIsNoDamage) {
    constexpr uint32_t kRaw10Format = 37;
    configure("com.kelmar.vyn.storage.preunpack.enable", 1);
    open();
    std::vector<CacheItem> items = newJob(1, {.frames = 1, .format = kRaw10Format});
    // Names the algorithm the frame is meant for, as the unpacking on reading depends on more than
    // the setting above.
    items[2].params->push_back({"capture_algo_list", "vyn_algo_turbo_hdr"});
    ASSERT_TRUE(store->saveJob(items));
    store->forcewriteJob(true);
    int result = IO_NO_MEMORY, reads = 0;
    for (; result != IO_OK && reads < 1000; ++reads) {
        // Each round lets one more read succeed before one fails, so the error wanders through all
        // files of the job.
        standin::failBytes(reads, 1);
        const Loaded loaded = load(*store, 1);
        result = loaded.result;
        ASSERT_TRUE(result == IO_OK || result == IO_NO_MEMORY) << result << " after " << reads;
        if (result == IO_OK) {
            // Stored as raw 10 and unpacked on the way in.
            EXPECT_EQ(PlaneLock(loaded.items.at(2).imageInfo.imageBuffer, kLockRead).planes.format, kRaw16Format);
        }
    }
    standin::failBytes(0, 0);
    // The frame has 48 rows. Fewer rounds would mean that an error within the frame was never
    // tried.
    EXPECT_GT(reads, 48) << "each row";
}

// Older versions left an empty mark.
TEST_F(StoreTest, CountsTheProcessesThatEndedWithAJob) {
    open();
    save(1);
    store->forcewriteJob(true);
    const JobInfo job = VYNFileStorage::getDiskJobInfo(kStore).at(0);
    const auto count = [&] { return VYNFileStorage::endedProcesses(job, kStore); };
    EXPECT_EQ(count(), 0);
    VYNFileStorage::setEndedProcesses(job, 2, kStore);
    EXPECT_EQ(count(), 2);
    // An empty mark tells that a process ended but not how many did, so it counts as one.
    std::filesystem::resize_file(folder("job_0_0_1/processing"), 0);
    EXPECT_EQ(count(), 1);
    // Setting 0 has to do away with the mark, since an empty one would still count.
    VYNFileStorage::setEndedProcesses(job, 0, kStore);
    EXPECT_EQ(count(), 0);
}

}  // namespace
