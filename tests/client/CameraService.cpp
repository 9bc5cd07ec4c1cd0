// The phone's camera service: beauty in the preview and in pictures, without a client object of the algorithm library.

#include <pictral/CameraService.h>

#include "encode/JpegDecode.h"
#include "encode/Ramps.h"
#include "fixtures/TestAlgos.h"
#include "standin.h"

#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include <android/hardware_buffer.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <system/camera_metadata.h>

#include <condition_variable>
#include <cstring>
#include <future>
#include <mutex>

using namespace testalgos;
using testing::ElementsAre;

namespace {

constexpr uint32_t kNv21 = 17, kBlob = 33, kNv12 = 35, kYv12 = 0x32315659;

// A copy of one service result, kept after the callback has returned. The buffers are bare
// pointers, for comparing with those that the test owns.
struct Answer {
    int type;
    AHardwareBuffer* buffer;
    std::vector<AHardwareBuffer*> buffers;
    int64_t time;
    bool valid;
};
// Guards g_answers, which onResult() fills and nextAnswer() empties. They are global because the
// callback is a plain function and its context is not used.
std::mutex g_mutex;
std::condition_variable g_came;
std::vector<Answer> g_answers;

void onResult(int type, service_result_t* result, void*, const KV&) {
    const std::lock_guard lock(g_mutex);
    g_answers.push_back({type, result->buffer, result->buffers, result->timeStamp, result->valid != 0});
    g_came.notify_all();
}

// Takes the oldest answer. ADD_FAILURE does not stop the test, so after 30 seconds the caller gets
// type -1, which is neither a picture (0) nor a preview frame (1).
Answer nextAnswer() {
    std::unique_lock lock(g_mutex);
    if (!g_came.wait_for(lock, std::chrono::seconds(30), [] { return !g_answers.empty(); })) {
        ADD_FAILURE() << "no result came";
        return {-1, nullptr, {}, 0, false};
    }
    Answer answer = g_answers.front();
    g_answers.erase(g_answers.begin());
    return answer;
}

BufferRef picture(uint32_t format, uint32_t width = 64, uint32_t height = 48) {
    AHardwareBuffer* buffer = nullptr;
    EXPECT_EQ(camVynBufferAllocate(width, height, format, &buffer, 0x33, nullptr), 0);
    return BufferRef(buffer);
}

class CameraService : public testing::Test {
protected:
    // The property and the library file are set up before the instance is created, and the calls
    // noted so far are dropped, so a test sees only its own.
    CameraService() {
        standin::property("ro.hardware", "qcom");
        phone.library("/odm/lib64/libquillalgos.so", kFile);
        control().forgetCalls();
        EXPECT_EQ(createVYNInstance(onResult, 1), 1);
    }
    // The instance goes first, since it may still hold buffers or deliver answers; only then do
    // the count of buffers and the emptying of g_answers mean anything. The test's own BufferRefs
    // are already gone, as the test body has ended.
    ~CameraService() override {
        destoryVYNInstance();
        EXPECT_EQ(standin::liveBuffers(), 0u);
        free_camera_metadata(metadata);
        g_answers.clear();
    }
    // Hands over one frame with role 0. The tests expect 1 once initVYN() has been called and 2
    // before that or after uninitVYN(). An answer comes in both cases and has to be fetched, or
    // the next nextAnswer() would return it instead.
    int preview(AHardwareBuffer* buffer, int64_t time) {
        const uint32_t role = 0;
        return addPreviewFrameToVYN(&buffer, &role, 1, metadata, time, time, {});
    }
    int capture(AHardwareBuffer* buffer, int64_t time, const KV& params) {
        const uint32_t role = 0;
        return VYNProcessCaptureFrames(&buffer, &role, 1, &metadata, time, time, params);
    }

