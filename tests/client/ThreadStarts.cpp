// A phone that is short of memory for a moment starts no further thread. The photo comes, or its start is refused.

#include "client/StoredCaptures.h"
#include "fixtures/TestAlgos.h"

#include <pictral/DeferJobStatus.h>

#include <fcntl.h>

#include <chrono>
#include <climits>
#include <thread>

namespace {

// Chosen thread starts are made to fail while the library is created, initialised or given a
// capture, and the photo still has to come, or a refused start has to succeed when repeated. The
// number of the failing start is swept over many rounds, so that the failure wanders through the
// code. Most rounds therefore create the library afresh and destroy it at the end. The failure
// setting is shared by the process: it has to be lifted before a step that must not fail.
class ThreadStarts : public StoredCaptures {
protected:
    ThreadStarts() : StoredCaptures(false) {}
    // An ASSERT may leave a test while thread starts still fail. This runs before the base class
    // is torn down, which then gets its threads again.
    ~ThreadStarts() override { standin::failThreads(0, 0); }

    // Without the n-th start of a thread, or that and all later ones, until the capture has begun.
    void takeWithout(const char* version, int n, int count) {
        SCOPED_TRACE(std::string(version) + ", thread " + std::to_string(n) + ", " + std::to_string(count));
        standin::failThreads(n, count);
        create(version);
        init();
        ++mIdentity;
        const char* const isForLater = g_pGoverner ? "0" : "1";      // nobody would store it
        // Compared as a string, since two char pointers would be compared by their addresses.
        const bool isWhole = version == std::string("VYNVersion3");  // all frames come with the request
        if (isWhole) {
            std::vector<image_info_t> frames{image(1), image(2)};
            KV params = capture(mIdentity, 2), answer;
            const bool isTaken = camVynProcessImages(frames, params, {}, answer) == 0;
            standin::failThreads(0, 0);
            // The second call is made only if the first was refused. It passes the same frames, so
            // a refusal has to leave them usable.
            EXPECT_TRUE(isTaken || camVynProcessImages(frames, params, {}, answer) == 0);
        } else {
            const KV params = capture(mIdentity, 2, {{"capture_job_type", isForLater}});
            const bool isTaken = start(params) == 0;
            // Lifted before the retry: creation, initialisation and the first attempt ran under
            // the failure, the frames and the request do not.
            standin::failThreads(0, 0);
            EXPECT_TRUE(isTaken || start(params) == 0);
            for (const int i : {1, 2}) ASSERT_EQ(frame(params, i), 0);
            ASSERT_EQ(request(params), 0);
        }
        const Result picture = result();
        EXPECT_EQ(picture.message, PICTURE);
        EXPECT_EQ(picture.identity, mIdentity);
        // Both go, so that the next round starts their threads anew and n counts from the
        // beginning again.
        camVynDestroy();
        endGoverner();
    }

private:
    int64_t mIdentity = 0;
};

TEST_F(ThreadStarts, ThatFailCostNoLivePhoto) {
    phone.file("/odm/etc/camera/config/kelmar_camera_vyn_config",
               R"({"com.kelmar.vyn.preprocessor.enable": {"type": "int", "value": [1]}})");
    // 3 versions, 30 positions and 2 counts make 180 rounds.
    for (const char* version : {"VYNVersion3", "VYNVersion5", "VYNVersion6"})
        for (int n = 0; n < 30; ++n)
            for (const int count : {1, INT_MAX}) takeWithout(version, n, count);
}

// It is processed at once then; nobody else would ask for the files.
TEST_F(ThreadStarts, ThatFailKeepNoFileFromAPhotoForLater) {
    standin::failThreads(1, INT_MAX);
    create("VYNVersion6");
    standin::failThreads(0, 0);
    // The test depends on this: with a governor the captures below would be stored instead of
    // being processed at once.
    ASSERT_FALSE(g_pGoverner);
    init();
    const std::string path = phone.path("/picture.dng");
    for (const int64_t identity : {1, 2}) {
        const int fd = ::open(path.c_str(), O_CREAT | O_RDWR | O_CLOEXEC, 0600);
        answer = {{"dng_fd", {std::to_string(fd)}}};
        store(identity, 2, {{"defer_fd", "1"}, {"picture_title", "raw"}});
        EXPECT_EQ(result().identity, identity);
        const std::vector<Pairs> questions = told(PROC_START);
        ASSERT_EQ(questions.size(), 1u);
        EXPECT_EQ(questions[0].at("identity"), std::to_string(identity));
        EXPECT_EQ(questions[0].at("picture_title"), "raw");
        // F_GETFD gives -1 once the descriptor is closed. That may happen after the result has
        // arrived, so it is awaited for up to 500 times 10 ms, about 5 seconds.
        for (int tries = 0; fcntl(fd, F_GETFD) != -1 && tries < 500; ++tries)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        EXPECT_EQ(fcntl(fd, F_GETFD), -1) << "the library's";
    }
    camVynDestroy();
}

// A companion's capture that is refused must not keep the manager from the client's.
TEST_F(ThreadStarts, ThatFailForACompanionCostNoPhoto) {
    int refused = 0;
    for (int n = 0; n < 30; ++n) {
        SCOPED_TRACE(n);
        standin::failThreads(n, 1);
        open();
        // From here no thread starts at all, so the companion's capture has to do with those that
        // opening has left.
        standin::failThreads(0, INT_MAX);
        android::IVYNDeferJobGoverner* const governor = testalgos::control().governor;
        const KV params = capture(1, 1);
        const bool isStarted = governor && governor->sendStartCapture(params, 0) == 0;
        standin::failThreads(0, 0);
        if (isStarted)
            EXPECT_EQ(governor->sendCancelProcess(params, {}), 0);
        else
            refused += governor != nullptr;
        take(2, 1);
        // An accepted companion's capture was cancelled and ends without a picture, which makes
        // two results. A refused one must give none, so only the client's capture 2 is awaited.
        for (const Result& end : results(isStarted ? 2 : 1))
            EXPECT_EQ(end.message, end.identity == 2 ? PICTURE : NO_PICTURE);
        camVynDestroy();
        endGoverner();
    }
    EXPECT_GT(refused, 0);
}

// While it is recorded, or replayed.
TEST_F(ThreadStarts, ThatFailCostNoStoredPhoto) {
    open();
    for (int n = 0; n < 12; ++n) {
        SCOPED_TRACE(n);
        const int64_t identity = 100 + n;
        // The library is open already, so the one failure falls into the recording or the replay,
        // or hits nothing if n is beyond their starts.
        standin::failThreads(n, 1);
        store(identity);
        settle();
        EXPECT_EQ(command(START, id(identity)), 0);
        const Result picture = result();
        standin::failThreads(0, 0);
        EXPECT_EQ(picture.message, PICTURE);
        EXPECT_EQ(picture.identity, identity);
        EXPECT_EQ(told(PROC_START).at(0)["identity"], std::to_string(identity));
        EXPECT_EQ(command(FINISH, id(identity)), 0);
    }
}

// A whole pool may lack its threads, and no later one starts.
TEST_F(ThreadStarts, ThatFailForGoodCostNoStoredPhoto) {
    int photos = 0;
    for (int n = 0; n < 30; ++n) {
        SCOPED_TRACE(n);
        standin::failThreads(n, 3);
        open();
        standin::failThreads(0, 0);
        take(1, 1);
        EXPECT_EQ(result().message, PICTURE);
        // Creation may have ended without a governor, and then nothing can be stored. The count
        // after the loop demands that more than 20 of the 30 rounds came this way.
        if (g_pGoverner) {
            // Recording and replay now have to manage with the threads that are already running.
            standin::failThreads(0, INT_MAX);
            store(2);
            settle();
            EXPECT_EQ(ask(HAS_CACHE), 0);
            EXPECT_EQ(command(START), 0);
            EXPECT_EQ(result().identity, 2);
            EXPECT_EQ(command(FINISH, id(2)), 0);
            ++photos;
        }
        camVynDestroy();
        endGoverner();
        standin::failThreads(0, 0);
    }
    EXPECT_GT(photos, 20);
}

}  // namespace
