// The picture that a client gets of the base frame alone, ahead of the whole capture.

#include "algo/AlgoTest.h"
#include "reference/process/QuickAlgoList.h"
#include "reference/process/VYNRefFrameProcessor.h"

#include <pictral/VYNCoreLog.h>
#include <system/camera_metadata.h>

#include <GLES3/gl3.h>

#include <array>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <mutex>
#include <numeric>
#include <set>
#include <thread>

namespace {

using namespace std::chrono_literals;
using testalgos::REF_INIT;
using testalgos::REF_PROCESS;
using testalgos::REF_TEXTURE;
using testing::ElementsAre;
using testing::IsEmpty;

// kNv21 is the format that start() uses by default. The tests with kRaw16 need a raw2yuv step
// before there is a picture, kP010 sends 16-bit samples through the GPU route, and kY16 serves as
// an image that can't be encoded.
constexpr uint32_t kNv21 = 17, kRaw16 = 32, kBlob = 33, kP010 = 54, kY16 = 0x20363159;
// Side of the frames and also the preview size that start() asks for. Tests that must tell the
// preview picture from another size pick different numbers, such as 512 by 384 or 2 * kSide.
constexpr int kSide = 128;

// Adds up every byte of the locked buffer, which serves as a cheap measure of brightness and as a
// check for changes. Two images with the same sum look alike to it, so the tests fill whole images
// with one value and compare sums that lie far apart.
uint64_t sumOf(AHardwareBuffer* image) {
    const PlaneLock lock(image, kLockRead);
    const auto* bytes = lock.planes.planes[0].data;
    return std::accumulate(bytes, bytes + lock.planes.size, uint64_t{0});
}

void fill(AHardwareBuffer* image, int value) {
    const PlaneLock lock(image, kLockReadWrite);
    memset(lock.planes.planes[0].data, value, lock.planes.size);
}

// Stands in for an algorithm that works in place. Setting every byte to 255 gives the largest sum
// a buffer can have, so a picture that went through it is brighter than any frame filled by
// start(). The 0 reports success.
int paintWhite(PictralData* record) {
    fill(record->vynInputBuff[0].imageBuffer, 255);
    return 0;
}

// Plays an algorithm that hands back a new image. The slot takes over the single reference of the
// new buffer, and the reference it held to the old one is released here. If the release were
// missing, the destructor's count of live buffers would fail.
int replaceImage(PictralData* record, uint32_t format) {
    AHardwareBuffer* made = nullptr;
    EXPECT_EQ(VYNMemTrace::HardwareBuff::allocate(kSide, kSide, format, &made, 0x20003, "test", 1), 0);
    VYN_BUFFER_RELEASE(std::exchange(record->vynInputBuff[0].imageBuffer, made));
    return 0;
}

// Fixture around one capture record and the processor behind algos. The client's callback runs on
// whatever thread delivers the message; it stores a sum and perhaps a JPEG under the mutex and
// wakes awaitPictures(), which is how the test thread keeps in step with the worker. The
// destructor then checks that buffers and blocks were all given back, so each test is a leak test
// too.
class QuickPicture : public AlgoTest {
protected:
    QuickPicture() {
        VYNMemTrace::s_dumpEnable = true;
        // Keeps upscaling on the REF_PROCESS route, where the handlers of most tests sit. The GPU
        // tests turn it on again for themselves.
        control.offered[REF_TEXTURE][ALGO_TYPE_UPSCALE] = false;
        for (const char* library : {"libquillyuv.so", "libquillclarity.so"})
            phone.library((std::string("/odm/lib64/") + library).c_str(),
                          (std::string(COMPANIONS_DIR "/") + library).c_str());
        // What the client sees, while it sees it.
        inCallback = [this](const Message& message) {
            // Type 1 carries the pictures and the notices without an image. Other types, such as
            // the watermark request of type 14, must not be counted, or awaitPictures() would
            // return too early.
            if (message.type != 1) return;
            const callback_data_t& result = message.results[0];
            const auto image =
                reinterpret_cast<AHardwareBuffer*>(VYNParamsHolder::get<int64_t>(result.params, "ref_buffer", 0));
            std::lock_guard lock(mutex);
            // A message without an image adds 0, so sums grows by exactly one for each message of
            // type 1 and its size can be waited for. The bytes are read here, during the callback,
            // and not later from the stored message.
            sums.push_back(image ? sumOf(image) : 0);
            // Only codecSize bytes of the buffer are the encoded file, so the copy stops there.
            // Pictures that aren't encoded add nothing, hence an index into jpegs is not an index
            // into sums.
            if (result.codecSize > 0) {
                const PlaneLock jpeg(result.image.imageBuffer, kLockRead);
                jpegs.emplace_back(jpeg.planes.planes[0].data, jpeg.planes.planes[0].data + result.codecSize);
            }
            come.notify_all();
        };
    }
    // The order matters: the record gives up its frames and the processor its worker and copies
    // before anything is counted. A buffer still alive or a block count other than the one at the
    // start means that some path kept what it should have released.
    ~QuickPicture() override {
        record.reset();
        algos.reset();
        EXPECT_EQ(standin::liveBuffers(), 0u);
        EXPECT_EQ(VYNMemTrace::s_nativeUsingSize, mBlocks);
        VYNMemTrace::s_dumpEnable = false;
    }

