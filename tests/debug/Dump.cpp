// Debug files below the dump root, and what selects them.

#include "base/VYNMemMonitor.h"
#include "base/VYNProperties.h"
#include "standin.h"

#include <pictral/AlgoPreviewProcessData.h>
#include <pictral/PictralData.h>
#include <pictral/VYNDump.h>
#include <pictral/VYNParamsHolder.h>
#include <pictral/VynBuffer.h>

#include <gmock/gmock.h>
#include <unistd.h>

#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <thread>
#include <vector>

namespace {

constexpr uint32_t kNv21 = 17, kY8 = 0x20203859, kRaw16 = 32;
// Ends in a slash because the tests append names to it directly.
const std::string kRoot = "/sdcard/Android/data/com.kelmar.camera/files/spdebug/";

// Gives each test a phone of its own with the dump root set. Switches, flags and properties belong
// to the process and not to the phone, so what a test changes has to be put back.
class Dump : public testing::Test {
protected:
    // Setting the path also reads the properties again, so the switches follow the properties as
    // they are when a test begins.
    Dump() { VYNDump::setDumpPath(kRoot); }
    ~Dump() override {
        for (const char* name :
             {"persist.sys.kelmar.assert", "persist.sys.dump.vyn", "persist.vendor.camera.autoImageDump",
              "vendor.kelmar.camera.debug.memorymonitor.enable"})
            standin::property(name, nullptr);
        g_PropEnableFlag = 1;
    }

