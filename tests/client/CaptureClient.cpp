/*
 * Drives the exported functions as a camera application would and gathers what comes back, so that
 * a test can wait for it. A capture is a start, its frames and a request, all with the same
 * parameters. The results arrive in onData(), which copies them into mResults under mMutex and
 * wakes results(). The callback ignores its context and finds the fixture through sClient, so only
 * one client can be in use at a time. The library has to be created and initialised before a
 * capture, and is destroyed before the remaining buffers are counted.
 */
#include "client/CaptureClient.h"

#include <android/hardware_buffer.h>
#include <system/camera_metadata.h>

#include "encode/JpegDecode.h"
#include "fixtures/TestAlgos.h"

#include <pictral/VynBuffer.h>

#include <algorithm>
#include <cstring>

CaptureClient* CaptureClient::sClient = nullptr;

// The first pair with the key wins. A missing key gives an empty text, just like a key with an
// empty value.
std::string CaptureClient::Result::operator[](const std::string& key) const {
    for (const auto& pair : info)
        if (pair.key == key) return pair.value;
    return {};
}

CaptureClient::CaptureClient() {
    sClient = this;
    standin::property("ro.hardware", "qcom");
    phone.library("/odm/lib64/libquillalgos.so", testalgos::kFile);
}

// The library is destroyed while sClient is still set, because onData() uses it without a check.
// Buffers are counted last, when the library has had its chance to release them.
CaptureClient::~CaptureClient() {
    camVynDestroy();
    sClient = nullptr;
    EXPECT_EQ(standin::liveBuffers(), 0u);
}

void CaptureClient::create(const char* version) {
    camVynCreate(nullptr, onData, nullptr, 0, {{"key_vyn_version", version}});
}

void CaptureClient::init(const KV& more) {
    KV params = {{"capture_mode", mode},
                 {"camera_id", "0"},
                 {"logic_camera_id", "0"},
                 {"package_name", "test.camera"},
                 {"capture_algo_list", algos}};
    // Added at the end, not replaced: a key that is already in the list then occurs twice, with
    // the value from here second.
    params.insert(params.end(), more.begin(), more.end());
    EXPECT_EQ(camVynInit(nullptr, params, {}, nullptr), 0);
}

KV CaptureClient::capture(int64_t identity, int frames, const KV& more) const {
    KV params = {{"identity", std::to_string(identity)},
                 {"capture_mode", mode},
                 {"camera_id", "0"},
                 {"logic_camera_id", "0"},
                 {"capture_algo_list", algos},
                 {"capture_request_num", std::to_string(frames)}};
    params.insert(params.end(), more.begin(), more.end());
    return params;
}

// The caller owns the buffer and the metadata of the returned image until add() hands them over or
// giveBack() frees them.
image_info_t CaptureClient::image(int64_t frameId, int luma) {
    constexpr uint32_t kNv21 = 17;
    const AHardwareBuffer_Desc desc{kWidth, kHeight, 1, kNv21, 0x33, 0, 0, 0};
    image_info_t image;
    EXPECT_EQ(AHardwareBuffer_allocate(&desc, &image.imageBuffer), 0);
    AHardwareBuffer_Planes planes;
    EXPECT_EQ(AHardwareBuffer_lockPlanes(image.imageBuffer, 0x33, -1, nullptr, &planes), 0);
    for (int y = 0; y < kHeight; ++y) {
        memset(static_cast<uint8_t*>(planes.planes[0].data) + y * planes.planes[0].rowStride, luma, kWidth);
        // Interleaved chroma starts at the lower of the two plane addresses, whichever colour
        // comes first. Filling it with 128 makes the picture grey, so its brightness is luma
        // alone. Each chroma row is written twice, as rows 46 and 47 both lead to row 23.
        auto* chroma = static_cast<uint8_t*>(std::min(planes.planes[1].data, planes.planes[2].data));
        memset(chroma + y / 2 * planes.planes[1].rowStride, 128, kWidth);
    }
    AHardwareBuffer_unlock(image.imageBuffer, nullptr);

    camera_metadata* block = allocate_camera_metadata(4, 64);
    const int32_t orientation = 0;
    const uint8_t quality = 90;
    add_camera_metadata_entry(block, ANDROID_JPEG_ORIENTATION, &orientation, 1);
    add_camera_metadata_entry(block, ANDROID_JPEG_QUALITY, &quality, 1);
    image.frameId = frameId;
    // In nanoseconds, about 30 frames a second: frame 3 is at 99 ms.
    image.timestamp = frameId * 33'000'000;
    // The image keeps the library's copy, so the block built here is freed at once.
    image.logicMetadata = camVynMetadataCopy(block);
    free_camera_metadata(block);
    return image;
}