    standin::Phone phone;
    camera_metadata* metadata = allocate_camera_metadata(4, 64);
};

TEST_F(CameraService, GetsItsFramesBackWithWhatWasDone) {
    const BufferRef frame = picture(kNv21), photo = picture(kNv21);
    EXPECT_EQ(preview(frame.get(), 1), 2);  // too early
    const Answer early = nextAnswer();
    EXPECT_EQ(early.type, 1);
    EXPECT_EQ(early.buffer, frame.get());
    EXPECT_FALSE(early.valid);

    // It returns 1 although it is given no callback, and the answers below still arrive through
    // onResult().
    EXPECT_EQ(createVYNInstance(nullptr, 0), 1);  // the first one stays
    initVYN(metadata, {{"vyn_fb_init_enable", "1"}, {"vyn_mimsy_init_enable", "1"}}, {}, 64, 48);
    EXPECT_EQ(capture(photo.get(), 5, {{"avatar_json_info", "NULL"}}), 0);
    Answer answer = nextAnswer();
    EXPECT_EQ(answer.type, 0);
    EXPECT_EQ(answer.time, 5);
    EXPECT_TRUE(answer.valid);
    EXPECT_EQ(capture(photo.get(), 6, {{"avatar_json_info", "{}"}}), 0);
    EXPECT_EQ(nextAnswer().time, 6);
    // Three calls for two captures together, so neither runs the whole chain again for the other.
    // The order is fixed because the second capture starts after the answer of the first.
    EXPECT_THAT(control().calls({"process "}),
                ElementsAre("process face_info", "process face_beauty", "process mimsy"));
    EXPECT_TRUE(control().calls({"client."}).empty());
    EXPECT_EQ(preview(frame.get(), 7), 1);
    answer = nextAnswer();
    EXPECT_EQ(answer.time, 7);
    EXPECT_THAT(answer.buffers, ElementsAre(frame.get()));
    uninitVYN();
    EXPECT_EQ(preview(frame.get(), 8), 2);
    EXPECT_FALSE(nextAnswer().valid);
}

// The notice that the former use has ended may come at any time before the preview is ready again.
TEST_F(CameraService, PhotosRightAfterANewBeginningAreValid) {
    std::promise<void> begunAgain;
    Node& node = control().nodes["preview_fb"];
    // Holds the end of the first use back until begunAgain is set, which happens after the second
    // initVYN(). The handler then replaces itself along with the node's other settings, so a later
    // end does not wait. It could not run twice anyway: get_future() throws on its second call.
    node.uninit = [&] {
        begunAgain.get_future().wait();
        node = {.initMs = 100};
    };
    initVYN(metadata, {{"vyn_fb_init_enable", "1"}}, {}, 64, 48);
    // Without this wait, uninitVYN() might come before the node was begun, and there would be no
    // former use to end.
    ASSERT_TRUE(control().waitForCall("node.init preview_fb"));
    uninitVYN();
    initVYN(metadata, {{"vyn_fb_init_enable", "1"}}, {}, 64, 48);
    // Must come before set_value(): the second node.init may be noted right after that, and
    // forgetting it would keep the loop below from ending.
    control().forgetCalls();
    begunAgain.set_value();
    const BufferRef photo = picture(kNv21);
    // Takes photos until the node begins for the second time; each one before that must be a valid
    // picture.
    for (int time = 1; control().calls({"node.init"}).empty(); ++time) {
        EXPECT_EQ(capture(photo.get(), time, {}), 0);
        const Answer answer = nextAnswer();
        ASSERT_EQ(answer.type, 0) << time;
        ASSERT_TRUE(answer.valid) << time;
    }
}

// It has no way to give back a buffer of the library.
TEST_F(CameraService, FindsThePreviewInItsOwnBuffers) {
    initVYN(metadata, {{"vyn_fb_init_enable", "1"}}, {}, 64, 48);
    const auto firstSample = [](const BufferRef& frame) {
        // The temporary lock lasts until the end of the full expression, so the sample is read
        // while the buffer is locked.
        return *PlaneLock(frame.get(), kLockRead).planes.planes[0].data;
    };
    int processed = 0;
    // The limit makes the test fail at the count below, instead of running for ever, if the node
    // never gets ready.
    for (int time = 1; time <= 2000 && processed < 3; ++time) {  // the first ones come back while the node starts
        const BufferRef frame = picture(kNv21);
        ASSERT_EQ(preview(frame.get(), time), 1);
        const Answer answer = nextAnswer();
        EXPECT_THAT(answer.buffers, ElementsAre(frame.get()));
        ASSERT_TRUE(!answer.buffer || answer.buffer == frame.get()) << time;
        // A first sample of 1 marks a processed frame. Each turn has a buffer of its own, so one
        // frame is not counted twice.
        processed += firstSample(frame) == 1;
    }
    EXPECT_EQ(processed, 3);
}

// The picture of another application is replaced in its own buffer, if the new one fits.
TEST_F(CameraService, BeautifiesJpegsWhereTheyAre) {
    initVYN(metadata, {{"vyn_fb_init_enable", "1"}}, {}, 64, 48);
    const auto brighten = [](PictralData* data) {
        const PlaneLock lock(data->vynInputBuff[0].imageBuffer, kLockReadWrite);
        if (!lock) return -1;
        const VynBufferPlane& luma = lock.planes.planes[0];
        // Fills whole rows, padding included. Widening to size_t first keeps the product from
        // being computed in a narrower type.
        memset(luma.data, 200, size_t{luma.rowStride} * luma.scanline);
        return 0;
    };
    control().on(PROCESS, ALGO_TYPE_FACE_BEAUTY, {.run = brighten});
    const ramps::Bytes jpeg =
        ramps::Picture{.width = 64, .height = 48, .samples = [](int, int, int) { return 100; }}.encode();
    // Decodes what the blob holds now. A picture that cannot be decoded gives -1, far from both
    // expected values.
    const auto brightness = [](const BufferRef& blob) {
        const PlaneLock lock(blob.get(), kLockRead);
        const BufferRef image = decodeJpeg(lock.planes.planes[0].data, lock.planes.size);
        const PlaneLock pixels(image.get(), kLockRead);
        return pixels ? pixels.planes.planes[0].data[0] : -1;
    };
    for (const bool fits : {true, false}) {
        SCOPED_TRACE(fits);
        // A blob is one row, so its width is its size in bytes. With 100,000 bytes to spare the
        // brightened picture replaces the old one and 200 is read; with none, the old one stays
        // and 100 is read, and the answer is valid all the same.
        const BufferRef blob = picture(kBlob, jpeg.size() + (fits ? 100'000 : 0), 1);
        {
            // This lock ends with the inner block, before the capture needs the buffer.
            const PlaneLock lock(blob.get(), kLockReadWrite);
            memcpy(lock.planes.planes[0].data, jpeg.data(), jpeg.size());
        }
        EXPECT_EQ(capture(blob.get(), 5, {}), 0);
        const Answer answer = nextAnswer();
        EXPECT_EQ(answer.type, 0);
        EXPECT_TRUE(answer.valid);
        EXPECT_THAT(answer.buffers, ElementsAre(blob.get()));
        // JPEG is lossy, so a flat 100 or 200 may come back slightly changed.
        EXPECT_NEAR(brightness(blob), fits ? 200 : 100, 2);
    }
    control().on(PROCESS, ALGO_TYPE_FACE_BEAUTY, {});
}

TEST_F(CameraService, CopiesPicturesBetweenLayouts) {
    // One sample in the last column and row of chroma, which every layout keeps elsewhere.
    const auto sample = [](const BufferRef& image, bool red) -> uint8_t& {
        AHardwareBuffer_Planes planes;
        EXPECT_EQ(AHardwareBuffer_lockPlanes(image.get(), 0x33, -1, nullptr, &planes), 0);
        AHardwareBuffer_unlock(image.get(), nullptr);
        const AHardwareBuffer_Plane& plane = planes.planes[red ? 2 : 1];
        // A 64x48 picture has 32x24 chroma samples, so the last is in column 31 of row 23. The
        // pixel stride covers both kinds of layout: with interleaved chroma it is 2 and the sample
        // lies 62 bytes into its row, with separate planes it is 1 and the offset is 31.
        return static_cast<uint8_t*>(plane.data)[23 * plane.rowStride + 31 * plane.pixelStride];
    };
    for (const uint32_t from : {kNv21, kNv12, kYv12}) {
        for (const uint32_t to : {kNv21, kNv12, kYv12}) {
            SCOPED_TRACE(testing::PrintToString(from) + " " + testing::PrintToString(to));
            // The target is wider than the source, 130 against 64, so the copy has to go by rows
            // and keep each sample at its column.
            const BufferRef source = picture(from), target = picture(to, 130);
            sample(source, false) = 40;
            sample(source, true) = 200;
            hardwarewbufferMemcpy(source.get(), target.get());
            EXPECT_EQ(sample(target, false), 40);
            EXPECT_EQ(sample(target, true), 200);
        }
    }
    // Nothing is expected of the samples here; the copy only has to return when a lock fails.
    standin::failLocks(0, 1);
    const BufferRef source = picture(kNv21), target = picture(kNv21);
    hardwarewbufferMemcpy(source.get(), target.get());
}

}  // namespace
