// What the library adds to a capture of eight 12-megapixel frames: the time from its start to its picture, less that of
// the algorithms and of the encoder, which the result tells.

#include "Beside.h"

#include <pictral/PictralApi.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include <cmath>
#include <cstdlib>
#include <future>
#include <sstream>
#include <string>

namespace {

using Clock = std::chrono::steady_clock;
constexpr int kFrames = 8, kWidth = 4000, kHeight = 3000;

struct Picture {
    Clock::time_point came;
    uint32_t size = 0;
    std::string times;  // "name:milliseconds", separated by commas
};
// Replaced before each capture, as a promise takes one value and gives one future. A second
// picture for the same capture would make set_value() throw.
std::promise<Picture> g_picture;

void onData(int type, const std::vector<callback_data_t>& results, void*, const KV&) {
    // The clock is read before anything else, so that taking the result apart does not count as
    // time of the library.
    Picture picture{Clock::now(), 0, {}};
    if (type != 0 || results.empty()) return;
    KV info;
    camVynSetResultInfo(results.front(), type, info);
    picture.size = results.front().codecSize;
    for (const auto& [key, value] : info)
        if (key == "resultinfo_vyn_proc_times") picture.times = value;
    g_picture.set_value(std::move(picture));
}

// Waves, with other noise in each frame.
BufferRef expose(int number) {
    // Made once, with eight rows more than a frame. Frame number n starts n rows further down:
    // frame 0 reads rows 0 to 2999, frame 7 rows 7 to 3006.
    static const std::vector<uint8_t> noise = benchPixels(kWidth * (kHeight + kFrames));
    AHardwareBuffer* buffer = nullptr;
    if (VYNMemTrace::HardwareBuff::allocate(kWidth, kHeight, 17, &buffer, 0x33, __FILE_NAME__, __LINE__) != 0)
        return nullptr;
    BufferRef frame(buffer);
    const PlaneLock lock(buffer, kLockReadWrite);
    std::vector<float> wave(kWidth);
    // The wave is a product of one factor per column and one per row, so the sines are computed
    // once. It stays within 80 of 120, and noise of up to 15 gives 40 to 215, which fits a byte.
    for (int x = 0; x < kWidth; ++x) wave[x] = 80 * std::sin(x / 9.0f);
    for (int y = 0; y < kHeight; ++y) {
        uint8_t* luma = lock.planes.planes[0].data + size_t{lock.planes.planes[0].rowStride} * y;
        const float down = std::cos(y / 7.0f);
        for (int x = 0; x < kWidth; ++x)
            luma[x] = static_cast<uint8_t>(120 + wave[x] * down) + noise[(y + number) * kWidth + x] % 16;
        // Two rows of luma share one row of chroma, which has as many bytes as a row of luma; 128
        // leaves it without colour.
        if (y % 2 == 0)
            std::fill_n(lock.planes.planes[1].data + lock.planes.planes[1].rowStride * (y / 2), kWidth, 128);
    }
    return frame;
}

// Milliseconds of what is not the library's: its own wait for a turn is left out.
double stages(const std::string& times) {
    // Adds the number after the last colon of each entry. For "a:12.5,proc_queue_wait:3,pre_b:2"
    // the sum is 12.5; an entry without a number adds 0.
    double sum = 0;
    std::istringstream list(times);
    for (std::string stage; std::getline(list, stage, ',');)
        if (!stage.starts_with("proc_queue_wait") && !stage.starts_with("pre_"))
            sum += atof(stage.c_str() + stage.rfind(':') + 1);
    return sum;
}

void capture(benchmark::State& state, const char* mode) {
    setenv("VYN_ROOT", PHONE, 0);
    camVynCreate(nullptr, onData, nullptr, 0, {{"key_vyn_version", "VYNVersion5"}});
    // The identity has to stay the last entry, since the loop below renews it through back().
    KV params{{"capture_mode", mode},
              {"camera_id", "0"},
              {"logic_camera_id", "0"},
              {"package_name", "com.example.bench"},
              {"capture_algo_list", "vyn_algo_mfll,vyn_algo_lpnr,vyn_algo_ai_deblur"},
              {"capture_request_num", std::to_string(kFrames)},
              {"capture_scene", "13"},  // no companion scores the frames as they come in: that has no stage of its own
              {"identity", "0"}};
    camVynInit(nullptr, params, {}, nullptr);
    std::vector<BufferRef> frames;
    for (int i = 0; i < kFrames; ++i) frames.push_back(expose(i));

    std::vector<double> own, shares;
    int64_t identity = 0;
    for (auto _ : state) {
        // Must be in place before the first call, as the result goes to whichever promise is there
        // when it comes.
        g_picture = {};
        params.back().value = std::to_string(++identity);
        std::vector<image_info_t> images(kFrames);
        for (int i = 0; i < kFrames; ++i) {
            VYN_BUFFER_ACQUIRE(frames[i].get());  // the library takes a reference over
            images[i].imageBuffer = frames[i].get();
            images[i].frameId = i + 1;
        }
        KV answer;
        const auto start = Clock::now();
        int refused = camVynStartCapture(params);
        for (const image_info_t& image : images) refused |= camVynAddFrameBuff({image}, params, {}, answer);
        refused |= camVynProcessImages(images, params, {}, answer);
        if (refused) return state.SkipWithError("a call was refused");
        // Blocks until onData() has delivered the picture of this capture.
        const Picture picture = g_picture.get_future().get();
        if (picture.size == 0) return state.SkipWithError("there is no picture");
        const double wall = std::chrono::duration<double, std::milli>(picture.came - start).count();
        // With 200 ms from start to picture and stages of 180 ms, the library's own part is 20 ms
        // and its share 10 percent.
        own.push_back(wall - stages(picture.times));
        shares.push_back(100 * own.back() / wall);
        state.SetIterationTime(wall / 1000);
    }
    // Reorders the values it is given, which does no harm after the loop. With seven iterations it
    // picks index 3.
    const auto median = [](std::vector<double>& values) {
        std::nth_element(values.begin(), values.begin() + values.size() / 2, values.end());
        return values[values.size() / 2];
    };
    // Both medians are taken separately, so they may stem from different iterations.
    state.counters["library_ms"] = median(own);
    state.counters["library_%"] = median(shares);
    camVynDeinit(nullptr, params);
    camVynDestroy();
}

BENCHMARK_CAPTURE(capture, parallel, "common")->UseManualTime()->Iterations(7)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(capture, serial, "professional")->UseManualTime()->Iterations(7)->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
