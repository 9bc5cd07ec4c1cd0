// What the capture manager writes into the work records of a capture.

#include "CaptureManagerTest.h"

#include <cstring>
#include <functional>

namespace {

using testing::ElementsAre;

PictralData* recordOf(const KV& params, std::initializer_list<AlgoType> algos = {}, VYNCapMode mode = CAP_MODE_COMMON) {
    PictralData* record = makeRecord(nullptr).release();
    takeParams(*record, params);
    for (const auto& [key, value] : params) record->pParamsHolder->set(key, value);  // the manager's own, too
    record->algoFlag = algos;
    record->capMode = mode;
    return record;
}

class Records : public CaptureManagerTest {
protected:
    Records() { create(); }

    // A look at the record that a call of the client object brings.
    void see(const char* call, std::function<void(PictralData&)> look) {
        testalgos::control().seeRecord = [=](const std::string& made, PictralData* record) {
            if (made == call) look(*record);
        };
    }
};

TEST_F(Records, ExpectTheFramesThatTheFeatureTakes) {
    const struct {
        KV params;
        int frames;
    } cases[] = {
        {{{"capture_feature_type", "73"}, {"capture_request_num", "4"}}, 7},
        {{{"capture_feature_type", "61"},
          {"capture_request_num", "3"},
          {"captureStreamNumber", "2"},
          {"previewdecision_request_mixed_format", "true"}},
         7},
        {{{"capture_request_num", "5"}, {"captureStreamNumber", "2"}}, 5},
        {{{"capture_feature_type", "50"}, {"capture_request_num", "2147483647"}, {"captureStreamNumber", "9"}},
         INT32_MAX},
        {{}, 0},
    };
    for (const auto& each : cases)
        EXPECT_EQ(manager->getCaptureFrameNum(RecordPtr(recordOf(each.params)).get()), each.frames)
            << testing::PrintToString(each.params);
}

TEST_F(Records, KeepFramesTogetherForAlgorithmsThatWantThemAtTheEnd) {
    const struct {
        std::initializer_list<AlgoType> algos;
        VYNCapMode mode;
        const char* feature;
        bool oneByOne;
    } cases[] = {
        {{ALGO_TYPE_MFLL}, CAP_MODE_COMMON, "0", true},
        {{ALGO_TYPE_TURBO_HDR}, CAP_MODE_COMMON, "0", false},
        {{ALGO_TYPE_BOKEH}, CAP_MODE_PORTRAIT, "0", true},
        {{ALGO_TYPE_BOKEH, ALGO_TYPE_AINR}, CAP_MODE_PORTRAIT, "0", false},
        {{ALGO_TYPE_FUSION, ALGO_TYPE_MFLL}, CAP_MODE_COMMON, "0", false},
        {{ALGO_TYPE_SUPERNIGHT}, CAP_MODE_COMMON, "0", true},
        {{ALGO_TYPE_SUPERNIGHT}, CAP_MODE_NIGHT, "0", false},
        {{ALGO_TYPE_PORTRAIT_SUPERNIGHT}, CAP_MODE_FRONT_NIGHT, "0", false},
        {{}, CAP_MODE_COMMON, "67", false},
    };
    for (const auto& each : cases) {
        const RecordPtr record(recordOf({{"capture_feature_type", each.feature}}, each.algos, each.mode));
        EXPECT_EQ(manager->needCallAddFrame(record.get()), each.oneByOne) << &each - cases;
    }
}

// Cameras count in steps of their own, which the first capture must know, too.
TEST_F(Records, CountExposuresInSixthsFromTheFirstFrame) {
    camera_metadata* const made = allocate_camera_metadata(1, 16);
    const camera_metadata_rational_t step{1, 3};
    add_camera_metadata_entry(made, ANDROID_CONTROL_AE_COMPENSATION_STEP, &step, 1);
    init_info info;
    info.params = {{"capture_mode", "common"}, {"camera_id", "0"}, {"logic_camera_id", "0"}};
    info.staticMetadata = made;
    manager->init(info);
    free_camera_metadata(made);
    int64_t ev = 0;
    see("client.beforeProcess", [&ev](PictralData& record) { ev = record.vynInputBuff[0].evValue; });
    const KV params = capture(1, {{"capture_algo_list", "vyn_algo_hybridraw"}, {"capture_request_num", "1"}});
    ASSERT_EQ(manager->startCapture(params, 0), 0);
    image_info_t image = frame(1);
    VYN_FREE(image.logicMetadata);
    image.logicMetadata = metadata(ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION, -3);
    ASSERT_EQ(add(params, image), 0);
    ASSERT_EQ(request(params), 0);
    ASSERT_TRUE(waitForEnds(1));
    EXPECT_EQ(ev, -6);
}

TEST_F(Records, OfAStartNameItsAlgorithmsAndNeverMoreFramesThanSlots) {
    init({{"capture_process_disable_algo_list", "vyn_algo_ainr"}});
    init({{"capture_process_disable_algo_list", "vyn_algo_hdr"}, {"init_for_defer_job", "1"}});
    std::vector<AlgoType> algos;
    int frames = -1;
    see("client.startCapture", [&](PictralData& record) {
        algos = record.algoFlag;
        frames = record.frameNum;
    });
    const KV params = capture(
        1, {{"capture_algo_list", "vyn_algo_hdr,unknown,vyn_algo_ainr,vyn_algo_hdr"}, {"capture_request_num", "99"}});
    ASSERT_EQ(manager->startCapture(params, 0), 0);
    EXPECT_THAT(algos, ElementsAre(4, 4)) << "the settings of deferred jobs are not those of live captures";
    EXPECT_EQ(frames, 24);
}

TEST_F(Records, KeepWhatTheStartSaidWhenTheRequestLeavesItOut) {
    init();
    PictralHead head;
    see("client.beforeProcess", [&](PictralData& record) { head = record; });
    const KV params = capture(9, {{"capture_mode", "portrait"}, {"camera_id", "1"}, {"logic_camera_id", "3"}});
    ASSERT_EQ(manager->startCapture(params, 0), 0);
    ASSERT_EQ(add({{"capture_algo_list", "vyn_algo_mfll"}}, frame(5)), 0);
    ASSERT_EQ(request({{"meta_index", "7"}}), 0);
    ASSERT_TRUE(waitForEnds(1));
    EXPECT_EQ(head.identity, 9);
    EXPECT_EQ(head.capMode, CAP_MODE_FRONT_PORTRAIT);
    EXPECT_EQ(head.logicCameraId, 3);
    EXPECT_EQ(head.frameIndex, 5);
    EXPECT_EQ(head.metaIndex, 0) << "the base frame is one of those that came";
}

TEST_F(Records, OfStoredCapturesGetTheirBlocksBack) {
    init();
    std::string device = "none";
    int64_t shortBlock = -1, early = -1;
    see("client.beforeProcess", [&](PictralData& record) {
        if (const char* block = getAddress<const char>(record, "watermark.device.addr")) device.assign(block, 3);
        shortBlock = record.param<int64_t>("thdr_grf_info", -1);
        early = record.param<int64_t>("watermark.params.addr", -1);
    });
    ProcessDataResult preview;
    const KV params = capture(1, {{"capture_job_type", "1"}});
    ASSERT_EQ(manager->startCapture(params, 0), 0);
    const KV stored = with(params, {{"preview_result_data_ptr", std::to_string(reinterpret_cast<intptr_t>(&preview))},
                                    {"watermark.device.size", "3"},
                                    {"watermark.device.buffer", "abcd"},
                                    {"watermark.params.buffer", "xyz"},
                                    {"watermark.params.size", "3"},
                                    {"thdr_grf_info", "too short"}});
    ASSERT_EQ(add(stored, frame(1)), 0);
    ASSERT_EQ(request(stored), 0);
    ASSERT_TRUE(waitForEnds(1));
    EXPECT_EQ(device, "abc");
    EXPECT_EQ(shortBlock, 0);
    EXPECT_EQ(early, 0) << "the size stands before the bytes";
}

// ---- frames

class Frames : public Records {
protected:
    // Fills a frame's record and a capture record, which keeps the frame until its end.
    int fill(const KV& params, image_info_t image, VYNCapMode mode = CAP_MODE_COMMON) {
        frameRecord.reset(recordOf(with({{"need_call_add_frame", "0"}}, params), {}, mode));
        frameRecord->inputOwner = OWNS_NOTHING;
        frameRecord->frameNum = 4;
        const int size = manager->fillProcParamParallel(frameRecord.get(), {image}, captureRecord.get(), false, 0);
        return size;
    }

