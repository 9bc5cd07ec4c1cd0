// What an application's transactions add to the plain calls: captures of eight 12-megapixel frames without algorithms, so
// that little else is left. "added_ms" is the median difference of two captures in turn.

#include "Beside.h"

#include "../examples/Application.h"

#include <pictral/PictralApi.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include <camera/CameraMetadata.h>

#include <future>
#include <string>

using namespace android;

namespace {

// Times the same capture taken in two ways, through Application's transactions and by direct
// camVyn calls, and reports both medians and their difference. The two ways use the same frames
// and the same base parameters, and a running identity keeps their captures apart. They share the
// promise g_picture, which is replaced before a capture starts and fulfilled by the result
// callback, so captures must follow one another without overlap. For the same reason the Door is
// gone before the plain calls create their own session.
constexpr int kFrames = 8, kWidth = 4000, kHeight = 3000;

// Runs once before the timed loop, so the allocations stay out of the samples. Row stride times
// scanline covers the padding too, which lets one fill per plane do.
std::vector<BufferRef> newFrames() {
    std::vector<BufferRef> frames;
    for (int i = 0; i < kFrames; ++i) {
        AHardwareBuffer* buffer = nullptr;
        VYNMemTrace::HardwareBuff::allocate(kWidth, kHeight, 17, &buffer, 0x33, __FILE_NAME__, __LINE__);
        const PlaneLock lock(buffer, kLockReadWrite);
        for (int plane : {0, 1})
            std::fill_n(lock.planes.planes[plane].data,
                        size_t{lock.planes.planes[plane].rowStride} * lock.planes.planes[plane].scanline, 128);
        // The lock still holds here and goes out of scope at the end of this pass, before the
        // frames are used.
        frames.emplace_back(buffer);
    }
    return frames;
}

// The announced number of frames comes from kFrames, as do the loops that add them, so the two
// cannot drift apart. Identity 0 goes only into the initialization; captures count from 1.
KV paramsOf(int64_t identity) {
    return {{"identity", std::to_string(identity)},      {"capture_mode", "common"},
            {"camera_id", "0"},                          {"logic_camera_id", "0"},
            {"capture_algo_list", "vyn_algo_mfll"},      {"capture_request_num", std::to_string(kFrames)},
            {"package_name", "com.example.capture"},     {"imagereader_hash", "1"},
            {"max_hold_images", "24"}};
}

// The caller owns the block. takePlainly() frees it itself, while a Door leaves it to its
// CameraMetadata, which takes over the pointer it is built from.
camera_metadata* newMetadata() {
    camera_metadata* block = allocate_camera_metadata(4, 64);
    const uint8_t quality = 90;
    add_camera_metadata_entry(block, ANDROID_JPEG_QUALITY, &quality, 1);
    return block;
}

// Global because the callbacks carry no context of ours. A promise can be fulfilled once, and a
// second set_value() throws, so every capture must put a new one here before it starts.
std::promise<void> g_picture;

struct Holder {
    const CameraMetadata* metadata;
};

class Door {
public:
    // The callback is in place before the first transaction goes out, so no result can arrive
    // without a receiver.
    Door() {
        mApplication.onCapture = [](const TransactMap&) { g_picture.set_value(); };
        mApplication.send(APP_CMD_CREATE, {{g_KeyCreate_vynVersion, {"5"}}});
        KV init = paramsOf(0);
        init.push_back({"vyn_module", "2"});
        mApplication.send(APP_CMD_ALGO_INIT, {{g_KeyAlgoInit_params, flat(init)}});
    }
    // Sent from the destructor's body, while the application, the metadata and the holder all
    // still exist.
    ~Door() { mApplication.send(APP_CMD_DESTROY, {}); }