void CaptureClient::giveBack(const image_info_t& image) {
    AHardwareBuffer_release(image.imageBuffer);
    free(image.logicMetadata);
}

int CaptureClient::add(const KV& params, const image_info_t& image) {
    KV answer;
    const int result = camVynAddFrameBuff({image}, params, {}, answer);
    // A refused image still belongs to the client. After 0 it must not be touched any more.
    if (result != 0) giveBack(image);
    return result;
}

// The request names a frame by its id only and carries no buffer, as the frames were added before.
int CaptureClient::request(const KV& params, int64_t frameId) {
    std::vector<image_info_t> frames(1);
    frames[0].frameId = frameId;
    KV list = params, answer;
    return camVynProcessImages(frames, list, {}, answer);
}

void CaptureClient::take(int64_t identity, int frames, const KV& more) {
    const KV params = capture(identity, frames, more);
    EXPECT_EQ(start(params), 0);
    for (int i = 1; i <= frames; ++i) EXPECT_EQ(frame(params, i), 0) << "frame " << i;
    EXPECT_EQ(request(params), 0);
}

// Returns everything that has come, which may be more than asked for. After 60 seconds the list is
// filled up to count, so callers may index it: with one of three results there, the other two have
// message and identity -1.
std::vector<CaptureClient::Result> CaptureClient::results(size_t count) {
    std::unique_lock lock(mMutex);
    if (!mCame.wait_for(lock, std::chrono::seconds(60), [&] { return mResults.size() >= count; }))
        ADD_FAILURE() << "only " << mResults.size() << " of " << count << " results came";
    std::vector<Result> taken;
    taken.swap(mResults);
    taken.resize(std::max(taken.size(), count), Result{-1, -1, {}, {}, -1});
    return taken;
}

void CaptureClient::onData(int type, const std::vector<callback_data_t>& results, void*, const KV&) {
    if (type == CALLBACK_MSG_PREVIEW_RESULT)
        for (const auto& [key, value] : results.at(0).params)
            if (key == "ref_buffer" && value != "0") ++sClient->quickPictures;
    if (type != PICTURE && type != NO_PICTURE) {
        if (!sClient->onMessage || results.empty() || results[0].params.empty()) return;
        const KV& params = results[0].params;
        // The address of the texts comes as a decimal number in the first parameter, and that of
        // the function that takes the answer in the second.
        const auto* pairs = reinterpret_cast<std::vector<std::string>*>(atol(params[0].value.c_str()));
        if (params[0].key != "cb_result_ptr" || !pairs) return;
        sClient->onMessage(type, *pairs);
        const auto* take = reinterpret_cast<const OutputParamsFunc*>(atol(params.at(1).value.c_str()));
        // Looked at after onMessage has run, so that the handler can still fill in the answer.
        if (!sClient->answer.empty()) (*take)(sClient->answer);
        return;
    }
    for (const callback_data_t& data : results) {
        if (type == NO_PICTURE && data.timeStamp == 0 && sClient->storesCaptures) continue;  // only closes images
        Result result{type, data.timeStamp, {}, {}, -1};
        camVynSetResultInfo(data, type, result.info);
        if (data.image.imageBuffer) {
            const PlaneLock lock(data.image.imageBuffer, kLockRead);
            const uint8_t* pixels = lock.planes.planes[0].data;
            // An encoded picture is kept as bytes and decoded for its brightness; any other is
            // read directly. If neither works, brightness stays -1.
            if (data.codecSize > 0) {
                result.jpeg.assign(pixels, pixels + data.codecSize);
                const BufferRef picture(decodeJpeg(pixels, data.codecSize));
                if (const PlaneLock decoded(picture.get(), kLockRead); decoded)
                    result.brightness = decoded.planes.planes[0].data[0];
            } else if (lock) {
                result.brightness = pixels[0];
            }
        }
        // Runs before the result is stored and without mMutex, so a test waiting in results() does
        // not see this picture until the handler has returned.
        if (type == PICTURE && sClient->inCallback) sClient->inCallback(data.timeStamp);
        std::lock_guard guard(sClient->mMutex);
        sClient->mResults.push_back(std::move(result));
        sClient->mCame.notify_all();
    }
}