    RecordPtr captureRecord{recordOf({})};
    RecordPtr frameRecord;
};

TEST_F(Frames, NameTheCameraThatLeads) {
    constexpr uint32_t kPipeline = 0x80000000;
    standin::tagTypes({{kPipeline, TYPE_INT32}});
    init_info info;
    info.vendorTags = {{"com.kelmar.vyn.sat.snapshot.master.pipeline", std::to_string(kPipeline)}};
    manager->init(info);
    const struct {
        VYNCapMode mode;
        int pipeline;
        const char* camera;
        int role;
    } cases[] = {
        {CAP_MODE_PORTRAIT, 2, "0", 0}, {CAP_MODE_FRONT_PORTRAIT, 2, "0", 1}, {CAP_MODE_COMMON, 0, "0", 2},
        {CAP_MODE_COMMON, 1, "0", 0},   {CAP_MODE_COMMON, 2, "0", 3},         {CAP_MODE_COMMON, 9, "0", 0},
        {CAP_MODE_COMMON, 9, "1", 1},
    };
    for (const auto& each : cases) {
        image_info_t image = frame(1);
        VYNMetadata::setMetadata(image.logicMetadata, kPipeline, &each.pipeline, 1);
        EXPECT_GT(fill({{"camera_id", each.camera}}, image, each.mode), 0);
        EXPECT_EQ(frameRecord->param("master_role", -1), each.role) << &each - cases;
    }
}

TEST_F(Frames, Have10BitSamplesInTheLowBits) {
    image_info_t image = frame(1, 0, kP010);
    const auto sample = [&] {
        const PlaneLock lock(image.imageBuffer, kLockReadWrite);
        return reinterpret_cast<uint16_t*>(lock.planes.planes[0].data);
    };
    *sample() = 1023 << 6;
    EXPECT_GT(fill({}, image), 0);
    EXPECT_EQ(*sample(), 1023);
    EXPECT_GT(fill({{"capture_job_type", "1"}}, frame(2, 0, kP010)), 0) << "stored captures were converted before";
    *sample() = 640;
    EXPECT_EQ(captureRecord->frameNum, 2);
}

TEST_F(Frames, AreReplacedByTheirCrop) {
    standin::Phone phone;
    configure(phone, R"("com.kelmar.vyn.raw.input.crop.support": {"type": "int", "value": [1]})");
    init();
    const size_t before = standin::liveBuffers();
    uint32_t width = 0;
    see("client.beforeProcess", [&](PictralData& record) {
        VynBufferDesc desc;
        camVynBufferDesc(record.vynInputBuff[0].imageBuffer, &desc);
        width = desc.width;
    });
    const KV params = capture(1, {{"operation_mode", "32816"}, {"capture_request_num", "1"}});
    ASSERT_EQ(manager->startCapture(params, 0), 0);
    ASSERT_EQ(add(params, frame(1, 0, kRaw16)), 0);
    EXPECT_EQ(standin::liveBuffers(), before + 1) << "the camera's buffer goes at once";
    EXPECT_THAT(ends(), ElementsAre(Message{kReleaseImages, 0})) << "and the client's image with it";
    ASSERT_EQ(request(params), 0);
    ASSERT_TRUE(waitForEnds(2));
    EXPECT_EQ(width, 32u);
    manager.reset();
    EXPECT_EQ(standin::liveBuffers(), before);
}

TEST_F(Frames, OfSelfPortraitsAreTurned) {
    standin::Phone phone;
    configure(phone, R"("com.kelmar.rear.self.mirror": {"type": "int", "value": [1]})");
    const struct {
        int sensor, jpeg, turned;
    } cases[] = {{270, 90, 270}, {90, 0, 0}, {90, 90, 270}, {90, 180, 180}, {90, 270, 90}};
    for (const auto& each : cases) {
        const RecordPtr record(recordOf({}));
        record->logicMetadata[0] = metadata(ANDROID_JPEG_ORIENTATION, each.jpeg);
        record->frameNum = 1;
        const RecordPtr other(recordOf({}));
        const MetaRef sensor(metadata(ANDROID_SENSOR_ORIENTATION, each.sensor));
        manager->updateOrientation(other.get(), record.get(), record->logicMetadata[0], sensor.get());
        EXPECT_EQ(VYNMetadata::getValue(record->logicMetadata[0], ANDROID_JPEG_ORIENTATION, int32_t{-1}), each.turned)
            << each.sensor << ", " << each.jpeg;
    }
}

// Roles and frame ids of images and of tuning data, and the slot where each of the latter goes; -1: released.
TEST_F(Frames, GetTheirTuningData) {
    struct Image {
        int role;
        int64_t frameId;
        int slot;
    };
    const struct {
        const char* name;
        std::vector<Image> images, tuning;
    } cases[] = {
        {"two cameras", {{0, 5, 0}, {2, 5, 1}}, {{6, 5, 1}, {4, 5, 0}}},
        {"one camera, whatever the role", {{0, 5, 0}, {0, 6, 1}}, {{6, 6, 1}, {6, 5, 0}}},
        {"none for a frame, two for another", {{0, 5, 0}, {2, 5, 1}}, {{4, 5, 0}, {4, 5, -1}, {4, 9, -1}}},
        {"depth", {{0, 5, 0}}, {{17, 5, 0}, {17, 6, -1}}},
    };
    const size_t before = standin::liveBuffers();
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        const RecordPtr record(recordOf({{"need_call_add_frame", "0"}}));
        for (const Image& image : each.images) {
            VYNBufferInfo& slot = record->vynInputBuff[record->frameNum++];
            record->appInputImages.push_back(frame(image.frameId, image.role));
            image_info_t& made = record->appInputImages.back();
            slot.imageBuffer = made.imageBuffer;
            slot.role = image.role;
            slot.frameId = image.frameId;
            VYN_FREE(made.logicMetadata);
            VYN_FREE(made.physicMetadata);
        }
        std::vector<AHardwareBuffer*> buffers;
        for (const Image& image : each.tuning) {
            record->appInputImages.push_back(frame(image.frameId, image.role));
            image_info_t& made = record->appInputImages.back();
            buffers.push_back(made.imageBuffer);
            VYN_FREE(made.logicMetadata);
            VYN_FREE(made.physicMetadata);
        }
        manager->remapImageAndTdata(record.get());
        for (size_t i = 0; i < each.tuning.size(); ++i) {
            const Image& image = each.tuning[i];
            if (image.slot < 0) {
                EXPECT_EQ(record->appInputImages[each.images.size() + i].imageBuffer, nullptr);
                continue;
            }
            const VYNBufferInfo& slot = record->vynInputBuff[image.slot];
            EXPECT_EQ(image.role == 17 ? slot.subImageBuffer : slot.tdataBuffer, buffers[i]);
        }
    }
    EXPECT_EQ(standin::liveBuffers(), before);
}

