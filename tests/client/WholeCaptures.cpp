// Whole captures through the exported functions, and every way in which one can end.

#include "base/VYNTimer.h"
#include "base/VYNUtils.h"
#include "client/CaptureClient.h"
#include "client/ClientState.h"
#include "fixtures/Chance.h"
#include "fixtures/TestAlgos.h"
#include "manager/VYNCaptureManager.h"

#include <pictral/VynBuffer.h>

#include <android/hardware_buffer.h>
#include <dirent.h>
#include <system/camera_metadata.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <map>
#include <thread>
#include <utility>

using namespace testalgos;

namespace {

// Captures are driven from start over frames to the request, or broken off on the way, and the
// result that comes back is checked. Fake algorithms stand at the steps in between, and a test
// makes them slow, failing or observant through control(). Frames get a brightness of their own,
// so that a picture shows which capture it was made from. The mode and the list of algorithms are
// shared by the helpers and have to be set before the initialisation that names them. Handlers
// outlast a test's local variables, so tests take them back at their end by setting empty ones.
class WholeCaptures : public CaptureClient {
protected:
    void SetUp() override {
        create();
        init();
    }
    void useMode(const char* name) {
        // The order counts: the old mode is taken back while mode still names it, and the new one
        // is initialised after the change.
        deinit();
        mode = name;
        init();
    }
};

TEST_F(WholeCaptures, EndWithAPictureOfTheirOwn) {
    for (const char* name : {"common", "professional"}) {
        SCOPED_TRACE(name);
        useMode(name);
        int64_t identity = 0;
        // 24 is the most frames that a capture takes; a 25th is refused.
        for (const int frames : {1, 8, 24}) {
            SCOPED_TRACE(frames);
            take(++identity, frames);
            const Result picture = result();
            EXPECT_EQ(picture.message, PICTURE);
            EXPECT_EQ(picture.identity, identity);
            EXPECT_NEAR(picture.brightness, 100, 2);
            EXPECT_EQ(picture["capture_error_code"], "");
        }
    }
}

// Some algorithms get all frames together when the capture ends.
TEST_F(WholeCaptures, MayHandTheirFramesOverAtTheEnd) {
    for (const char* together : {"vyn_algo_mfnr", "vyn_algo_turbo_hdr", "vyn_algo_hybridraw"}) {
        SCOPED_TRACE(together);
        // Set before useMode, because the initialisation has to name the new algorithm.
        algos = together;
        useMode("common");
        take(1, 4);
        Result picture = result();
        EXPECT_EQ(picture.message, PICTURE);
        EXPECT_NEAR(picture.brightness, 100, 2);
        EXPECT_EQ(picture["capture_error_code"], "");

        const KV params = capture(2, 4);
        ASSERT_EQ(start(params), 0);
        ASSERT_EQ(frame(params, 1), 0);
        // Without an identity the cancellation applies to the capture that is under way. Its one
        // frame has not been handed over yet, and the capture must still end with a result.
        EXPECT_EQ(camVynCancelProcess({}, {}), 0);
        EXPECT_EQ(result().message, NO_PICTURE);
    }
}

// Each further picture of a burst begins with its first frame.
TEST_F(WholeCaptures, MayBeABurstThatIsStartedOnce) {
    const KV burst = {{"burst_shot", "true"}, {"capture_mfnr_num", "2"}};
    int frames = 0;  // that the algorithms know of
    for (const AlgoType type : {ALGO_TYPE_MFLL, ALGO_TYPE_MFNR, ALGO_TYPE_TURBO_HDR})
        control().on(PROCESS, type, {.run = [&frames](PictralData* record) {
                         frames += record->mfnrFrameNum;
                         return 0;
                     }});
    for (const char* name : {"common", "professional"})
        for (const char* list : {"vyn_algo_mfll", "vyn_algo_mfnr", "vyn_algo_turbo_hdr"}) {
            SCOPED_TRACE(std::string(name) + " " + list);
            algos = list;
            useMode(name);
            // The only start of the burst carries identity 1. Pictures 2 and 3 are opened by their
            // first frame.
            ASSERT_EQ(start(capture(1, 2, burst)), 0);
            for (const int64_t identity : {1, 2, 3}) {
                const KV params = capture(identity, 2, burst);
                for (const int i : {1, 2}) ASSERT_EQ(frame(params, i, 50 * identity), 0);
                ASSERT_EQ(request(params), 0);
            }
            for (const Result& picture : results(3)) {
                EXPECT_EQ(picture.message, PICTURE);
                EXPECT_NEAR(picture.brightness, 50 * picture.identity, 2);
                EXPECT_EQ(picture["capture_error_code"], "");
            }
            // 3 pictures of 2 frames make 6. The exchange also sets the count back to 0 for the
            // next list.
            EXPECT_EQ(std::exchange(frames, 0), 3 * 2);
        }
    // The handlers refer to the local count and must not outlive it.
    for (const AlgoType type : {ALGO_TYPE_MFLL, ALGO_TYPE_MFNR, ALGO_TYPE_TURBO_HDR}) control().on(PROCESS, type, {});
}

// The later pictures of a burst have no start.
TEST_F(WholeCaptures, OfABurstKeepTheirAlgorithmsThroughAStop) {
    const KV burst = {{"burst_shot", "true"}}, second = capture(2, 1, burst);
    take(1, 1, burst);
    EXPECT_EQ(result().message, PICTURE);
    // -1 means that the algorithm has not run yet; afterwards it holds the number of releases that
    // were seen.
    std::atomic<int> released = -1;
    control().forgetCalls();
    control().on(PROCESS, ALGO_TYPE_MFLL, {.run = [&released](PictralData*) {
                     // The stop comes from inside the running algorithm. The 100 ms leave time for
                     // a wrong release to show up in the recorded calls before they are counted.
                     camVynStop(nullptr, 0, {});
                     std::this_thread::sleep_for(std::chrono::milliseconds(100));
                     released = static_cast<int>(control().calls({"uninit"}).size());
                     return 0;
                 }});
    // The frame alone sets the algorithm to work, before any request. The loop below relies on
    // that, as the request is made only after it.
    ASSERT_EQ(frame(second, 1), 0);
    while (released < 0) std::this_thread::yield();
    EXPECT_EQ(released, 0) << "while one of them was at work";
    ASSERT_EQ(request(second), 0);
    EXPECT_EQ(result().message, PICTURE);
    control().on(PROCESS, ALGO_TYPE_MFLL, {});
}

TEST_F(WholeCaptures, OverlapAndAreToldApartByTheirIdentity) {
    for (const char* name : {"common", "professional"}) {
        SCOPED_TRACE(name);
        useMode(name);
        // The delay keeps the first capture at work while the next ones are started, so that the
        // three overlap.
        control().on(PROCESS, ALGO_TYPE_MFLL, {.delayMs = 50});
        for (const int64_t identity : {1, 2, 3}) {
            const KV params = capture(identity, 2);
            ASSERT_EQ(start(params), 0);
            for (const int i : {1, 2}) ASSERT_EQ(frame(params, i, 50 * identity), 0);
            ASSERT_EQ(request(params), 0);
        }
        int64_t seen = 0;
        for (const Result& picture : results(3)) {
            EXPECT_NEAR(picture.brightness, 50 * picture.identity, 2);
            // The identities are strung together as digits. The order 2, 3, 1 gives 231, and 231 %
            // 9 is 6, because a number and its digit sum 2 + 3 + 1 leave the same remainder.
            seen = seen * 10 + picture.identity;
        }
        EXPECT_EQ(seen % 9, 6);  // 1, 2 and 3 in some order
        control().on(PROCESS, ALGO_TYPE_MFLL, {});
    }
}

// How the frames reach the algorithms is the library's own parameter, and says who releases them.
TEST_F(WholeCaptures, OwnTheirFramesWhateverTheRequestSays) {
    const KV params = capture(1, 1, {{"need_call_add_frame", "0"}, {"quick_jpeg_version", "2"}});
    EXPECT_EQ(start(params), 0);
    // One frame arrives in two parts with different roles, and both have to be accepted for the
    // same capture.
    for (const int role : {IMAGE_ROLE_MAIN, IMAGE_ROLE_MAIN_TDATA}) {
        image_info_t part = image(1);
        part.role = role;
        EXPECT_EQ(add(params, part), 0);
    }
    EXPECT_EQ(request(params), 0);
    EXPECT_EQ(result().message, PICTURE);
}

TEST_F(WholeCaptures, EndWithAnErrorWhenSomethingIsMissing) {
    // A frame of the burst.
    const KV params = capture(1, 3);
    // Three frames are announced and two are handed over. The picture is made from those two, and
    // the missing one shows in the error code.
    ASSERT_EQ(start(params), 0);
    for (const int i : {1, 2}) ASSERT_EQ(frame(params, i), 0);
    ASSERT_EQ(request(params), 0);
    Result picture = result();
    EXPECT_EQ(picture.message, PICTURE);
    EXPECT_NEAR(picture.brightness, 100, 2);
    EXPECT_NE(picture["capture_error_code"].find("82"), std::string::npos);

    // Every frame.
    for (const char* name : {"common", "professional"}) {
        SCOPED_TRACE(name);
        useMode(name);
        const KV empty = capture(2, 3);
        ASSERT_EQ(start(empty), 0);
        // With no frame at all there is nothing to make a picture from, so the capture ends
        // without one but still reports its identity and an error.
        ASSERT_EQ(request(empty), 0);
        picture = result();
        EXPECT_EQ(picture.message, NO_PICTURE);
        EXPECT_EQ(picture.identity, 2);
        EXPECT_NE(picture["capture_error_code"], "");
    }

    // A complete capture afterwards shows that the errors do not stick to the library.
    take(3, 2);
    EXPECT_EQ(result()["capture_error_code"], "");
}

TEST_F(WholeCaptures, CarryTheErrorOfAnAlgorithmThatFails) {
    control().on(PROCESS, ALGO_TYPE_MFLL, {.result = -5});
    for (const char* name : {"common", "professional"}) {
        SCOPED_TRACE(name);
        useMode(name);
        // The recorded calls of the previous mode would otherwise be counted below.
        control().forgetCalls();
        take(1, 2);
        const Result picture = result();
        EXPECT_EQ(picture.message, PICTURE);
        EXPECT_NEAR(picture.brightness, 100, 2);
        EXPECT_EQ(picture["capture_error_code"], std::to_string(ALGO_TYPE_MFLL) + ":-5");
        // The failed merge does not end the chain: the next algorithm still runs, exactly once.
        EXPECT_EQ(control().calls({"process lpnr"}).size(), 1u);
    }
    control().on(PROCESS, ALGO_TYPE_MFLL, {});
}

// It released the old picture and got no memory for the new one.
TEST_F(WholeCaptures, ComeThoughAnAlgorithmLosesThePicture) {
    for (const AlgoType type : {ALGO_TYPE_MFLL, ALGO_TYPE_MFNR, ALGO_TYPE_LPNR})
        control().on(PROCESS, type, {.run = [](PictralData* record) {
                         // The buffer is taken out of the slot, which is left null, and the
                         // temporary reference releases it at the end of the statement. The
                         // algorithm thus loses its input and reports a failure as well.
                         BufferRef(std::exchange(record->vynInputBuff[0].imageBuffer, nullptr));
                         return -12;
                     }});
    for (const char* name : {"common", "professional"})
        for (const char* losing : {"vyn_algo_mfll", "vyn_algo_mfnr", "vyn_algo_lpnr"})
            for (const int frames : {1, 3}) {
                SCOPED_TRACE(testing::Message() << name << " " << losing << " " << frames);
                algos = losing;
                useMode(name);
                take(1, frames);
                const Result picture = result();
                EXPECT_EQ(picture.message, PICTURE);
                EXPECT_FALSE(picture.jpeg.empty());
                // The brightness of the frames, so the picture was made from image data that
                // survived the loss.
                EXPECT_NEAR(picture.brightness, 100, 2);
                EXPECT_NE(picture["capture_error_code"].find("82:3"), std::string::npos);
            }
    for (const AlgoType type : {ALGO_TYPE_MFLL, ALGO_TYPE_MFNR, ALGO_TYPE_LPNR}) control().on(PROCESS, type, {});
}

// No encoder takes the raw frame that is left then.
TEST_F(WholeCaptures, OfRawFramesAreDevelopedWhenTheirMergeFails) {
    // Stands in for the development of a raw frame: the slot gets a buffer of brightness 70 and
    // the raw one is released. A picture of brightness 70 therefore proves that this step ran. The
    // metadata of the helper image is not needed and is freed here.
    control().on(PROCESS, ALGO_TYPE_PRE_RAW2YUV, {.run = [](PictralData* record) {
                     const image_info_t developed = image(1, 70);
                     free(developed.logicMetadata);
                     BufferRef(std::exchange(record->vynInputBuff[0].imageBuffer, developed.imageBuffer));
                     return 0;
                 }});
    control().on(PROCESS, ALGO_TYPE_MFNR, {.result = -5});
    // Two ways for a merge to fail: the first algorithm returns -5, the second gets one frame
    // fewer than the capture announces.
    const struct {
        const char *merge, *error;
        int missing;
    } cases[] = {{"vyn_algo_mfnr", ":-5", 0}, {"vyn_algo_mfll", "82:2", 1}};
    for (const char* name : {"common", "professional"})
        for (const auto& [merge, error, missing] : cases) {
            SCOPED_TRACE(std::string(name) + " " + merge);
            algos = merge;
            useMode(name);
            // With missing at 1, three frames are announced while the loop below hands over two.
            const KV params = capture(1, 2 + missing);
            ASSERT_EQ(start(params), 0);
            for (const int i : {1, 2}) {
                image_info_t raw = image(i);
                // The helper's image is kept for its other fields, but its buffer is exchanged for
                // one in a raw format of the same size. The old one has to be released first,
                // since the allocation overwrites the pointer.
                AHardwareBuffer_release(raw.imageBuffer);
                const AHardwareBuffer_Desc desc{kWidth, kHeight, 1, 32, 0x33, 0, 0, 0};
                ASSERT_EQ(AHardwareBuffer_allocate(&desc, &raw.imageBuffer), 0);
                ASSERT_EQ(add(params, raw), 0);
            }
            ASSERT_EQ(request(params), 0);
            const Result picture = result();
            EXPECT_FALSE(picture.jpeg.empty());
            EXPECT_NEAR(picture.brightness, 70, 2);
            if (mode == "common" || missing == 0)
                EXPECT_NE(picture["capture_error_code"].find(error), std::string::npos);
        }
    for (const AlgoType type : {ALGO_TYPE_PRE_RAW2YUV, ALGO_TYPE_MFNR}) control().on(PROCESS, type, {});
}

// Serial modes run what the initialisation has named, until it is taken back.
TEST_F(WholeCaptures, CarryAnErrorForEachAlgorithmThatWasNotInitialised) {
    useMode("professional");
    const std::string listed = algos;
    // The list grows after the initialisation, so the request names an algorithm that was never
    // set up. It costs an error of -1 for that type, not the picture.
    algos += ",vyn_algo_ai_deblur";
    take(1, 2);
    Result picture = result();
    EXPECT_EQ(picture.message, PICTURE);
    EXPECT_EQ(picture["capture_error_code"], std::to_string(ALGO_TYPE_AI_DEBLUR) + ":-1");

    algos = listed;
    const KV params = capture(2, 1);
    ASSERT_EQ(start(params), 0);
    // The algorithms are taken back while capture 2 has begun but has no frames. The loop below
    // waits until the manager is idle, so that the frame arrives after the release and not during
    // it.
    camVynDeinit(nullptr, params);
    while (!static_cast<VYNCaptureManager*>(g_manager)->isIdle()) std::this_thread::yield();
    ASSERT_EQ(frame(params, 1), 0);
    ASSERT_EQ(request(params), 0);
    picture = result();
    EXPECT_EQ(picture.message, PICTURE);
    EXPECT_NEAR(picture.brightness, 100, 2);
    EXPECT_NE(picture["capture_error_code"], "");
}

TEST_F(WholeCaptures, ComeUnencodedWhenTheEncoderFails) {
    // The failure is set from inside this algorithm, so that it hits the next allocation after it
    // and not an earlier one of the capture.
    control().on(PROCESS, ALGO_TYPE_LPNR, {.run = [](PictralData*) { return standin::failAllocations(0, 1), 0; }});
    take(1, 2);
    const Result picture = result();
    EXPECT_EQ(picture.message, PICTURE);
    EXPECT_TRUE(picture.jpeg.empty());
    // The picture arrives as plain image data then, which still has the brightness of the frames.
    EXPECT_NEAR(picture.brightness, 100, 2);
    control().on(PROCESS, ALGO_TYPE_LPNR, {});
}

TEST_F(WholeCaptures, CanBeCancelledUntilTheirRequest) {
    for (const char* name : {"common", "professional"}) {
        SCOPED_TRACE(name);
        useMode(name);
        int64_t identity = 0;
        // The capture announces 2 frames: it is cancelled with none, with some and with all of
        // them, as long as it has no request.
        for (const int frames : {0, 1, 2}) {
            SCOPED_TRACE(frames);
            const KV params = capture(++identity, 2);
            ASSERT_EQ(start(params), 0);
            for (int i = 1; i <= frames; ++i) ASSERT_EQ(frame(params, i), 0);
            // Refused, and it must leave the capture under way alone, which the next call then
            // ends.
            EXPECT_EQ(camVynCancelProcess(capture(identity + 100, 2), {}), -1);  // another capture's
            EXPECT_EQ(camVynCancelProcess({{"process_type", "6"}}, {}), 0);
            const Result end = result();
            EXPECT_EQ(end.message, NO_PICTURE);
            EXPECT_EQ(end.identity, identity);
            EXPECT_EQ(end["capture_error_code"], "");
            // A capture that has ended takes no more frames.
            EXPECT_EQ(frame(params, 3), -1);
        }
        take(++identity, 2);
        EXPECT_EQ(camVynCancelProcess({}, {}), 0);  // too late: the picture comes
        EXPECT_EQ(result().message, PICTURE);
    }
}

TEST_F(WholeCaptures, EndWhenTheNextOneStartsOrTheLibraryGoes) {
    const KV first = capture(1, 2), second = capture(2, 2);
    ASSERT_EQ(start(first), 0);
    ASSERT_EQ(frame(first, 1), 0);
    // Capture 1 has no request yet, so the start of another one ends it without a picture.
    ASSERT_EQ(start(second), 0);
    Result end = result();
    EXPECT_EQ(end.message, NO_PICTURE);
    EXPECT_EQ(end.identity, 1);

    ASSERT_EQ(frame(second, 1), 0);
    EXPECT_EQ(camVynStop(nullptr, 0, {}), 0);  // a started capture goes on
    // Capture 2 was started before, so it still accepts its frame after the stop and the
    // deinitialisation. It is the destruction that ends it, for want of a request.
    deinit();
    ASSERT_EQ(frame(second, 2), 0);
    camVynDestroy();
    end = result();
    EXPECT_EQ(end.message, NO_PICTURE);
    EXPECT_EQ(end.identity, 2);
}

TEST_F(WholeCaptures, ArriveEvenWhileTheLibraryIsDestroyed) {
    control().on(PROCESS, ALGO_TYPE_MFLL, {.delayMs = 30});
    for (const int64_t identity : {1, 2, 3}) take(identity, 2);
    // With 30 ms for each merge, work is still waiting when the library is destroyed. The requests
    // were made, so their pictures have to be delivered all the same.
    camVynDestroy();
    for (const Result& end : results(3)) EXPECT_EQ(end.message, PICTURE);
    control().on(PROCESS, ALGO_TYPE_MFLL, {});
}

TEST_F(WholeCaptures, AreRefusedWithoutWhatTheyNeed) {
    KV params = capture(1, 2), answer;
    EXPECT_EQ(frame(params, 1), -1);  // no start
    EXPECT_EQ(request(params), -1);   // likewise
    ASSERT_EQ(start(params), 0);
    // One call takes exactly one frame: an empty list and a list of two are both refused.
    std::vector<image_info_t> none, two(2);
    EXPECT_EQ(camVynAddFrameBuff(none, params, {}, answer), -1);
    EXPECT_EQ(camVynAddFrameBuff(two, params, {}, answer), -1);
    EXPECT_EQ(camVynProcessImages(none, params, {}, answer), -1);
    // An identity and a mode do not suffice; the list of algorithms is missing.
    KV withoutAlgorithms = {{"identity", "1"}, {"capture_mode", mode}};
    EXPECT_EQ(frame(withoutAlgorithms, 1), -1);
    EXPECT_EQ(request(withoutAlgorithms), -1);
    // The limit is 24 and not the 2 frames that the capture has announced. The refused 25th does
    // no harm to the picture.
    for (int i = 1; i <= 24; ++i) ASSERT_EQ(frame(params, i), 0) << i;
    EXPECT_EQ(frame(params, 25), -1);
    EXPECT_EQ(request(params), 0);
    EXPECT_EQ(result().message, PICTURE);
    take(2, 2);
    EXPECT_EQ(result().message, PICTURE);
}

TEST_F(WholeCaptures, RefuseNullPointers) {
    KV params = capture(1, 2), answer;
    ASSERT_EQ(start(params), 0);
    image_info_t empty;
    EXPECT_EQ(camVynAddFrameBuff({empty}, params, {}, answer), -1);
    buffer_info_t bitmap;
    bitmap.width = bitmap.height = 16;
    EXPECT_EQ(camVynProcessBitmap(bitmap, {{"capture_algo_list", "[vyn_algo_mfll]"}}, nullptr, answer), -1);
    EXPECT_EQ(camVynMetadataCopy(nullptr), nullptr);
    // Two are announced and two arrive. The empty error code shows that the refused frame was not
    // counted.
    for (const int i : {1, 2}) ASSERT_EQ(frame(params, i), 0);
    ASSERT_EQ(request(params), 0);
    EXPECT_EQ(result()["capture_error_code"], "");
}

// The camera's block may have suffered on its way.
TEST_F(WholeCaptures, RefuseDamagedMetadata) {
    const KV params = capture(1, 1);
    ASSERT_EQ(start(params), 0);
    image_info_t image;
    ASSERT_EQ(camVynBufferAllocate(kWidth, kHeight, 17, &image.imageBuffer, 0x33, nullptr), 0);
    // Holds the buffer for the whole test. The calls below are refused, so they do not take it
    // over.
    const BufferRef owned(image.imageBuffer);
    camera_metadata* const made = allocate_camera_metadata(1, 64);
    const int64_t times[] = {1, 2, 3};
    add_camera_metadata_entry(made, ANDROID_SENSOR_EXPOSURE_TIME, times, 3);
    // A copy of its own, which stays valid when the block it was made from is freed in the next
    // line.
    const MetaRef block(camVynMetadataCopy(made));
    free_camera_metadata(made);
    camera_metadata_ro_entry_t entry;
    // Makes sure that the block is sound before it is damaged; otherwise a refusal would prove
    // nothing.
    ASSERT_EQ(find_camera_metadata_ro_entry(block.get(), ANDROID_SENSOR_EXPOSURE_TIME, &entry), 0);
    constexpr size_t kEntryCount = 12;  // where the block says how many entries it has
    const uint32_t many = 100'000;
    // The block holds one entry but now claims 100,000. Whoever believed the count would read far
    // beyond its end.
    memcpy(reinterpret_cast<char*>(block.get()) + kEntryCount, &many, sizeof many);
    KV answer;
    // Goes over the two metadata fields by pointers to members, so that the damaged block is tried
    // once in each place while the other stays null.
    for (camera_metadata* image_info_t::*place : {&image_info_t::logicMetadata, &image_info_t::physicMetadata}) {
        image.logicMetadata = image.physicMetadata = nullptr;
        image.*place = block.get();
        EXPECT_EQ(camVynAddFrameBuff({image}, params, {}, answer), -1);
    }
    // The capture has survived both refusals and can still be completed.
    ASSERT_EQ(frame(params, 1), 0);
    ASSERT_EQ(request(params), 0);
    EXPECT_EQ(result().message, PICTURE);
}

TEST_F(WholeCaptures, StartFromInsideTheCallbackOfAnother) {
    std::atomic<int64_t> started{1};
    inCallback = [&](int64_t identity) {
        // Ends the chain: the callback of 1 takes 2, and so on up to 5. If the library held a lock
        // during its callback that a new capture needs, this would hang.
        if (identity >= 5) return;
        started = identity + 1;
        take(identity + 1, 2);
    };
    take(1, 2);
    EXPECT_EQ(results(5).size(), 5u);
    EXPECT_EQ(started, 5);
}

// As a real merge leaves its result: in a new buffer of the first slot.
int mergeInto(PictralData& record) {
    AHardwareBuffer*& first = record.vynInputBuff[0].imageBuffer;
    // Takes over the old buffer and releases it on return, after the copy has been read from it.
    // If the copy fails, the slot is left null and the result is -1.
    const BufferRef former(first);
    first = static_cast<AHardwareBuffer*>(VYNUtils::copyHardwareBuffer(former.get(), nullptr, false));
    return first ? 0 : -1;
}

TEST_F(WholeCaptures, EndOnceWhateverTheTiming) {
    for (const int seed : seeds(8)) {
        // Stops after the first seed that fails, so that its traces are the last ones.
        if (HasFailure()) break;
        SCOPED_TRACE(seed);
        Chance chance(seed);
        const auto takeTime = [&chance](PictralData*) { return chance.pause(), 0; };
        for (const AlgoType type : {ALGO_TYPE_MFLL, ALGO_TYPE_LPNR})
            for (const Word word : {INIT, UNINIT, PROCESS}) control().on(word, type, {.run = takeTime});
        // Replaces the handler that the loop has just set for this algorithm: it has to pause and
        // also to exchange the buffer.
        control().on(PROCESS, ALGO_TYPE_MFLL, {.run = [&chance](PictralData* record) {
                         chance.pause();
                         return mergeInto(*record);
                     }});
        inCallback = [&chance](int64_t) { chance.pause(); };

        std::map<int64_t, int> expected;  // the brightness of each capture's picture, or -1
        for (int64_t identity = 1; identity <= 16; ++identity) {
            if (chance.upTo(3) == 0) useMode(chance.upTo(1) ? "common" : "professional");
            enum End { REQUEST, MISSING_FRAME, LATE_CANCEL, CANCEL, NEXT_START, NO_FRAME };
            // A draw up to 5 gives 0, a plain request, so that the ordinary end is the most
            // frequent; a draw of 8 gives 3, CANCEL. The brightness runs from 40 for identity 1 to
            // 190 for identity 16, which tells the pictures apart and fits into a byte.
            const int end = std::max(0, chance.upTo(10) - 5), luma = static_cast<int>(30 + 10 * identity);
            const int frames = end == NO_FRAME ? 0 : 1 + chance.upTo(3);
            // Announces one frame more than will come where one is to be missing. NO_FRAME thus
            // announces 1 and hands over 0.
            const KV params = capture(identity, frames + (end == MISSING_FRAME || end == NO_FRAME));
            ASSERT_EQ(start(params), 0);
            for (int i = 1; i <= frames; ++i) {
                chance.pause();
                ASSERT_EQ(frame(params, i, luma), 0);
            }
            chance.pause();
            // NO_FRAME is requested too. NEXT_START gets neither a request nor a cancellation: it
            // is left to the next start or to the destruction.
            const bool isRequested = end != CANCEL && end != NEXT_START;
            const bool isCancelled = end == CANCEL || end == LATE_CANCEL;
            ASSERT_EQ(isRequested ? request(params) : 0, 0);
            ASSERT_EQ(isCancelled ? camVynCancelProcess({{"process_type", "6"}}, {}) : 0, 0);
            // Relies on the order of the enumerators: the first three still yield a picture, since
            // a missing frame or a cancellation after the request does not prevent it. The others
            // end without one.
            expected[identity] = end <= LATE_CANCEL ? luma : -1;
        }
        camVynDestroy();

        const std::vector<Result> ends = results(expected.size());
        EXPECT_EQ(ends.size(), expected.size());
        for (const Result& end : ends) {
            SCOPED_TRACE(end.identity);
            // Taking the entry out of the map catches duplicates: a second result for the same
            // identity finds nothing.
            const auto awaited = expected.extract(end.identity);
            ASSERT_TRUE(awaited) << "told twice, or never taken";
            EXPECT_EQ(end.message, awaited.mapped() < 0 ? NO_PICTURE : PICTURE);
            // A result without a picture has the brightness -1, so the same comparison serves both
            // kinds.
            EXPECT_NEAR(end.brightness, awaited.mapped(), 2);
        }
        // The captures have ended and the library is destroyed, so a buffer that is still alive
        // was leaked.
        EXPECT_EQ(standin::liveBuffers(), 0u);
        create();
        init();
    }
    for (const AlgoType type : {ALGO_TYPE_MFLL, ALGO_TYPE_LPNR})
        for (const Word word : {INIT, UNINIT, PROCESS}) control().on(word, type, {});
}

TEST_F(WholeCaptures, LeaveNothingBehind) {
    const auto memoryKb = [] {
        long pages = 0;
        FILE* file = fopen("/proc/self/statm", "r");
        // The second number in statm is the resident size in pages, which is then converted to
        // kilobytes.
        if (fscanf(file, "%*d %ld", &pages) != 1) pages = 0;
        fclose(file);
        return pages * getpagesize() / 1024;
    };
    const auto descriptors = [] {
        int count = 0;
        // The count includes the entries for the folder itself and its parent and the descriptor
        // used for reading. That does not matter, as two counts made in the same way are compared.
        DIR* folder = opendir("/proc/self/fd");
        while (readdir(folder)) ++count;
        closedir(folder);
        return count;
    };
    const int rounds = getenv("VYN_CAPTURES") ? atoi(getenv("VYN_CAPTURES")) : 200;
    [[maybe_unused]] long memory = 0;
    int open = 0;
    for (int i = 1; i <= rounds; ++i) {
        take(i, 2);
        ASSERT_EQ(result().identity, i);
        // By default the base is measured after 50 of 200 captures, when caches and pools have
        // filled, and the other 150 must not add to it. With fewer than 4 rounds no base would be
        // taken.
        if (i == rounds / 4) {
            control().forgetCalls();
            memory = memoryKb();
            open = descriptors();
        }
    }
    // The list of recorded calls grows with each capture and would look like a leak, so it is
    // emptied before both measurements.
    control().forgetCalls();
    EXPECT_LE(descriptors(), open + 2);
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
    // Allows 4 MB for the allocator's own fluctuation. Sanitizers hold on to freed memory and add
    // their own, so the check is left out under them.
    EXPECT_LT(memoryKb(), memory + 4096);
#endif
}

class CapturesDeathTest : public WholeCaptures {
protected:
    // This style runs the test program again for the dying process instead of merely forking,
    // because a fork would carry over only the calling thread and not the library's.
    CapturesDeathTest() { testing::GTEST_FLAG(death_test_style) = "threadsafe"; }
};

TEST_F(CapturesDeathTest, EndTheProcessWhenSomebodyHangs) {
    // Shortens the time limits to a second, far below the 20 seconds for which the algorithm and
    // the callback hang.
    for (auto& seconds : g_vynTimerSeconds) seconds = 1;
    const char* const stack = "#00 pc .*\n(.|\n)*libPictral.so";
    for (const char* name : {"common", "professional"}) {
        SCOPED_TRACE(name);
        useMode(name);
        control().on(PROCESS, ALGO_TYPE_MFLL, {.delayMs = 20'000});
        // The capture runs in the child, which has to die of SIGABRT with a stack on its error
        // output that reaches into the library. The parent goes on with the next case.
        EXPECT_EXIT((take(1, 2), result()), testing::KilledBySignal(SIGABRT), stack);
        control().on(PROCESS, ALGO_TYPE_MFLL, {});
        inCallback = [](int64_t) { std::this_thread::sleep_for(std::chrono::seconds(20)); };
        EXPECT_EXIT((take(1, 2), result()), testing::KilledBySignal(SIGABRT), stack);
        inCallback = nullptr;
    }
}

// The library is created by the tests themselves, because they change the phone's files beforehand
// or call functions while there is no library.
class WithoutSetUp : public CaptureClient {};

TEST_F(WithoutSetUp, PicturesComeUnprocessedWhenThePhoneHasNoAlgorithms) {
    remove(phone.path("/odm/lib64/libquillalgos.so").c_str());
    create();
    init();
    for (const int64_t identity : {1, 2}) {
        take(identity, 2);
        const Result picture = result();
        EXPECT_EQ(picture.message, PICTURE);
        EXPECT_NEAR(picture.brightness, 100, 2);
        EXPECT_EQ(picture["framework_error_code"], "10000:5");
    }
}

// Of a raw burst the frames that a library finds useless go before the merge, which may fail.
TEST_F(WithoutSetUp, PicturesComeThoughTheirBurstWasThinnedOut) {
    constexpr uint32_t kRaw16 = 32, kRawWidth = 128, kRawHeight = 96;
    for (const char* library : {"libquillhybridraw.so", "libarcsoft_turbo_hdr_grf.so"})
        phone.library((std::string("/odm/lib64/") + library).c_str(),
                      (std::string(COMPANIONS_DIR "/") + library).c_str());
    phone.file("/odm/etc/camera/config/kelmar_camera_vyn_config",
               R"({"com.kelmar.vyn.hybridraw.support.version": {"type": "int", "value": [3]},
                   "com.kelmar.vyn.hybridraw.release.useless.buffer": {"type": "int", "value": [1]},
                   "com.kelmar.turbohdr.release.useless.buffer": {"type": "int", "value": [1]}})");
    const struct {
        AlgoType type;
        const char *name, *featureType;
    } merges[] = {{ALGO_TYPE_TURBO_HDR, "vyn_algo_turbo_hdr", "9"}, {ALGO_TYPE_HYBRIDRAW, "vyn_algo_hybridraw", "52"}};
    for (const char* each : {"common", "professional"})
        for (const auto& merge : merges) {
            SCOPED_TRACE(std::string(each) + " " + merge.name);
            mode = each;
            algos = merge.name;
            create();
            init();
            int images = 0;
            // Counts the images that are left when the merge begins and then fails it, so that the
            // picture has to come from what the thinning has kept.
            control().on(PROCESS, merge.type, {.run = [&](PictralData* data) {
                             for (int i = 0; i < data->frameNum; ++i)
                                 images += data->vynInputBuff[i].imageBuffer != nullptr;
                             return -5;
                         }});
            const KV params = capture(1, 4, {{"capture_feature_type", merge.featureType}});
            EXPECT_EQ(start(params), 0);
            for (int i = 1; i <= 4; ++i) {
                image_info_t frame = image(i);
                AHardwareBuffer_release(frame.imageBuffer);
                const AHardwareBuffer_Desc desc{kRawWidth, kRawHeight, 1, kRaw16, 0x33, 0, 0, 0};
                EXPECT_EQ(AHardwareBuffer_allocate(&desc, &frame.imageBuffer), 0);
                const PlaneLock lock(frame.imageBuffer, kLockReadWrite);
                const VynBufferPlane& plane = lock.planes.planes[0];
                for (uint32_t y = 0; y < kRawHeight; ++y)
                    for (uint32_t x = 0; x < kRawWidth; ++x) {
                        // A wave with a period of 32 pixels: 16 at its ends and 0 in the middle.
                        // The usual frames rise and fall smoothly between 160 and 800, while the
                        // third jumps between the same two values, so it differs in sharpness and
                        // not in range.
                        const int ramp = std::abs(static_cast<int>(x % 32) - 16);  // the third frame is the sharp one
                        // The row stride counts bytes, so it is applied before the pointer becomes
                        // one to 16-bit values.
                        reinterpret_cast<uint16_t*>(plane.data + y * plane.rowStride)[x] =
                            static_cast<uint16_t>(i == 3 ? (ramp > 8 ? 800 : 160) : 160 + ramp * 40);
                    }
                EXPECT_EQ(add(params, frame), 0);
            }
            EXPECT_EQ(request(params), 0);
            const Result picture = result();
            // Fewer than the 4 frames handed over: without this the test could pass though nothing
            // was thinned out.
            EXPECT_LT(images, 4);
            EXPECT_EQ(picture.message, PICTURE);
            EXPECT_NE(picture.brightness, -1) << "no image";
            EXPECT_EQ(picture["capture_error_code"], std::to_string(merge.type) + ":-5");
            control().on(PROCESS, merge.type, {});
            camVynDestroy();
        }
}

TEST_F(WithoutSetUp, InitialisationsAndTheirEndsComeInAnyOrder) {
    // Before the library is created, the calls down to the request are refused with -1.
    EXPECT_EQ(camVynInit(nullptr, {}, {}, nullptr), -1);
    EXPECT_EQ(camVynDeinit(nullptr, {}), -1);
    EXPECT_EQ(camVynStop(nullptr, 0, {}), -1);
    EXPECT_EQ(start(capture(1, 1)), -1);
    EXPECT_EQ(request(capture(1, 1)), -1);
    create();
    // A second creation without a destruction between, then a single destruction and another
    // creation. After that come a deinitialisation without an initialisation, and doubled ones of
    // both kinds. Two ordinary captures show that the library still works.
    create();
    camVynDestroy();
    create();
    deinit();
    init();
    init();
    take(1, 2);
    EXPECT_EQ(result().message, PICTURE);
    deinit();
    deinit();
    init();
    take(2, 2);
    const Result picture = result();
    EXPECT_EQ(picture.message, PICTURE);
    EXPECT_EQ(picture["capture_error_code"], "");
}

}  // namespace