    // A capture as its request finds it.
    void start(const std::vector<AlgoType>& list, const KV& more = {}, uint32_t format = kNv21, int frames = 2) {
        // Later starts in one test reuse the same processor, with the algorithms it has already
        // set up. A test that needs a new one resets algos first.
        if (!algos) makeInterface(true);
        record = capture(list, {{"quick_jpeg", "1"},
                                {"quick_jpeg_version", "2"},
                                {"capture_feature_type", "4"},
                                {"preview_width", std::to_string(kSide)},
                                {"preview_height", std::to_string(kSide)}});
        // Set after the defaults, so an entry in more replaces the one above with the same key:
        // {"capture_feature_type", "3"} wins over "4".
        for (const auto& [key, value] : more) record->pParamsHolder->set(key, value);
        // Counts from 1 and comes back as the timeStamp of the message, which tells the tests
        // which start a picture belongs to.
        record->identity = ++identity;
        // Makes frames that can be told apart: the first has bytes of 10 and timestamp 1000, the
        // second bytes of 20 and timestamp 2000. A base frame at index i is therefore known by
        // 1000 * (i + 1).
        for (int i = 0; i < frames; ++i) {
            VYNBufferInfo& slot = record->vynInputBuff[record->frameNum++];
            EXPECT_EQ(VYNMemTrace::HardwareBuff::allocate(kSide, kSide, format, &slot.imageBuffer, 0x20003, "test", 1),
                      0);
            fill(slot.imageBuffer, 10 * (i + 1));
            slot.timestamp = 1000 * (i + 1);
        }
        record->metaIndex = frames - 1;
        algos->onStartCapture(record.get());
    }
    // Goes through the whole preprocessing, including the choice of the base frame. Tests that
    // call process() directly skip that choice and must set ref_frame_index and
    // ref_frame_timestamp themselves.
    void request() {
        algos->preprocess(record.get(), [](PictralData*) {});
    }
    // Gives metadata with room for one entry but none in it. Only the copy made by VYNMetadata
    // leaves this function, and it belongs to the caller; the plain one is freed at once.
    static camera_metadata* newMetadata() {
        camera_metadata* const none = allocate_camera_metadata(1, 8);
        camera_metadata* const made = VYNMetadata::copyMetadata(none);
        free_camera_metadata(none);
        return made;
    }
    // The request as the selection ends it: with a share of the base frame.
    static int process(VYNRefFrameProcessor& processor, PictralData& data, int base) {
        // The callback's address travels as decimal text in the parameters.
        data.pParamsHolder->set("jni_custom_data_callback_ptr",
                                std::to_string(reinterpret_cast<intptr_t>(&AlgoTest::onData)));
        std::vector<VYNBufferInfo> buffers{data.vynInputBuff[base]};
        // The list passed on shares its image with the record, so it needs a reference of its own.
        // The processor uses up that one, and the record's stays as it was.
        VYN_BUFFER_ACQUIRE(buffers[0].imageBuffer);
        std::vector<void*> logic{newMetadata()}, physic;
        const int result = processor.process(&data, buffers, logic, physic, nullptr);
        // Holds whatever the result is: even a refused request must take the buffers and the
        // metadata off the caller's hands, or they would leak.
        EXPECT_TRUE(buffers.empty() && logic.empty());
        return result;
    }
    // The count is the total since the test began, not since the last call, so callers pass 1,
    // then 2, and so on. The messages returned are also all of them so far; the newest is at the
    // back. After 20 seconds the test is marked as failed but goes on.
    std::vector<Message> awaitPictures(size_t count) {
        std::unique_lock lock(mutex);
        EXPECT_TRUE(come.wait_for(lock, 20s, [&] { return sums.size() >= count; }));
        return messages(1);
    }
    // Looks only into the first result of the message; at() throws if there is none.
    static std::string find(const Message& message, const char* key) {
        return VYNParamsHolder::get(message.results.at(0).params, key);
    }
    // Stops the processor so that nothing more arrives. Needed before a test claims that something
    // did not happen, before it reads plain variables the worker wrote, and before locals that a
    // handler refers to go out of scope, since algos outlives the test body.
    void finish() { algos->getRefFrameProcessor()->stop(); }

