// Captures that are stored and processed later, through the exported functions: also by a later process, and beside
// live ones.

#include "client/StoredCaptures.h"

#include "base/VYNJsonFile.h"
#include "base/VYNJsonParser.h"
#include "fixtures/Chance.h"
#include "fixtures/TestAlgos.h"
#include "storage/VYNIOController.h"

#include <pictral/DeferJobStatus.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VynBuffer.h>

#include <gmock/gmock.h>

#include <fcntl.h>
#include <system/camera_metadata.h>

#include <atomic>
#include <cstring>
#include <fstream>
#include <future>
#include <thread>

using namespace testalgos;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

namespace {

// Stored captures are processed beside the live ones.
constexpr char kParallelJobs[] = "com.kelmar.camera.feature.capture_defer.algo.parallel.support";

// Gray, as a camera gives it: the samples stand in the high bits.
AHardwareBuffer* tenBitImage(int luma) {
    // The caller owns the returned buffer. An eight-bit value moves up by eight bits: 100 becomes
    // 25600, which is the ten-bit value 400 moved up by six. The chroma of 128 becomes 32768, the
    // neutral middle.
    AHardwareBuffer* image = nullptr;
    EXPECT_EQ(camVynBufferAllocate(64, 48, 54, &image, 0x33, nullptr), 0);
    const PlaneLock lock(image, kLockReadWrite);
    for (const int plane : {0, 1}) {
        const VynBufferPlane& samples = lock.planes.planes[plane];
        // The stride counts bytes and a sample has two, so half of it is the number of samples in
        // a row, padding included. The chroma plane has half the rows, 24 of 48.
        std::fill_n(reinterpret_cast<uint16_t*>(samples.data), samples.rowStride / 2 * (plane == 0 ? 48 : 24),
                    (plane == 0 ? luma : 128) << 8);
    }
    return image;
}

TEST_F(StoredCaptures, ComeFromMemoryFromDiskAndFromAnEarlierProcess) {
    // The three places a job can be read from. Each is reached by going one step further: store,
    // then settle(), then reopen().
    enum Way { MEMORY, DISK, REOPENED };
    int64_t identity = 100;
    for (const char* name : {"common", "professional"}) {
        // Mode and algorithms are handed over by init(), so the session that the fixture opened
        // has to end before another mode can apply.
        deinit();
        mode = name;
        init();
        for (const Way way : {MEMORY, DISK, REOPENED}) {
            SCOPED_TRACE(std::string(name) + " " + std::to_string(way));
            store(++identity);
            EXPECT_EQ(number(), 1);
            if (way != MEMORY) settle();
            if (way == REOPENED) reopen();
            // Straight after store() the job is still in memory and has no folder. The two other
            // ways have waited for the writing first.
            EXPECT_EQ(folders().size(), way == MEMORY ? 0u : 1u);

            EXPECT_EQ(command(START), 0);
            // START named no identity, so this message is the first to say which job was chosen.
            EXPECT_EQ(told(PROC_START).at(0)["identity"], std::to_string(identity));
            const Result picture = result();
            EXPECT_EQ(picture.message, PICTURE);
            EXPECT_EQ(picture.identity, identity);
            EXPECT_NEAR(picture.brightness, 100, 2);
            EXPECT_EQ(picture["capture_error_code"], "");
            EXPECT_EQ(ask(HAS_CACHE), way == MEMORY) << "it would go with the process";
            // The picture alone doesn't end a job. It stays counted and keeps its folder until the
            // client confirms it, and the folder then goes in the background, hence another
            // settle().
            EXPECT_EQ(command(FINISH, id(identity)), 0);
            EXPECT_EQ(ask(HAS_CACHE), 0);
            EXPECT_EQ(number(), 0);
            settle();
            EXPECT_THAT(folders(), IsEmpty());
        }
    }
}

TEST_F(StoredCaptures, BecomePicturesThoughAFrameIsMissing) {
    for (const char* name : {"common", "professional"}) {
        SCOPED_TRACE(name);
        deinit();
        mode = name;
        init();
        // Three frames are announced and two are delivered. The job must be accepted all the same,
        // and in the common mode it reports the gap as an error next to its picture.
        const KV params = later(7, 3);
        EXPECT_EQ(start(params), 0);
        for (const int i : {1, 2}) EXPECT_EQ(frame(params, i), 0);
        EXPECT_EQ(request(params), 0);
        EXPECT_EQ(command(START, id(7)), 0);
        const Result picture = result();
        EXPECT_EQ(picture.message, PICTURE);
        EXPECT_NEAR(picture.brightness, 100, 2);
        EXPECT_EQ(picture["capture_error_code"], mode == "common" ? "82:2" : "");
        EXPECT_EQ(command(FINISH, id(7)), 0);
        EXPECT_EQ(number(), 0);
    }
}

TEST_F(StoredCaptures, ComeThoughAnAlgorithmLosesThePicture) {
    // Takes the image out of the first slot and drops it through a temporary BufferRef, then
    // fails. The picture has to come from another image, also where the capture has a single
    // frame.
    control().on(PROCESS, ALGO_TYPE_MFLL, {.run = [](PictralData* record) {
                     BufferRef(std::exchange(record->vynInputBuff[0].imageBuffer, nullptr));
                     return -12;
                 }});
    for (const char* name : {"common", "professional"})
        for (const int frames : {1, 3}) {
            SCOPED_TRACE(testing::Message() << name << " " << frames);
            deinit();
            mode = name;
            init();
            store(7, frames);
            EXPECT_EQ(command(START, id(7)), 0);
            const Result picture = result();
            EXPECT_EQ(picture.message, PICTURE);
            EXPECT_NEAR(picture.brightness, 100, 2);
            // The first pair carries the -12 that the algorithm returned; an error for the missing
            // output follows it.
            EXPECT_EQ(picture["capture_error_code"], "23:-12;82:3");
            EXPECT_EQ(command(FINISH, id(7)), 0);
        }
    control().on(PROCESS, ALGO_TYPE_MFLL, {});
}

// The frame in its place is one of the job, which may come again.
TEST_F(StoredCaptures, ComeAgainAsTheyWereThoughAnAlgorithmLosesThePicture) {
    control().on(PROCESS, ALGO_TYPE_MFLL, {.run = [](PictralData* record) {
                     BufferRef(std::exchange(record->vynInputBuff[0].imageBuffer, nullptr));
                     return -12;
                 }});
    const KV params = later(7, 3);
    ASSERT_EQ(start(params), 0);
    // The first frame is dark, with luma 20 and an exposure compensation of -12, the others have
    // 100. A result near 100 shows that a normally exposed one took the place of the lost image.
    for (const int i : {1, 2, 3}) {
        image_info_t frame = image(i);
        const int32_t ev = i == 1 ? -12 : 0;
        ASSERT_EQ(VYNMetadata::setMetadata(frame.logicMetadata, ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION, &ev, 1), 0);
        // Keeps the metadata of the prepared frame but swaps its image for a ten-bit one.
        // BufferRef drops the image that was replaced.
        BufferRef(std::exchange(frame.imageBuffer, tenBitImage(i == 1 ? 20 : 100)));
        ASSERT_EQ(add(params, frame), 0);
    }
    ASSERT_EQ(request(params), 0);
    // The first FINISH reports that the picture wasn't saved, so the job stays and can be started
    // again. The second run must find its frames as the first one did.
    for (const char* failure : {"no space", ""}) {
        EXPECT_EQ(command(START, id(7)), 0);
        EXPECT_NEAR(result().brightness, 100, 2);
        EXPECT_EQ(command(FINISH, {{"identity", "7"}, {"defer_job_app_save_fail", failure}}), 0);
    }
    control().on(PROCESS, ALGO_TYPE_MFLL, {});
}

TEST_F(StoredCaptures, ComeAgainUntilTheyAreConfirmed) {
    store(7);
    settle();
    // The first round fails to save and repeats the job in the same process. The second repeats it
    // after a restart without any word from the client, which must not count as a confirmation.
    for (const bool isReopened : {false, true}) {
        if (isReopened) reopen();
        EXPECT_EQ(command(START, id(7)), 0);
        EXPECT_EQ(result().identity, 7);
        if (isReopened) continue;
        KV failed = id(7);
        failed.push_back({"defer_job_app_save_fail", "no space"});
        EXPECT_EQ(command(FINISH, failed), 0);
        EXPECT_EQ(command(START, id(7)), 0);
        EXPECT_EQ(result().identity, 7);
    }
    EXPECT_EQ(command(FINISH, id(7)), 0);
    reopen();
    // 1 is the answer when no job is waiting.
    EXPECT_EQ(command(START), 1);
}

// Algorithms work in place on the first frame: that which came first, or that with the lowest number.
TEST_F(StoredCaptures, ComeAgainAsTheyWereThoughFramesCameOutOfOrder) {
    for (const AlgoType type : {ALGO_TYPE_MFLL, ALGO_TYPE_MFNR}) {
        SCOPED_TRACE(type);
        deinit();
        algos = type == ALGO_TYPE_MFLL ? "vyn_algo_mfll" : "vyn_algo_mfnr";
        init();
        control().on(PROCESS, type, {.run = [](PictralData* record) {
                         const PlaneLock lock(record->vynInputBuff[0].imageBuffer, kLockReadWrite);
                         // Changes the frame in place, as an algorithm may. If the job kept this
                         // change, the second run would start from a brighter sample.
                         lock.planes.planes[0].data[0] += 40;
                         return 0;
                     }});
        const KV params = later(7, 3);
        ASSERT_EQ(start(params), 0);
        // Frame 2 arrives before frame 1, so the frame that came first and the one with the lowest
        // number are different ones, and each algorithm type meets its own case.
        for (const int i : {2, 1, 3}) ASSERT_EQ(frame(params, i), 0);
        ASSERT_EQ(request(params), 0);
        std::set<int> seen;
        for (const char* failure : {"no space", ""}) {
            EXPECT_EQ(command(START, id(7)), 0);
            seen.insert(result().brightness);
            EXPECT_EQ(command(FINISH, {{"identity", "7"}, {"defer_job_app_save_fail", failure}}), 0);
        }
        // The set gets one entry for each different brightness, so a size of 1 means that both
        // runs gave the same.
        EXPECT_EQ(seen.size(), 1u) << *seen.begin() << " and " << *seen.rbegin();
        control().on(PROCESS, type, {});
    }
}

// The client could not save the picture, and starts the job while the first replay still delivers it.
TEST_F(StoredCaptures, ComeAgainWhileTheyAreDelivered) {
    configure({kParallelJobs});
    for (const char* name : {"common", "professional"})
        for (const bool isInMemory : {true, false}) {
            SCOPED_TRACE(std::string(name) + (isInMemory ? " in memory" : " on disk"));
            deinit();
            mode = name;
            init();
            store(7);
            if (!isInMemory) settle();
            std::atomic<int> pictures = 0;
            inCallback = [&](int64_t) {
                // The counter is read before it grows, so the first picture alone fails to be
                // saved and starts the job again. Without this the second picture would do the
                // same and the job would go round for ever.
                if (pictures++ != 0) return;
                EXPECT_EQ(command(FINISH, {{"identity", "7"}, {"defer_job_app_save_fail", "no space"}}), 0);
                EXPECT_EQ(command(START), 0);
                // Holds the first delivery open, so that the second run overlaps with it.
                std::this_thread::sleep_for(std::chrono::milliseconds(200));
            };
            EXPECT_EQ(command(START), 0);
            for (const Result& picture : results(2)) {
                EXPECT_EQ(picture.message, PICTURE);
                EXPECT_EQ(picture.identity, 7);
                EXPECT_NEAR(picture.brightness, 100, 2);
            }
            EXPECT_EQ(command(FINISH, id(7)), 0);
            EXPECT_EQ(number(), 0);
        }
}

// Neither sends the client a picture.
TEST_F(StoredCaptures, CanBeCancelledAndDeleted) {
    store(1);
    store(2);
    settle();
    const KV params = later(3, 2);
    EXPECT_EQ(start(params), 0);
    EXPECT_EQ(frame(params, 1), 0);
    // A cancel for another identity is refused and leaves capture 3 open. That is why the next
    // cancel succeeds and the one after it finds nothing.
    EXPECT_EQ(camVynCancelProcess(id(4), {}), -1) << "of another capture";
    const int file = ::open(phone.path("/file").c_str(), O_CREAT | O_RDWR | O_CLOEXEC, 0600);
    EXPECT_EQ(camVynCancelProcess({{"identity", "3"}, {"heif_fd", std::to_string(file)}}, {}), 0);
    // fcntl fails once the number is no longer open. The file must be closed even though no
    // picture will be written to it.
    EXPECT_EQ(fcntl(file, F_GETFD), -1) << "taken over with the cancel";
    EXPECT_EQ(camVynCancelProcess(id(3), {}), -1);
    EXPECT_EQ(number(), 2);

    EXPECT_EQ(command(DELETE, id(1)), 0);
    settle();
    // The folder name ends with the identity; a name for a burst also holds the number of its
    // group.
    EXPECT_THAT(folders(), ElementsAre("job_0_0_2"));
    // A job that was deleted is refused by its identity with 4, unlike a START without an
    // identity, which answers 1 when nothing is left.
    EXPECT_EQ(command(START, id(1)), 4);
    // No settle() comes before the deletion, so the job has yet to be written. After reopen() just
    // job 2 may be found.
    store(5);
    EXPECT_EQ(command(DELETE, id(5)), 0) << "from memory";
    reopen();
    EXPECT_EQ(command(START), 0);
    EXPECT_EQ(result().identity, 2);
    EXPECT_EQ(command(DELETE, id(2)), 0) << "instead of its confirmation";
    EXPECT_EQ(command(START), 1);
    store(6);
    EXPECT_EQ(command(START), 0) << "the deleted one must not keep others from starting";
    EXPECT_EQ(result().identity, 6);
}

// Cameras deliver late frames, and an application may ask for a photo again while the next one is taken.
TEST_F(StoredCaptures, AreNotDisturbedByCallsForOthers) {
    const KV former = later(1, 1), next = later(2, 2);
    EXPECT_EQ(start(next), 0);
    for (const int frameId : {1, 2}) {
        // The refused frame has luma 200. If it got into the open capture, the picture would no
        // longer be near 100.
        EXPECT_EQ(frame(former, 9, 200), -1);
        EXPECT_EQ(request(former), -1);
        EXPECT_EQ(camVynCancelProcess(id(1), {}), -1);
        EXPECT_EQ(frame(next, frameId), 0);
    }
    EXPECT_EQ(request(next), 0);
    EXPECT_EQ(command(START, id(2)), 0);
    EXPECT_NEAR(result().brightness, 100, 2);
}

// They may have identities of their own, which the burst's start doesn't know.
TEST_F(StoredCaptures, MayBePicturesOfABurst) {
    int64_t identity = 1;
    // A burst is marked in one of two ways, by a flag or by a type with a group number, and both
    // have to be recognised.
    for (const KV& burst : {KV{{"burst_shot", "true"}}, KV{{"burst_capture_type", "1"}, {"defer_job_group_id", "1"}}}) {
        const KV picture = later(++identity, 1, burst);
        // The burst starts under identity 1 while its pictures are called 2 and 3. Frame, request
        // and START use the name of the picture.
        EXPECT_EQ(start(later(1, 1, burst)), 0);
        EXPECT_EQ(frame(picture, 1), 0);
        EXPECT_EQ(request(picture), 0);
        EXPECT_EQ(command(START, id(identity)), 0);
        // The local variable hides the method of that name, so the call needs this.
        const Result result = this->result();
        EXPECT_EQ(result.message, PICTURE);
        EXPECT_EQ(result.identity, identity);
    }
}

TEST_F(StoredCaptures, HaveAllFramesOfABurstWhateverTheirIdentities) {
    std::vector<int> counts;
    control().on(
        PROCESS, ALGO_TYPE_MFLL, {.run = [&](PictralData* data) {
            // Looks through the whole array and not just the announced number of frames, so an
            // image in a wrong slot is counted, too.
            const auto hasImage = [](const VYNBufferInfo& slot) { return slot.imageBuffer != nullptr; };
            counts.push_back(std::count_if(std::begin(data->vynInputBuff), std::end(data->vynInputBuff), hasImage));
            return 0;
        }});
    int64_t first = 1;
    for (const KV& burst : {KV{{"burst_shot", "true"}}, KV{{"burst_capture_type", "1"}, {"defer_job_group_id", "1"}}}) {
        SCOPED_TRACE(burst.front().key);
        EXPECT_EQ(start(later(first, 3, burst)), 0);
        EXPECT_EQ(frame(later(first, 3, burst), 1), 0);
        EXPECT_EQ(frame(later(90, 3), 9), -1) << "of another capture";
        // The frames come under first, first + 1 and first + 2, so 1, 2 and 3, but belong to one
        // picture that is named after the first.
        for (const int i : {1, 2}) EXPECT_EQ(frame(later(first + i, 3, burst), 1 + i), 0);
        EXPECT_EQ(request(later(first, 3, burst)), 0);
        EXPECT_EQ(command(START, id(first)), 0);
        const Result picture = result();
        EXPECT_EQ(picture.message, PICTURE);
        EXPECT_EQ(picture.identity, first);
        EXPECT_EQ(picture["capture_error_code"], "");
        command(FINISH, id(first));
        // The next burst uses 11 to 13, away from the identities of this one.
        first += 10;
    }
    EXPECT_THAT(counts, ElementsAre(3, 3));
}

// Late calls for the picture before, which is stored or was cancelled.
TEST_F(StoredCaptures, OfABurstAreNotDisturbedByCallsForOthers) {
    int64_t identity = 1;
    for (const KV& burst : {KV{{"burst_shot", "true"}}, KV{{"burst_capture_type", "1"}, {"defer_job_group_id", "1"}}})
        for (const bool isStored : {true, false}) {
            SCOPED_TRACE(burst.front().key + (isStored ? " stored" : " cancelled"));
            // The declarations run from left to right: former gets 1 and next gets 2, then 2 and
            // 3. A number may be used again because the job that had it was confirmed at the end
            // of the round.
            const KV former = later(identity, 1, burst), next = later(++identity, 2, burst);
            EXPECT_EQ(start(former), 0);
            EXPECT_EQ(frame(former, 1), 0);
            // The former capture ends in one of two ways. After either one its late frames must be
            // refused, although burst frames with new identities are otherwise welcome.
            EXPECT_EQ(isStored ? request(former) : camVynCancelProcess(former, {}), 0);
            EXPECT_EQ(start(next), 0);
            for (const int frameId : {1, 2}) {
                EXPECT_EQ(frame(former, 9, 200), -1);
                EXPECT_EQ(camVynCancelProcess(former, {}), -1);
                EXPECT_EQ(frame(next, frameId), 0);
            }
            EXPECT_EQ(request(next), 0);
            EXPECT_EQ(command(START, id(identity)), 0);
            const Result picture = result();
            EXPECT_EQ(picture.identity, identity);
            EXPECT_NEAR(picture.brightness, 100, 2);
            EXPECT_EQ(command(FINISH, id(identity)), 0);
        }
}

TEST_F(StoredCaptures, MayBeTakenWhileASecondStageIsCancelled) {
    configure({"com.kelmar.vyn.support.reprocess"});
    mode = "professional";
    algos = "vyn_algo_supernight";
    const KV first = capture(1, 1);
    take(1, 1);
    EXPECT_EQ(result().message, PICTURE);
    // Capture 1 has its picture already. With the feature set above, a further frame is accepted
    // without a start and opens a second stage.
    EXPECT_EQ(frame(first, 2), 0);
    EXPECT_EQ(start(later(2, 1)), 0);
    EXPECT_EQ(frame(later(2, 1), 1), 0);
    // Ends the second stage while capture 2 is open. It must hit neither the frame of 2 nor its
    // right to be requested.
    camVynCancelProcess(id(1), {});
    EXPECT_EQ(result().identity, 1) << "its frames come back";
    EXPECT_EQ(request(later(2, 1)), 0);
    EXPECT_EQ(number(), 1);
}

TEST_F(StoredCaptures, AreProcessedAfterALiveOneThatItsCancelCallsStored) {
    EXPECT_EQ(start(capture(1, 1)), 0);
    EXPECT_EQ(frame(capture(1, 1), 1), 0);
    // The capture was started as a live one, but the parameters of this call say it is stored. It
    // must still end as a live one, or the job stored next would wait for it.
    EXPECT_EQ(camVynCancelProcess(later(1, 1), {}), 0);
    EXPECT_NE(result().message, PICTURE);
    store(2);
    EXPECT_EQ(command(START), 0);
    EXPECT_EQ(result().identity, 2);
}

TEST_F(StoredCaptures, AreDeletedThoughABurstHasTheirNumber) {
    const KV burst{{"burst_capture_type", "1"}, {"defer_job_group_id", "8"}};
    store(7, 2, burst);
    store(8, 2, burst);
    settle();
    // Both jobs belong to group 8, and one of them also has the identity 8. The number given here
    // is an identity, so job 7 must stay.
    EXPECT_EQ(command(DELETE, id(8)), 0);
    settle();
    EXPECT_THAT(folders(), ElementsAre("job_1_8_7"));
}

TEST_F(StoredCaptures, AreRefusedWhenTheyCouldNotBeKept) {
    store(1);
    KV params = later(1, 2);
    // The start succeeds, and the clash with the waiting job is found with the first frame. Since
    // no frame was taken, the request fails as well, and the first job remains as it was.
    EXPECT_EQ(start(params), 0);
    EXPECT_EQ(frame(params, 1), -1) << "two jobs would share a folder";
    EXPECT_EQ(request(params), -1) << "a capture without frames";
    EXPECT_EQ(number(), 1);

    params = later(2, 2);
    EXPECT_EQ(start(params), 0);
    EXPECT_EQ(frame(params, 1), 0);
    // A request under a wrong identity is refused without closing the open capture, so the right
    // one succeeds after it.
    EXPECT_EQ(request(later(3, 2)), -1);
    EXPECT_EQ(request(params), 0);
    settle();
    EXPECT_THAT(folders(), ElementsAre("job_0_0_1", "job_0_0_2"));
}

// The earlier one is given up, and the client hears of it.
TEST_F(StoredCaptures, MayStartWhileAnotherCaptureIsOpen) {
    for (const bool isFirstStored : {false, true})
        for (const bool isSecondStored : {false, true}) {
            SCOPED_TRACE(std::to_string(isFirstStored) + std::to_string(isSecondStored));
            const KV first = isFirstStored ? later(1, 2) : capture(1, 2);
            EXPECT_EQ(start(first), 0);
            EXPECT_EQ(frame(first, 1), 0);
            // Starts and requests capture 2 although 1 was neither requested nor cancelled, once
            // for each mix of live and stored.
            take(2, 2, isSecondStored ? KV{{"capture_job_type", "1"}} : KV{});
            EXPECT_EQ(told(TRACKING).at(0)["fatal_error_type"], "fatal_error_double_start_capture");
            if (isSecondStored) command(START, id(2));
            // A live capture that is given up sends a result without a picture, so two results
            // come. A stored one sends none, which leaves the picture of capture 2.
            for (const Result& result : results(isFirstStored ? 1 : 2))  // in any order
                EXPECT_EQ(result.identity, result.message == PICTURE ? 2 : 1);
            if (isSecondStored) command(FINISH, id(2));
        }
}

// The client opens files for a picture before it is made. They are the library's then, whatever becomes of the job.
TEST_F(StoredCaptures, CloseTheFilesForTheirPictures) {
    const std::string path = phone.path("/picture.heic");
    for (const bool isDamaged : {false, true}) {
        const int fd = ::open(path.c_str(), O_CREAT | O_RDWR | O_CLOEXEC, 0600);
        ASSERT_GE(fd, 0);
        answer = {{"heif_fd", {std::to_string(fd)}}};
        store(5, 2, {{"defer_fd", "1"}});
        settle();
        // Removes the files after they were written, so START still accepts the job and its
        // reading fails. The descriptor has to be closed on this path, too.
        if (isDamaged) std::filesystem::remove_all(phone.path("/data/vendor/camera_process/0/job_0_0_5"));
        EXPECT_EQ(command(START), 0);
        isDamaged ? void(told(FAILED)) : void(result());
        command(isDamaged ? DELETE : FINISH, id(5));
        // The closing may happen after the answer to the command, so the test looks again for up
        // to 500 times 10 ms, or about five seconds.
        for (int tries = 0; fcntl(fd, F_GETFD) != -1 && tries < 500; ++tries)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        EXPECT_EQ(fcntl(fd, F_GETFD), -1);
    }
}

// By then the number of a file that the request named may be another file's.
TEST_F(StoredCaptures, LeaveForeignFilesAlone) {
    const auto openFile = [&] { return ::open(phone.path("/file").c_str(), O_CREAT | O_RDWR | O_CLOEXEC, 0600); };
    const int fd = openFile();
    ASSERT_GE(fd, 0);
    store(5, 2, {{"dng_fd", std::to_string(fd)}});
    EXPECT_EQ(fcntl(fd, F_GETFD), -1) << "taken over with the request";
    settle();
    const int other = openFile();
    ASSERT_GE(other, 0);
    // Puts a foreign file at the number that the stored request names. If openFile() got that very
    // number, dup2 changes nothing, and the end of the test closes it once.
    dup2(other, fd);
    EXPECT_EQ(command(START), 0);
    EXPECT_EQ(result().message, PICTURE);
    EXPECT_EQ(command(FINISH, id(5)), 0);
    // Ends the background work first, so a close that comes late would have happened before the
    // check.
    endGoverner();
    EXPECT_NE(fcntl(fd, F_GETFD), -1);
    close(fd);
    if (other != fd) close(other);
}

// A recording may give frames up that the capture can do without. The others keep their places: indices name them.
TEST_F(StoredCaptures, KeepThePlacesOfFramesThatWereGivenUp) {
    algos = "vyn_algo_mfnr";
    store(4, 3);
    settle();
    endGoverner();
    {
        // The library has let go of the store by now, and the inner block ends this controller
        // before open() lets it in again.
        VYNIOController store(nullptr, "/data/vendor/camera_process/0");
        const JobInfo job{0, 0, 4, true};
        std::vector<CacheItem> items;
        int32_t result = IO_OK, source = DEFER_DATA_NONE;
        store.loadJob(job, items, result, source, [](CacheItem*) {});
        // Three frames were stored and six items come back, so not every item is one of the
        // frames. The loop below goes by the frame number.
        ASSERT_EQ(items.size(), 6u);
        for (CacheItem& item : items)
            if (item.imageInfo.frameId == 2) VYN_BUFFER_RELEASE(std::exchange(item.imageInfo.imageBuffer, nullptr));
        // The job is saved again under the same name, so its old files have to go first.
        store.deleteJob(job, "finish");
        ASSERT_TRUE(store.saveJob(items));
    }
    std::vector<int64_t> frames;
    control().on(PROCESS, ALGO_TYPE_MFNR, {.run = [&](PictralData* data) {
                     // Notes 0 for a slot without an image. The expected 1, 0, 3 shows a gap,
                     // where 1, 3 would mean that the last frame had moved up.
                     for (int i = 0; i < data->frameNum; ++i)
                         frames.push_back(data->vynInputBuff[i].imageBuffer ? data->vynInputBuff[i].frameId : 0);
                     return 0;
                 }});
    open();
    EXPECT_EQ(command(START), 0);
    EXPECT_EQ(result().message, PICTURE);
    EXPECT_THAT(frames, ElementsAre(1, 0, 3));
    EXPECT_EQ(command(FINISH, id(4)), 0);
}

// The choice among the frames asks for it.
TEST_F(StoredCaptures, KnowHowSharpTheirFramesAre) {
    endGoverner();
    // The library is put in its place between endGoverner() and open(), so that the new start can
    // find it.
    phone.library("/odm/lib64/libquillclarity.so", COMPANIONS_DIR "/libquillclarity.so");
    open();
    std::vector<float> scores;
    control().on(PROCESS, ALGO_TYPE_MFLL, {.run = [&](PictralData* data) {
                     for (int i = 0; i < data->frameNum; ++i) scores.push_back(data->vynInputBuff[i].sharpness);
                     return 0;
                 }});
    for (const bool isStored : {false, true}) {
        const KV params = isStored ? later(2, 2) : capture(1, 2);
        EXPECT_EQ(start(params), 0);
        // Bright lines in every fourth or every eighth row give two frames of different sharpness,
        // and the distance serves as the frame number as well.
        for (const int distance : {4, 8}) {
            const image_info_t striped = image(distance);
            {
                // The inner block unlocks the image before it is handed over.
                const PlaneLock lock(striped.imageBuffer, kLockReadWrite);
                const VynBufferPlane& luma = lock.planes.planes[0];
                for (int y = 0; y < kHeight; y += distance) memset(luma.data + y * luma.rowStride, 200, kWidth);
            }
            EXPECT_EQ(add(params, striped), 0);
        }
        EXPECT_EQ(request(params), 0);
        if (isStored) command(START, id(2));
        EXPECT_EQ(result().message, PICTURE);
    }
    command(FINISH, id(2));
    ASSERT_EQ(scores.size(), 4u);
    // First the frames must differ, or the comparison would prove little. Then the scores of the
    // stored capture, 2 and 3, have to equal those of the live one, 0 and 1.
    EXPECT_NE(scores[0], scores[1]);
    EXPECT_EQ(scores[0], scores[2]);
    EXPECT_EQ(scores[1], scores[3]);
}

// It is chosen while they are stored; their merge builds on it.
TEST_F(StoredCaptures, HaveTheBaseFrameOfLiveOnes) {
    constexpr char kForcedBase[] = "persist.vendor.kelmar.vyn.setbaseframe";
    endGoverner();
    phone.library("/odm/lib64/libquillclarity.so", COMPANIONS_DIR "/libquillclarity.so");
    algos = "vyn_algo_hybridraw";
    open();
    // Forces the choice, so that the expected index is known. The live and the stored capture run
    // with the same setting and have to arrive at the same frame.
    standin::property(kForcedBase, "2");
    std::vector<int> bases;
    control().on(PROCESS, ALGO_TYPE_HYBRIDRAW, {.run = [&](PictralData* data) {
                     bases.push_back(data->metaIndex);
                     return 0;
                 }});
    const KV more = {{"quick_jpeg", "true"}, {"capture_feature_type", "52"}};
    take(1, 4, more);
    EXPECT_EQ(result().message, PICTURE);
    store(2, 4, more);
    EXPECT_EQ(command(START, id(2)), 0);
    EXPECT_EQ(result().message, PICTURE);
    command(FINISH, id(2));
    standin::property(kForcedBase, nullptr);
    EXPECT_THAT(bases, ElementsAre(2, 2));
}

// The choice of the base frame leaves one out, which stays where the algorithm gets each frame at once.
TEST_F(StoredCaptures, BringTheirAlgorithmsTheFramesOfLiveOnes) {
    endGoverner();
    phone.library("/odm/lib64/libarcsoft_turbo_hdr_grf.so", COMPANIONS_DIR "/libarcsoft_turbo_hdr_grf.so");
    open();
    const struct {
        const char *mode, *algos, *disabled;
        AlgoType type;
    } cases[] = {{"common", "vyn_algo_ainr", "", ALGO_TYPE_AINR},
                 {"common", "vyn_algo_mfnr,vyn_algo_ainr", "vyn_algo_mfnr", ALGO_TYPE_AINR},
                 {"night", "vyn_algo_supernight", "", ALGO_TYPE_SUPERNIGHT}};
    int64_t identity = 0;
    for (const auto& one : cases) {
        SCOPED_TRACE(one.algos);
        // Each case needs a mode and algorithms of its own, which a new init() brings in.
        deinit();
        mode = one.mode;
        algos = one.algos;
        init();
        std::vector<std::vector<int64_t>> frames;
        control().on(PROCESS, one.type, {.run = [&](PictralData* data) {
                         auto& ids = frames.emplace_back();
                         // Writes 0 where a frame was left out, so the comparison covers the
                         // places of the frames as well as their numbers.
                         for (int i = 0; i < data->frameNum; ++i)
                             ids.push_back(data->vynInputBuff[i].imageBuffer ? data->vynInputBuff[i].frameId : 0);
                         const int base = data->param("ref_frame_index", 0);
                         // Index and timestamp name the same frame in two ways. If leaving one out
                         // shifted the slots without adapting the index, they would disagree.
                         EXPECT_EQ(data->vynInputBuff[base].timestamp, data->param<int64_t>("ref_frame_timestamp", 0));
                         return 0;
                     }});
        const KV more = {{"quick_jpeg", "true"},
                         {"capture_feature_type", "9"},
                         {"ais_state", "7"},
                         {"capture_process_disable_algo_list", one.disabled}};
        take(++identity, 4, more);
        EXPECT_EQ(result().message, PICTURE);
        store(++identity, 4, more);
        EXPECT_EQ(command(START, id(identity)), 0);
        EXPECT_EQ(result().message, PICTURE);
        command(FINISH, id(identity));
        // One call is for the live capture and one for the stored one; the accesses below need
        // both.
        ASSERT_EQ(frames.size(), 2u);
        EXPECT_EQ(frames[0], frames[1]);
        control().on(PROCESS, one.type, {});
    }
}

// The metadata tell it when several cameras take part, but may name another one, and so may the request.
TEST_F(StoredCaptures, AreLedByTheCameraOfLiveOnes) {
    constexpr uint32_t kLeading = 0x80000001;
    constexpr int32_t kThird = 2, kAbsent = 0;
    // The tag is made up for this test, so its type has to be known before an entry can be added
    // to any metadata.
    standin::tagTypes({{kLeading, TYPE_INT32}});
    EXPECT_EQ(camVynInit(nullptr, capture(0, 1),
                         {{"com.kelmar.vyn.sat.snapshot.master.pipeline", std::to_string(kLeading)}}, nullptr),
              0);
    algos = "vyn_algo_mfnr";
    std::vector<std::vector<uint32_t>> roles;
    control().on(PROCESS, ALGO_TYPE_MFNR, {.run = [&](PictralData* data) {
                     auto& found = roles.emplace_back();
                     for (int i = 0; i < data->frameNum; ++i) found.push_back(data->vynInputBuff[i].role);
                     return 0;
                 }});
    // Live and stored take turns, first with a tag that names the third camera, then with one that
    // names a camera without frames. The stored ones get the identities 2 + 2 = 4 and 2 + 0 = 2.
    for (const auto& [isStored, named] :
         {std::pair(false, kThird), std::pair(true, kThird), std::pair(false, kAbsent), std::pair(true, kAbsent)}) {
        const KV params = isStored ? later(2 + named, 4) : capture(1, 4);
        EXPECT_EQ(start(params), 0);
        // The main camera delivers first, so the order of arrival alone can't put the third one in
        // front.
        for (const int role : {IMAGE_ROLE_MAIN, IMAGE_ROLE_THIRD})
            for (int i = 1; i <= 2; ++i) {
                image_info_t frame = image(i);
                frame.role = role;
                const MetaRef tags(allocate_camera_metadata(1, 8));
                add_camera_metadata_entry(tags.get(), kLeading, &named, 1);
                VYN_FREE(frame.logicMetadata);
                // The frame gets a copy of its own, because tags is freed at the end of the round.
                // The metadata that image() made are freed first.
                frame.logicMetadata = VYNMetadata::copyMetadata(tags.get());
                EXPECT_EQ(add(params, frame), 0);
            }
        KV end = params;
        // The request, too, names a camera that sent no frames. The choice must then fall back to
        // the main one.
        if (named == kAbsent) end.push_back({"master_role", std::to_string(IMAGE_ROLE_SUB)});
        EXPECT_EQ(request(end), 0);
        if (isStored) command(START, id(2 + named));
        EXPECT_EQ(result().message, PICTURE);
        if (isStored) command(FINISH, id(2 + named));
    }
    // The frames of the leading camera come first: the roles are 3, 3, 0, 0 where the third one
    // leads and 0, 0, 3, 3 after the fallback.
    const auto ledByThird = ElementsAre(3, 3, 0, 0), ledByMain = ElementsAre(0, 0, 3, 3);
    EXPECT_THAT(roles, ElementsAre(ledByThird, ledByThird, ledByMain, ledByMain));
}

// The choice needs no other capture that keeps the hardware ready.
TEST_F(StoredCaptures, AskTheirAlgorithmForTheBaseFrame) {
    endGoverner();
    // Set before open(), so the algorithm is known to offer this step from the start.
    control().offered[testalgos::PREPROCESS][ALGO_TYPE_MFLL] = true;
    open();
    deinit();
    store(1, 2, {{"quick_jpeg", "true"}, {"is_vyn_parallel_mode", "0"}});
    // No START was given. The step has to run while the capture is being stored, and once.
    EXPECT_THAT(control().calls({"preprocess"}), ElementsAre("preprocess mfll"));
}

// The files hold only the pixels of a frame. Some algorithms get the frames with the request.
TEST_F(StoredCaptures, KeepTheirColours) {
    const auto takeBt709 = [&](const KV& params) {
        EXPECT_EQ(start(params), 0);
        const image_info_t frame = image(1, 200);
        // The image must have its colour space before it is added, since the frame may be taken
        // over with that call.
        EXPECT_EQ(camVynBufferSetDataspace(frame.imageBuffer, 0x10C10000), 0);
        EXPECT_EQ(add(params, frame), 0);
        EXPECT_EQ(request(params), 0);
    };
    for (const char* name : {"vyn_algo_mfll", "vyn_algo_turbo_hdr"}) {
        SCOPED_TRACE(name);
        deinit();
        algos = name;
        init();
        takeBt709(capture(1, 1));
        const int live = result().brightness;
        // Luma 200 would stay near 200 if the colour space had no effect. Going above 205 shows
        // that it counts, so that the equality below means something.
        EXPECT_GT(live, 205);
        takeBt709(later(2, 1));
        // The job is read back from its files here, so the colour space must have been written
        // next to the pixels.
        reopen();
        EXPECT_EQ(command(START), 0);
        EXPECT_EQ(result().brightness, live);
        EXPECT_EQ(command(FINISH, id(2)), 0);
    }
}

TEST_F(StoredCaptures, TellTheTimeOfTheirPlace) {
    // The sign in TZ is the reverse of the usual one: JST-9 is nine hours ahead of UTC.
    const auto travelTo = [](const char* zone) {
        setenv("TZ", zone, 1);
        tzset();
    };
    travelTo("JST-9");
    store(1, 1, {{"picture_date_time", "1700000000123"}, {"picture_offset_time", "+09:00"}});
    travelTo("CET-1");
    EXPECT_EQ(command(START), 0);
    const std::vector<uint8_t> jpeg = result().jpeg;
    // 1700000000 seconds are 22:13:20 UTC on 14 November 2023, and nine hours more make 07:13:20
    // on the 15th. The zone at the time of processing would give 23:13:20 on the 14th.
    EXPECT_NE(std::string(jpeg.begin(), jpeg.end()).find("2023:11:15 07:13:20"), std::string::npos);
    EXPECT_EQ(command(FINISH, id(1)), 0);
}

// Self-portraits with the rear camera are turned as they arrive, and they arrive twice.
TEST_F(StoredCaptures, StandAsUprightAsLiveOnes) {
    configure({"com.kelmar.rear.self.mirror"});
    constexpr int32_t kQuarter = 90;
    const MetaRef camera(allocate_camera_metadata(4, 64));
    add_camera_metadata_entry(camera.get(), ANDROID_SENSOR_ORIENTATION, &kQuarter, 1);
    EXPECT_EQ(camVynInit(nullptr, capture(0, 1), {}, camera.get()), 0);
    std::vector<int32_t> orientations;
    control().on(PROCESS, ALGO_TYPE_MFLL, {.run = [&](PictralData* data) {
                     orientations.push_back(
                         VYNMetadata::getValue(data->logicMetadata[0], ANDROID_JPEG_ORIENTATION, int32_t{-1}));
                     return 0;
                 }});
    for (const bool isStored : {false, true}) {
        const KV more = {{"rearSelfMode", "1"}}, params = isStored ? later(2, 1, more) : capture(1, 1, more);
        EXPECT_EQ(start(params), 0);
        const image_info_t frame = image(1);
        VYNMetadata::setMetadata(frame.logicMetadata, ANDROID_JPEG_ORIENTATION, &kQuarter, 1);
        EXPECT_EQ(add(params, frame), 0);
        EXPECT_EQ(request(params), 0);
        if (isStored) command(START, id(2));
        EXPECT_EQ(result().message, PICTURE);
    }
    command(FINISH, id(2));
    // Each frame came with 90 and has to be turned once. Turning it again on the second arrival
    // would lead from 270 back to 90.
    EXPECT_THAT(orientations, ElementsAre(270, 270));
}

// Cameras under test send frames that only serve to judge their exposure. The base frame's becomes a picture, too.
TEST_F(StoredCaptures, MayHaveFramesForTheExposure) {
    for (const bool isStored : {false, true}) {
        const KV more = {{"quick_jpeg", "true"}, {"quick_jpeg_version", "2"}, {"capture_feature_type", "4"}};
        const KV params = isStored ? later(2, 3, more) : capture(1, 3, more);
        EXPECT_EQ(start(params), 0);
        // Two ordinary frames and one with role 200 share the timestamp 5. The numbers are 1 +
        // role, so 1, 1 and 201.
        for (const int role : {0, 0, 200}) {
            image_info_t frame = image(1 + role);
            frame.role = role;
            frame.timestamp = 5;
            EXPECT_EQ(add(params, frame), 0);
        }
        EXPECT_EQ(request(params), 0);
        if (isStored) command(START);
        // Two pictures are expected for each capture, live or stored, and both have to be good.
        for (const Result& picture : results(2)) EXPECT_EQ(picture.message, PICTURE);
    }
    EXPECT_EQ(command(FINISH, id(2)), 0);
}

// Reading may unpack raw frames. The memory for that must not grow with the photos that wait.
TEST_F(StoredCaptures, WaitWithoutBuffers) {
    constexpr uint32_t kRaw10 = 37;
    int64_t identity = 0;
    deinit();
    algos = "vyn_algo_turbo_hdr";
    init();
    // Without the setting no buffer may stay behind for the three waiting photos. With it two may
    // stay, which are the frames of one photo and not the six of three.
    for (const size_t expected : {0, 2}) {
        if (expected > 0) configure({"com.kelmar.vyn.storage.preunpack.enable"});
        for (int photo = 0; photo < 3; ++photo) {
            const KV params = later(++identity, 2);
            EXPECT_EQ(start(params), 0);
            for (const int frameId : {1, 2}) {
                image_info_t frame = image(frameId);
                // The image that came with the frame is given back, and a raw one takes its place.
                VYN_BUFFER_RELEASE(frame.imageBuffer);
                ASSERT_EQ(camVynBufferAllocate(kWidth, kHeight, kRaw10, &frame.imageBuffer, 0x33, nullptr), 0);
                EXPECT_EQ(add(params, frame), 0);
            }
            if (expected > 0 && photo == 2) standin::failThreads(0, 1);  // which would make them
            EXPECT_EQ(request(params), 0);
        }
        settle();
        // Buffers are released in the background, so the count is looked at again for up to about
        // a second before it is judged.
        for (int tries = 0; standin::liveBuffers() != expected && tries < 100; ++tries)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        EXPECT_EQ(standin::liveBuffers(), expected);
    }
    std::atomic<uint32_t> format{0};
    control().on(PROCESS, ALGO_TYPE_TURBO_HDR, {.run = [&](PictralData* data) {
                     // The algorithm runs on another thread, which is why the value it leaves is
                     // atomic.
                     format = PlaneLock(data->vynInputBuff[0].imageBuffer, kLockRead).planes.format;
                     return 0;
                 }});
    // Identity 6 is the photo whose request met the failing thread. Its frames must still reach
    // the algorithm unpacked, in format 32 and not 37.
    EXPECT_EQ(command(START, id(identity)), 0);
    EXPECT_EQ(result().message, PICTURE);
    EXPECT_EQ(format, 32u);
    command(FINISH, id(identity));
    control().on(PROCESS, ALGO_TYPE_TURBO_HDR, {});
}

// A client may describe its camera in the first initialisation only.
TEST_F(StoredCaptures, KnowTheirCameraInALaterProcess) {
    constexpr int32_t kQuarter = 90;
    const MetaRef camera(allocate_camera_metadata(4, 64));
    add_camera_metadata_entry(camera.get(), ANDROID_SENSOR_ORIENTATION, &kQuarter, 1);
    EXPECT_EQ(camVynInit(nullptr, capture(0, 1), {}, camera.get()), 0);
    deinit();
    // This second initialisation brings no description of the camera. Both the live capture and
    // the stored one after it have to use that of the first.
    init();
    std::vector<int32_t> found;
    control().on(
        PROCESS, ALGO_TYPE_MFLL, {.run = [&](PictralData* data) {
            found.push_back(VYNMetadata::getValue(data->staticMetadata, ANDROID_SENSOR_ORIENTATION, int32_t{-1}));
            return 0;
        }});
    take(1, 1);
    EXPECT_EQ(result().message, PICTURE);
    store(2, 1);
    endGoverner();
    // Creates the library again without any init(), so what the algorithm learns of the camera
    // must come with the job.
    create("VYNVersion6");
    EXPECT_EQ(command(START), 0);
    EXPECT_EQ(result().message, PICTURE);
    EXPECT_EQ(command(FINISH, id(2)), 0);
    EXPECT_THAT(found, ElementsAre(kQuarter, kQuarter));
}

// Then the capture side is not initialised yet, which comes with the preview's notice.
TEST_F(StoredCaptures, MayBeTakenBeforeThePreviewIsReady) {
    endGoverner();
    // Keeps the preview busy for 300 ms, a span in which the capture can be stored before the
    // capture side is set up.
    control().nodes["preview_fb"].initMs = 300;
    create("VYNVersion6");
    camVynPreviewCreate(
        custom_notify_callback, [](int, const std::vector<callback_data_t>&, void*, const KV&) {}, nullptr, {}, true);
    const KV both = capture(0, 1,
                            {{"vyn_module", "1"},
                             {"previewcfg_num_component", "1"},
                             {"previewcfg_camera_num", "1"},
                             {"previewcfg_component_componentname0", "preview"},
                             {"previewcfg_component_enable0", "true"},
                             {"previewcfg_component_masterwidth0", "64"},
                             {"previewcfg_component_masterheight0", "48"},
                             {"previewcfg_component_outputwidth0", "64"},
                             {"previewcfg_component_outputheight0", "48"},
                             {"previewcfg_component_algolist0", "preview_fb"}});
    KV answer;
    EXPECT_EQ(camVynWrapperInit(both, {}, {}, nullptr, answer), 0);
    store(1, 1);
    // Checks that the test still hits that span. If the initialisation had been sent by now, the
    // rest would prove nothing.
    EXPECT_EQ(g_manager->getInitSent(), 0);
    settle();
    EXPECT_EQ(camVynWrapperDeinit(nullptr, both), 0);
    camVynPreviewDestroy();
    reopen();
    ASSERT_EQ(command(START), 0);
    EXPECT_EQ(result().message, PICTURE);
}

TEST_F(StoredCaptures, KnowTheirCameraWhenTheNextInitialisationFails) {
    deinit();
    const KV next = capture(0, 1, {{"vyn_module", "1"}});
    mode = "professional";
    init();
    KV answer;
    // The failed call must not replace what the successful one left behind, for the next capture
    // is stored on that basis.
    EXPECT_EQ(camVynWrapperInit(next, {}, {}, nullptr, answer), -1) << "there is no preview side";
    store(1);
    settle();
    EXPECT_EQ(camVynDeinit(nullptr, capture(0, 1)), 0);
    // The later process is set to another mode than the one the job was stored in, so the job has
    // to bring its own.
    mode = "common";
    reopen();
    EXPECT_EQ(command(START), 0);
    const Result picture = result();
    EXPECT_EQ(picture.message, PICTURE);
    EXPECT_EQ(picture["capture_error_code"], "");
}

// The system's statistics know the bytes of those that wait.
TEST_F(StoredCaptures, CountFromNothingWhenNoneIsLeft) {
    const char* const path = "/data/system/camera_fernlow/jobSize/deferjob_size.txt";
    EXPECT_EQ(ask(IS_EXIST), 0);
    // The total stands at five billion bytes though no job exists, and it is more than 32 bits
    // hold. A start that finds no jobs has to write 0 over it.
    phone.file(path, "5000000000\n");
    reopen();
    EXPECT_EQ(ask(IS_EXIST), 0);
    std::string total;
    std::ifstream(phone.path(path)) >> total;
    EXPECT_EQ(total, "0");
}

// Algorithms work on their input frames, too.
int spoilFrames(PictralData* data) {
    for (int i = 0; i < data->frameNum; ++i)
        if (const PlaneLock lock(data->vynInputBuff[i].imageBuffer, kLockReadWrite); lock)
            memset(lock.planes.planes[0].data, 250, lock.planes.planes[0].rowStride);
    return 0;
}

// The gallery has photos finished when the camera is long closed.
TEST_F(StoredCaptures, DoNotWaitForACaptureThatWasLeftOpen) {
    store(1);
    for (const bool isStored : {false, true}) {
        const KV params = isStored ? later(2, 2) : capture(2, 2);
        EXPECT_EQ(start(params), 0);
        EXPECT_EQ(frame(params, 1), 0);
        // Ends the client's side while capture 2 is open. A live one answers with a result without
        // a picture, which must be taken before that of job 1; a stored one sends nothing.
        camVynDestroy();
        if (!isStored) {
            EXPECT_EQ(result().message, NO_PICTURE);
        }
        EXPECT_EQ(command(START), 0);
        EXPECT_EQ(result().identity, 1);
        // Reporting a failed save keeps job 1 for the second round. The count of 1 shows that the
        // abandoned capture left no job behind.
        EXPECT_EQ(command(FINISH, {{"identity", "1"}, {"defer_job_app_save_fail", "again"}}), 0);
        EXPECT_EQ(number(), 1);
    }
}

// Its pictures have identities of their own.
TEST_F(StoredCaptures, DoNotWaitForABurstThatIsOver) {
    store(1);
    const KV burst{{"burst_shot", "true"}};
    EXPECT_EQ(start(capture(2, 1, burst)), 0);
    EXPECT_EQ(frame(capture(3, 1, burst), 1), 0);
    EXPECT_EQ(request(capture(3, 1, burst)), 0);
    EXPECT_EQ(result().identity, 3);
    // The burst is still open to further pictures, so the late frame is accepted. It then belongs
    // to a picture that nobody requests, and destroying the instance has to end it.
    EXPECT_EQ(frame(capture(3, 1, burst), 2), 0) << "a late one";
    camVynDestroy();
    EXPECT_EQ(result().message, NO_PICTURE);
    EXPECT_EQ(command(START), 0);
    EXPECT_EQ(result().identity, 1);
    EXPECT_EQ(command(FINISH, id(1)), 0);
}

// A burst is started once, and a stored capture may come between two of its pictures.
TEST_F(StoredCaptures, LeaveTheLaterPicturesOfABurstAlone) {
    configure({kParallelJobs});
    const KV burst{{"burst_shot", "true"}};
    std::atomic<int> running = 0, most = 0;
    control().on(PROCESS, ALGO_TYPE_MFLL, {.run = [&](PictralData*) {
                     // Counts how many calls are inside the algorithm at once and keeps the
                     // highest number. The sleep of 100 ms makes an overlap likely to be seen.
                     most = std::max(most.load(), ++running);
                     std::this_thread::sleep_for(std::chrono::milliseconds(100));
                     --running;
                     return 0;
                 }});
    // Has no start, as in a burst that goes on. Its luma of 200 sets its pictures apart from the
    // stored one with 100.
    const auto takeOneOf = [&](int64_t identity) {
        const KV params = capture(identity, 2, burst);
        for (const int i : {1, 2}) EXPECT_EQ(frame(params, i, 200), 0);
        EXPECT_EQ(request(params), 0);
    };
    for (const bool holdsButton : {false, true}) {
        SCOPED_TRACE(holdsButton);
        store(7);
        EXPECT_EQ(camVynBeforeCapture(burst), 0);
        EXPECT_EQ(start(capture(1, 2, burst)), 0);
        takeOneOf(1);
        EXPECT_EQ(result().identity, 1);
        // The burst's first picture has used the algorithm as well. Its call is forgotten, so that
        // the wait below ends with that of job 7.
        control().forgetCalls();
        EXPECT_EQ(command(START, id(7)), 0);
        ASSERT_TRUE(control().waitForCall("process mfll"));
        notifyBurstShotStatus(holdsButton);
        takeOneOf(2);
        // The two pictures may come in either order, so the loop runs until both have been seen.
        for (std::set<int64_t> missing = {2, 7}; !missing.empty();) {
            const Result picture = result();
            EXPECT_EQ(picture.message, PICTURE);
            EXPECT_NEAR(picture.brightness, picture.identity == 7 ? 100 : 200, 2);
            EXPECT_EQ(picture["capture_error_code"], "");
            missing.erase(picture.identity);
            if (picture.identity == 2) notifyBurstShotStatus(false);
        }
        EXPECT_EQ(command(FINISH, id(7)), 0);
    }
    EXPECT_EQ(most, 1) << "an algorithm had two captures at once";
    control().on(PROCESS, ALGO_TYPE_MFLL, {});
}

// Between two of them the algorithms may be given up, or be about to be. A serial mode would leave them out then.
TEST_F(StoredCaptures, AlwaysFindTheirAlgorithms) {
    configure({"com.kelmar.algo.uninit.delay.time"});
    endGoverner();
    mode = "professional";
    open();
    // Gives the algorithms up, which takes effect after a delay. From then on the stored job is
    // the one that needs them.
    EXPECT_EQ(camVynDeinit(nullptr, {{"capture_mode", mode}, {"camera_id", "0"}, {"capture_algo_list", algos}}), 0);
    store(1);
    settle();
    // The values lie close around one second, just before and just after it, with an immediate
    // start and a much later one at the ends.
    for (const int pauseMs : {0, 980, 1000, 1020, 1500}) {
        std::this_thread::sleep_for(std::chrono::milliseconds(pauseMs));
        EXPECT_EQ(command(START), 0);
        const Result picture = result();
        EXPECT_EQ(picture.message, PICTURE);
        EXPECT_EQ(picture["capture_error_code"], "") << "after " << pauseMs << " ms";
        // A failed save keeps the job, so one stored capture serves all five pauses.
        EXPECT_EQ(command(FINISH, {{"identity", "1"}, {"defer_job_app_save_fail", "again"}}), 0);
    }
    // Makes sure that the algorithm was given up at least once. Otherwise the pauses would have
    // missed what they are for.
    EXPECT_GT(control().calls({"uninit mfll"}).size(), 0u);
}

// Captures may leave the mode to the initialisation. The client may have changed it since.
TEST_F(StoredCaptures, KeepTheModeOfTheirOwnInitialisation) {
    std::vector<VYNCapMode> modes;
    control().on(PROCESS, ALGO_TYPE_MFLL, {.run = [&](PictralData* data) {
                     modes.push_back(data->capMode);
                     return 0;
                 }});
    for (const char* name : {"common", "professional"}) {
        deinit();
        mode = name;
        init();
        KV params = later(mode == "common" ? 1 : 2, 1);
        // Without this entry the capture depends on the mode of the session in which it is stored.
        std::erase_if(params, [](const auto& pair) { return pair.key == "capture_mode"; });
        EXPECT_EQ(start(params), 0);
        EXPECT_EQ(frame(params, 1), 0);
        EXPECT_EQ(request(params), 0);
    }
    // The last session was professional, so job 1 has to keep a mode that is no longer the current
    // one, also after job 2 has run in between.
    for (const int64_t identity : {1, 2, 1, 2}) {
        EXPECT_EQ(command(START, id(identity)), 0);
        EXPECT_EQ(result().identity, identity);
        EXPECT_EQ(command(FINISH, {{"identity", std::to_string(identity)}, {"defer_job_app_save_fail", "again"}}), 0);
    }
    EXPECT_THAT(modes, ElementsAre(CAP_MODE_COMMON, CAP_MODE_PROFESSIONAL, CAP_MODE_COMMON, CAP_MODE_PROFESSIONAL));
}

// A capture may have the algorithms set up that its replay will need, which may still go on when it starts.
TEST_F(StoredCaptures, MayPrepareTheirAlgorithms) {
    configure({"com.kelmar.vyn.preinit.support", kParallelJobs});
    deinit();
    for (int64_t identity = 1; identity <= 6; ++identity) {
        // Even identities take 100 ms to set up, so START arrives during the preparation. Odd ones
        // are ready at once.
        control().on(INIT, ALGO_TYPE_MFLL, {.delayMs = identity % 2 == 0 ? 100 : 0});
        store(identity);
        EXPECT_EQ(command(START, id(identity)), 0);
        // The preparation sends a result of its own, with the identity -1, ahead of the picture.
        const std::vector<Result> ends = results(2);
        EXPECT_EQ(ends[0].identity, -1) << "of the preparation";
        EXPECT_EQ(ends[1].identity, identity);
        EXPECT_EQ(ends[1].message, PICTURE);
        EXPECT_EQ(command(FINISH, id(identity)), 0);
    }
}

// It has no identity yet when its turn comes, and the manager may still be ending the preparation when it is recorded.
TEST_F(StoredCaptures, MayBeProcessedAsSoonAsTheyArePrepared) {
    configure({"com.kelmar.vyn.preinit.support", kParallelJobs});
    control().seeRecord = [](const std::string& call, PictralData* data) {
        // Records without an identity are those of the preparation. Holding them for 50 ms widens
        // the moment in which the real job can overtake them.
        if (call == "client.beforeProcess" && data->identity < 1)
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
    };
    deinit();
    for (int64_t identity = 1; identity <= 10; ++identity) {
        const KV params = later(identity, 1);
        EXPECT_EQ(start(params), 0);
        // START is accepted before the capture has a frame. The processing has to follow by itself
        // once the request comes.
        EXPECT_EQ(command(START), 0);
        EXPECT_EQ(frame(params, 1), 0);
        EXPECT_EQ(request(params), 0);
        // The first of the two results belongs to the preparation. The picture is copied out
        // before the returned list goes away.
        const Result picture = results(2)[1];
        EXPECT_EQ(picture.message, PICTURE);
        EXPECT_EQ(picture.identity, identity);
        EXPECT_EQ(command(FINISH, id(identity)), 0);
    }
}

// The algorithms are still at work when the stop comes.
TEST_F(StoredCaptures, WaitAgainAfterAStop) {
    for (const bool isInMemory : {true, false})
        for (const char* name : {"common", "professional"}) {
            SCOPED_TRACE(std::string(name) + (isInMemory ? " in memory" : " on disk"));
            deinit();
            mode = name;
            init();
            // Spoils the frames before it reports that it was cancelled, so the run after the stop
            // shows whether the job kept clean copies.
            control().on(PROCESS, ALGO_TYPE_MFLL, {.delayMs = 100, .run = [](PictralData* data) {
                                                       spoilFrames(data);
                                                       return 3;  // it was cancelled
                                                   }});
            // Done before the job is stored, so the wait below can't end with a call from the
            // round before.
            control().forgetCalls();
            store(9);
            if (!isInMemory) settle();
            EXPECT_EQ(command(START, id(9)), 0);
            EXPECT_TRUE(control().waitForCall("process mfll"));
            // A job that is running can't be started again, which the answer 6 says.
            EXPECT_EQ(command(START, id(9)), 6);
            EXPECT_EQ(command(STOP, {{"stop_scene", "test"}}), 0);
            // The two messages may arrive together or one by one. The first asks the client to
            // check for work again, the second confirms the stop and repeats its scene.
            std::vector<Pairs> stops = told(STOP_RESULT);
            while (stops.size() < 2) stops.push_back(told(STOP_RESULT).at(0));
            EXPECT_EQ(stops[0]["defer_job_need_check_trigger"], "1");
            EXPECT_EQ(stops[1]["stop_success"], "1");
            EXPECT_EQ(stops[1]["stop_scene"], "test");
            const Result end = result();
            EXPECT_EQ(end.message, NO_PICTURE);
            EXPECT_EQ(end["capture_error_code"], "") << "a stop is no failure";

            control().on(PROCESS, ALGO_TYPE_MFLL, {});
            EXPECT_EQ(command(START, id(9)), 0);
            const Result picture = result();
            EXPECT_EQ(picture.message, PICTURE);
            // Near 100 again, so the rows of 250 are gone, whether the frames came from memory or
            // from disk.
            EXPECT_NEAR(picture.brightness, 100, 2);
            EXPECT_EQ(command(FINISH, id(9)), 0);
        }
}

// Not with the next one, when they were stopped after it.
TEST_F(StoredCaptures, TellAnErrorWithTheirOwnPicture) {
    control().on(PROCESS, ALGO_TYPE_MFLL, {.result = -5});
    for (const char* name : {"common", "professional"}) {
        SCOPED_TRACE(name);
        deinit();
        mode = name;
        init();
        // The first algorithm fails at once and this one takes 100 ms. The stop therefore comes
        // when the error exists but has not been told.
        control().on(PROCESS, ALGO_TYPE_LPNR, {.delayMs = 100});
        control().forgetCalls();
        store(9);
        EXPECT_EQ(command(START, id(9)), 0);
        EXPECT_TRUE(control().waitForCall("process lpnr"));
        EXPECT_EQ(command(STOP), 0);
        for (size_t stops = 0; stops < 2;) stops += told(STOP_RESULT).size();  // it waits again
        const Result end = result();
        EXPECT_EQ(end.message, NO_PICTURE);
        EXPECT_EQ(end["capture_error_code"], "");

        control().on(PROCESS, ALGO_TYPE_LPNR, {});
        EXPECT_EQ(command(START, id(9)), 0);
        const Result picture = result();
        EXPECT_EQ(picture.message, PICTURE);
        // Exactly one entry, from the second run. That of the stopped run must neither be told
        // with its end nor be added here.
        EXPECT_EQ(picture["capture_error_code"], std::to_string(ALGO_TYPE_MFLL) + ":-5");
        EXPECT_EQ(command(FINISH, id(9)), 0);
    }
}

// Wherever it is then, it can be started again and gets its picture.
TEST_F(StoredCaptures, CanBeStoppedAtAnyMoment) {
    std::atomic<int> pictures = 0;
    inCallback = [&](int64_t) {
        // The failed save keeps the job for the next seed. It is reported before the counter
        // grows, so whoever sees the new count can start the job again.
        EXPECT_EQ(command(FINISH, {{"identity", "7"}, {"defer_job_app_save_fail", "again"}}), 0);
        ++pictures;
    };
    // Tries about once a millisecond, 20000 times, so it gives up after 20 seconds or more. The
    // condition may have effects of its own, such as a START that succeeds.
    const auto becomes = [](auto isTrue) {
        for (int tries = 0; tries < 20000; ++tries) {
            if (isTrue()) return true;
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        return false;
    };
    store(7);
    for (const int seed : seeds(80)) {
        SCOPED_TRACE(seed);
        Chance chance(seed);
        // The job may still be on its way back from the last round, so START is repeated until it
        // is accepted.
        ASSERT_TRUE(becomes([&] { return command(START, id(7)) == 0; }));
        // Moves the stop to a random moment within about six milliseconds. The seed is in the
        // trace, so a failing moment can be tried again.
        std::this_thread::sleep_for(std::chrono::microseconds(chance.upTo(6000)));
        if (chance.upTo(2) == 0) command(PAUSE);
        command(STOP);
        if (chance.upTo(9) == 0) settle();
        int before = 0;
        ASSERT_TRUE(becomes([&] {
            // Noted again before each attempt. A picture that the stopped run still delivers
            // before START is accepted must not pass for the new one.
            before = pictures;
            return command(START, id(7)) == 0;
        }));
        ASSERT_TRUE(becomes([&] { return pictures > before; }));
    }
    EXPECT_EQ(command(DELETE, id(7)), 0);
}

// A stored one may be ahead of live ones on the way, and must not stand still there.
TEST_F(StoredCaptures, PauseAfterTheLiveOnes) {
    store(1);
    settle();
    control().on(PROCESS, ALGO_TYPE_MFLL, {.delayMs = 50});
    for (const int64_t live : {2, 3}) take(live, 4);
    EXPECT_EQ(command(START, id(1)), 0);
    EXPECT_EQ(command(PAUSE), 0);
    // Both live pictures have to arrive although a pause was asked for. Should that of job 1 come
    // between them, erase() simply finds nothing.
    for (std::set<int64_t> missing = {2, 3}; !missing.empty();)
        for (const Result& picture : results(1)) missing.erase(picture.identity);
    EXPECT_EQ(command(STOP), 0);
}

// Cameras go on delivering after a burst. The next start ends what nobody requested, which is none of the live ones.
TEST_F(StoredCaptures, PauseAfterTheLiveOnesBehindABurst) {
    store(1);
    const KV burst{{"burst_shot", "true"}};
    take(2, 1, burst);
    EXPECT_EQ(result().identity, 2);
    // Accepted without a start because the burst is open, and then left without a request. The
    // start of capture 4 has to end it.
    EXPECT_EQ(frame(capture(3, 1, burst), 9), 0);
    settle();
    control().on(PROCESS, ALGO_TYPE_MFLL, {.delayMs = 400});
    for (const int64_t live : {4, 5}) take(live, 4);
    EXPECT_EQ(command(START, id(1)), 0);
    EXPECT_EQ(command(PAUSE), 0);
    // A failure ends the loop as well, since a missing picture would otherwise keep it going for
    // ever.
    for (std::set<int64_t> missing = {4, 5}; !missing.empty() && !HasFailure();)
        for (const Result& picture : results(1)) missing.erase(picture.identity);
    EXPECT_EQ(command(STOP), 0);
}

TEST_F(StoredCaptures, PauseAfterTheLiveOnesBehindOneOfACompanion) {
    store(1);
    settle();
    control().on(PROCESS, ALGO_TYPE_MFLL, {.delayMs = 400});
    const KV own = capture(2, 1);
    const std::vector<image_info_t> images{image(1)};
    slogan_info_v watermark;
    // This live capture is started and requested through the governor and not by the client. The
    // pause has to let it through just the same.
    ASSERT_EQ(control().governor.load()->sendStartCapture(own, 0), 0);
    ASSERT_EQ(add(own, images.front()), 0);
    EXPECT_GE(control().governor.load()->sendProcessImages(own, images, {"vyn_algo_mfll"}, watermark, 0), 0);
    take(3, 4);
    EXPECT_EQ(command(START, id(1)), 0);
    EXPECT_EQ(command(PAUSE), 0);
    for (std::set<int64_t> missing = {2, 3}; !missing.empty() && !HasFailure();)
        for (const Result& picture : results(1)) missing.erase(picture.identity);
    EXPECT_EQ(command(STOP), 0);
}

// One stored photo, and a live one whose second stage may still be requested, also while another capture is open.
class StoredCapturesBesideASecondStage : public StoredCaptures {
protected:
    void SetUp() override {
        configure({"com.kelmar.vyn.support.reprocess"});
        // The setting, the mode and the algorithms take effect with the next init(), so the first
        // session ends here.
        deinit();
        mode = "professional";
        algos = "vyn_algo_supernight";
        init();
        store(1);
        take(2, 1);
        EXPECT_EQ(result().identity, 2);
        // Writes job 1 to disk before a test begins, so that its writing doesn't overlap with what
        // is tested.
        settle();
    }
};

TEST_F(StoredCapturesBesideASecondStage, PauseAfterTheLiveOnes) {
    control().on(PROCESS, ALGO_TYPE_SUPERNIGHT, {.delayMs = 400});
    // Capture 3 is opened before the second stage of 2 is requested, and gets its own frame after
    // that. Both are live work that a paused job has to let pass.
    EXPECT_EQ(start(capture(3, 1)), 0);
    EXPECT_EQ(frame(capture(2, 1), 2), 0);
    EXPECT_EQ(request(capture(2, 1)), 0);
    EXPECT_EQ(frame(capture(3, 1), 3), 0);
    EXPECT_EQ(request(capture(3, 1)), 0);
    EXPECT_EQ(command(START, id(1)), 0);
    EXPECT_EQ(command(PAUSE), 0);
    for (std::set<int64_t> missing = {2, 3}; !missing.empty() && !HasFailure();)
        for (const Result& picture : results(1)) missing.erase(picture.identity);
    EXPECT_EQ(command(STOP), 0);
}

// Later pictures of a burst and second stages have no start that would end the pause.
TEST_F(StoredCaptures, DoNotPauseAheadOfWhatHasNoStart) {
    configure({"com.kelmar.vyn.support.reprocess"});
    const KV burst{{"burst_shot", "true"}}, none;
    for (const bool isBurst : {true, false}) {
        SCOPED_TRACE(isBurst);
        deinit();
        mode = isBurst ? "common" : "professional";
        algos = isBurst ? "vyn_algo_mfll" : "vyn_algo_supernight";
        init();
        store(7);
        take(1, 1, isBurst ? burst : none);
        EXPECT_EQ(result().identity, 1);
        settle();
        EXPECT_EQ(command(START, id(7)), 0);
        EXPECT_EQ(command(PAUSE), 0);
        // Waits until job 7 has begun, so that it is ahead of the picture which comes next.
        told(PROC_START);
        const KV next = capture(isBurst ? 2 : 1, 1, isBurst ? burst : none);
        EXPECT_EQ(frame(next, 2), 0);
        EXPECT_EQ(request(next), 0);
        // No RESUME is given, so both pictures arrive only if the job doesn't stand still in front
        // of the live one.
        for (std::set<int64_t> missing = {isBurst ? 2 : 1, 7}; !missing.empty();)
            for (const Result& picture : results(1)) missing.erase(picture.identity);
        EXPECT_EQ(command(FINISH, id(7)), 0);
    }
}

TEST_F(StoredCaptures, PauseOnceTheLiveOnesAreThere) {
    store(1);
    settle();
    inCallback = [&](int64_t identity) {
        if (identity != 2) return;
        // From here on a call of the algorithm can only come from job 1, which the check for 200
        // ms of silence needs.
        control().forgetCalls();
        // Started and paused while the last live picture is being delivered. Nothing live is left
        // to let pass, so the job has to wait until RESUME.
        EXPECT_EQ(command(START, id(1)), 0);
        EXPECT_EQ(command(PAUSE), 0);
    };
    take(2, 3);
    EXPECT_EQ(result().identity, 2);
    EXPECT_FALSE(control().waitForCall("process mfll", std::chrono::milliseconds(200)));
    EXPECT_EQ(command(RESUME), 0);
    EXPECT_EQ(result().identity, 1);
}

// The algorithm of a stored photo stands still until the test lets it go on.
class HeldReplay {
public:
    // Pictures with other identities pass through at once. The promises can be fulfilled a single
    // time, so the job may be processed once for each object, and the object must live until then.
    explicit HeldReplay(int64_t identity) {
        control().on(PROCESS, ALGO_TYPE_MFLL, {.run = [this, identity](PictralData* data) {
                         if (data->identity != identity) return 0;
                         mHasBegun.set_value();
                         mMayGoOn.get_future().wait();
                         return 0;
                     }});
    }
    // Returns when the algorithm has the job in hand. The future can be fetched once, so a test
    // calls this once and then goOn().
    void wait() { mHasBegun.get_future().wait(); }
    void goOn() { mMayGoOn.set_value(); }

private:
    std::promise<void> mHasBegun, mMayGoOn;
};

// The further pictures of a burst come without a start.
TEST_F(StoredCaptures, PauseAfterTheWholeBurst) {
    store(1);
    settle();
    HeldReplay replay(1);
    const KV burst{{"burst_shot", "true"}};
    const auto shoot = [&](int64_t identity) {
        EXPECT_EQ(frame(capture(identity, 1, burst), identity), 0);
        EXPECT_EQ(request(capture(identity, 1, burst)), 0);
    };
    EXPECT_EQ(start(capture(2, 1, burst)), 0);
    shoot(2);
    EXPECT_EQ(result().identity, 2);
    EXPECT_EQ(command(START, id(1)), 0);
    replay.wait();
    // Requested without a start while the algorithm holds job 1, so this picture is behind it when
    // the pause comes.
    shoot(3);
    EXPECT_EQ(command(PAUSE), 0);
    replay.goOn();
    std::set<int64_t> seen;
    for (const Result& picture : results(2)) seen.insert(picture.identity);
    // Both arrive without RESUME: job 1 has to finish, or picture 3 would be stuck behind it.
    EXPECT_EQ(seen, (std::set<int64_t>{1, 3}));
}

// One that can't be read now, and one whose picture the client could not save.
TEST_F(StoredCaptures, ThatFailedLeaveTheTurnToTheOthers) {
    for (const int64_t identity : {1, 2, 3}) store(identity);
    settle();
    // START without an identity takes the newest job that has not had its turn. After 3, 2 and 1
    // have failed in their ways, the round begins again with 3.
    for (const int64_t identity : {3, 2, 1, 3, 2, 1}) {
        SCOPED_TRACE(identity);
        const bool isReadable = identity == 2;
        // Lets the next allocation fail, which makes jobs 3 and 1 unreadable for this attempt and
        // leaves their files alone.
        if (!isReadable) standin::failAllocations(0, 1);
        EXPECT_EQ(command(START), 0);
        if (isReadable) {
            EXPECT_EQ(result().identity, identity);
            EXPECT_EQ(command(FINISH, {{"identity", "2"}, {"defer_job_app_save_fail", "no space"}}), 0);
        } else {
            EXPECT_EQ(told(FAILED).at(0)["identity"], std::to_string(identity));
        }
    }
    // Nothing fails any more, and all three jobs must still be there, in the same order.
    for (const int64_t identity : {3, 2, 1}) {
        EXPECT_EQ(command(START), 0);
        EXPECT_EQ(result().identity, identity);
        EXPECT_EQ(command(FINISH, id(identity)), 0);
    }
}

// Cameras go on delivering after a capture, when a stored one may be in the manager. The late frames must get into
// neither its picture nor its way.
TEST_F(StoredCaptures, KeepLateLiveFramesOut) {
    store(50);
    settle();
    std::atomic<bool> done{false};
    std::thread camera([&] {
        const KV late = capture(1, 3);
        // Capture 1 was never started, so its calls must be refused throughout. The numbers from
        // 1000 on and the luma of 200 are far from those of the stored job.
        for (int64_t id = 1000; !done; ++id) {
            EXPECT_EQ(frame(late, id, 200), -1);
            EXPECT_EQ(request(late), -1);
        }
    });
    // Thirty runs of the same job give the camera thread many chances to hit a moment when the
    // manager is open.
    for (int i = 0; i < 30; ++i) {
        EXPECT_EQ(command(START, id(50)), 0);
        const Result picture = result();
        EXPECT_EQ(picture.message, PICTURE);
        EXPECT_NEAR(picture.brightness, 100, 2);
        EXPECT_EQ(command(FINISH, {{"identity", "50"}, {"defer_job_app_save_fail", "again"}}), 0);
    }
    done = true;
    camera.join();
}

// One thread takes live and stored captures, as a camera application does, another one has the stored ones processed.
TEST_F(StoredCaptures, LeaveTheManagerToCompanionsThatTakeOne) {
    ASSERT_NE(control().governor, nullptr);
    android::IVYNDeferJobGoverner& governer = *control().governor;
    std::atomic<int> pictures = 0;
    inCallback = [&](int64_t) { ++pictures; };
    for (const bool isCancelled : {false, true}) {
        store(1);
        const KV params = capture(2, 2);
        ASSERT_EQ(governer.sendStartCapture(params, 0), 0);
        // The command is accepted, but the job must not run while the companion's capture is open.
        // The count after 100 ms shows that it waits.
        EXPECT_EQ(command(START, id(1)), 0);  // waits
        const std::vector<image_info_t> images{image(1), image(2)};
        for (const image_info_t& each : images) ASSERT_EQ(add(params, each), 0);
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        EXPECT_EQ(pictures.exchange(0), 0);
        slogan_info_v watermark;
        if (isCancelled)
            EXPECT_EQ(governer.sendCancelProcess(params, images), 0);
        else
            EXPECT_GE(governer.sendProcessImages(params, images, {"vyn_algo_mfll"}, watermark, 0), 0);
        std::vector<int> ends;
        // Packs kind and identity into one number for a comparison in any order. A picture counts
        // as 0, so it gives 2 or 1, and the cancelled capture gives 10 * NO_PICTURE + 2.
        for (const Result& each : results(2)) ends.push_back(each.message * 10 + static_cast<int>(each.identity));
        EXPECT_THAT(ends, UnorderedElementsAre(isCancelled ? 10 * NO_PICTURE + 2 : 2, 1));
        EXPECT_EQ(command(FINISH, id(1)), 0);
        pictures = 0;
    }
    store(3);
    EXPECT_EQ(command(START), 0) << "in the background, where it waits for live ones";
    EXPECT_EQ(result().identity, 3);
}

// After a start that was refused, for example. The open capture is the client's.
TEST_F(StoredCaptures, LeaveTheManagerToTheClientWhenACompanionCancelsNothing) {
    std::atomic<int> pictures = 0;
    inCallback = [&](int64_t) { ++pictures; };
    store(1);
    const KV params = capture(2, 1);
    ASSERT_EQ(start(params), 0);
    // Names a capture that isn't open. The client's capture 2 must stay as it is, so job 1 goes on
    // waiting for it.
    control().governor.load()->sendCancelProcess(capture(3, 1), {});
    EXPECT_EQ(command(START, id(1)), 0);  // waits
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    EXPECT_EQ(pictures, 0);
    ASSERT_EQ(add(params, image(1)), 0);
    EXPECT_EQ(request(params), 0);
    for (const Result& each : results(2)) EXPECT_EQ(each.message, PICTURE);
    EXPECT_EQ(command(FINISH, id(1)), 0);
}

TEST_F(StoredCaptures, LeaveTheClientItsCaptureWhenACompanionNamesNone) {
    android::IVYNDeferJobGoverner& governor = *control().governor;
    const KV params = capture(2, 1), none;
    ASSERT_EQ(start(params), 0);
    ASSERT_EQ(add(params, image(1)), 0);
    slogan_info_v watermark;
    // Without an identity neither call may be taken to mean the open capture, which is the
    // client's.
    EXPECT_EQ(governor.sendCancelProcess(none, {}), -1);
    EXPECT_EQ(governor.sendProcessImages(none, {image_info_t{}}, {}, watermark, 0), -1);
    EXPECT_EQ(request(params), 0);
    EXPECT_EQ(result().message, PICTURE);
}

// A refused call would leave it open, and background jobs waiting for its end.
TEST_F(StoredCaptures, LeaveNoCaptureOfACompanionOpen) {
    android::IVYNDeferJobGoverner& governor = *control().governor;
    slogan_info_v watermark;
    for (const bool isCancelled : {false, true}) {
        // The second round starts the same identity again, which works because the refused call
        // has ended the capture of the first.
        ASSERT_EQ(governor.sendStartCapture(capture(2, 1), 0), 0);
        ASSERT_EQ(add(capture(2, 1), image(1)), 0);
        if (isCancelled)
            EXPECT_EQ(governor.sendCancelProcess(capture(3, 1), {}), -1);
        else
            EXPECT_EQ(governor.sendProcessImages(capture(2, 1), {}, {"vyn_algo_mfll"}, watermark, 0), -1);
        EXPECT_EQ(result().message, NO_PICTURE);
    }
}

// The client's calls may end it, too, when they name none.
TEST_F(StoredCaptures, WaitForACompanionWhoseCaptureTheClientRequested) {
    android::IVYNDeferJobGoverner& governor = *control().governor;
    std::atomic<bool> isReplayed{false};
    inCallback = [&](int64_t identity) { isReplayed = isReplayed || identity == 1; };
    store(1);
    for (const KV& more : {KV{}, KV{{"burst_shot", "true"}}}) {
        const KV own = capture(2, 1, more);
        ASSERT_EQ(governor.sendStartCapture(own, 0), 0);
        ASSERT_EQ(add(own, image(1)), 0);
        KV nameless = own;
        // Without an identity the client's request applies to the capture that is open, though the
        // companion started it.
        std::erase_if(nameless, [](const auto& param) { return param.key == "identity"; });
        EXPECT_EQ(request(nameless), 0);
        EXPECT_EQ(result().message, PICTURE);
        EXPECT_EQ(command(START), 0) << "in the background, where it waits for live ones";
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        EXPECT_FALSE(isReplayed) << "the companion has the manager";
        // The picture was delivered already, yet the companion still holds the manager. Its own
        // call is what lets job 1 run.
        governor.sendCancelProcess(own, {});
        EXPECT_EQ(result().identity, 1);
        EXPECT_EQ(command(FINISH, {{"identity", "1"}, {"defer_job_app_save_fail", "again"}}), 0);
        // Job 1 was kept by the failed save and runs again in the second round, so the flag has to
        // start anew.
        isReplayed = false;
    }
}

// Cameras go on delivering after the client's last capture.
TEST_F(StoredCaptures, KeepLateLiveFramesOutOfThoseOfCompanions) {
    android::IVYNDeferJobGoverner& governor = *control().governor;
    std::atomic<bool> done{false};
    std::thread camera([&] {
        const KV late = capture(1, 3);
        for (int64_t id = 1000; !done; ++id) {
            EXPECT_EQ(frame(late, id, 200), -1);
            EXPECT_EQ(request(late), -1);
        }
    });
    slogan_info_v watermark;
    for (int i = 0; i < 30; ++i) {
        const KV params = capture(50 + i, 1);
        const image_info_t only = image(1);
        EXPECT_EQ(governor.sendStartCapture(params, 0), 0);
        EXPECT_EQ(add(params, only), 0);
        // The same image is added first and then named in the request. The late frames of the
        // camera thread must get into neither step.
        EXPECT_EQ(governor.sendProcessImages(params, {only}, {"vyn_algo_mfll"}, watermark, 0), 0);
        const Result picture = result();
        EXPECT_EQ(picture.message, PICTURE);
        EXPECT_NEAR(picture.brightness, 100, 2);
    }
    done = true;
    camera.join();
}

TEST_F(StoredCapturesBesideASecondStage, LeaveNoCaptureOfACompanionOpenThatNamesIt) {
    android::IVYNDeferJobGoverner& governor = *control().governor;
    ASSERT_EQ(governor.sendStartCapture(capture(3, 1), 0), 0);
    ASSERT_EQ(add(capture(3, 1), image(3)), 0);
    EXPECT_EQ(frame(capture(2, 1), 2), 0);
    // The companion has capture 3 open but names 2, whose second stage is open as well. Both have
    // to end, or 3 would remain without an owner.
    EXPECT_EQ(governor.sendCancelProcess(capture(2, 1), {}), 0);
    std::set<int64_t> ended;
    for (const Result& end : results(2)) ended.insert(end.identity);
    EXPECT_EQ(ended, (std::set<int64_t>{2, 3}));
}

TEST_F(StoredCapturesBesideASecondStage, StayOutOfTheWayOfCompanions) {
    android::IVYNDeferJobGoverner& governor = *control().governor;
    const KV params = capture(3, 1);
    const image_info_t only = image(3);
    EXPECT_EQ(governor.sendStartCapture(params, 0), 0);
    EXPECT_EQ(frame(capture(2, 1), 2), 0);
    // The client requests its second stage while the companion's capture is open. Job 1 has to
    // wait for both, and the companion must still be able to add its frame after that.
    EXPECT_EQ(request(capture(2, 1)), 0);
    EXPECT_EQ(command(START, id(1)), 0);
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    EXPECT_EQ(add(params, only), 0);
    slogan_info_v watermark;
    EXPECT_EQ(governor.sendProcessImages(params, {only}, {"vyn_algo_supernight"}, watermark, 0), 0);
    std::set<int64_t> seen;
    for (const Result& picture : results(3)) seen.insert(picture.identity);
    EXPECT_EQ(seen, (std::set<int64_t>{1, 2, 3}));
}

// The later pictures of a burst have no start of their own.
TEST_F(StoredCaptures, LeaveABurstAloneBesideCompanions) {
    android::IVYNDeferJobGoverner& governor = *control().governor;
    const KV burst{{"burst_shot", "true"}};
    take(1, 1, burst);
    EXPECT_EQ(result().identity, 1);
    int64_t identity = 1;
    enum Step { FRAME, REQUEST, END };
    // Moves the companion's start to each gap in the client's calls: before the frame, between
    // frame and request, and after the request.
    for (const Step next : {FRAME, REQUEST, END}) {
        SCOPED_TRACE(next);
        const KV picture = capture(++identity, 1, burst), own = capture(identity + 10, 1);
        const auto startBefore = [&](Step step) {  // the companion's capture
            if (step == next) EXPECT_EQ(governor.sendStartCapture(own, 0), 0);
        };
        startBefore(FRAME);
        EXPECT_EQ(frame(picture, 1, 200), 0);
        startBefore(REQUEST);
        EXPECT_EQ(request(picture), 0);
        startBefore(END);
        const image_info_t only = image(1);
        EXPECT_EQ(add(own, only), 0);
        slogan_info_v watermark;
        EXPECT_EQ(governor.sendProcessImages(own, {only}, {"vyn_algo_mfll"}, watermark, 0), 0);
        std::set<int64_t> seen;
        for (const Result& each : results(2)) {
            EXPECT_EQ(each.message, PICTURE);
            // The burst picture has luma 200 and the companion's 100, so a frame that got into the
            // wrong capture shows in the brightness.
            EXPECT_NEAR(each.brightness, each.identity == identity ? 200 : 100, 2);
            seen.insert(each.identity);
        }
        EXPECT_EQ(seen, (std::set<int64_t>{identity, identity + 10}));
    }

    // Both captures are marked as pictures of a burst here, so the identity alone tells which one
    // a cancel means.
    const KV picture = capture(++identity, 1, burst), own = capture(identity + 10, 1, burst);
    EXPECT_EQ(governor.sendStartCapture(own, 0), 0);
    EXPECT_EQ(frame(picture, 1), 0);
    camVynCancelProcess(picture, {});
    EXPECT_EQ(result().identity, identity);
    EXPECT_EQ(governor.sendCancelProcess(own, {}), 0);
    EXPECT_EQ(result().identity, identity + 10);
}

// It may request on one thread and cancel on another. Only one of the calls ends its capture, and nobody else's.
TEST_F(StoredCaptures, LeaveTheClientItsPhotosBesideACompanionInAHurry) {
    android::IVYNDeferJobGoverner& governor = *control().governor;
    std::atomic<bool> done{false};
    std::thread companion([&] {
        for (int64_t identity = 1000; !done; ++identity) {
            const KV own = capture(identity, 1);
            const image_info_t only = image(1);
            EXPECT_EQ(governor.sendStartCapture(own, 0), 0);
            EXPECT_EQ(add(own, only), 0);
            // Either call may be the first to end the capture, so neither result is checked. What
            // counts is that the client's pictures below are complete.
            std::thread other([&] { governor.sendCancelProcess(own, {}); });
            slogan_info_v watermark;
            governor.sendProcessImages(own, {only}, {"vyn_algo_mfll"}, watermark, 0);
            other.join();
        }
    });
    const KV burst{{"burst_shot", "true"}};
    std::set<int64_t> missing;
    for (int64_t identity = 1; identity <= 80; ++identity) {
        const KV params = capture(identity, 1, burst);
        // Starts a burst with 1, 9, 17 and so on. The seven pictures after each start come without
        // one.
        if (identity % 8 == 1) EXPECT_EQ(start(params), 0);
        EXPECT_EQ(frame(params, 1), 0);
        EXPECT_EQ(request(params), 0);
        missing.insert(identity);
    }
    done = true;
    companion.join();
    while (!missing.empty() && !HasFailure())
        for (const Result& each : results(1))
            if (each.message == PICTURE) missing.erase(each.identity);
}

// They count as live ones, behind which a stored one may pause.
TEST_F(StoredCaptures, PauseAfterThoseOfCompanions) {
    store(1);
    settle();
    HeldReplay replay(1);
    EXPECT_EQ(command(START, id(1)), 0);
    replay.wait();
    const KV params = capture(2, 1);
    const image_info_t only = image(1);
    slogan_info_v watermark;
    ASSERT_EQ(control().governor.load()->sendStartCapture(params, 0), 0);
    ASSERT_EQ(add(params, only), 0);
    EXPECT_EQ(control().governor.load()->sendProcessImages(params, {only}, {"vyn_algo_mfll"}, watermark, 0), 0);
    // The companion's capture is behind the held job at this moment. The pause must not stop job 1
    // in front of it, so both pictures come without RESUME.
    EXPECT_EQ(command(PAUSE), 0);
    replay.goOn();
    std::set<int64_t> seen;
    for (const Result& picture : results(2)) seen.insert(picture.identity);
    EXPECT_EQ(seen, (std::set<int64_t>{1, 2}));
}

TEST_F(StoredCaptures, AreProcessedWhileOthersAreTaken) {
    constexpr int kCaptures = 40;
    std::mutex mutex;
    std::set<int64_t> waiting;
    std::atomic<int> finished{0};
    // Runs on a thread of the library. Erasing has to find the identity, which shows that a stored
    // picture is delivered once and not before it was taken. Confirming it here keeps it from
    // being started again.
    inCallback = [&](int64_t identity) {
        const std::lock_guard lock(mutex);
        if (identity % 2 == 1) return;
        EXPECT_EQ(waiting.erase(identity), 1u) << identity;
        EXPECT_EQ(command(FINISH, id(identity)), 0);
        ++finished;
    };
    std::thread gallery([&] {
        // Asks for work every three milliseconds and ignores the answer, as there may be nothing
        // to start. It ends when all 20 stored pictures are confirmed.
        while (finished < kCaptures / 2) {
            command(START);
            std::this_thread::sleep_for(std::chrono::milliseconds(3));
        }
    });
    for (int64_t identity = 1; identity <= kCaptures; ++identity) {
        const bool isStored = identity % 2 == 0;
        {
            const std::lock_guard lock(mutex);
            // Entered before the capture is taken, since its picture may arrive before take()
            // returns. The lock is released first, because the callback needs it.
            if (isStored) waiting.insert(identity);
        }
        take(identity, 2, isStored ? KV{{"capture_job_type", "1"}} : KV{});
        // Lets the writing finish after 8, 16 and so on, so some jobs are read from disk and
        // others may still be in memory.
        if (identity % 8 == 0) settle();
    }
    gallery.join();
    std::set<int64_t> pictures;
    for (const Result& picture : results(kCaptures)) {
        EXPECT_EQ(picture.message, PICTURE);
        EXPECT_NEAR(picture.brightness, 100, 2);
        pictures.insert(picture.identity);
    }
    EXPECT_EQ(pictures.size(), size_t{kCaptures});
    EXPECT_EQ(number(), 0);
}

// An application deletes a photo that is called damaged.
TEST_F(StoredCaptures, AreNotCalledDamagedWhenTheyCannotBeRead) {
    std::atomic<int> pictures = 0;
    inCallback = [&](int64_t) {
        EXPECT_EQ(command(FINISH, {{"identity", "5"}, {"defer_job_app_save_fail", "again"}}), 0);
        ++pictures;
    };
    store(5);
    settle();
    for (int n = 0; n < 40; ++n) {
        SCOPED_TRACE(n);
        reopen();
        const int before = pictures;
        // Fails one read, the first in round 0 and a later one in each round after, so that the
        // failure wanders through the reading of the job.
        standin::failReads(n, 1);
        const bool isStarted = command(START, id(5)) == 0;
        std::vector<Pairs> failures;
        // Waits for a failure message or a picture, whichever comes. If START was refused, one
        // look is enough, as neither will follow.
        do {
            failures = told(FAILED, false);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        } while (isStarted && failures.empty() && pictures == before);
        standin::failReads(0, 0);
        // The files are whole, so the reason has to be one that lets the client try again.
        for (Pairs& failure : failures) EXPECT_EQ(failure["failed_reason"], "REASON_TIMEOUT");
    }
    reopen();
    const int before = pictures;
    EXPECT_EQ(command(START, id(5)), 0);
    while (pictures == before) std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

// A useless job is reported, and neither it nor its replay keeps anybody waiting.
TEST_F(StoredCaptures, AreReportedWhenTheirFilesAreDamaged) {
    // Changes one file whose name begins as asked. If there is none, the test fails, as it would
    // otherwise go on with a sound job.
    const auto damage = [&](const std::string& beginning, auto change) {
        const std::string folder = phone.path("/data/vendor/camera_process/0/job_0_0_5");
        for (const auto& entry : std::filesystem::directory_iterator(folder))
            if (entry.path().filename().string().starts_with(beginning)) {
                change(entry.path());
                return;
            }
        ADD_FAILURE() << beginning;
    };
    const auto shorten = [](const std::filesystem::path& file) {
        std::filesystem::resize_file(file, std::filesystem::file_size(file) / 2);
    };
    const auto scratch = [](const std::filesystem::path& file) {  // the length of a list in its middle
        std::fstream stream(file, std::ios::in | std::ios::out | std::ios::binary);
        stream.seekp(522);
        // The four bytes are 2147483647 in little-endian order, a length that no file here could
        // satisfy. The reader has to refuse it and not try to make room for it.
        stream.write("\xff\xff\xff\x7f", 4);
    };
    const auto hideParams = [](const std::filesystem::path& file) {  // its first part becomes the list of vendor tags
        std::fstream stream(file, std::ios::in | std::ios::out | std::ios::binary);
        stream.seekp(10);
        stream.put(8);
    };
    for (const bool isReopened : {false, true})
        for (const char* beginning : {"type0", "type1", "type2", "type3"})
            for (int kind = 0; kind < 4; ++kind) {
                SCOPED_TRACE(std::string(beginning) + " " + std::to_string(kind) + (isReopened ? " reopened" : ""));
                store(5);
                settle();
                if (kind == 0) damage(beginning, shorten);
                if (kind == 1) damage(beginning, scratch);
                if (kind == 2) damage(beginning, [](const auto& file) { std::filesystem::remove(file); });
                if (kind == 3) damage(beginning, hideParams);
                if (isReopened) reopen();
                // The answer is left open, since the damage may show at once or during the
                // reading. The message that follows is what the client goes by.
                command(START, id(5));
                EXPECT_EQ(told(FAILED).at(0)["identity"], "5");
                // A live capture has to work straight after the failure, which shows that the
                // broken job holds nothing up.
                take(6, 2);
                EXPECT_EQ(result().identity, 6);
                EXPECT_EQ(command(DELETE, id(5)), 0);
                settle();
                EXPECT_THAT(folders(), IsEmpty());
            }
}

// Jobs of another system's algorithms are told to the client, who decides. The next process has them again.
TEST_F(StoredCaptures, OutliveASystemUpdate) {
    store(1);
    settle();
    endGoverner();
    // Changed while the library is down, so the next start finds jobs that were stored under
    // another build.
    standin::property("ro.build.date.utc", "1700000000");
    open();
    EXPECT_EQ(command(START), 1);
    EXPECT_EQ(told(FAILED).at(0)["failed_reason"], "REASON_DISK_FILE_INVALID_AFTER_OTA");
    KV answer;
    command(ERROR_JOBS, {}, &answer);
    // The job is no longer offered for processing but is still counted among those with an error,
    // so the client can decide on it.
    EXPECT_EQ(answer.at(0).value, "1");
    // The property stays as it is, so this start finds the same build as the one before and takes
    // the job back.
    reopen();
    EXPECT_EQ(command(START), 0);
    EXPECT_EQ(result().identity, 1);
    EXPECT_EQ(command(FINISH, id(1)), 0);
}

// The store names its build before it has photos, else they would count as those of another one.
TEST_F(StoredCaptures, OutliveAStartThatCouldNotNameItsBuild) {
    const auto marker = [](const char* build) { standin::property("ro.build.date.utc", build); };
    const std::filesystem::path folder = phone.path("/data/vendor/camera_process");
    // What goes wrong at the start: a build name that can't be stored until just before the photo,
    // the same until just after it, or a file where the folder should be.
    enum { LATE_MARKER, LATER_MARKER, LATE_FOLDER };
    for (const int kind : {LATE_MARKER, LATER_MARKER, LATE_FOLDER}) {
        SCOPED_TRACE(kind);
        endGoverner();
        std::filesystem::remove_all(folder);
        if (kind == LATE_FOLDER)
            std::ofstream(folder) << "in its place";
        else
            marker("no/such/folder");
        // The store starts empty and with the obstacle in place. It has to try again later to name
        // its build.
        open();
        EXPECT_EQ(command(START), 1);
        if (kind == LATE_FOLDER) std::filesystem::remove(folder);
        if (kind == LATE_MARKER) marker("1700000000");
        store(1);
        if (kind == LATER_MARKER) marker("1700000000");
        settle();
        reopen();
        // If the build had still not been named when the photo was written, the photo would be
        // taken for that of another system and START would answer 1.
        EXPECT_EQ(command(START), 0);
        EXPECT_EQ(result().identity, 1);
        EXPECT_EQ(command(FINISH, id(1)), 0);
    }
}

}  // namespace