    bool exists(const std::string& onPhone) const { return std::filesystem::exists(phone.path(onPhone.c_str())); }
    // A file that cannot be opened reads as empty.
    std::string content(const std::string& onPhone) const {
        std::ifstream file(phone.path(onPhone.c_str()), std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    // The files in a folder below the root; folders are left out.
    std::vector<std::string> files(const std::string& folder = "") const {
        std::vector<std::string> names;
        // Throws if the folder is missing, and gives the names in no fixed order.
        for (const auto& entry : std::filesystem::directory_iterator(phone.path((kRoot + folder).c_str())))
            if (entry.is_regular_file()) names.push_back(entry.path().filename());
        return names;
    }

    standin::Phone phone;
};

// The assertion must be exactly "true": in capitals it keeps dumps off, while preview dumps still
// go on. When properties are not readable, everything stays off whatever they say.
TEST_F(Dump, PropertiesSwitchItOnAtInitialisation) {
    const struct {
        const char *assertion, *dump, *preview;
        bool readable, enabled, previewEnabled;
    } cases[] = {{"true", "1", "TRUE", true, true, true},
                 {"TRUE", "1", "true", true, false, true},
                 {"true", "0", "True", true, false, false},
                 {"true", nullptr, nullptr, true, false, false},
                 {"true", "1", "true", false, false, false}};
    for (const auto& [assertion, dump, preview, readable, enabled, previewEnabled] : cases) {
        SCOPED_TRACE(testing::Message() << assertion << " " << (dump ? dump : "unset") << " " << readable);
        standin::property("persist.sys.kelmar.assert", assertion);
        standin::property("persist.sys.dump.vyn", dump);
        standin::property("persist.vendor.camera.autoImageDump", preview);
        g_PropEnableFlag = readable;
        // Folders from the round before would otherwise pass for new ones.
        std::filesystem::remove_all(phone.path("/sdcard"));
        // Comes after the properties and the clearing, because this call reads the ones and makes
        // the folders anew.
        VYNDump::setDumpPath(kRoot);
        EXPECT_EQ(VYNDump::isDumpPropEnable(), enabled);
        EXPECT_EQ(VYNDump::mDumpEnable, enabled);
        EXPECT_EQ(VYNDump::mDebugUIPreviewDumpOpen, previewEnabled);
        EXPECT_EQ(exists(kRoot + "previewdump"), previewEnabled);
        // Made in every round, even with all dumps off.
        EXPECT_TRUE(exists(kRoot + "processdump"));
    }
}

TEST_F(Dump, LongRootsAreCut) {
    // 301 characters with the slash. The cut at 255 falls within the root, so nothing of the
    // preview folder's name is left and both paths are the same.
    const std::string root = "/" + std::string(300, 'r');
    VYNDump::setDumpPath(root);
    EXPECT_EQ(VYNDump::getDumpPath(), root.substr(0, 255));
    EXPECT_EQ(VYNDump::getPreviewDumpPath(), root.substr(0, 255));
    // A short root after the long one must leave no rest of it behind.
    VYNDump::setDumpPath("/sdcard/");
    EXPECT_STREQ(VYNDump::getDumpPath(), "/sdcard/");
    EXPECT_STREQ(VYNDump::getPreviewDumpPath(), "/sdcard/previewdump/");
}

TEST_F(Dump, FoldersAreMadeWithTheirParents) {
    EXPECT_EQ(VYNDump::createDumpDirectory("/sdcard/a/b/c"), 0);
    EXPECT_TRUE(exists("/sdcard/a/b"));
    EXPECT_FALSE(exists("/sdcard/a/b/c")) << "what no slash follows may be a file";
    EXPECT_EQ(VYNDump::createDumpDirectory("/nowhere"), -1);
    phone.file("/sdcard/file", "");
    // A file stands where a folder is needed, so the call has to fail.
    EXPECT_EQ(VYNDump::createDumpDirectory("/sdcard/file/x/"), -1);

    // All four threads make the same folders at the same time. A thread that finds a folder just
    // made by another must count that as success.
    std::vector<std::thread> threads;
    std::atomic<int> failures{0};
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&] {
            for (int folder = 0; folder < 50; ++folder)
                if (VYNDump::createDumpDirectory("/sdcard/many/" + std::to_string(folder) + "/x/") != 0) ++failures;
        });
    // The count is final only when all threads are done.
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(failures, 0);
}

// The second argument is the slot whose flags are set. Plain numbers start at 1 and land one bit
// lower, so 4 sets bit 3 and 65 sets bit 64; 0, 128 and -3 set nothing.
TEST_F(Dump, ListsSelectAlgorithms) {
    const auto selected = [](int slot) {
        std::vector<int> bits;
        for (int i = 0; i < 128; ++i)
            if (VYNDump::mDumpEnableFlag[slot][i]) bits.push_back(i);
        return bits;
    };
    using Bits = std::vector<int>;
    EXPECT_EQ(VYNDump::setDumpFlag({4, 65, 0, 128, -3}, 1), 0);
    EXPECT_EQ(selected(1), (Bits{3, 64}));
    VYNDump::setDumpFlag({4, 2008}, 1);
    EXPECT_EQ(selected(1), (Bits{3, 64})) << "one sub-algorithm takes the whole list with it";
    // 2008 is bit 7, counted from 2001. The 4 from the same list comes along as bit 3, while slot
    // 1 keeps what it had.
    EXPECT_EQ(selected(3), (Bits{3, 7}));
    VYNDump::setDumpFlag({1043}, 2);
    // Counted from 1001, so 1043 is bit 42.
    EXPECT_EQ(selected(2), Bits{42});
    // An empty list for slot 2 clears slot 3 as well, but not slot 1, which is why the overall
    // switch stays on.
    VYNDump::setDumpFlag({}, 2);
    EXPECT_EQ(selected(2), Bits{});
    EXPECT_EQ(selected(3), Bits{});
    EXPECT_TRUE(VYNDump::mDumpLogkitEnable) << "algorithms are still selected";
    VYNDump::setDumpFlag({1}, 7);
    // A list without a usable number still replaces the old one, so the slot ends up empty.
    VYNDump::setDumpFlag({128}, 1);
    EXPECT_EQ(selected(1), Bits{});
    VYNDump::setDumpFlag({}, 0);
    EXPECT_FALSE(VYNDump::mDumpLogkitEnable);
}

TEST_F(Dump, BitmapsAreStoredBottomUp) {
    const uint8_t pixels[2][3][4] = {{{1, 2, 3, 9}, {4, 5, 6, 9}, {7, 8, 9, 9}},
                                     {{11, 12, 13, 9}, {14, 15, 16, 9}, {17, 18, 19, 9}}};
    const std::string path = kRoot + "picture.bmp";
    VYNDump::dumpBitmap(path.c_str(), pixels, 3, 2);
    const std::string file = content(path);
    // Three pixels of three bytes make 9, filled up to 12, as rows of a bitmap are multiples of
    // four bytes. Two rows are 24, and with 54 bytes of headers the file has 78, or 0x4e.
    ASSERT_EQ(file.size(), 78u);
    // The length is given because the header contains zeros, at which a plain literal would end.
    EXPECT_EQ(file.substr(0, 30),
              std::string("BM\x4e\0\0\0\0\0\0\0\x36\0\0\0\x28\0\0\0\x03\0\0\0\x02\0\0\0\x01\0\x18\0", 30));
    // The second row comes first. Each pixel is turned round, so 11, 12, 13 becomes 13, 12, 11;
    // the fourth byte is dropped, and three zeros fill up the row.
    const char rows[] = {13, 12, 11, 16, 15, 14, 19, 18, 17, 0, 0, 0, 3, 2, 1, 6, 5, 4, 9, 8, 7, 0, 0, 0};
    EXPECT_EQ(file.substr(54), std::string(rows, sizeof(rows)));
    // With no rows not even a header is written, and the earlier picture is gone.
    VYNDump::dumpBitmap(path.c_str(), pixels, 3, 0);
    EXPECT_EQ(content(path), "");
}

TEST_F(Dump, ImagesAreWrittenUnderTheirFormatAndReadBack) {
    const struct {
        uint32_t format;
        const char* extension;
    } cases[] = {{kNv21, ".yuv"}, {kY8, ".y"}, {kRaw16, ".raw"}};
    for (const auto& [format, extension] : cases) {
        SCOPED_TRACE(extension);
        AHardwareBuffer* image = nullptr;
        ASSERT_EQ(VYNMemTrace::HardwareBuff::allocate(64, 48, format, &image, kLockReadWrite, "test", 0), 0);
        const BufferRef owned(image);
        // Declared after the owner of the buffer, so it is unlocked before the buffer is released.
        PlaneLock lock(image, kLockReadWrite);
        // size covers all planes, which lie one after the other from the first one's data.
        memset(lock.planes.planes[0].data, 5, lock.planes.size);
        // The slash in the name becomes an underscore, or the file would land in a folder a. The
        // index 2 comes before the name and the 1 after it.
        VYNDump::dumpImage(&lock.planes, 1, 2, "a/b", "");
        const auto names = files();
        ASSERT_EQ(names.size(), 1u);
        EXPECT_TRUE(names[0].starts_with("IMG20") && names[0].ends_with(std::string("_idx_2_a_b_1") + extension))
            << names[0];

        // Overwrites the image so that a 5 in its very last byte can only come from the file,
        // which proves that the whole of it was read.
        memset(lock.planes.planes[0].data, 6, lock.planes.size);
        EXPECT_TRUE(VYNDump::loadDataFromFile(lock.planes, (kRoot + names[0]).c_str()));
        EXPECT_EQ(lock.planes.planes[0].data[lock.planes.size - 1], 5);
        EXPECT_FALSE(VYNDump::loadDataFromFile(lock.planes, (kRoot + "none").c_str()));
        // The next format expects to find only its own file.
        std::filesystem::remove(phone.path((kRoot + names[0]).c_str()));
    }
}

TEST_F(Dump, TextsAreWrittenWhereTheyBelong) {
    VYNDump::dumpParam("start/capture", "a = 1", "texts");
    EXPECT_FALSE(exists(kRoot + "texts")) << "only while dumps are on";
    VYNDump::mDumpEnable = true;
    VYNDump::dumpParam("start/capture", "a = 1", "texts");
    // Without a name nothing is written, so the count below stays at one.
    VYNDump::dumpParam(nullptr, "a = 1", "texts");
    const auto names = files("texts");
    ASSERT_EQ(names.size(), 1u);
    EXPECT_TRUE(names[0].starts_with("PARA_20") && names[0].ends_with("start_capture")) << names[0];
    EXPECT_EQ(content(kRoot + "texts/" + names[0]), "a = 1");

    const std::string path = kRoot + "log.txt";
    VYNDump::saveString2File(path, "one ", true);
    // With false as the last argument, the text goes on behind what is already there.
    VYNDump::saveString2File(path, "two", false);
    EXPECT_EQ(content(path), "one two");
    // Replaces the file, and writes only as many characters as it is told: four of the five.
    VYNDump::dumpTxT(path.c_str(), "three", 4);
    EXPECT_EQ(content(path), "thre");
    // Without data the file is still opened anew, which empties it.
    VYNDump::dumpImage(path.c_str(), nullptr, 4);
    EXPECT_EQ(content(path), "");
}

TEST_F(Dump, MemoryUseOfStagesIsAppendedOnce) {
    standin::property("vendor.kelmar.camera.debug.memorymonitor.enable", "1");
    VYNMemMonitor& monitor = VYNMemMonitor::getInstance();
    const std::string path = kRoot + "camera_algodata_result.txt";
    for (const char* stage : {"first", "second"}) {
        monitor.beforePictral(nullptr, stage);
        monitor.afterPictral(nullptr, stage);
        monitor.saveResult2File();
        // Saving again without a new measurement adds nothing. Two stages saved twice each would
        // otherwise give four lines instead of two.
        monitor.saveResult2File();
    }
    const std::string text = content(path);
    EXPECT_EQ(std::count(text.begin(), text.end(), '\n'), 2);
    EXPECT_TRUE(text.starts_with("first, ")) << text;
}

// ---- what algorithms take and give

class AlgorithmDump : public Dump {
protected:
    AlgorithmDump() {
        record.pParamsHolder = VYN_NEW(VYNParamsHolderImpl);
        // The slash is there to show that titles, too, are turned into plain file names: IMG/1
        // becomes IMG_1.
        record.pParamsHolder->set("picture_title", "IMG/1");
        record.frameNum = 3;
        // The middle buffer is raw, so one record yields files of two formats and the order of the
        // inputs shows in the names.
        for (int i = 0; i < 3; ++i)
            EXPECT_EQ(0, camVynBufferAllocate(64, 32, i == 1 ? kRaw16 : kNv21, &record.vynInputBuff[i].imageBuffer,
                                              0x33, nullptr));
    }
    ~AlgorithmDump() override {
        standin::property("persist.camera.vyn.snapshotalgo.dumpmask", nullptr);
        standin::property("persist.camera.vyn.previewalgo.dumpmask", nullptr);
        // The flags are static and would still select algorithms in later tests.
        VYNDump::setDumpFlag({}, 1);
        VYNDump::setDumpFlag({}, 0);
    }
    // Clears the folder first, so the names belong to this call alone. A dump that writes nothing
    // may leave no folder, which files could not read; that counts as no files.
    std::vector<std::string> dumped(unsigned algo, const char* stage, unsigned index) {
        std::filesystem::remove_all(phone.path((kRoot + "processdump").c_str()));
        EXPECT_EQ(0, VYNDump::dumpProcess(algo, stage, &record, index));
        return std::filesystem::exists(phone.path((kRoot + "processdump").c_str())) ? files("processdump")
                                                                                    : std::vector<std::string>();
    }

