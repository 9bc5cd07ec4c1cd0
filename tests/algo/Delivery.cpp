// What the client gets of a capture: the encoded picture, its side data, and what is told when the encoder fails.

#include "algo/AlgoTest.h"
#include "base/VYNErrorCode.h"
#include "encode/JpegDecode.h"
#include "image/AlignSamples.h"

#include <pictral/VYNCaptureModeManager.h>
#include <pictral/VYNDump.h>

#include <fcntl.h>
#include <system/camera_metadata.h>
#include <unistd.h>

#include <cstring>
#include <filesystem>
#include <utility>

namespace {

using testing::ElementsAre;

std::string textOf(const callback_data_t& result, const char* key) {
    return VYNParamsHolder::get(result.params, std::string(key));
}
// The parameters are a list in which a key may stand more than once, which textOf would not show.
int countOf(const callback_data_t& result, const char* key) {
    return std::count_if(result.params.begin(), result.params.end(), [&](const auto& pair) { return pair.key == key; });
}

// Keeps the order of the global list, so that tests can check the order of the entries as well.
std::vector<std::string> entries() {
    std::vector<std::string> texts;
    for (const auto& [key, value] : gReserveValue) texts.emplace_back(key).append("=").append(value);
    return texts;
}

class Delivery : public AlgoTest {
protected:
    // What stood in the buffer of a result while the client had it; 0 x 0: no JPEG.
    struct Picture {
        uint32_t width = 0, height = 0;
        int luma = 0;
    };

    Delivery() {
        makeInterface();
        // Each message of type 0 adds one picture, so pictures[i] belongs to messages(0)[i].
        inCallback = [this](const Message& message) {
            if (message.type == 0) pictures.push_back(look(message.results[0]));
        };
    }

    // The first sample stands for the whole picture, since the tests' pictures are of one even
    // gray.
    static Picture look(const callback_data_t& result) {
        const PlaneLock lock(result.image.imageBuffer, kLockRead);
        if (!lock || result.codecSize == 0) return {};
        const BufferRef decoded = decodeJpeg(lock.planes.planes[0].data, result.codecSize);
        const PlaneLock pixels(decoded.get(), kLockRead);
        return {pixels.planes.width, pixels.planes.height, pixels ? pixels.planes.planes[0].data[0] : 0};
    }

    static AHardwareBuffer* gray(uint32_t width, uint32_t height, uint32_t format, int luma) {
        AHardwareBuffer* made = nullptr;
        EXPECT_EQ(0, camVynBufferAllocate(width, height, format, &made, 0x33, nullptr));
        const PlaneLock lock(made, kLockReadWrite);
        uint8_t* const bytes = lock.planes.planes[0].data;
        // Everything is first set to neutral colour, then the luma plane is written over it.
        // Format 54 has two bytes to a sample with the value in the upper one: luma 70 becomes the
        // bytes 0 and 70, which is 17920, or the ten bit value 280 shifted up by 6.
        for (uint32_t i = 0; i < lock.planes.size; ++i) bytes[i] = format == 54 && i % 2 == 0 ? 0 : 128;
        const VynBufferPlane& plane = lock.planes.planes[0];
        for (size_t i = 0; i < size_t{plane.rowStride} * plane.scanline; ++i)
            if (format != 54 || i % 2 == 1) bytes[i] = luma;
        return made;
    }

    // The numbers differ from one another and from the defaults, so a field that is filled from
    // the wrong source shows up in the tests.
    std::unique_ptr<PictralData> photo(const KV& params = {}, uint32_t format = 17) {
        auto record = capture({}, params);
        record->frameNum = 1;
        record->identity = 7;
        record->appAlgoFlag = 9;
        record->cropRect.right = 80;
        record->vynInputBuff[0].imageBuffer = gray(80, 48, format, 70);
        record->vynInputBuff[0].frameId = 21;
        record->vynInputBuff[0].role = 1;
        camera_metadata* const made = allocate_camera_metadata(8, 64);
        const int32_t orientation = 270;
        const uint8_t strength = 4;
        add_camera_metadata_entry(made, ANDROID_JPEG_ORIENTATION, &orientation, 1);
        add_camera_metadata_entry(made, ANDROID_NOISE_REDUCTION_STRENGTH, &strength, 1);
        record->logicMetadata[0] = made;
        // One image here and two in the list below must make three in the result.
        record->appInputImages.resize(1);
        record->appInputImagesClosed.resize(2);
        return record;
    }

