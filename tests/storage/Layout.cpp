// What counts as a job in the store, and what goes with it.

#include "storage/StoreTest.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNPreProcessorResult.h>

#include <android/hardware_buffer.h>
#include <sys/resource.h>

#include <filesystem>
#include <fstream>

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

namespace {

// Puts made-up directories and files into the temporary store and checks what the static functions
// of VYNFileStorage make of them; no controller is opened here. The fixture's file() lays out the
// disk and its task() gives the names that task files bear. The tests then list, clean or delete,
// and compare what remains. Others cover the recorded system build, the running total of bytes and
// the texts for the log.
class StoreLayout : public StoreTest {
protected:
    // Missing parent directories are made first, since an ofstream does not create them and would
    // fail without a word.
    void file(const std::string& name, const std::string& content = "") const {
        fs::create_directories(fs::path(folder(name)).parent_path());
        std::ofstream(folder(name)) << content;
    }
    // Only type and count vary, so equal arguments give equal names and a test can look for the
    // very file it wrote.
    static std::string task(int type, int count) {
        return VYNFileStorage::getStr(Task{type, 0, 5, 0, uint64_t(count)});
    }
};

TEST_F(StoreLayout, AJobIsWholeOrInvalid) {
    // Two files that each announce a count of 2 make a whole job.
    const auto both = [&](const std::string& job) {
        file(job + "/" + task(0, 2));
        file(job + "/" + task(3, 2));
    };
    both("job_0_0_1");
    both("job2");  // the older form
    both("job_-1_-2_3");
    both("job_0_0_4");
    file("job_0_0_4/" + task(3, 2) + ".tmp");  // a second try beside the first one's success
    both("job_0_0_5");
    file("job_0_0_5/_pp_0_1.tmp");
    // One file of two is too few, and a .tmp file does not count even where one file would do.
    // Both jobs are invalid, as is the empty directory of job 8.
    file("job_0_0_6/" + task(0, 2));
    file("job_0_0_7/" + task(0, 1) + ".tmp");
    fs::create_directories(folder("job_0_0_8"));
    file("job_0_0_9/_pp_0_1");  // results without a job
    // None of these may appear in either list, although each holds a full set of files. The number
    // of twenty nines does not fit into 64 bits, and the last job lies one directory too deep.
    for (const char* other : {"job_0_0", "jobx", "job_1_2_3.bak", "job_0_0_99999999999999999999", "backup/job_0_0_10"})
        both(other);

    std::vector<int64_t> valid, invalid, found, foundInvalid;
    VYNFileStorage::getListValidJobList(valid, invalid, kStore);
    EXPECT_THAT(valid, ElementsAre(1, 2, 3, 4, 5));
    EXPECT_THAT(invalid, ElementsAre(6, 7, 8));
    // Both ways of listing must agree in order too, as whole vectors are compared.
    for (const JobInfo& job : VYNFileStorage::getDiskJobInfo(kStore))
        (job.valid ? found : foundInvalid).push_back(job.jobId);
    EXPECT_EQ(found, valid);
    EXPECT_EQ(foundInvalid, invalid);
}

TEST_F(StoreLayout, CleaningTakesOnlyLeftovers) {
    file("job_0_0_1.del/" + task(0, 1));
    file("job_0_0_2/" + task(0, 1));
    file("job_0_0_2/" + task(0, 1) + ".tmp");
    file("job_0_0_2/_pp_0_1.tmp");
    file("job_0_0_3/" + task(0, 2) + ".tmp");  // of a photo that was lost: the client hears of it
    // The ending .del alone is not enough for removal: this is no job's name, so it stays.
    file("other.del/x");
    VYNFileStorage::cleanStore(kStore);
    EXPECT_THAT(stored(), UnorderedElementsAre("job_0_0_2", "job_0_0_3", "other.del"));
    EXPECT_THAT(VYNFileStorage::listFiles((std::string(kStore) + "/job_0_0_2").c_str()), ElementsAre(task(0, 1)));
    EXPECT_EQ(VYNFileStorage::listFiles((std::string(kStore) + "/job_0_0_3").c_str()).size(), 1u);
}

TEST_F(StoreLayout, ItNamesTheSystemsBuildUnlessItCannotBeRead) {
    EXPECT_EQ(VYNFileStorage::storedBuild("/data/nowhere"), std::nullopt);
    EXPECT_FALSE(VYNFileStorage::nameBuild("/data/nowhere"));
    // An empty text means that no build is named yet, while nullopt means that it could not be
    // read.
    EXPECT_EQ(VYNFileStorage::storedBuild(kStore), "");
    for (const char* build : {"17", "18"}) {
        standin::property("ro.build.date.utc", build);
        EXPECT_TRUE(VYNFileStorage::nameBuild(kStore));
        EXPECT_EQ(VYNFileStorage::storedBuild(kStore), build);
    }
    rlimit files{};
    getrlimit(RLIMIT_NOFILE, &files);
    // With a soft limit of 0 no further file can be opened, so reading fails although a build is
    // stored. The hard limit stays as it was, so that the old soft limit can be set again
    // afterwards.
    const rlimit none{0, files.rlim_max};
    setrlimit(RLIMIT_NOFILE, &none);
    EXPECT_EQ(VYNFileStorage::storedBuild(kStore), std::nullopt);
    setrlimit(RLIMIT_NOFILE, &files);
}

TEST_F(StoreLayout, NothingOutsideTheStoreIsDeleted) {
    file("other/x");
    fs::create_directories(folder("job_1"));
    // In turn: a directory that is no job, the store itself, and two paths that lead to the first
    // one by a detour. job_1 has to exist for its detour to resolve.
    for (const char* path : {"/other", "", "/job_1/../other", "/backup/../other"})
        VYNFileStorage::deleteDirectory(kStore + std::string(path), kStore);
    EXPECT_TRUE(fs::exists(folder("other/x")));
    VYNFileStorage::deleteDirectory(kStore + std::string("/job_1"), kStore);
    EXPECT_THAT(stored(), ElementsAre("other"));
}

TEST_F(StoreLayout, TheTotalOfStoredBytesNeverFallsBelowZero) {
    const std::string path = phone.path("/data/system/camera_fernlow/jobSize/deferjob_size.txt");
    const auto total = [&] {
        std::string line;
        std::ifstream(path) >> line;
        return line;
    };
    VYNFileStorage::writeJobFileSizeToFile(100, true);  // the first one only creates the file
    EXPECT_EQ(total(), "0");
    // More than 32 bits can hold: 5000000000 - 1 gives 4999999999, and taking 6000000000 from that
    // stops at 0.
    VYNFileStorage::writeJobFileSizeToFile(5'000'000'000, true);
    VYNFileStorage::writeJobFileSizeToFile(1, false);
    EXPECT_EQ(total(), "4999999999");
    VYNFileStorage::writeJobFileSizeToFile(6'000'000'000, false);
    EXPECT_EQ(total(), "0");
    // A damaged total counts as 0, so adding 7 gives 7.
    for (const char* damaged : {"12ab", "1-2", "-", ""}) {
        std::ofstream(path) << damaged << "\n";
        VYNFileStorage::writeJobFileSizeToFile(7, true);
        EXPECT_EQ(total(), "7") << damaged;
    }
}

TEST_F(StoreLayout, RecordsHaveTextsForTheLog) {
    // The text has to stop at the four entries of the array, whatever planeCount says.
    const AHardwareBuffer_Planes planes{9, {{nullptr, 1, 64}, {nullptr, 2, 64}}};  // only four planes are there
    EXPECT_EQ(VYNFileStorage::getStr(planes), "planeCount = 9 [1x64 (nil)] [2x64 (nil)] [0x0 (nil)] [0x0 (nil)]");
    EXPECT_EQ(VYNFileStorage::getStr(AHardwareBuffer_Desc{64, 48, 1, kNv21Format, 51, 80, 0, 0}),
              " [64x48 layes=1 NV21 usage=51 stride=80]");

    g_vynCoreLogInfo.mask[VYN_LOG_INFO] = ~uint64_t{0} >> 1;
    std::string log;
    // The receiver writes to a local string, so it is taken away again before the string goes. The
    // timer's line comes when its block ends.
    standin::logTo([&](int, const char*, const char* text) { log += text; });
    { const AutoTimer timer("reading"); }
    VYNPreProcessorResult result(7, false);
    result.setNodeResult(PRE_PROC_NODE_SEGMENT, std::make_unique<SegResultIOFormat>());
    const std::unique_ptr<FILE, int (*)(FILE*)> nowhere(fopen("/dev/null", "w"), fclose);
    result.serializeWrite(fileno(nowhere.get()));
    standin::logTo(nullptr);
    EXPECT_THAT(log, testing::HasSubstr("CALC_DURATION reading cost "));
    EXPECT_THAT(log, testing::HasSubstr("PreProcessResultIOFormat{\n  id:7\n  resultCount:1\n  headers:[\n"
                                        "    PreProcResIOHeader{type:kelmar_seg, size:72}\n  ]\n  resultRawArray:[0x"));
}

}  // namespace