    PictralData record;
};

TEST_F(AlgorithmDump, IsMadeOfThoseThatAreSelected) {
    // There is no algorithm 0, so this is an error and not just an algorithm that is not selected.
    EXPECT_EQ(-1, VYNDump::dumpProcess(0, "before", &record, 0));
    EXPECT_EQ(0u, dumped(ALGO_TYPE_HDR, "before", 0).size());
    standin::property("persist.camera.vyn.snapshotalgo.dumpmask", std::to_string(ALGO_TYPE_HDR).c_str());
    // The raw buffer appears as 128 wide, which is 64 samples of two bytes each.
    EXPECT_THAT(dumped(ALGO_TYPE_HDR, "before", 0),
                testing::UnorderedElementsAre("IMG_1_64x64_before_hdr_allocate_buff_0.yuv",
                                              "IMG_1_128x32_before_hdr_allocate_buff_1.raw",
                                              "IMG_1_64x64_before_hdr_allocate_buff_2.yuv"));
    EXPECT_EQ(1u, dumped(ALGO_TYPE_HDR, "after", 0).size());
    EXPECT_EQ(1u, dumped(ALGO_TYPE_HDR, "before", 1).size()) << "the second one gets what the first one made";
    EXPECT_EQ(0u, dumped(ALGO_TYPE_MFLL, "after", 0).size());
    standin::property("persist.camera.vyn.snapshotalgo.dumpmask", "3,11111");
    EXPECT_EQ(1u, dumped(ALGO_TYPE_MFLL, "after", 0).size());
    standin::property("persist.camera.vyn.snapshotalgo.dumpmask", "11111,3");
    EXPECT_EQ(0u, dumped(ALGO_TYPE_MFLL, "after", 0).size()) << "only the last one stands for all";
    // The property still selects nothing for this algorithm, so the file comes from the flag
    // alone: either of the two is enough.
    VYNDump::setDumpFlag({ALGO_TYPE_MFLL}, 1);
    EXPECT_EQ(1u, dumped(ALGO_TYPE_MFLL, "after", 0).size());
    // The pointer is cleared as the buffer goes, so the record holds nothing that is already
    // released. The third buffer is still there but is not written, because the dump stops at the
    // gap.
    VYN_BUFFER_RELEASE(std::exchange(record.vynInputBuff[1].imageBuffer, nullptr));
    EXPECT_EQ(1u, dumped(ALGO_TYPE_MFLL, "before", 0).size()) << "up to the one that is missing";
}

TEST_F(AlgorithmDump, ShowsPreviewNodesToo) {
    // The kinds of picture that a call asks for; the names in the files show which one was
    // written.
    constexpr int kInputs = 3, kOutput = 4;
    AlgoPreviewProcessData frame;
    frame.frameIndex = 5;
    frame.halInputImages.resize(2);
    frame.outputImages.resize(1);
    // All three images borrow the first buffer of the record, so only the names can tell their
    // files apart.
    for (image_info_t* image : {&frame.halInputImages[0], &frame.halInputImages[1], &frame.outputImages[0]})
        image->imageBuffer = record.vynInputBuff[0].imageBuffer;
    const auto dumped = [&](const char* node, int kind, bool force = false) {
        const std::filesystem::path folder = phone.path((kRoot + "previewdump").c_str());
        std::filesystem::remove_all(folder);
        // Made again at once, so that files can read the folder even if nothing is dumped.
        std::filesystem::create_directory(folder);
        VYNDump::dumpPreviewFrame(&frame, node, kind, force, 0);
        std::vector<std::string> names;
        // Leaves out the first 17 characters, so that the expected names can begin with the size.
        // A shorter name would make substr throw.
        for (const std::string& name : files("previewdump")) names.push_back(name.substr(17));
        return names;
    };
    EXPECT_EQ(0u, dumped("preview_sat", kOutput).size());
    // force writes the picture although no property selects the node.
    EXPECT_EQ(1u, dumped("preview_sat", kOutput, true).size());
    // Selects the video node by its group, but not preview_sat.
    standin::property("persist.camera.vyn.previewalgo.dumpmask", "allvideo");
    EXPECT_EQ(0u, dumped("preview_sat", kInputs).size());
    // Both inputs are written, each with its own number before the last 0.
    EXPECT_THAT(dumped("video_antibanding", kInputs),
                testing::UnorderedElementsAre("_64x64_idx_5_video_antibanding_input_0_0.yuv",
                                              "_64x64_idx_5_video_antibanding_input_1_0.yuv"));
    standin::property("persist.camera.vyn.previewalgo.dumpmask", "preview_sat,preview_rectify");
    EXPECT_THAT(dumped("preview_sat", kOutput), testing::ElementsAre("_64x64_idx_5_preview_sat_output_0.yuv"));
}

TEST_F(Dump, AnAlgorithmsErrorIsWrittenWithItsImages) {
    VYNDump error;
    // Beside the good entries there is one with no text, for 2, and one that is never closed, for
    // 3. Both are treated like 4, which is not in the table at all.
    const std::string table = "[10:ten][1:one][2:][3";
    EXPECT_EQ("one", error.getError2String(table, 1)) << "not that of the longer number";
    for (const int code : {2, 3, 4})
        EXPECT_THAT(error.getError2String(table, code), testing::StartsWith("Unknow Error"));

    // 64 by 32 samples of two bytes, 4096 in all, which is also the size the file must have.
    const std::vector<uint8_t> pixels(64 * 32 * 2, 9);
    error.setAlgoError("hdr", "merge", 10, table);
    error.detailText = "detail";
    error.setImage(0, pixels.data(), kRaw16, 64, 32, "in");
    // An image without data is passed over, so one picture and one text are expected.
    error.setImage(1, nullptr, kRaw16, 64, 32, "missing");
    error.dumpAlgoError();
    EXPECT_FALSE(exists(kRoot + "hdr"));
    VYNDump::mDumpEnable = true;
    // The error was kept while dumps were off, so the same object can now write it.
    error.dumpAlgoError();
    // Static, so it is switched off again before the next test.
    VYNDump::mDumpEnable = false;
    const std::vector<std::string> names = files("hdr");
    ASSERT_EQ(2u, names.size());
    // The folder gives its files in no fixed order, so each one is recognised by how its name
    // begins.
    for (const std::string& name : names) {
        if (name.starts_with("IMG")) {
            EXPECT_THAT(name, testing::EndsWith("_64x32_idx_0_hdr_merge_10_in.raw"));
            EXPECT_EQ(pixels.size(), content(kRoot + "hdr/" + name).size());
        } else {
            EXPECT_THAT(name, testing::EndsWith("_hdr_merge_10.txt"));
            // The detail comes first, then an empty line, then the table's text for code 10.
            EXPECT_EQ("detail\n\nten", content(kRoot + "hdr/" + name));
        }
    }
}

}  // namespace