    // Start, one transaction per frame, then processing, in that order; after that it blocks until
    // onCapture fulfils the promise. The text and the parameter lists are built inside the
    // measured time.
    void take(int64_t identity, const std::vector<BufferRef>& frames) {
        g_picture = {};
        const KV params = paramsOf(identity);
        mApplication.send(APP_CMD_START_CAPTURE, {{g_KeyStartCap_params, flat(params)}});
        for (int i = 0; i < kFrames; ++i) {
            // A copy for each frame, so that the number and time stamp of one frame do not pile up
            // in the next one's parameters or in those for processing.
            KV own = params;
            own.push_back({"frameNumber", std::to_string(i + 1)});
            own.push_back({"time_stamp", std::to_string(i + 1)});
            // Objects travel as text: the pointer is registered with the application, and the
            // number it gets there is sent in its place.
            const auto object = [&](const void* pointer) {
                return std::vector<std::string>{std::to_string(mApplication.add(pointer))};
            };
            mApplication.send(APP_CMD_ADD_FRAME, {{g_KeyAddFrame_params, flat(own)},
                                                  {g_KeyAddFrame_hardwareBufObj, object(frames[i].get())},
                                                  {g_KeyAddFrame_imageBufObj, object(frames[i].get())},
                                                  {g_KeyAddFrame_logicmetaObj, object(&mHolder)}});
        }
        mApplication.send(APP_CMD_PROCESS_IMAGES, {{g_KeyProcImages_params, flat(params)}});
        g_picture.get_future().wait();
    }

private:
    // Keys and values in turn: {a: 1, b: 2} becomes "a", "1", "b", "2", so a key has an even index
    // and its value is the next text.
    static std::vector<std::string> flat(const KV& params) {
        std::vector<std::string> texts;
        for (const auto& [key, value] : params) texts.insert(texts.end(), {key, value});
        return texts;
    }

    Application mApplication;
    // Must stay before mHolder, which takes its address; members are built in the order of their
    // declaration.
    CameraMetadata mMetadata{newMetadata()};
    Holder mHolder{&mMetadata};
};

// Other messages pass without effect, since an early set_value() would end the wait before the
// picture is there.
void onData(int type, const std::vector<callback_data_t>&, void*, const KV&) {
    if (type == CALLBACK_MSG_CAPTURE_RESULT) g_picture.set_value();
}

// The counterpart of Door::take(): the same steps and the same wait, with the arguments as
// structures instead of text.
void takePlainly(int64_t identity, const std::vector<BufferRef>& frames) {
    g_picture = {};
    const KV params = paramsOf(identity);
    camVynStartCapture(params);
    std::vector<image_info_t> images(kFrames);
    KV answer;
    for (int i = 0; i < kFrames; ++i) {
        // Frames count from 1 to 8, as frameNumber and time_stamp do in Door::take().
        images[i].frameId = images[i].timestamp = i + 1;
        images[i].imageBuffer = frames[i].get();
        // One more reference per capture, because the same frames serve all later captures as
        // well.
        VYN_BUFFER_ACQUIRE(images[i].imageBuffer);
        camera_metadata* block = newMetadata();
        // The image gets a copy, so the block it was made from can be freed at once.
        images[i].logicMetadata = camVynMetadataCopy(block);
        free_camera_metadata(block);
        camVynAddFrameBuff({images[i]}, params, {}, answer);
    }
    KV own = params;
    camVynProcessImages(images, own, {}, answer);
    g_picture.get_future().wait();
}

// A steady clock, so that setting the system time during a capture cannot distort the result.
double milliseconds(const std::function<void()>& work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

void BM_door(benchmark::State& state) {
    const std::vector<BufferRef> frames = newFrames();
    std::vector<double> byDoor, plain;
    int64_t identity = 0;
    constexpr int kCaptures = 5;
    for (auto _ : state) {
        {
            // The inner scope ends the Door, and with it sends the destroy transaction, before
            // camVynCreate() below.
            Door door;
            for (int i = 0; i < kCaptures; ++i) byDoor.push_back(milliseconds([&] { door.take(++identity, frames); }));
        }
        // Creating, initializing and destroying lie outside milliseconds(), so they count in the
        // benchmark's own time but not in the counters.
        camVynCreate(nullptr, onData, nullptr, 0, {{"key_vyn_version", "VYNVersion5"}});
        camVynInit(nullptr, paramsOf(0), {}, nullptr);
        for (int i = 0; i < kCaptures; ++i) plain.push_back(milliseconds([&] { takePlainly(++identity, frames); }));
        camVynDestroy();
    }
    // Reorders the samples but keeps their values, so a second call gives the same answer. Eight
    // iterations of five captures make 40 samples, of which index 20 is taken, the upper of the
    // two middle ones.
    const auto median = [](std::vector<double>& times) {
        std::nth_element(times.begin(), times.begin() + times.size() / 2, times.end());
        return times[times.size() / 2];
    };
    state.counters["door_ms"] = median(byDoor);
    state.counters["plain_ms"] = median(plain);
    state.counters["added_ms"] = median(byDoor) - median(plain);
}
BENCHMARK(BM_door)->Iterations(8)->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
