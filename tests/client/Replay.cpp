// Captures written to a folder, and taken again from there.

#include "client/CaptureClient.h"
#include "client/StoredCaptures.h"
#include "debug/SimulationFiles.h"
#include "debug/VYNSimulation.h"
#include "fixtures/TestAlgos.h"

#include <gmock/gmock.h>

#include <fcntl.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <thread>

namespace {

using testing::IsEmpty;

// Records captures and later hands in blank frames to see the recorded pictures come back. The
// flag for recording travels with the parameters of the capture, the one for replaying with
// init(), so a test ends the recording with deinit() before beginReplay(). Brightness tells the
// sources apart: about 100 is mostly the recording, about 16 the live frame.
class Replay : public CaptureClient {
protected:
    static constexpr char kRoot[] = "/sdcard/Download/com.kelmar.camera/simulation/";
    static constexpr int kBlank = 16;

    Replay() { create(); }
    // One test sets this property. Resetting it here and not at the end of that test also covers
    // an ASSERT that leaves the test early.
    ~Replay() override { standin::property("vendor.camera.simulation.multiple.enable", nullptr); }

    static KV recording(const char* name) {
        return {{"simulationStateFlag", "1"}, {"simulationCaseId", name}, {"picture_date_time", "1700000000000"}};
    }
    // Leaves the finished picture waiting, so the caller has to take it with result() or results()
    // before it looks at a later one. An ASSERT that fails here ends this function and not the
    // test that called it.
    void record(int64_t identity, int luma, const char* name = "case1") {
        const KV params = capture(identity, 2, recording(name));
        ASSERT_EQ(start(params), 0);
        for (const int i : {1, 2}) ASSERT_EQ(frame(params, i, luma), 0);
        ASSERT_EQ(request(params), 0);
    }
    void beginReplay(const char* name = "case1", const char* times = "1") {
        init({{"simulationStateFlag", "2"}, {"simulationCaseId", name}, {"simulationTimes", times}});
    }
    // Frames without a picture, and no more than the request must tell.
    static KV blank(int64_t identity) {
        // The date equals that of recording(), so whichever side it is taken from, it can't make
        // two JPEGs differ.
        return {{"identity", std::to_string(identity)}, {"picture_date_time", "1700000000000"}};
    }
    Result replay(int64_t identity) { return replay(identity, blank(identity)); }
    Result replay(int64_t identity, const KV& params) {
        EXPECT_EQ(start(params), 0);
        // Identity 2 gives the frames 21 and 22, so successive replays share no frame numbers, and
        // none are those of record(), which are 1 and 2.
        for (const int i : {1, 2}) EXPECT_EQ(frame(params, 10 * identity + i, kBlank), 0);
        EXPECT_EQ(request(params), 0);
        return result();
    }
    // A file that can't be opened gives an empty vector, which the check on the cancelled case
    // relies on.
    std::vector<uint8_t> file(const std::string& name) const {
        std::ifstream in(phone.path((kRoot + name).c_str()), std::ios::binary);
        return {std::istreambuf_iterator<char>(in), {}};
    }
};

TEST_F(Replay, GivesThePictureOfTheRecording) {
    init();
    record(1, 100);
    const Result recorded = result();
    EXPECT_EQ(recorded.jpeg, file("case1/result.jpeg"));
    EXPECT_EQ(recorded.jpeg, file("vyn_final_jpeg/case1.jpeg"));
    // A slash in the name of a case becomes a folder: the picture is expected at
    // vyn_final_jpeg/night/street.jpeg.
    record(9, 100, "night/street");
    const Result inFolder = result();
    EXPECT_EQ(inFolder.jpeg, file("vyn_final_jpeg/night/street.jpeg"));
    deinit();

    beginReplay("case1", "3");
    for (const int64_t identity : {2, 3, 4}) {
        // Three replays were asked for, so the count before identity 2 is 5 - 2 = 3, then 2, then
        // 1.
        EXPECT_EQ(simulationAcquireCurrentPreLoadBufCount(), 5 - identity);
        const Result picture = replay(identity);
        EXPECT_EQ(picture.identity, identity);
        EXPECT_NEAR(picture.brightness, 100, 2);
        EXPECT_EQ(picture.jpeg, recorded.jpeg);
    }
    // With the three used up, the live frames go through, and the picture has their luma of 16.
    // The request is a full one here, as no recording adds to it.
    EXPECT_NEAR(replay(5, capture(5, 2)).brightness, kBlank, 2) << "it was to be replayed three times";
    deinit();
    EXPECT_EQ(nullptr, VYNSimulation::current());
}

// The names of a case tell how much memory its images took on the phone that recorded them.
TEST_F(Replay, WorksOnAPhoneWithOtherPadding) {
    constexpr uint32_t kNv21 = 17;
    init();
    record(1, 100);
    result();
    deinit();
    // Set between the two sessions, so the images are written with one padding and read back into
    // buffers with another.
    standin::alignment(kNv21, 256, 32);
    beginReplay();
    EXPECT_EQ(frame(blank(7), 1, kBlank), -1) << "there is no capture";
    EXPECT_NEAR(replay(2).brightness, 100, 2);
    deinit();
    standin::alignment(kNv21, 0, 0);
}

TEST_F(Replay, HasTheColoursOfTheRecording) {
    constexpr int kVideoColours = 0x10C10000;
    // Both sessions run the same steps and whole JPEGs are compared, so a lost colour space shows
    // even where the brightness would hardly tell.
    const auto take = [this](const KV& params, int luma) {
        EXPECT_EQ(start(params), 0);
        KV answer;
        for (const int i : {1, 2}) {
            const image_info_t colourful = image(i, luma);
            EXPECT_EQ(camVynBufferSetDataspace(colourful.imageBuffer, kVideoColours), 0);
            EXPECT_EQ(camVynAddFrameBuff({colourful}, params, {}, answer), 0);
        }
        EXPECT_EQ(request(params), 0);
        return result().jpeg;
    };
    init();
    const auto recorded = take(capture(1, 2, recording("case1")), 100);
    deinit();
    beginReplay();
    EXPECT_EQ(recorded, take(blank(2), kBlank));
    deinit();
}

TEST_F(Replay, OfSeveralCapturesGoesThroughThemInOrder) {
    // All three recordings bear the name case1. With this property they are kept side by side and
    // come back as 50, 100 and 150; it has to be set before init().
    standin::property("vendor.camera.simulation.multiple.enable", "1");
    init();
    for (const int64_t identity : {1, 2, 3}) {
        record(identity, 50 * identity);
        EXPECT_NEAR(result().brightness, 50 * identity, 2);
    }
    deinit();
    beginReplay();
    for (const int64_t identity : {1, 2, 3})
        EXPECT_NEAR(replay(identity, capture(identity, 2)).brightness, 50 * identity, 2);
    deinit();
}

TEST_F(Replay, LosesNoImageToAFrameThatIsRefused) {
    init();
    record(1, 100);
    result();
    deinit();
    beginReplay();
    // Nothing was started, so the frame is refused. Had it used up a recorded image, the replay
    // after it would lack one of its two.
    EXPECT_EQ(frame(blank(7), 1, kBlank), -1) << "there is no capture";
    EXPECT_NEAR(replay(2).brightness, 100, 2);
    deinit();
}

// The library closes the descriptors that a request names: those of the recording are somebody else's now.
TEST_F(Replay, LeavesDescriptorsAndAddressesOfTheRecordingAlone) {
    init();
    const auto descriptor = [] {
        // F_DUPFD_CLOEXEC takes the lowest free number from 500 on. Few files get that far, so a
        // second call after the close finds the same number again.
        const int any = open("/dev/null", O_WRONLY | O_CLOEXEC), rare = fcntl(any, F_DUPFD_CLOEXEC, 500);
        close(any);
        return rare;
    };
    const int fd = descriptor();
    KV params = capture(1, 2, recording("case1"));
    params.push_back({"dng_fd", std::to_string(fd)});
    ASSERT_EQ(start(params), 0);
    for (const int i : {1, 2}) ASSERT_EQ(frame(params, i), 0);
    ASSERT_EQ(request(params), 0);
    result();
    deinit();
    while (fcntl(fd, F_GETFD) != -1) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    const int other = descriptor();
    // Now the number in the recorded request belongs to a file that the replay knows nothing of.
    // The close() below returns 0 only if the replay left it open.
    ASSERT_EQ(fd, other);
    beginReplay();
    EXPECT_EQ(PICTURE, replay(2).message);
    EXPECT_EQ(0, close(other));
    deinit();
}

TEST_F(Replay, KeepsTheListsOfTheClient) {
    init();
    record(1, 100);
    result();
    deinit();
    beginReplay();
    KV params = blank(2), answer;
    const size_t size = params.size();
    ASSERT_EQ(start(params), 0);
    for (const int i : {1, 2}) ASSERT_EQ(frame(params, i, kBlank), 0);
    // The one entry has no image. The library may work with the recorded ones, but neither they
    // nor recorded parameters may appear in the lists that the client passed.
    std::vector<image_info_t> frames(1);
    ASSERT_EQ(camVynProcessImages(frames, params, {}, answer), 0);
    EXPECT_EQ(size, params.size());
    EXPECT_EQ(nullptr, frames[0].imageBuffer);
    result();
    deinit();
}

// Each picture goes to the case of its own capture, whatever became of the one before.
TEST_F(Replay, NeedsTheRightPictureInEachCase) {
    init();
    const KV cancelled = capture(1, 2, recording("cancelled"));
    ASSERT_EQ(start(cancelled), 0);
    ASSERT_EQ(frame(cancelled, 1), 0);
    ASSERT_EQ(camVynCancelProcess({}, {}), 0);
    EXPECT_EQ(NO_PICTURE, result().message);
    record(2, 50, "dark");
    record(3, 200, "light");
    // Two captures were requested before a result was taken, so the identity and not the order
    // decides which file to compare with.
    for (const Result& picture : results(2))
        EXPECT_EQ(picture.jpeg, file(picture.identity == 2 ? "dark/result.jpeg" : "light/result.jpeg"));
    EXPECT_THAT(file("cancelled/result.jpeg"), IsEmpty());
    EXPECT_EQ(nullptr, VYNSimulation::current());
    deinit();
}

TEST_F(Replay, OfFramesThatComeWithTheirRequestIsAnOwnCapture) {
    // The fixture has created an instance already, which must go before one of the other version
    // takes its place.
    camVynDestroy();
    create("VYNVersion3");
    const auto take = [this](int64_t identity, int luma, const KV& more = {}) {
        KV params = capture(identity, 2, more), answer;
        std::vector<image_info_t> frames{image(10 * identity, luma), image(10 * identity + 1, luma)};
        EXPECT_EQ(start(params), 0);
        EXPECT_GE(camVynProcessImages(frames, params, {}, answer), 0);
        return result();
    };
    init();
    take(1, 100, recording("case1"));
    deinit();
    beginReplay();
    const Result picture = take(2, kBlank);
    EXPECT_EQ(picture.identity, 2);
    EXPECT_NEAR(picture.brightness, 100, 2);
    deinit();
}

// Shared storage may hold anything: live frames go through where the case is broken.
TEST_F(Replay, TakesWhatADamagedCaseStillHas) {
    init();
    record(1, 100);
    result();
    deinit();
    const std::string folder = phone.path((std::string(kRoot) + "case1").c_str());
    int64_t identity = 1;
    for (const auto& entry : std::filesystem::directory_iterator(folder)) {
        const std::string path = entry.path();
        std::ifstream in(path, std::ios::binary);
        const std::string whole{std::istreambuf_iterator<char>(in), {}};
        // An empty file makes whole.size() - 1 wrap round to the largest size_t; the check below
        // skips it with the other lengths that would cut nothing off.
        for (const size_t length : {size_t{0}, size_t{3}, size_t{9}, whole.size() / 2, whole.size() - 1}) {
            if (length >= whole.size()) continue;
            std::ofstream(path, std::ios::binary) << whole.substr(0, length);
            beginReplay();
            ++identity;
            // Just a picture is demanded, not its brightness: what can't be read may be replaced
            // by the live frames.
            EXPECT_EQ(PICTURE, replay(identity, capture(identity, 2)).message) << path << " of " << length << " bytes";
            deinit();
        }
        // Puts the file back, so one file at a time is damaged and the last replay finds the case
        // whole.
        std::ofstream(path, std::ios::binary) << whole;
    }
    beginReplay();
    EXPECT_NEAR(replay(++identity).brightness, 100, 2);
    deinit();
}

class ReplayOfStored : public StoredCaptures {
protected:
    int icon = 0;  // of the scene, as an algorithm saw it
    static constexpr char kCase[] = "/sdcard/Download/com.kelmar.camera/simulation/case1/";

