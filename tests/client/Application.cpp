// An application that uses the library by transactions only: what it lends comes back, and its pictures come.

#include "ApplicationTest.h"
#include "client/EndGoverner.h"

#include <pictral/VYNMemTrace.h>

#include <gmock/gmock.h>

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <string_view>
#include <thread>

using testing::ElementsAre;

namespace {

TEST_F(Application, GetsThePictureAndEachFrameBackThatItLent) {
    begin();
    const auto params = capture(1, 4);
    EXPECT_EQ(start(params), "0");
    // The answer tells the application what becomes of its image. The first two are held and must
    // be closed later; the third is detached and the fourth copied, so no close follows for them.
    // That is why the list below has one picture (3) and two closes (5).
    EXPECT_EQ(frame(params, 1), HOLD);
    EXPECT_EQ(frame(params, 2), HOLD);
    EXPECT_EQ(frame(params, 3, {{"has_imagereader", "true"}}), DETACH);
    EXPECT_EQ(frame(params, 4), COPY);
    EXPECT_EQ(request(params), "0");
    // Waiting for the second close collects the picture as well, since it comes before them.
    const auto transactions = app.waitForTransaction(TRANSACTION_TO_VISTREL_CLOSE_OBJECT, 2);
    ASSERT_THAT(codes(transactions), ElementsAre(3, 5, 5));
    EXPECT_NEAR(brightness(transactions[0]), 128, 2);
    EXPECT_EQ(info(transactions[0], "resultinfo_identity"), "1");
}

// Its place in the buffer is told by width and height alone.
TEST_F(Application, GetsThePartOfAFrameThatItNames) {
    begin();
    const auto params = capture(1, 1);
    start(params);
    // Naming a part makes this frame a copy, although a first frame would otherwise be held.
    EXPECT_EQ(frame(params, 1, {{"buffer_input_width", "32"}, {"buffer_input_height", "24"}}), COPY);
    EXPECT_EQ(request(params), "0");
    const auto transactions = app.waitForTransaction(TRANSACTION_TO_VISTREL_CALLBACK_CAPTURE);
    EXPECT_NEAR(brightness(transactions[0]), 128, 2);
}

// Each image reader has as many to spare, also when the frames of another one are copied.
TEST_F(Application, LendsFramesOfEachOfItsImageReaders) {
    begin();
    const auto params = capture(1, 3);
    start(params);
    EXPECT_EQ(frame(params, 1), HOLD);
    // A frame of another reader, copied because it names a part. It must not use up a place of the
    // first reader, whose second frame is therefore still held below.
    EXPECT_EQ(frame(params, 2, {{"imagereader_hash", "8"}, {"buffer_input_width", "32"}, {"buffer_input_height", "24"}}),
              COPY);
    EXPECT_EQ(frame(params, 3), HOLD);
    // No request follows, so clearing is what gives the two held frames back.
    send(APP_CMD_CLEAR);
}

// Requests of a burst may wait for its last one. An image reader that has no image left would wait for them.
TEST_F(Application, LendsNoMoreFramesThanItHasWhileABurstWaits) {
    phone.file("/odm/etc/camera/config/kelmar_camera_vyn_config",
               R"({"com.kelmar.continuous.shooting.vyn.cache": {"type": "int", "value": [2]}})");
    begin("3");
    for (int number = 1; number <= 4; ++number) {
        auto params = capture(number, 1);
        // Inserting leaves a key that is already there as it is, so these must be keys that
        // capture() doesn't set.
        params.insert({{"rec_burst_number", std::to_string(number)}, {"cShotRequestNum", "4"}});
        // The first two requests may still keep their images while they wait for the fourth, so
        // the third and fourth frames are copied.
        EXPECT_EQ(frame(params, number), number <= 2 ? HOLD : COPY);
        EXPECT_EQ(request(params), "0");
    }
    // All four pictures must come, also those made from copied frames.
    app.waitForTransaction(TRANSACTION_TO_VISTREL_CALLBACK_CAPTURE, 4);
}

// Raw images that are processed when their tuning data come belong to captures that merge exposures, not to others.
TEST_F(Application, GetsRawFramesBackThatWereProcessedAhead) {
    // The test sends the create and the initialization itself instead of calling begin(), so it
    // sets the fixture's flag by hand.
    isCreated = true;
    send(APP_CMD_CREATE, {{g_KeyCreate_vynVersion, {"3"}}});
    auto params = capture(0, 1);
    params["capture_algo_list"] = "vyn_algo_raw2yuv,vyn_algo_hdr,vyn_algo_mfll";
    send(APP_CMD_ALGO_INIT, {{g_KeyAlgoInit_params, list(params)}});
    // Sends an image and then the data that let it be processed before any request. It reads
    // params by reference, so a pair goes out with the algorithm list of that moment: the first
    // with all three algorithms, the later two with vyn_algo_mfll alone.
    const auto sendPair = [&](int number) {
        EXPECT_EQ(frame(params, number, {}, 32), HOLD);
        EXPECT_EQ(frame(params, number + 1, {{"image_role", "4"}, {"raw_sync_process_flag", "true"}}), HOLD);
    };
    // Gives the number of all transactions up to the second close. A result of 2 therefore also
    // shows that no picture came.
    const auto closed = [this] { return app.waitForTransaction(TRANSACTION_TO_VISTREL_CLOSE_OBJECT, 2).size(); };
    // Raised before the first pair, so that all frames of the test are held.
    params["max_hold_images"] = "8";

    sendPair(1);
    // The request doesn't merge exposures, so the pair processed ahead isn't for it. It is
    // refused, and both images must come back all the same.
    params["capture_algo_list"] = "vyn_algo_mfll";
    EXPECT_EQ(request(params), "-1");  // no frame is left for it
    EXPECT_EQ(closed(), 2u);
    EXPECT_EQ(app.onLoan(), "");

    // This time no request follows at all, and clearing has to return the pair.
    sendPair(3);
    send(APP_CMD_CLEAR);
    EXPECT_EQ(closed(), 2u);
    EXPECT_EQ(app.onLoan(), "");

    sendPair(5);
    // Now the request does merge exposures and may use the pair: a picture comes, then both
    // closes.
    params["capture_algo_list"] = "vyn_algo_hdr";
    EXPECT_EQ(request(params), "0");
    EXPECT_THAT(codes(app.waitForTransaction(TRANSACTION_TO_VISTREL_CLOSE_OBJECT, 2)), ElementsAre(3, 5, 5));
}

// Into the file that its request names; without an encoder it hears that the file stays empty.
TEST_F(Application, EncodesItsHeifPictures) {
    // Plays the encoder: it writes four bytes into the file named by the request, which the size
    // check below finds again.
    app.answer(JNI_ACTION_DO_HEIFPROCESS, [](TransactMap& request, TransactMap&) {
        EXPECT_EQ(request["exifData_bufferPlanesWidth_INT_BASIC_"].at(0), std::to_string(kWidth));
        EXPECT_EQ(write(std::stoi(request["exifData_callBackImgHeifFd_INT_BASIC_"].at(0)), "heif", 4), 4);
    });
    for (const bool hasEncoder : {true, false}) {
        SCOPED_TRACE(hasEncoder);
        app.answer(JNI_ACTION_GET_HEIF_FLAG, {{"jni_data_bool_heif_jniflag", {hasEncoder ? "1" : "0"}}});
        begin();
        const int file = memfd_create("picture", 0);
        auto params = capture(1, 1);
        // The request gets a duplicate of the descriptor, so the test can still measure and close
        // its own.
        params.insert({{"heif_enable", "true"}, {"heif_fd", std::to_string(dup(file))}});
        start(params);
        frame(params, 1);
        EXPECT_EQ(request(params), "0");
        const auto result = app.waitForTransaction(TRANSACTION_TO_VISTREL_CLOSE_OBJECT)[0];
        // The picture goes into the file, so the callback carries no planes, whether the encoding
        // worked or not.
        EXPECT_EQ(result.request.count(g_KeyCbCap_buffPlanesData), 0u);
        // Without an encoder the callback comes nevertheless, with an error code and the wish for
        // a log, and the file keeps its length of 0.
        EXPECT_EQ(info(result, "capture_error_code"), hasEncoder ? "" : "82:-1");
        EXPECT_EQ(info(result, "vyn_log_trigger"), hasEncoder ? "" : "1");
        EXPECT_EQ(lseek(file, 0, SEEK_END), hasEncoder ? 4 : 0);
        close(file);
    }
}

TEST_F(Application, GetsItsFramesBackWhenItClearsACapture) {
    begin();
    // Four frames are announced and one is sent, so the capture is incomplete when it is cleared.
    // The single close shows that no picture was made of it.
    const auto params = capture(1, 4);
    start(params);
    EXPECT_EQ(frame(params, 1), HOLD);
    send(APP_CMD_CLEAR);
    EXPECT_THAT(codes(app.waitForTransaction(TRANSACTION_TO_VISTREL_CLOSE_OBJECT)), ElementsAre(5));
}

// Its frames count neither among those on loan nor among the next request's.
TEST_F(Application, MayStartAgainWithoutARequest) {
    begin();
    for (int64_t identity = 1; identity <= 2; ++identity) {
        const auto params = capture(identity, 2);
        EXPECT_EQ(start(params), "0");
        while (camVynGetHoldBuffers(nullptr, 7) > 0) std::this_thread::yield();
        // The loop above waits until reader 7 has no image held any more. In the second round
        // those are the two of the capture that never got a request; the new start gives them
        // back, but not necessarily before it returns.
        EXPECT_EQ(frame(params, 1), HOLD);
        EXPECT_EQ(frame(params, 2), HOLD);
    }
    // The second capture has no successor to push it out, so its frames come back by clearing.
    send(APP_CMD_CLEAR);
}

// A request may come twice, and frames for the second stage of a photo beside those of the next one.
TEST_F(Application, GetsEveryPhotoWhateverTheOrderOfItsCalls) {
    phone.file("/odm/etc/camera/config/kelmar_camera_vyn_config",
               R"({"com.kelmar.vyn.support.reprocess": {"type": "int", "value": [1]}})");
    begin();
    // Both frames must be held in whatever order the calls come.
    const auto addFrames = [this](const auto& params) {
        for (const int number : {1, 2}) EXPECT_EQ(frame(params, number), HOLD);
    };
    // After the first stage of a photo: "a" its frames, "A" its request. Of the next one: "s" its start, "b" its frames,
    // "B" its request. "x" clears both.
    const std::pair<const char*, int> kOrders[] = {{"sbAB", 1},  {"sabAB", 2}, {"sbaBA", 2},
                                                   {"asbAB", 2}, {"asbBA", 2}, {"sabx", 0}};
    int64_t identity = 0;
    for (const auto& [order, photos] : kOrders) {
        SCOPED_TRACE(order);
        // Each order gets two new identities, so no photo can be mistaken for one of an earlier
        // round.
        auto first = capture(++identity, 2), next = capture(++identity, 2);
        // Up to four frames of the two photos are held together, so the limit has to be above
        // that.
        first["max_hold_images"] = next["max_hold_images"] = "8";
        first["capture_mode"] = "professional";
        first["capture_algo_list"] = "vyn_algo_supernight";
        start(first);
        addFrames(first);
        EXPECT_EQ(request(first), "0");
        // Ends the first stage. Taking its transactions here keeps its picture out of the count
        // below.
        app.waitForTransaction(TRANSACTION_TO_VISTREL_CLOSE_OBJECT, 2);

        // Plays the order letter by letter. In "sbAB" the first photo's request comes again
        // without new frames, so one picture is due; in "sabAB" both photos have frames and two
        // are due. The results of request() aren't checked, as some of these calls have nothing to
        // work on.
        for (const char call : std::string_view(order)) {
            if (call == 's') start(next);
            if (call == 'a' || call == 'b') addFrames(call == 'a' ? first : next);
            if (call == 'A' || call == 'B') request(call == 'A' ? first : next);
            if (call == 'x') send(APP_CMD_CLEAR);
        }
        // One photo has lent two frames; in the other orders both have, which makes four closes.
        // That holds for "sabx" too, where four frames come back and no picture does.
        const auto sent = codes(app.waitForTransaction(TRANSACTION_TO_VISTREL_CLOSE_OBJECT, photos == 1 ? 2 : 4));
        EXPECT_EQ(std::count(sent.begin(), sent.end(), TRANSACTION_TO_VISTREL_CALLBACK_CAPTURE), photos);
    }
}

TEST_F(Application, GetsRefusedFramesBackAtOnce) {
    begin();
    EXPECT_EQ(frame(capture(1, 1), 1), HOLD);  // without a start; the mode is always told
    // Taken without waiting: the close must already have been sent when frame() returns, although
    // its answer was to hold the image.
    EXPECT_THAT(codes(app.takeTransactions()), ElementsAre(5));
    EXPECT_EQ(app.onLoan(), "");
    // The refused frame isn't kept for later, so this request has none.
    EXPECT_EQ(request(capture(1, 1)), "-1");
}

TEST_F(Application, KeepsTheFileOfARefusedRequest) {
    begin();
    auto params = capture(1, 1);
    start(params);
    frame(params, 1);
    const int file = memfd_create("picture", 0);
    // Here the descriptor itself is passed and not a duplicate, since the test wants to know
    // whether it stays open.
    params.insert({{"heif_enable", "true"}, {"heif_fd", std::to_string(file)}});
    // Without an algorithm list the request is refused.
    params.erase("capture_algo_list");
    EXPECT_EQ(request(params), "-1");
    app.waitForTransaction(TRANSACTION_TO_VISTREL_CLOSE_OBJECT);
    // Has to come before the check, or a thread that still runs could close the file afterwards.
    send(APP_CMD_DESTROY);  // ends what still runs
    // Closing succeeds only if the descriptor is still open, so the library has left it to the
    // application.
    EXPECT_EQ(close(file), 0);
}

// The manager of the first one is still there.
TEST_F(Application, GetsItsPictureAfterACreateWithAnotherVersion) {
    for (const char* version : {"5", "6"}) {
        begin(version);
        // Two ways to change the version: from 5 the new create comes on top of the old one, from
        // 6 it comes after a destroy.
        if (*version == '6') send(APP_CMD_DESTROY);
        begin("3");
        const auto params = capture(1, 2);
        EXPECT_EQ(start(params), "0");
        frame(params, 1);
        frame(params, 2);
        EXPECT_EQ(request(params), "0");
        // Closes may arrive among the pictures, so the code is checked before the brightness is
        // read.
        for (const auto& sent : app.waitForTransaction(TRANSACTION_TO_VISTREL_CALLBACK_CAPTURE))
            if (sent.code == TRANSACTION_TO_VISTREL_CALLBACK_CAPTURE) EXPECT_NEAR(brightness(sent), 128, 2);
        send(APP_CMD_DESTROY);
    }
    endGoverner();
}

// A number that the library doesn't know creates version 3, which gets all frames with the request.
TEST_F(Application, GetsItsPictureFromAnUnknownVersion) {
    begin("7");
    const auto params = capture(1, 2);
    start(params);
    frame(params, 1);
    frame(params, 2);
    EXPECT_EQ(request(params), "0");
    for (const auto& sent : app.waitForTransaction(TRANSACTION_TO_VISTREL_CALLBACK_CAPTURE))
        if (sent.code == TRANSACTION_TO_VISTREL_CALLBACK_CAPTURE) EXPECT_NEAR(brightness(sent), 128, 2);
}

TEST_F(Application, LeavesNothingBehindInARefusedRequest) {
    begin("3");
    const uint8_t bytes[100]{};
    // One array stands for all three blocks. The library has to copy what it needs from each, and
    // those copies are what a refusal might leave behind.
    const std::vector<std::string> array{std::to_string(app.addArray(bytes, sizeof bytes, 1))};
    const TransactMap refused{{g_KeyProcImages_params, list(capture(1, 1))},
                              {g_KeyProcImages_watermarkDevice, array},
                              {g_KeyProcImages_watermarkbuff, array},
                              {g_KeyProcImages_watermarkLeftElements, array}};
    // Switched on before the first reading, so that both readings are taken while blocks are
    // counted.
    VYNMemTrace::s_dumpEnable = true;
    const uint64_t before = VYNMemTrace::s_nativeUsingSize;
    EXPECT_EQ(send(APP_CMD_PROCESS_IMAGES, refused)[g_KeyProcImages_result].at(0), "-1");  // no frames
    EXPECT_EQ(VYNMemTrace::s_nativeUsingSize, before);
    VYNMemTrace::s_dumpEnable = false;
}

// Blocks come as arrays: an address among the parameters would be read and freed.
TEST_F(Application, CantNameMemoryOfTheLibrary) {
    begin();
    auto params = capture(1, 1);
    // Puts together names such as "watermark.device.addr" and "watermark.device.size", as if a
    // block of 16 bytes lay at address 4096. Using such an address would crash the test, so a good
    // picture shows that these parameters were passed over.
    for (const char* block : {"watermark.device.", "watermark.festival.", "filter_", "aihd_telephoto_"})
        params.insert({{std::string(block) + "addr", "4096"}, {std::string(block) + "size", "16"}});
    params["aicutparambmpobj"] = "4096";
    // A large picture is also shown early, by the library's own callback.
    phone.library("/odm/lib64/libquillyuv.so", COMPANIONS_DIR "/libquillyuv.so");
    // The size makes the picture a large one, which brings the callback into play whose pointer is
    // forged in the next line. The library loaded above is needed for that early picture.
    params["high_definition_picture_size"] = "16320";
    params["jni_custom_data_callback_ptr"] = "4096";
    EXPECT_EQ(start(params), "0");
    frame(params, 1);
    EXPECT_EQ(request(params), "0");
    for (const auto& sent : app.waitForTransaction(TRANSACTION_TO_VISTREL_CALLBACK_CAPTURE))
        if (sent.code == TRANSACTION_TO_VISTREL_CALLBACK_CAPTURE) EXPECT_NEAR(brightness(sent), 128, 2);
}

TEST_F(Application, SurvivesWhateverItSends) {
    TransactMap in, out;
    // Codes outside the accepted range, and 11 within it, are answered with -1. The loop below
    // covers 4 to 26 without 11, all of which must give 0 even for an empty request.
    for (const int code : {-1, 0, 1, 11, 27, 4097, 4103}) EXPECT_EQ(onTransact(code, in, out), -1) << code;
    // Too large for 64 bits and followed by a letter, so it fails as a number in more than one
    // way.
    const std::string garbage = "-99999999999999999999x";
    // Everything is sent twice, before there is anything to work on and after a create.
    for (const bool afterCreate : {false, true}) {
        if (afterCreate) begin();
        for (int code = 4; code <= 26; ++code) {
            if (code == 11) continue;
            SCOPED_TRACE(code);
            out.clear();
            in.clear();
            EXPECT_EQ(onTransact(code, in, out), 0);
            TransactMap all;
// The included list expands to one assignment for each key, so a key added to it is tested here
// without further work.
#define TRANSACT_KEY(name, words, type) all[name] = {garbage};
#include <pictral/names/TransactKeys.def>
            send(code, all);
            // Leaves the keys but takes their values, a third case beside absent keys and
            // unreadable values.
            for (auto& [key, values] : all) values.clear();
            send(code, all);
        }
    }
    send(APP_CMD_DESTROY);
    // The second destroy finds nothing left to end and must be harmless.
    send(APP_CMD_DESTROY);
}

// A watermark with and without a size, blocks for the file, a bitmap for an algorithm.
TEST_F(Application, MayUseTheLibraryForEverWithoutLosingAnything) {
    // 128 bytes: 8 by 4 pixels of 4 bytes, which fits the watermark size given below and the
    // bitmap.
    const uint8_t bytes[4 * 8 * 4]{};
    const std::vector<std::string> array{std::to_string(app.addArray(bytes, sizeof bytes, 1))};
    const std::vector<std::string> bitmap{std::to_string(app.add(FakeApplication::Bitmap(8, 4)))};
    const TransactMap watermark{{g_KeyProcImages_watermarkbuff, array},
                                {g_KeyProcImages_watermarkBitmap, bitmap},
                                {g_KeyProcImages_topWatermarkbuff, array},
                                {g_KeyProcImages_watermarkLeftElements, array},
                                {g_KeyProcImages_watermarkDevice, array},
                                {g_KeyProcImages_aiHdTelePhoto, array},
                                {g_KeyProcImages_aiCutBitmap, bitmap}};
    begin();
    VYNMemTrace::s_dumpEnable = true;
    // Takes the lock because threads of the library may change the sum meanwhile.
    const auto blocks = [] {
        const std::lock_guard lock(VYNMemTrace::s_memLock);
        return VYNMemTrace::s_nativeUsingSize;
    };
    size_t buffersAfter = 0;
    uint64_t blocksAfter = 0;
    for (int64_t identity = 1; identity <= 200; ++identity) {
        auto params = capture(identity, 2);
        // Odd rounds give the watermark a size, even ones don't.
        if (identity % 2)
            params.insert({{"watermark_width", "8"}, {"watermark_height", "4"}, {"watermark_refwidth", "64"}});
        start(params);
        frame(params, 1);
        frame(params, 2, {{"max_hold_images", identity % 2 ? "2" : "0"}});
        // Every fifth round is cleared, and of the others every seventh is refused. Round 35 is
        // cleared, as 5 is asked first. Of 200 rounds 40 are cleared, 23 refused and 137 end with
        // a picture.
        if (identity % 5 == 0) {
            send(APP_CMD_CLEAR);
        } else if (identity % 7 == 0) {
            params.erase("capture_algo_list");
            EXPECT_EQ(request(params, watermark), "-1");
        } else {
            EXPECT_EQ(request(params, watermark), "0");
            app.waitForTransaction(TRANSACTION_TO_VISTREL_CALLBACK_CAPTURE);
        }
        // Gives up the test's own references, so that the count of live buffers shows what the
        // library still holds.
        for (AHardwareBuffer* buffer : lent) AHardwareBuffer_release(buffer);
        lent.clear();
        // By now each of the three endings has occurred at least three times, with and without a
        // size, so what the library keeps for reuse should be there. The 179 rounds that follow
        // may add almost nothing to it.
        if (identity == 21) {
            buffersAfter = standin::liveBuffers();
            blocksAfter = blocks();
        }
    }
    // The last records may still be on their way out.
    constexpr uint64_t kTwoRecords = 100'000;
    // Waits two seconds at most, in steps of 20 ms, and stops as soon as both numbers are back at
    // their earlier level.
    for (int i = 0; i < 100 && (blocks() > blocksAfter || standin::liveBuffers() > buffersAfter); ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    // The allowance of 4 is for buffers still in use; losing one in each of the 179 rounds would
    // go far beyond it.
    EXPECT_LE(standin::liveBuffers(), buffersAfter + 4);
    EXPECT_LE(blocks(), blocksAfter + kTwoRecords);
    send(APP_CMD_DESTROY);
    // After the destroy no allowance is made: every counted block must be gone.
    EXPECT_EQ(blocks(), 0u);
    VYNMemTrace::s_dumpEnable = false;
}

}  // namespace
