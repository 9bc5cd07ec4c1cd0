// The smallest client: one picture of two gray frames.

#include <android/hardware_buffer.h>
#include <pictral/PictralApi.h>
#include <pictral/VynBuffer.h>
#include <system/graphics.h>

#include <cstdio>
#include <cstring>
#include <future>

// Set by onData and awaited by main; 0 means that the capture ended without a picture. A promise
// takes one value, so this serves a single capture.
std::promise<int> pictureSize;

// On a thread of the library.
void onData(int message, const std::vector<callback_data_t>& results, void*, const KV&) {
    if (message == CALLBACK_MSG_CAPTURE_RESULT) pictureSize.set_value(results.front().codecSize);
    if (message != CALLBACK_MSG_RELEASE_IMAGES || results.empty()) return;
    // Without this, main would wait for ever when no picture comes.
    for (const auto& [key, value] : results.front().params)
        if (key == "capture_ended_without_picture") pictureSize.set_value(0);
}

image_info_t grayFrame(int number) {
    constexpr uint32_t kWidth = 640, kHeight = 480, kOften = 0x33;
    const AHardwareBuffer_Desc desc{kWidth, kHeight, 1, HAL_PIXEL_FORMAT_YCRCB_420_SP, kOften, 0, 0, 0};
    image_info_t frame;
    AHardwareBuffer_allocate(&desc, &frame.imageBuffer);
    // 128 is a middle brightness and, in the colour samples, no colour, so one value does for all
    // planes. The lock is limited to this statement and gone before the frame is returned.
    if (const PlaneLock lock(frame.imageBuffer, kLockReadWrite); lock)
        memset(lock.planes.planes[0].data, 128, lock.planes.size);
    frame.frameId = frame.timestamp = number;
    frame.format = desc.format;
    frame.width = kWidth;
    frame.height = kHeight;
    return frame;
}

int main() {
    // capture_request_num agrees with the two frames made below; change them together.
    KV params{{"identity", "1"},
              {"capture_mode", "common"},
              {"camera_id", "0"},
              {"logic_camera_id", "0"},
              {"capture_algo_list", "vyn_algo_mfll"},
              {"capture_request_num", "2"}};
    KV answer;
    camVynCreate(nullptr, onData, nullptr, 0, {{"key_vyn_version", "VYNVersion5"}});
    camVynInit(nullptr, params, {}, nullptr);
    camVynStartCapture(params);
    std::vector<image_info_t> frames{grayFrame(1), grayFrame(2)};
    // Frames go in one by one, and then all together to be processed.
    for (const image_info_t& frame : frames) camVynAddFrameBuff({frame}, params, {}, answer);
    camVynProcessImages(frames, params, {}, answer);
    // Blocks until onData has set the size, so the library is not shut down while it still works
    // on the picture.
    printf("A JPEG of %d bytes\n", pictureSize.get_future().get());
    camVynDeinit(nullptr, {});
    camVynDestroy();
}