    std::unique_ptr<PictralData> record;
    int64_t identity = 0;
    std::mutex mutex;  // over what follows
    std::condition_variable come;
    std::vector<uint64_t> sums;  // of the images
    std::vector<std::vector<uint8_t>> jpegs;

private:
    const uint64_t mBlocks = VYNMemTrace::s_nativeUsingSize;  // in use before the test
};

TEST_F(QuickPicture, ComesOfTheBaseFrameWhichStaysAsItWas) {
    const struct {
        const char* type;
        // Index of the frame expected as the base: type "4" leads to the second frame with
        // timestamp 2000, type "3" to the first with 1000.
        int base;
    } cases[] = {{"4", 1}, {"3", 0}};  // of a scaled copy; of the frame itself
    for (const auto& [type, base] : cases) {
        SCOPED_TRACE(type);
        control.on(REF_PROCESS, ALGO_TYPE_UPSCALE, {.run = paintWhite});
        start({ALGO_TYPE_MFNR, ALGO_TYPE_UPSCALE}, {{"capture_feature_type", type}});
        AHardwareBuffer* const frame = record->vynInputBuff[base].imageBuffer;
        const uint64_t before = sumOf(frame);
        request();
        // Each start gives one picture here, so identity is also the number of pictures to wait
        // for.
        const Message message = awaitPictures(static_cast<size_t>(identity)).back();
        EXPECT_EQ(message.results[0].timeStamp, identity);
        EXPECT_EQ(message.results[0].refTimestamp, 1000 * (base + 1));
        EXPECT_EQ(message.results[0].codecSize, 0);
        EXPECT_NE(find(message, "ref_buffer"), "0");
        EXPECT_GT(sums.back(), before);
        // The algorithm painted its input white, yet the frame keeps its sum. For type "3" this
        // shows that even an unscaled frame is handed over as a copy.
        EXPECT_EQ(sumOf(frame), before);
        record.reset();  // the capture may end first
    }
    finish();
    // One refInit and one refUninit around two captures: the algorithm stays set up between them.
    // MFNR is listed by both captures but is never called for the quick picture.
    EXPECT_THAT(control.calls({"ref"}),
                ElementsAre("refInit upscale", "refProcess upscale", "refProcess upscale", "refUninit upscale"));
}

TEST_F(QuickPicture, TakesAlongWhatAlgorithmsTellOfIt) {
    control.on(REF_PROCESS, ALGO_TYPE_UPSCALE, {.run = [](PictralData* data) {
                   // Two blocks, the struct and its four bytes, change owner through an address
                   // written as text. Nothing here frees them, so whoever takes the picture's
                   // parameters must free both; otherwise the destructor finds more memory in use
                   // than before.
                   auto* const told = static_cast<LocalAwbDebugData*>(VYN_MALLOC(sizeof(LocalAwbDebugData)));
                   *told = {4, static_cast<uint8_t*>(VYN_MALLOC(4))};
                   data->pParamsHolder->set("local_awb_debuginfo", std::to_string(reinterpret_cast<intptr_t>(told)));
                   return 0;
               }});
    start({ALGO_TYPE_UPSCALE});
    request();
    awaitPictures(1);  // the end of the test counts the blocks
}

TEST_F(QuickPicture, AFailedAlgorithmLeavesNoPictureAndStopsTheOthers) {
    control.on(REF_PROCESS, ALGO_TYPE_UPSCALE, {.result = 5});
    start({ALGO_TYPE_UPSCALE, ALGO_TYPE_RAW2YUV});
    request();
    // No picture will come to wait for, so the worker is stopped before its calls and messages are
    // judged. RAW2YUV comes second in the list and must not run after the failure.
    finish();
    EXPECT_THAT(control.calls({"refProcess"}), ElementsAre("refProcess upscale"));
    EXPECT_THAT(messages(1), IsEmpty());
}

TEST_F(QuickPicture, WithoutOneTheCaptureGoesOn) {
    start({}, {{"is_from_camera_extension", "1"}});
    request();
    start({}, {{"quick_jpeg_version", "1"}});
    request();  // nobody asked for the second kind yet: only the notice
    // Of two starts only one message arrives, and its timeStamp of 2 below shows that it belongs
    // to the second. The capture from the camera extension gets not even a notice.
    EXPECT_EQ(awaitPictures(1).size(), 1u);
    EXPECT_EQ(find(messages(1)[0], "ref_buffer"), "0");
    EXPECT_EQ(messages(1)[0].results[0].timeStamp, 2);

    // The same capture asked again, and one whose base frame is unknown: everything is given back.
    VYNRefFrameProcessor& processor = *algos->getRefFrameProcessor();
    // The record already carries ref_frame_process_done from the request above, so this is
    // refused. With that mark and the timestamp removed, the second refusal has another cause: the
    // base frame can't be identified.
    EXPECT_EQ(process(processor, *record, 0), -1);
    record->pParamsHolder->remove("ref_frame_process_done");
    record->pParamsHolder->remove("ref_frame_timestamp");
    EXPECT_EQ(process(processor, *record, 0), -1);
    // Only the record's own reference is left, so both refused calls released the one that
    // process() had added.
    EXPECT_EQ(standin::stateOf(record->vynInputBuff[0].imageBuffer).references, 1);
}

// The record of a start has the first frame only, whichever one its capture will be judged by.
TEST_F(QuickPicture, AlgorithmsFindTheMetadataOfTheFrameThatPreparesThem) {
    std::atomic<bool> isThere = false;
    control.on(REF_INIT, ALGO_TYPE_UPSCALE, {.run = [&](PictralData* data) {
                   isThere = data->logicMetadata[data->metaIndex] != nullptr;
                   return 0;
               }});
    makeInterface(true);
    const auto own = capture({ALGO_TYPE_UPSCALE}, {{"quick_jpeg_version", "2"}});
    for (int i = 0; i < 2; ++i) {
        addFrame(*own, i);
        own->logicMetadata[i] = newMetadata();
    }
    // Slot 1 is filled in own, but the data made for preparing the algorithms has only the first
    // frame. Passing this index on unchanged would point the handler at a slot without metadata,
    // which isThere would reveal.
    own->metaIndex = 1;
    EXPECT_EQ(algos->getRefFrameProcessor()->init(own.get(), VYN_INIT, false), 0);
    // init() returns before the algorithm is necessarily set up, so the test waits for the call
    // itself.
    EXPECT_TRUE(control.waitForCall("refInit upscale"));
    finish();
    EXPECT_TRUE(isThere);
}

// ---- raw frames

TEST_F(QuickPicture, OnlyComesWhenItIsWanted) {
    phone.library("/odm/lib64/libarcsoft_turbo_hdr_grf.so", COMPANIONS_DIR "/libarcsoft_turbo_hdr_grf.so");
    control.on(REF_PROCESS, ALGO_TYPE_RAW2YUV, {.run = [](PictralData* data) { return replaceImage(data, kNv21); }});
    // Not asked for, of a cancelled capture, and the usual one.
    const KV cases[] = {{{"quick_jpeg", "0"}}, {{"need_clear_pipeline", "1"}}, {}};
    for (KV params : cases) {
        // Each case is copied by the loop because this entry is added to it. The starts get
        // identities 1, 2 and 3, and the single message expected at the end has timeStamp 3, that
        // of the case without extra parameters.
        params.push_back({"capture_feature_type", "9"});
        start({ALGO_TYPE_TURBO_HDR}, params, kRaw16);
        request();
        // The base frame is chosen in all three cases; leaving out the quick picture must not
        // leave out the choice that the capture itself relies on.
        EXPECT_NE(record->param("ref_frame_index", -1), -1);
    }
    finish();
    ASSERT_EQ(messages(1).size(), 1u);
    EXPECT_EQ(messages(1)[0].results[0].timeStamp, 3);
}

// The quick picture is made of a binned frame, the final one of the frames as they are.
TEST_F(QuickPicture, LeavesTheFramesOfItsCaptureAsTheyWere) {
    start({}, {{"capture_feature_type", "56"}, {"is_from_camera_extension", "1"}}, kRaw16);
    request();
    EXPECT_EQ(record->param("is_quad_to_binning_done"), "1");
    EXPECT_FALSE(record->param("raw_remosaic_done", false));
}

TEST_F(QuickPicture, ARawFrameIsDevelopedAndStaysRawInItsCapture) {
    control.on(REF_PROCESS, ALGO_TYPE_RAW2YUV, {.run = [](PictralData* data) { return replaceImage(data, kNv21); }});
    makeInterface(true);
    VYNRefFrameProcessor& processor = *algos->getRefFrameProcessor();
    // Takes the place of the selection, which process() skips. The version must stay last in the
    // list: pop_back() below removes it, and the default "2" of start() applies from then on.
    KV chosen = {{"ref_frame_index", "0"}, {"ref_frame_timestamp", "1000"}, {"quick_jpeg_version", "1"}};
    start({}, chosen, kRaw16, 1);
    EXPECT_EQ(process(processor, *record, 0), 0);
    EXPECT_EQ(find(awaitPictures(1)[0], "ref_buffer"), "0") << "nobody is there to develop it";
    chosen.pop_back();
    // The first round does not wait for raw2yuv to be set up, the second does. The picture has to
    // come either way, so a request that arrives early must not be given up.
    for (const bool isReady : {false, true}) {
        start({}, chosen, kRaw16, 1);
        EXPECT_TRUE(!isReady || control.waitForCall("refInit raw2yuv"));
        EXPECT_EQ(process(processor, *record, 0), 0);
        EXPECT_NE(find(awaitPictures(isReady ? 3 : 2).back(), "ref_buffer"), "0");
        EXPECT_EQ(standin::stateOf(record->vynInputBuff[0].imageBuffer).references, 1);
    }
    // One that can't be developed is no picture; the client hears of the frame all the same.
    control.on(REF_PROCESS, ALGO_TYPE_RAW2YUV, {.result = 1});
    start({}, chosen, kRaw16, 1);
    // Still 0: the request itself was accepted, and the failure shows only in the message, whose
    // ref_buffer is "0".
    EXPECT_EQ(process(processor, *record, 0), 0);
    EXPECT_EQ(find(awaitPictures(4)[3], "ref_buffer"), "0");
}

// The worker is busy while the capture goes on with its frames, or gives them back: that of the picture, and a darker
// one beside it, with its tuning data.
TEST_F(QuickPicture, TheWorkerGetsRawFramesOfItsOwn) {
    std::set<const AHardwareBuffer*> read;
    // Remembers each buffer an algorithm is shown, but only on threads other than the client's;
    // calls on the client's own thread may use the capture's frames. A slot without tuning data
    // puts a null pointer into the set.
    const auto look = [&, client = std::this_thread::get_id()](PictralData* data) {
        for (int i = 0; i < data->frameNum && std::this_thread::get_id() != client; ++i)
            read.insert({data->vynInputBuff[i].imageBuffer, data->vynInputBuff[i].tdataBuffer});
        return 0;
    };
    control.on(REF_PROCESS, ALGO_TYPE_UPSCALE, {.run = look});
    control.on(REF_PROCESS, ALGO_TYPE_RAW2YUV, {.run = [&](PictralData* data) {
                   look(data);
                   return replaceImage(data, kNv21);
               }});
    size_t pictures = 0;
    // Both settings of the parallel switch with enough memory, then once with an allocation that
    // fails.
    for (const auto& [isParallel, hasMemory] : {std::pair("0", true), std::pair("1", true), std::pair("0", false)}) {
        SCOPED_TRACE(std::string(isParallel) + (hasMemory ? "" : " without memory"));
        // Configured before start() builds a new interface, which is why record and algos are
        // reset in every round.
        configure(std::string(R"("com.kelmar.vyn.quick.bitmap.r2y.parallel": {"type": "int", "value": [)") +
                  isParallel + "]}");
        record.reset();
        algos.reset();
        read.clear();
        control.forgetCalls();
        start({ALGO_TYPE_UPSCALE}, {{"ref_frame_index", "0"}, {"ref_frame_timestamp", "1000"}}, kRaw16, 2);
        record->pParamsHolder->set("jni_custom_data_callback_ptr", reinterpret_cast<intptr_t>(&AlgoTest::onData));
        ASSERT_TRUE(control.waitForCall("refInit raw2yuv"));
        AHardwareBuffer*& tuning = record->vynInputBuff[1].tdataBuffer;
        EXPECT_EQ(VYNMemTrace::HardwareBuff::allocate(64, 1, kBlob, &tuning, 0x20003, "test", 1), 0);
        std::vector<VYNBufferInfo> buffers{record->vynInputBuff[0], record->vynInputBuff[1]};
        // Three more references, one for each buffer that the list shares with the record: the two
        // images and the tuning data of the darker frame. The processor uses them up.
        for (AHardwareBuffer* shared : {buffers[0].imageBuffer, buffers[1].imageBuffer, tuning})
            VYN_BUFFER_ACQUIRE(shared);
        std::vector<void*> logic, physic;
        // Lets one allocation pass and fails the next one. The client still gets its message, only
        // without an image, and the algorithms see fewer than three buffers.
        if (!hasMemory) standin::failAllocations(1, 1);  // for the darker frame
        EXPECT_EQ(algos->getRefFrameProcessor()->process(record.get(), buffers, logic, physic, nullptr), 0);
        EXPECT_EQ(find(awaitPictures(++pictures).back(), "ref_buffer") != "0", hasMemory);
        // The set is written by the worker without a lock, so the worker has to be stopped before
        // it is read.
        finish();
        EXPECT_EQ(read.size() >= 3, hasMemory);
        // None of the record's buffers may have reached the worker. The test for tdataBuffer keeps
        // null out of the comparison, because read may hold a null of its own.
        for (const VYNBufferInfo& frame : {record->vynInputBuff[0], record->vynInputBuff[1]})
            EXPECT_FALSE(read.contains(frame.imageBuffer) || (frame.tdataBuffer && read.contains(frame.tdataBuffer)));
    }
}

// A camera may deliver more than the user saw. Live frames are cut as they come, stored ones for the quick picture.
TEST_F(QuickPicture, OfAStoredRawFrameShowsWhatALiveOneWould) {
    configure(R"("com.kelmar.vyn.raw.input.crop.support": {"type": "int", "value": [1]})");
    std::vector<std::array<int, 5>> seen;  // the image's width, then the region in it
    control.on(REF_PROCESS, ALGO_TYPE_RAW2YUV, {.run = [&](PictralData* data) {
                   VynBufferDesc image;
                   camVynBufferDesc(data->vynInputBuff[0].imageBuffer, &image);
                   const rect_info_t& region = data->cropRect;
                   seen.push_back({int(image.width), region.left, region.top, region.right, region.bottom});
                   return replaceImage(data, kNv21);
               }});
    makeInterface(true);
    size_t pictures = 0;
    // The live frame is 128 wide, the stored one 256 with a region covering all of it. Both must
    // reach raw2yuv with the same width and region, so the stored frame is cut down on the way.
    for (const bool isStored : {false, true}) {
        const int side = isStored ? 2 * kSide : kSide;
        const auto own = capture({}, {{"quick_jpeg_version", "2"},
                                      {"operation_mode", "32816"},
                                      {"capture_job_type", isStored ? "1" : "0"},
                                      {"ref_frame_index", "0"},
                                      {"ref_frame_timestamp", "1000"}});
        AHardwareBuffer*& frame = own->vynInputBuff[own->frameNum++].imageBuffer;
        EXPECT_EQ(VYNMemTrace::HardwareBuff::allocate(side, side, kRaw16, &frame, 0x20003, "test", 1), 0);
        // Assigns through the base type so that only the four coordinates change and any further
        // members of cropRect keep their values.
        static_cast<android::__tag_rect&>(own->cropRect) = {0, 0, side, side};
        VYNRefFrameProcessor& processor = *algos->getRefFrameProcessor();
        processor.init(own.get(), VYN_QUICK_INIT, false);
        EXPECT_EQ(process(processor, *own, 0), 0);
        awaitPictures(++pictures);
        // The cut applies to what the quick picture works on. The capture keeps its full region
        // and is left with a single reference to its frame.
        EXPECT_EQ(own->cropRect.right, side);
        EXPECT_EQ(standin::stateOf(frame).references, 1);
    }
    finish();
    ASSERT_EQ(seen.size(), 2u);
    EXPECT_EQ(seen[0], seen[1]);
}

// ---- algorithms on the GPU

// Turns the colours of the current texture around, in the other one.
int invert(PictralData* record) {
    VYNBufferInfo& slot = record->vynInputBuff[0];
    GLuint framebuffer = 0;
    glGenFramebuffers(1, &framebuffer);
    glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
    // Attaches the other texture and clears it to white without reading the current one. The
    // result is the same whatever the frame showed, so a bright sum proves that it came from this
    // texture.
    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, slot.textureIdAlt, 0);
    glClearColor(1, 1, 1, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    glDeleteFramebuffers(1, &framebuffer);
    // This tells the caller where the result is. Without the swap the picture would be read from
    // the texture that was never drawn on.
    std::swap(slot.textureId, slot.textureIdAlt);
    return 0;
}

// 10-bit samples as algorithms have them, in the low bits. Gives the size.
uint32_t paintGrey(AHardwareBuffer* image) {
    const PlaneLock lock(image, kLockReadWrite);
    uint8_t* const bytes = lock.planes.planes[0].data;
    // A sample of 512 is half of the 10-bit range, as 128 is half of the 8-bit one. It has to be
    // written as 16-bit units; a memset would put the same value into both halves of a sample.
    if (lock.planes.format == kP010)
        std::fill_n(reinterpret_cast<uint16_t*>(bytes), lock.planes.size / 2, uint16_t{512});
    else
        memset(bytes, 128, lock.planes.size);
    return lock.planes.size;
}

TEST_F(QuickPicture, TextureAlgorithmsWorkOnTheGpuOrElseInMemory) {
    control.offered[REF_TEXTURE][ALGO_TYPE_UPSCALE] = true;
    control.offered[REF_TEXTURE][ALGO_TYPE_WATERMARK] = true;  // drawn at the end, with the application's bitmaps
    // Atomic because the test thread changes it while the handler reads it elsewhere. It is
    // changed only after the previous picture has arrived, so each picture has one clear setting.
    std::atomic<bool> isKept = true;
    control.on(REF_TEXTURE, ALGO_TYPE_UPSCALE, {.run = [&](PictralData* data) { return isKept ? 0 : invert(data); }});
    control.on(REF_PROCESS, ALGO_TYPE_UPSCALE, {.run = paintWhite});
    size_t pictures = 0;
    for (const uint32_t format : {kNv21, kP010}) {
        SCOPED_TRACE(format);
        const KV ofFrame = {{"capture_feature_type", "3"}, {"is_vyn_parallel_mode", "1"}};
        isKept = true;
        start({ALGO_TYPE_MFNR, ALGO_TYPE_UPSCALE}, ofFrame, format);
        // Painted between start() and request(), so that the quick picture is made from grey and
        // not from the 10 that start() wrote.
        const uint32_t bytes = paintGrey(record->vynInputBuff[0].imageBuffer);
        request();
        awaitPictures(++pictures);
        // The client has the ten bits high.
        const double grey = format == kP010 ? 128.0 * bytes / 2 : 128.0 * bytes;
        // For P010, 512 moved to the high bits is 512 * 64 = 32768, or 0x8000. Its bytes are 0x00
        // and 0x80, which add up to 128 for every two bytes, hence the division by 2. The
        // tolerance of 0.6 per byte leaves room for rounding in the colour conversion.
        EXPECT_NEAR(static_cast<double>(sums.back()), grey, bytes * 0.6) << "passed the GPU unchanged";

        isKept = false;
        start({ALGO_TYPE_MFNR, ALGO_TYPE_UPSCALE}, ofFrame, format);
        request();
        awaitPictures(++pictures);
        EXPECT_GT(sums.back(), grey) << "white from the other texture";
    }
    // Neither format fell back to the route in memory, although a handler for it was ready.
    EXPECT_THAT(control.calls({"refProcess"}), IsEmpty());

    standin::gl(false);  // the context stays, but shows no more images
    start({ALGO_TYPE_MFNR, ALGO_TYPE_UPSCALE}, {{"capture_feature_type", "3"}});
    request();
    awaitPictures(++pictures);
    EXPECT_THAT(control.calls({"refProcess"}), ElementsAre("refProcess upscale"));
    control.forgetCalls();
    // The next start builds its interface while images can't be shown at all, unlike the one
    // before, which already had a context. Both must end in refProcess.
    record.reset();
    algos.reset();

    start({ALGO_TYPE_MFNR, ALGO_TYPE_UPSCALE}, {{"capture_feature_type", "3"}});
    request();
    awaitPictures(++pictures);
    EXPECT_THAT(control.calls({"refProcess"}), ElementsAre("refProcess upscale"));
    standin::gl(true);
    start({ALGO_TYPE_MFNR, ALGO_TYPE_UPSCALE, ALGO_TYPE_WATERMARK}, {{"capture_feature_type", "3"}});
    // Cleared after start() and before request(), so that only the calls for this picture count. A
    // processor that had to fall back once must use the texture route again as soon as it works;
    // the listed watermark makes no call here.
    control.forgetCalls();
    request();
    awaitPictures(++pictures);
    EXPECT_THAT(control.calls({"refTexture", "refProcess"}), ElementsAre("refTexture upscale")) << "tried again";
}

// Each call that needs memory fails once: for the corners, the image, its textures and the result.
TEST_F(QuickPicture, WithoutMemoryOfTheGpuItIsMadeInMemory) {
    control.offered[REF_TEXTURE][ALGO_TYPE_UPSCALE] = true;
    control.on(REF_TEXTURE, ALGO_TYPE_UPSCALE, {.run = invert});
    control.on(REF_PROCESS, ALGO_TYPE_UPSCALE, {.run = paintWhite});
    size_t pictures = 0;
    // Makes one picture and tells whether it stayed on the GPU, which is the case if refProcess
    // was never called. Both routes paint white, so the sum must exceed grey wherever the failure
    // struck.
    const auto take = [&](uint32_t format, const char* makeup) {
        control.forgetCalls();
        start({ALGO_TYPE_MFNR, ALGO_TYPE_UPSCALE}, {{"capture_feature_type", "3"}, {"makeup_type", makeup}}, format);
        const uint32_t bytes = paintGrey(record->vynInputBuff[0].imageBuffer);
        request();
        awaitPictures(++pictures);
        EXPECT_GT(sums.back(), 128.0 * bytes) << "white";
        return control.calls({"refProcess"}).empty();
    };
    for (const uint32_t format : {kNv21, kP010}) {
        int good = -1;
        do {
            SCOPED_TRACE(std::to_string(format) + ", " + std::to_string(++good));
            // Lets the first good calls succeed and fails the next one. The loop moves the failure
            // one call further each time and ends when a picture no longer falls back, meaning
            // that the failure lies beyond the last call. Alternating makeup_type between "" and
            // "1" gives each round a new context, so the calls for setting it up are made again.
            standin::failGl(good, 1);
        } while (!take(format, good % 2 ? "1" : ""));  // each with a new context
        // The failure of the last round was never reached and is still pending; it has to be
        // cleared before the next format.
        standin::failGl(0, 0);
        // At least six positions, 0 to 5, must have led to a fallback. If fewer did, the loop
        // ended before it covered the calls it is meant for.
        EXPECT_GE(good, 6);
    }

    // The algorithm had no memory, either.
    control.on(REF_TEXTURE, ALGO_TYPE_UPSCALE, {.run = [](PictralData*) {
                   // A framebuffer without attachments is incomplete, so glClear raises a GL error
                   // and draws nothing, while the handler still returns 0. The picture must then
                   // come from memory, so the GL error has to be noticed in spite of the good
                   // result.
                   GLuint empty = 0;
                   glGenFramebuffers(1, &empty);
                   glBindFramebuffer(GL_FRAMEBUFFER, empty);
                   glClear(GL_COLOR_BUFFER_BIT);
                   glDeleteFramebuffers(1, &empty);
                   return 0;
               }});
    for (const uint32_t format : {kNv21, kP010}) EXPECT_FALSE(take(format, ""));
}

// ---- deferred captures

TEST_F(QuickPicture, ADeferredCaptureAlsoGetsAJpegOfTheFullSize) {
    const KV deferred = {{"capture_job_type", "1"},
                         {"ref_frame_index", "1"},
                         {"ref_frame_timestamp", "2000"},
                         {"output_width", "512"},
                         {"output_height", "384"}};
    makeInterface(true);
    VYNRefFrameProcessor& processor = *algos->getRefFrameProcessor();
    const auto take = [&](const std::vector<AlgoType>& list, KV more) {
        // The deferred parameters follow those of the caller, so they win if a key appears twice.
        more.insert(more.end(), deferred.begin(), deferred.end());
        start(list, more);
        // Four bytes that the record knows only by address and size. They stay with the test,
        // unlike the blocks an algorithm hands over.
        auto* const block = static_cast<char*>(VYN_MALLOC(4));
        memcpy(block, "park", 4);
        record->pParamsHolder->set("watermark.device.addr", std::to_string(reinterpret_cast<intptr_t>(block)));
        record->pParamsHolder->set("watermark.device.size", "4");
        processor.init(record.get(), VYN_QUICK_INIT, true);
        EXPECT_EQ(process(processor, *record, 1), 0);
        // Freed as soon as process() returns, while the worker may still be at the full-size
        // picture. The processor must therefore have its own copy by then, and the size of 4 is
        // expected in the second message.
        VYN_FREE(block);  // its capture has ended
        record.reset();
    };
    std::vector<int> widths;
    control.on(REF_PROCESS, ALGO_TYPE_UPSCALE, {.run = [&](PictralData* data) {
                   widths.push_back(data->param("output_width", 0));
                   return 0;
               }});
    take({ALGO_TYPE_UPSCALE}, {});
    // One take gives two messages: first the preview picture without the deferred mark, then the
    // JPEG with it. The later counts of 4 and 6 follow from that.
    const auto first = awaitPictures(2);
    EXPECT_EQ(find(first[0], "jpeg_callback_for_defer_job"), "");
    EXPECT_EQ(find(first[1], "jpeg_callback_for_defer_job"), "1");
    EXPECT_EQ(find(first[1], "watermark.device.size"), "4");
    EXPECT_EQ(find(first[1], "extend_data_size"), "4");
    ASSERT_EQ(jpegs.size(), 1u);
    // 0xFFD8 is the marker that every JPEG file begins with.
    EXPECT_EQ(jpegs[0][0] << 8 | jpegs[0][1], 0xFFD8);
    // The same algorithm runs twice, with output_width set to the preview's 128 and then to the
    // 512 of the full size.
    EXPECT_THAT(widths, ElementsAre(kSide, 512));

    take({}, {});  // only captures that list it are scaled
    awaitPictures(4);
    EXPECT_EQ(widths.size(), 2u);

    // What can't be encoded goes out as an image, and says so.
    control.on(REF_PROCESS, ALGO_TYPE_UPSCALE, {.run = [&](PictralData* data) {
                   // Leaves the preview picture alone and swaps the image only in the full-size
                   // run, so just the sixth message, at index 5, is affected. It reports "0"
                   // instead of "1" and has no codecSize.
                   return data->param("output_width", 0) == kSide ? 0 : replaceImage(data, kY16);
               }});
    take({ALGO_TYPE_UPSCALE}, {});
    const Message failed = awaitPictures(6)[5];
    EXPECT_EQ(find(failed, "jpeg_callback_for_defer_job"), "0");
    EXPECT_EQ(failed.results[0].codecSize, 0);
    finish();
}

TEST_F(QuickPicture, TheFullSizePictureIsNotZoomedAgain) {
    configure(R"("com.kelmar.vyn.upscale.frontzoomsupport": {"type": "int", "value": [1]})");
    std::vector<int> widths;  // of the part that becomes the picture; 0 for all
    control.on(REF_PROCESS, ALGO_TYPE_UPSCALE, {.run = [&](PictralData* data) {
                   widths.push_back(data->upscaleRect.right - data->upscaleRect.left);
                   return 0;
               }});
    start({ALGO_TYPE_UPSCALE},
          {{"capture_job_type", "1"}, {"ref_frame_index", "0"}, {"ref_frame_timestamp", "1000"}, {"zoom_ratio", "2"}});
    record->capMode = CAP_MODE_FRONT_COMMON;
    static_cast<android::__tag_rect&>(record->cropRect) = {0, 0, kSide, kSide};
    VYNRefFrameProcessor& processor = *algos->getRefFrameProcessor();
    processor.init(record.get(), VYN_QUICK_INIT, true);
    EXPECT_EQ(process(processor, *record, 0), 0);
    awaitPictures(2);
    finish();
    // With a zoom of 2 the preview picture is made from the middle 128 / 2 = 64 columns' worth of
    // width. The full-size run gets an empty region, since cutting a second time would zoom by 4.
    EXPECT_THAT(widths, ElementsAre(kSide / 2, 0));
}

// ---- the client's watermark

TEST_F(QuickPicture, TheClientDrawsAWatermarkMeanwhile) {
    // Keeps the fixture's callback and calls it first, so that pictures are still counted while
    // this one answers the request of type 14.
    const auto showPicture = inCallback;
    std::string size;
    inCallback = [&](const Message& message) {
        showPicture(message);
        if (message.type != 14) return;
        const KV request = message.results[0].params;
        const auto address = [&](const char* key) { return VYNParamsHolder::get<int64_t>(request, key, 0); };
        // The second and fourth entries are the width and height for which the client should draw,
        // here 128 each.
        const auto& texts = *reinterpret_cast<const std::vector<std::string>*>(address("quick_size_ptr"));
        size = texts[1] + "x" + texts[3];
        slogan_info_v answer;
        answer.sloganInfos[0].sloganAddr = VYN_MALLOC(64);  // the library's from here on
        answer.reserveValue = {{"watermark_makeup_x", "12"}, {"watermark_border_Y", "7"}};
        (*reinterpret_cast<QuickWatermarkFunc*>(address("get_quick_watermark_ptr")))(answer);
    };
    std::vector<int> places;
    control.on(REF_PROCESS, ALGO_TYPE_WATERMARK, {.run = [&](PictralData* data) {
                   for (const char* key : {"watermark_makeup_x", "watermark_border_Y", "watermark_makeup_width"})
                       places.push_back(data->param(key, -1));
                   EXPECT_NE(data->sloganInfo.sloganInfos[0].sloganAddr, nullptr);
                   // In contrast to a failed upscale, a failed watermark does not cost the client
                   // its picture.
                   return 1;  // the picture comes without it
               }});
    const KV inLibrary = {{"quick_jpeg_watermark_process_in_vyn", "1"}};
    start({ALGO_TYPE_WATERMARK, ALGO_TYPE_UPSCALE}, inLibrary);
    request();
    awaitPictures(1);
    EXPECT_EQ(size, "128x128");
    // 12 and 7 come from the client's answer. The width was not in that answer and reads as 0
    // instead of the default -1, so it has been set all the same.
    EXPECT_THAT(places, ElementsAre(12, 7, 0));
    // The list names the watermark first, yet it runs last, on the finished image.
    EXPECT_THAT(control.calls({"refProcess"}), ElementsAre("refProcess upscale", "refProcess watermark"));

    control.on(REF_PROCESS, ALGO_TYPE_UPSCALE, {.result = 1});
    start({ALGO_TYPE_WATERMARK, ALGO_TYPE_UPSCALE}, inLibrary);
    request();  // asks for a watermark that nobody needs then
    finish();
    // Still the three entries of the first picture: after the failed upscale no watermark is
    // drawn. The 64 bytes of the unused answer must be freed nevertheless, which the destructor
    // checks.
    EXPECT_EQ(places.size(), 3u);
}

TEST_F(QuickPicture, TheFullSizePictureHasTheWatermarkOfItsCapture) {
    const auto showPicture = inCallback;
    inCallback = [&](const Message& message) {
        showPicture(message);
        if (message.type != 14) return;
        slogan_info_v answer;
        answer.makeupWidth = 1;
        answer.reserveValue = {{"watermark_makeup_x", "12"}, {"watermark_border_Y", "7"}};
        const KV request = message.results[0].params;
        const auto give = VYNParamsHolder::get<int64_t>(request, "get_quick_watermark_ptr", 0);
        (*reinterpret_cast<QuickWatermarkFunc*>(give))(answer);
    };
    // What the algorithm finds each time it draws. The sum in before is taken ahead of the
    // painting, so it shows whether the image already had a watermark.
    struct Drawn {
        int makeupX, borderY, watermark;
        uint64_t before;
        bool operator==(const Drawn&) const = default;
    };
    for (const bool isFramed : {false, true}) {  // drawn into the image, or around it into a new one
        SCOPED_TRACE(isFramed);
        std::vector<Drawn> drawn;
        control.on(REF_PROCESS, ALGO_TYPE_WATERMARK, {.run = [&](PictralData* data) {
                       drawn.push_back({data->param("watermark_makeup_x", -1), data->param("watermark_border_Y", -1),
                                        data->sloganInfo.makeupWidth, sumOf(data->vynInputBuff[0].imageBuffer)});
                       if (isFramed) replaceImage(data, kNv21);
                       return paintWhite(data);
                   }});
        start({ALGO_TYPE_WATERMARK}, {{"capture_job_type", "1"},
                                      {"ref_frame_index", "0"},
                                      {"ref_frame_timestamp", "1000"},
                                      {"quick_jpeg_watermark_process_in_vyn", "1"},
                                      {"watermark_makeup_enable", isFramed ? "1" : "0"},
                                      {"watermark_makeup_x", "40"},
                                      {"watermark_border_Y", "9"}});
        record->sloganInfo.makeupWidth = 2;
        const uint64_t unmarked = sumOf(record->vynInputBuff[0].imageBuffer);
        VYNRefFrameProcessor& processor = *algos->getRefFrameProcessor();
        processor.init(record.get(), VYN_QUICK_INIT, true);
        EXPECT_EQ(process(processor, *record, 0), 0);
        // Two messages for each round, counted from the start of the test.
        awaitPictures(isFramed ? 4 : 2);
        // The preview picture uses the client's answer (12, 7, 1), the full-size one the capture's
        // own values (40, 9, 2). Both start from the unmarked sum, so neither the painting in
        // place nor the replaced image of the first may leak into the second.
        EXPECT_THAT(drawn, ElementsAre(Drawn{12, 7, 1, unmarked}, Drawn{40, 9, 2, unmarked}));
    }
}

// ---- all at once

TEST_F(QuickPicture, CapturesCancelsAndTheEndMayMeet) {
    control.on(REF_PROCESS, ALGO_TYPE_UPSCALE, {.run = paintWhite});
    for (int round = 0; round < 3; ++round) {
        makeInterface(true);
        VYNRefFrameProcessor& processor = *algos->getRefFrameProcessor();
        std::vector<std::thread> clients;
        for (int client = 0; client < 3; ++client)
            clients.emplace_back([&, client] {
                for (int i = 0; i < 6; ++i) {
                    // Only the second of the three clients makes deferred captures, which yield a
                    // JPEG besides the picture.
                    const bool isDeferred = client == 1;
                    const auto own = capture({ALGO_TYPE_UPSCALE}, {{"quick_jpeg_version", "2"},
                                                                   {"capture_feature_type", "4"},
                                                                   {"capture_job_type", isDeferred ? "1" : "0"},
                                                                   {"preview_width", "128"},
                                                                   {"preview_height", "128"},
                                                                   {"output_width", "64"},
                                                                   {"output_height", "64"},
                                                                   {"ref_frame_index", "0"},
                                                                   {"ref_frame_timestamp", "1000"}});
                    own->identity = 100 * client + i;
                    addFrame(*own, 1);
                    processor.init(own.get(), VYN_QUICK_INIT, isDeferred);
                    // Of i = 0 to 5, 2 and 5 are cancelled, leaving 4 for each client. That makes
                    // 3 * 4 = 12 pictures and 4 JPEGs from the deferred client, 16 in a round. The
                    // count is exact, so a cancel by one client must not lose the pictures of
                    // another.
                    if (i % 3 == 2) {
                        processor.cancelProcess();
                        processor.uninit();
                        continue;
                    }
                    processor.init(own.get(), VYN_INIT, isDeferred);
                    EXPECT_EQ(process(processor, *own, 0), 0);
                }
            });
        // The threads use a reference into algos, so they have to end before it is reset. The
        // messages are counted right after the reset without waiting, which means that tearing
        // down must first deliver what was accepted.
        for (std::thread& client : clients) client.join();
        algos.reset();
        // Four pictures of each client, and as many JPEGs.
        EXPECT_EQ(messages(1).size(), 16u * static_cast<size_t>(round + 1));
    }
    // Over all rounds, each algorithm that was set up must have been shut down, whichever way
    // init, cancel and reset overlapped.
    const auto began = control.calls({"refInit"}), ended = control.calls({"refUninit"});
    EXPECT_EQ(began.size(), ended.size());
}

// ---- lists and tables

TEST(QuickPictureList, ChoosesTheAlgorithmsThatSuitAQuickPicture) {
    const struct {
        const char* what;
        VYNCapMode mode;
        std::vector<int> list;
        KV params;
        // In the order expected, as the choice also sorts: {1, 26, 15} becomes {15, 1, 26}, while
        // at a zoom of 0.6 the 26 is dropped and the rest stays in place. Entries can be replaced
        // too: 78 turns into 79, 37, 80 ahead of 1 for a professional capture that needs it.
        std::vector<int> chosen;
    } cases[] = {
        {"the widest camera", CAP_MODE_COMMON, {1, 26, 15}, {{"zoom_ratio", "0.6"}}, {1, 15}},
        {"faces", CAP_MODE_COMMON, {1, 26, 15}, {}, {15, 1, 26}},
        {"tones of a professional", CAP_MODE_PROFESSIONAL, {1, 78}, {{"quick_jpeg_need_chdr", "1"}}, {79, 37, 80, 1}},
        {"the same without couple HDR", CAP_MODE_PROFESSIONAL, {1, 78, 37}, {}, {78, 1}},
        {"tones of others", CAP_MODE_COMMON, {1, 78}, {}, {1}},
        {"Ultra HDR", CAP_MODE_MASTER, {1, 78}, {{"ultra_hdr_enable", "1"}}, {84, 89, 80, 1}},
        {"Ultra HDR of others", CAP_MODE_COMMON, {1, 78}, {{"ultra_hdr_enable", "1"}}, {84, 89, 1}},
        {"a burst's picture", CAP_MODE_MASTER, {1, 78}, {{"ultra_hdr_enable", "1"}, {"burst_capture_type", "2"}}, {1}},
        {"a preview frame", CAP_MODE_COMMON, {10, 17}, {{"ref_frame_from_preview", "1"}}, {17}},
        {"no filter", CAP_MODE_COMMON, {1, 17}, {{"filter_enable", "0"}, {"blacksoft_enable", "0"}}, {1}},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.what);
        PictralData record, capture;
        record.pParamsHolder = VYN_NEW(VYNParamsHolderImpl);
        capture.pParamsHolder = VYN_NEW(VYNParamsHolderImpl);
        // Both records get the same parameters, but only the first has a mode and a list, and its
        // list is changed in place.
        for (const auto& [key, value] : each.params) {
            record.pParamsHolder->set(key, value);
            capture.pParamsHolder->set(key, value);
        }
        record.capMode = each.mode;
        for (const int type : each.list) record.algoFlag.push_back(static_cast<AlgoType>(type));
        android::chooseWorkAlgos(record, capture);
        EXPECT_THAT(record.algoFlag, testing::ElementsAreArray(each.chosen));
    }
}