    // One handler writes to icon through this, so it must be gone before the fixture is.
    ~ReplayOfStored() override { testalgos::control().on(testalgos::PROCESS, ALGO_TYPE_MFLL, {}); }
    static KV with(const char* state) { return {{"simulationStateFlag", state}, {"simulationCaseId", "case1"}}; }
    void openAgain(const KV& more) {
        deinit();
        init(more);
    }
    // START names no identity, so this counts on a single waiting job, and FINISH then confirms it
    // so that it doesn't come up again.
    Result later(int64_t identity) {
        EXPECT_EQ(command(START), 0);
        const Result picture = result();
        EXPECT_EQ(picture.identity, identity);
        EXPECT_EQ(command(FINISH, id(identity)), 0);
        return picture;
    }
};

TEST_F(ReplayOfStored, LetsStoredCapturesGoOnAfterIt) {
    take(1, 2, with("1"));
    result();
    store(2);
    openAgain(with("2"));
    take(3, 2);
    EXPECT_EQ(result().identity, 3);
    later(2);
    EXPECT_TRUE(told(TRACKING, false).empty()) << "no start was lost";
    deinit();
}

// The case is complete though the job was stopped, and its preview result reaches the algorithms.
TEST_F(ReplayOfStored, HasAllThatAStoredCaptureUses) {
    // The delay leaves time for STOP to arrive while the algorithm works on the job.
    testalgos::control().on(testalgos::PROCESS, ALGO_TYPE_MFLL, {.delayMs = 300});
    testalgos::control().forgetCalls();
    store(1, 2, with("1"));
    EXPECT_EQ(command(START), 0);
    EXPECT_TRUE(testalgos::control().waitForCall("process mfll"));
    EXPECT_EQ(command(STOP), 0);
    told(STOP_RESULT);
    EXPECT_EQ(result().message, NO_PICTURE);
    testalgos::control().on(testalgos::PROCESS, ALGO_TYPE_MFLL, {.run = [this](PictralData* data) {
                                icon = data->previewResult.asd.asdResult.currASDIcon;
                                return 0;
                            }});
    later(1);
    for (const char* name : {"result.jpeg", "VendorTAG"})
        EXPECT_TRUE(std::filesystem::exists(phone.path((std::string(kCase) + name).c_str()))) << name;

    ProcessDataResult recorded;
    // Writes a value into the recorded files that the new capture doesn't bring. If the algorithm
    // sees 7 in the replay, its preview result came from the case.
    recorded.asd.asdResult.currASDIcon = 7;
    const auto captures = android::loadNames(kCase, false);
    for (const auto& name : captures.at(0))
        if (name.starts_with("previewResultData")) android::savePreviewResult(kCase + name, recorded);
    openAgain(with("2"));
    store(2, 2);
    later(2);
    EXPECT_EQ(icon, 7);
    deinit();
}

}  // namespace