    void process(PictralData& record) {
        unsigned users[kAlgoTypeCount]{};
        EXPECT_EQ(1, algos->parallelProcess(&record, users));
    }
    callback_data_t only() {
        const auto results = messages(0);
        EXPECT_EQ(1u, results.size());
        // An empty result lets the test go on to its other checks instead of reading past the end
        // of the list.
        return results.empty() ? callback_data_t() : results[0].results[0];
    }

    // Taken before the body of the constructor runs, so whatever the interface allocates counts as
    // new.
    const size_t buffersBefore = standin::liveBuffers();
    std::vector<Picture> pictures;
};

TEST_F(Delivery, TheClientGetsAJpegAndWhatIsKnownOfIt) {
    const auto record = photo({{"flash_status", "1"}, {"picture_title", "IMG_1"}, {"burst_capture_type", "0"}});
    process(*record);
    const callback_data_t result = only();
    ASSERT_EQ(1u, pictures.size());
    EXPECT_EQ(80u, pictures[0].width);
    EXPECT_EQ(48u, pictures[0].height);
    // JPEG loses a little, so the luma is compared with a margin.
    EXPECT_NEAR(70, pictures[0].luma, 2);
    EXPECT_EQ(int(record->codecSize), result.codecSize);
    EXPECT_EQ(0u, result.outputFormat);
    EXPECT_EQ(7, result.timeStamp);
    EXPECT_EQ(9, result.appAlgoFlag);
    EXPECT_EQ(80, result.cropRect.right);
    EXPECT_EQ(21, result.image.frameId);
    EXPECT_EQ(1, result.image.role);
    EXPECT_EQ(80u, result.imageWidth);
    EXPECT_EQ(48u, result.imageHeight);
    // The rotation and the strength come from the capture's metadata, not from its parameters.
    EXPECT_EQ(270, result.rotation);
    EXPECT_EQ(4u, result.noiseReductionStrength);
    EXPECT_EQ(&record->appInputImages, result.pInputImages);
    // The two closed images have been added to the one that was there.
    EXPECT_EQ(3u, record->appInputImages.size());
    EXPECT_EQ("jpeg", textOf(result, "defer_picture_format"));
    EXPECT_EQ("IMG_1", textOf(result, "picture_title"));
    EXPECT_EQ("0", textOf(result, "video_snapshot"));
    // Checked by number, since the time must be there once and not be repeated.
    EXPECT_EQ(1, countOf(result, "cb_timer_codec_time"));
    // A burst type of "0" means no burst, so the key must be missing and not merely empty.
    EXPECT_EQ(0, countOf(result, "burst_shot"));
    EXPECT_EQ(buffersBefore + 1, standin::liveBuffers()) << "the codec buffer goes with the last user";
}

TEST_F(Delivery, ACroppedPictureHasTheMapsOfItsPart) {
    constexpr int kWidth = 20, kHeight = 12;                    // a quarter of the picture's
    constexpr uint32_t kCropInfo = ANDROID_SCALER_CROP_REGION;  // any tag of four numbers
    VYNVendorTagMap tags{{"com.kelmar.ezr.CropInfo", kCropInfo}};
    const auto record = photo();
    record->pVendorTAG = &tags;
    // Left, top, width and height. The picture is 80 wide, so of the 200 columns asked for from 40
    // on only 40 remain; the 24 rows from 8 on fit.
    const int32_t part[] = {40, 8, 200, 24};  // beyond the right edge
    ASSERT_EQ(0, add_camera_metadata_entry(record->logicMetadata[0], kCropInfo, part, std::size(part)));
    record->allocSideRecords();
    LocalHDRInfo& hdr = *record->pLocalHDRInfo;
    hdr.localHdrData.gainMapWidth = kWidth;
    hdr.localHdrData.gainMapHeight = kHeight;
    // The mask is one row of 240 bytes, although it stands for 12 rows of 20.
    hdr.linearMaskBuffer = gray(kWidth * kHeight, 1, 33, 0);
    {
        const PlaneLock mask(hdr.linearMaskBuffer, kLockReadWrite);
        // Each cell holds its own index, at most 239, so a value tells from which row and column
        // it came.
        for (int i = 0; i < kWidth * kHeight; ++i) mask.planes.planes[0].data[i] = i;
    }
    process(*record);
    ASSERT_EQ(1u, pictures.size());
    EXPECT_EQ(40u, pictures[0].width);
    EXPECT_EQ(24u, pictures[0].height);
    // The maps have a quarter of the picture's width and height, so the part of 40 x 24 at (40, 8)
    // is 10 x 6 at (10, 2) in them.
    EXPECT_EQ(10, hdr.localHdrData.gainMapWidth);
    EXPECT_EQ(6, hdr.localHdrData.gainMapHeight);
    const PlaneLock mask(hdr.linearMaskBuffer, kLockRead);
    ASSERT_TRUE(mask);
    // The first cell kept is row 2, column 10, which is 50. The last is row 7, column 19, which is
    // 159, and it lies at index 59 because the rows are packed without gaps.
    EXPECT_EQ(2 * kWidth + 10, mask.planes.planes[0].data[0]);
    EXPECT_EQ(7 * kWidth + 19, mask.planes.planes[0].data[6 * 10 - 1]);
}

TEST_F(Delivery, TenBitSamplesAreHighAgainWhenTheyAreEncoded) {
    process(*photo({}, 54));
    ASSERT_EQ(1u, pictures.size());
    // Samples left in the low bits, 280 instead of 17920, would come out almost black.
    EXPECT_NEAR(70, pictures[0].luma, 2);
}

TEST_F(Delivery, TheEncodersInputAndOutputAreWrittenForDebugging) {
    VYNDump::setDumpPath("/sdcard/spdebug/");
    standin::property("vendor.kelmar.vyn.debug.jpegdump", "1");
    process(*photo());
    // Switched off before the checks, so that the dump does not stay on for whatever follows.
    standin::property("vendor.kelmar.vyn.debug.jpegdump", nullptr);
    std::vector<std::string> names;
    for (const auto& file : std::filesystem::directory_iterator(phone.path("/sdcard/spdebug/JPEG")))
        if (file.file_size() > 0) names.push_back(file.path().filename().string().substr(14));
    // A directory is listed in no fixed order.
    EXPECT_THAT(names, testing::UnorderedElementsAre(testing::EndsWith("_JPEGEncodeIn.yuv"),
                                                     testing::StartsWith("_jpegdump__"), "_APP_jpegdump__80x48.jpg"));
}

TEST_F(Delivery, AFailedEncodeGivesThePictureItself) {
    // This output format is what makes the encode fail here.
    const auto record = photo({{"output_format", "17"}});
    process(*record);
    const callback_data_t result = only();
    // A size of 0 tells the client that the buffer holds the picture and not a JPEG.
    EXPECT_EQ(0, result.codecSize);
    EXPECT_EQ(record->vynInputBuff[0].imageBuffer, result.image.imageBuffer);
}

TEST_F(Delivery, MissingMetadataHasDefaults) {
    const auto record = photo({{"burst_capture_type", "2"}, {"cshot_path", "burst"}});
    // The pointer is cleared in the same step, so that the record does not free the metadata a
    // second time.
    free_camera_metadata(std::exchange(record->logicMetadata[0], nullptr));
    process(*record);
    // Without an orientation the rotation is 90, and without a strength the noise reduction is 0.
    EXPECT_EQ(90, only().rotation);
    EXPECT_EQ(0u, only().noiseReductionStrength);
    EXPECT_EQ("burst", textOf(only(), "cshot_path"));
}

TEST_F(Delivery, ARawImageWithoutAWriterIsReported) {
    const int fd = open("/dev/null", O_WRONLY | O_CLOEXEC);
    // HEIF is asked for as well, but the raw image decides the format of the result.
    const auto record = photo({{"dng_fd", std::to_string(fd)}, {"heif_enable", "1"}});
    record->rawImage = VYN_NEW(RawImage);
    // A format for which there is no writer, so the write must fail and its code turn up in the
    // error list.
    record->rawImage->format = static_cast<RawImage::Format>(3);
    process(*record);
    EXPECT_EQ(2u, only().outputFormat);
    EXPECT_EQ(nullptr, only().image.imageBuffer);
    EXPECT_EQ("raw", textOf(only(), "defer_picture_format"));
    KV errors;
    bool trigger = false;
    VYNErrorCode::getErrorCodeList(errors, trigger);
    EXPECT_EQ("82:-1", VYNParamsHolder::get(errors, "capture_error_code"));
    EXPECT_EQ(fd, record->param("dng_fd", -1)) << "still to be closed by the end of the capture";
    // Closing succeeds only if nobody has closed the descriptor before.
    EXPECT_EQ(0, close(fd));
}

TEST_F(Delivery, AnotherApplicationsJpegIsOverwritten) {
    const auto first = photo();
    std::vector<uint8_t> jpeg;
    // Replaces the fixture's callback. The bytes are copied during the call, because the buffer is
    // not the test's to keep.
    inCallback = [&](const Message& message) {
        if (message.type != 0) return;
        const callback_data_t& result = message.results[0];
        const PlaneLock lock(result.image.imageBuffer, kLockRead);
        if (lock) jpeg.assign(lock.planes.planes[0].data, lock.planes.planes[0].data + result.codecSize);
    };
    process(*first);
    ASSERT_FALSE(jpeg.empty());

    for (const bool fits : {true, false}) {
        const auto record = photo({{"is_single_jpeg_from_3rd_app", "1"}});
        AHardwareBuffer*& input = record->vynInputBuff[0].imageBuffer;
        VYN_BUFFER_RELEASE(input);
        // For a JPEG of 1000 bytes the buffer has 3000 in the first round, more than enough, and
        // 984 in the second, too few for the same picture again.
        const uint32_t room = jpeg.size() + (fits ? 2000 : -16);
        ASSERT_EQ(0, camVynBufferAllocate(room, 1, 33, &input, 0x33, nullptr));
        AHardwareBuffer* const original = input;
        {
            const PlaneLock lock(input, kLockReadWrite);
            // The filling makes bytes that nobody has written recognisable. The last 16 bytes of
            // the JPEG are missing in both rounds, so the input lacks its end marker.
            memset(lock.planes.planes[0].data, 0xEE, room);
            memcpy(lock.planes.planes[0].data, jpeg.data(), jpeg.size() - 16);
        }
        process(*record);
        EXPECT_EQ(nullptr, record->vynInputBuff[0].imageBuffer);
        // The very same buffer must come back, moved from the first slot to the second.
        ASSERT_EQ(original, record->vynInputBuff[1].imageBuffer);
        const PlaneLock lock(original, kLockRead);
        // With room to spare the rest is zeroed, so no 0xEE is left at the end. Otherwise the last
        // byte is 0xD9, the second half of the JPEG end marker, so the shortened file still has a
        // proper end.
        EXPECT_EQ(fits ? 0 : 0xD9, lock.planes.planes[0].data[room - 1]);
        const BufferRef decoded = decodeJpeg(lock.planes.planes[0].data, room);
        EXPECT_TRUE(decoded);
    }
}

TEST_F(Delivery, ARawPictureOutlivesAFailedDevelopment) {
    // Acts like a development that gives its input away and then fails.
    const auto losePicture = [](PictralData* data) {
        VYN_BUFFER_RELEASE(std::exchange(data->vynInputBuff[0].imageBuffer, nullptr));
        return -12;
    };
    control.on(testalgos::PROCESS, ALGO_TYPE_PRE_RAW2YUV, {.run = losePicture});
    const auto record = photo({}, 32);
    AHardwareBuffer* const raw = record->vynInputBuff[0].imageBuffer;
    process(*record);
    // The picture must have been held elsewhere before the development ran, as its slot was empty
    // afterwards.
    EXPECT_EQ(only().image.imageBuffer, raw);
}

// Its samples would stay where the algorithms have them, or the camera.
TEST_F(Delivery, APictureOfTenBitsIsNotBlackWhenALockFails) {
    inCallback = [this](const Message& message) {
        // Comes first, since look() takes locks of its own that must succeed.
        standin::failLocks(0, 0);  // not those of the client
        if (message.type == 0) pictures.push_back(look(message.results[0]));
    };
    for (int locks = 0; locks < 2; ++locks) {
        const auto record = photo({}, 54);
        // The failure hits the first lock in one round and the second in the other, so both
        // conversions of the samples are met.
        standin::failLocks(locks, 1);
        process(*record);
        EXPECT_NEAR(70, pictures.back().luma, 2) << "after " << locks << " locks";
    }
}

TEST_F(Delivery, EachOfSeveralPicturesHasItsResult) {
    // The three pictures differ in width and gray, so a mix-up in their order would be seen.
    const auto record = photo({{"ai_cut_enable", "1"}});
    record->vynInputBuff[1].imageBuffer = gray(64, 32, 17, 90);
    record->vynInputBuff[2].imageBuffer = gray(32, 32, 54, 110);
    alignSamples(record->vynInputBuff[2].imageBuffer, false);  // as the algorithms leave it
    record->outputCount = 3;
    process(*record);
    const auto results = messages(0);
    ASSERT_EQ(3u, results.size());
    const uint32_t widths[] = {80, 64, 32};
    for (int i = 0; i < 3; ++i) {
        const callback_data_t& result = results[i].results[0];
        EXPECT_EQ(widths[i], pictures[i].width);
        // The gray values were 70, 90 and 110.
        EXPECT_NEAR(70 + 20 * i, pictures[i].luma, 2);
        EXPECT_EQ("3", textOf(result, "resultinfo_output_picture_count"));
        EXPECT_EQ(std::to_string(i), textOf(result, "resultinfo_output_picture_index"));
        // The times gather over the capture: the first result has one entry, the second two and
        // the third three.
        EXPECT_EQ(i + 1, countOf(result, "cb_timer_codec_time"));
        // Each picture has left its slot with its result, which is why no buffer is left at the
        // end.
        EXPECT_EQ(nullptr, record->vynInputBuff[i].imageBuffer);
    }
    EXPECT_EQ(buffersBefore, standin::liveBuffers());

    // A count of 0 must not mean that nothing is delivered: the picture in the first slot still
    // gets its result.
    record->outputCount = 0;
    record->vynInputBuff[0].imageBuffer = gray(16, 16, 17, 50);
    process(*record);
    EXPECT_EQ("jpeg", textOf(messages(0).back().results[0], "defer_picture_format"));
}

TEST_F(Delivery, SideBlocksEndWithTheResult) {
    void* const block = VYN_MALLOC(64);
    // The address of the block travels as a decimal number in a text parameter.
    const auto record = photo(
        {{"watermark.device.addr", std::to_string(reinterpret_cast<int64_t>(block))}, {"watermark.device.size", "64"}});
    process(*record);
    EXPECT_EQ("", record->param("watermark.device.addr")) << "nobody must free it again";
}

TEST_F(Delivery, ADebugFrameHasAShortResult) {
    const auto record = photo({{"flash_status", "1"}});
    algos->debug3ASyncPost(record.get());
    EXPECT_EQ(80u, pictures.at(0).width);
    // A parameter such as the flash status is not passed on here, unlike in a full result.
    EXPECT_EQ(3u, only().params.size());
    // The record holds 9, which this result leaves out, while the rotation is still taken from the
    // metadata.
    EXPECT_EQ(0, only().appAlgoFlag);
    EXPECT_EQ(270, only().rotation);
}

TEST_F(Delivery, AFinishedCaptureIsKnownAsDelivered) {
    VYNCaptureModeManager& captures = *VYNCaptureModeManager::getInstance();
    // Entered under 7, the identity that photo() gives, so the delivery finds this very info.
    const auto* const info = captures.createCaptureProcessDataIfNeed(7, VYNCapMode{});
    EXPECT_FALSE(info->mDelivered);
    process(*photo());
    EXPECT_TRUE(info->mDelivered);
    // The manager outlives the test, so its entry is removed. The info must not be used after
    // this.
    captures.uninit();
}

// ---- side data

TEST_F(Delivery, TimesOfThePipelineStepsHaveTheirKeys) {
    const auto record = capture({}, {{"preprocess_end", "90"}, {"cb_timer_proc_queue_wait", "10"}});
    // Each step has a name, a start and an end. "_P" is dropped from the key, "_PP" stays and
    // "_P2" becomes "-2", with 30 - 10 = 20, 21 and 22 as times. hdr_I gives 20 and not its full
    // 40, aisd_I has no entry of its own, and names without such an ending are left out.
    record->stepTimes = {{"mfnr_P", 10, 30},  {"mfnr_PP", 10, 31}, {"mfnr_P2", 10, 32}, {"hdr_I", 80, 120},
                         {"aisd_I", 80, 100}, {"plain", 1, 2},     {"", 1, 2}};
    // The list is global and is added to, so it has to be emptied before each part of the test.
    gReserveValue.clear();
    algos->appendAlgoTimes4Callback(record.get());
    EXPECT_THAT(entries(), ElementsAre("cb_timer_proc_queue_wait=10", "cb_timer_mfnr=20", "cb_timer_mfnr_PP=21",
                                       "cb_timer_mfnr-2=22", "cb_timer_hdr_I=20"));

    gReserveValue.clear();
    record->algoFlag = {ALGO_TYPE_FACE_RESTORE, ALGO_TYPE_HYBRIDRAW};
    record->pParamsHolder->set("aigc_flag", 5);
    algos->addAlgoQrbData(record.get());
    // The case was never set and is told as -1, while the flag comes from the parameters.
    EXPECT_THAT(entries(), ElementsAre("hr_case_id=-1", "aigc_flag=5"));
}

TEST_F(Delivery, FaceBeautyParametersComeFromTheMetadata) {
    const auto record = photo({{"zoom_ratio", "2.5"}});
    const int32_t sensitivity = 800, boost = 150;
    add_camera_metadata_entry(record->logicMetadata[0], ANDROID_SENSOR_SENSITIVITY, &sensitivity, 1);
    record->cameraId = 3;
    record->fbExtra = 11;
    algos->setFbParam(record.get());
    // Without a boost in the metadata the sensitivity is taken as it is.
    EXPECT_EQ(800, record->fbParam.sensitivity);
    add_camera_metadata_entry(record->logicMetadata[0], ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST, &boost, 1);
    algos->setFbParam(record.get());
    // The boost is in percent: 800 * 150 / 100 = 1200.
    EXPECT_EQ(1200, record->fbParam.sensitivity);
    EXPECT_EQ(2.5f, record->fbParam.zoomRatio);
    EXPECT_EQ(3, record->fbParam.cameraId);
    EXPECT_EQ(11u, record->fbParam.extra);
}

TEST_F(Delivery, TheWatermarkBlockHoldsTheDescriptionAndItsElements) {
    const auto record = capture({});
    WatermarkMasterInfo& info = record->watermarkMaster;
    info.head = 5;
    // The text must be cut so that its terminator still fits: the last letter is at 66 and the
    // zero at 67, just before the next value at 68.
    info.text1 = std::string(100, 'a');  // longer than its field
    info.value = 6;
    info.text2.assign(1, 'b');
    info.tail[1][15] = 9;
    callback_data_t result;
    // Starts at 1 to show that the size is added to the total and does not replace it: 1 + 248 =
    // 249.
    unsigned total = 1;
    const auto block = [&] {
        // Without this, the size and the address of the earlier block would still be in the list.
        result.params.clear();
        algos->setWaterMarkMasterExtenderInfo(&result, record.get(), total);
        // The block is freed by whoever takes its address out of the result, here by the returned
        // owner.
        return std::unique_ptr<uint8_t, NativeFree>(
            reinterpret_cast<uint8_t*>(VYNParamsHolder::get<int64_t>(result.params, "watermark_master_params_addr")));
    };
    const auto plain = block();
    EXPECT_EQ("248", textOf(result, "watermark_master_params_size"));
    EXPECT_EQ(249u, total);
    EXPECT_EQ(5, plain.get()[0]);
    EXPECT_EQ('a', plain.get()[66]);
    EXPECT_EQ(0, plain.get()[67]);
    EXPECT_EQ(6, plain.get()[68]);
    EXPECT_EQ('b', plain.get()[70]);
    // Byte 214 holds the number of elements: 0 here and 1 further down.
    EXPECT_EQ(0, plain.get()[214]);
    EXPECT_EQ(9, plain.get()[247]);

    WatermarkOverlayElement element;
    element.head = 1;
    element.dataA = {2, 3};
    element.fixed[0] = 4;
    element.dataB = {5};
    element.encoded = {static_cast<uint8_t*>(VYN_MALLOC(3)), 3};
    // The escapes are octal, so "\10" is one byte with the value 8.
    memcpy(element.encoded.pData, "\6\7\10", 3);
    element.tail = 9;
    record->watermarkOverlayElements.push_back(std::move(element));
    const auto whole = block();
    // The element takes 38 bytes: 248 + 38 = 286.
    EXPECT_EQ("286", textOf(result, "watermark_master_params_size"));
    EXPECT_EQ(1, whole.get()[214]);
    // The head has 4 bytes, dataA stands without a length, and the fixed part has 16 bytes. dataB
    // and the encoded picture each have a length of 4 bytes before them, and the tail takes 4: 4 +
    // 2 + 16 + 4 + 1 + 4 + 3 + 4 = 38.
    const uint8_t expected[] = {1, 0, 0, 0, 2, 3, 4, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0,
                                0, 0, 0, 1, 0, 0, 0, 5, 3, 0, 0, 0, 6, 7, 8, 9, 0, 0, 0};
    EXPECT_EQ(0, memcmp(whole.get() + 216, expected, sizeof(expected)));
    // The tail of the description comes after the elements, so its last byte has moved from 247 to
    // 247 + 38 = 285.
    EXPECT_EQ(9, whole.get()[285]);
}

}  // namespace