TEST(QuickPictureKind, TellsTheBaseFrameByItsExposure) {
    // Only positions 4 (darker, -2) and 5 (brighter, 1) differ from 0. In mode 25 with three zsl
    // frames, position 2 lies among those and gives 0, whereas 3, 5 and 4 go by exposure to 1, 2
    // and 3. Mode 7 gives 4, 5 and 6 for exposures of 0, 1 and -2.
    const int evs[24] = {0, 0, 0, 0, -2, 1};
    const struct {
        int mode, featureType, zslFrames, position, kind;
    } cases[] = {{25, 50, 3, 2, 0},  {25, 50, 3, 3, 1},  {25, 50, 3, 5, 2}, {25, 50, 3, 4, 3},  {7, 50, 0, 0, 4},
                 {7, 50, 0, 5, 5},   {7, 50, 0, 4, 6},   {7, 66, 0, 0, -1}, {40, 50, 3, 2, -1}, {25, 50, 0, 2, -1},
                 {7, 50, 0, 24, -1}, {7, 50, 0, -1, -1}, {25, 3, 3, 2, -1}};
    for (const auto& each : cases) {
        VYNParamsHolderImpl params;
        params.set("decision_bracket_mode", each.mode);
        params.set("capture_feature_type", each.featureType);
        params.set("zsl_frame_cnt", each.zslFrames);
        // The 24 is the length of evs, so positions 24 and -1 lie just outside and must give -1
        // without reading the array. Other modes and feature types give -1 too, as does mode 25
        // without zsl frames.
        EXPECT_EQ(VYNRefFrameProcessor::getRefBaseType(params, each.position, evs, 24), each.kind)
            << "mode " << each.mode << ", position " << each.position;
    }
}

}  // namespace