// ---- bitmaps

TEST_F(Records, OfBitmapsChangeThemOnlyWithSuccess) {
    init({{"capture_algo_list", "vyn_algo_mfll"}});
    std::vector<uint8_t> pixels(16 * 16 * 4, 100);
    const std::vector<uint8_t> original = pixels;
    buffer_info_t bitmap;
    bitmap.data = pixels.data();
    bitmap.format = 1;
    bitmap.width = bitmap.height = 16;
    bitmap.stride = 64;
    const auto process = [&](const char* algos) {
        return manager->processBitmap(bitmap, {{"capture_algo_list", algos}}, metadata(ANDROID_JPEG_ORIENTATION, 0));
    };
    standin::failAllocations(0, 1);
    EXPECT_EQ(process("[vyn_algo_mfll]"), -1);
    EXPECT_EQ(process("[]"), 0);
    testalgos::control().on(testalgos::PROCESS, ALGO_TYPE_MFLL, {.result = 3});
    for (const char* algos : {"[vyn_algo_mfll]", "[vyn_algo_mfll,vyn_algo_lpnr]"}) EXPECT_EQ(process(algos), -1);
    for (const auto& [width, height] : {std::pair(32u, 16u), {16u, 32u}, {8u, 16u}}) {
        const auto reshape = [width, height](PictralData* record) {
            AHardwareBuffer*& image = record->vynInputBuff[0].imageBuffer;
            VYN_BUFFER_RELEASE(image);
            return VYNMemTrace::HardwareBuff::allocate(width, height, 17, &image, 0x33, "test", 1);
        };
        testalgos::control().on(testalgos::PROCESS, ALGO_TYPE_MFLL, {.run = reshape});
        EXPECT_EQ(process("[vyn_algo_mfll]"), -1) << width << "x" << height;
    }
    EXPECT_EQ(pixels, original);

    const auto brighten = [](PictralData* record) {
        const PlaneLock lock(record->vynInputBuff[0].imageBuffer, kLockReadWrite);
        memset(lock.planes.planes[0].data, 200, size_t{lock.planes.planes[0].rowStride} * lock.planes.height);
        return 0;
    };
    testalgos::control().on(testalgos::PROCESS, ALGO_TYPE_MFLL, {.run = brighten});
    for (const auto& [width, height] : {std::pair(16u, 16u), {15u, 16u}, {16u, 15u}, {15u, 15u}}) {
        SCOPED_TRACE(std::to_string(width) + "x" + std::to_string(height));
        std::fill(pixels.begin(), pixels.end(), 100);
        bitmap.width = width;
        bitmap.height = height;
        EXPECT_EQ(process("[vyn_algo_mfll]"), 0);
        for (uint32_t i = 0; i < 16 * 16; ++i) EXPECT_EQ(pixels[4 * i] > 150, i % 16 < width && i / 16 < height) << i;
    }
}

}  // namespace
