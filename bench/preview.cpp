// What the library adds to a preview frame: the time from the client's call to its callback through five nodes that do
// nothing, less that of as many bare hand-overs between threads, taken in the same loop.

#include "BareQueue.h"
#include "preview/VYNPreviewManager.h"

#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include <benchmark/benchmark.h>
#include <dlfcn.h>
#include <system/camera_metadata.h>

#include "standin.h"

#include <algorithm>
#include <future>
#include <iterator>
#include <memory>
#include <string>
#include <vector>

namespace {

using Clock = Arrival::Clock;

// Sends frames one at a time through a preview manager with five nodes and waits for the result
// callback. After each frame an item runs through a chain of bare queues, and the difference of
// the two medians is what the library itself costs. The callbacks reach the measuring thread
// through two globals: g_ready tells that the configured manager gave notice, g_answer when a
// frame's result came. The notice must have come before the first frame is sent.
Arrival g_answer;
std::promise<void> g_ready;

void onNotice(int, const KV&) { g_ready.set_value(); }
void onData(int message, const std::vector<callback_data_t>&, void*, const KV&) {
    // Other messages are left out, as they would end a sample too early.
    if (message == CALLBACK_MSG_PREVIEW_RESULT) g_answer.note();
}

// As many parameters as an application sends.
KV parameters(const std::string& name, int count) {
    KV params;
    for (int i = 0; i < count; ++i) params.push_back({name + std::to_string(i), std::to_string(i)});
    return params;
}

// What a camera says of a frame, with room for the text in which the library adds its results.
struct Metadata {
    Metadata() : block(allocate_camera_metadata(kEntries, kEntries * 8 + 4096), free_camera_metadata) {
        constexpr struct {
            const char* name;
            int type;
        } kKnown[] = {
#define VENDOR_TAG(name, type) {name, type},
#include <pictral/names/VendorTags.def>
        };
        for (uint32_t i = 0; i < kEntries; ++i) {
            // The first ids get the names and types of the library's known tags; the rest are
            // nameless numbers that bring the block to the size of a real one.
            const bool isKnown = i < std::size(kKnown);
            const uint32_t id = 0x80000000 + i;
            if (isKnown) tags.push_back({kKnown[i].name, std::to_string(id)});
            standin::tagTypes({{id, isKnown ? kKnown[i].type : TYPE_INT64}});
            // Eight bytes of zero are enough for one value of any metadata type, and read as zero
            // in each of them.
            const int64_t value = 0;
            add_camera_metadata_entry(block.get(), id, &value, 1);
        }
    }
    static constexpr uint32_t kEntries = 600;
    KV tags;
    // Carries its own deleter, since the block comes from the camera metadata allocator.
    const std::unique_ptr<camera_metadata, decltype(&free_camera_metadata)> block;
};

// Enables a single pipeline, the preview with one camera, and keeps output and master size equal.
// The 40 numbered parameters are only there for their amount.
init_info configuration(const KV& tags) {
    init_info info;
    info.vendorTags = tags;
    info.params = parameters("configuration_", 40);
    info.params.push_back({"capture_mode", "common"});
    info.pipelineConfig.mCameraNum = 1;
    VYNComponent& preview = info.pipelineConfig.components[PREVIEW_PIPELINE_PREVIEW];
    preview.enable = 1;
    preview.outputWidth = preview.masterWidth = 1440;
    preview.outputHeight = preview.masterHeight = 1080;
    preview.algoNodes = {"preview_sat", "preview_rtb", "preview_pf", "preview_lsd", "preview_gesture"};
    return info;
}

double median(std::vector<double>& values) {
    std::nth_element(values.begin(), values.begin() + values.size() / 2, values.end());
    return values[values.size() / 2];
}

void frame(benchmark::State& state) {
    void* const nodes = dlopen(PHONE "/odm/lib64/libquillalgos.so", RTLD_NOW);
    if (!nodes) return state.SkipWithError(dlerror());
    // A new promise for each repetition, since the last one is already fulfilled. It must be in
    // place before the manager can give notice.
    g_ready = {};
    const Metadata metadata;
    VYNPreviewManager manager(onNotice, onData, nullptr, nodes, false);
    manager.init(configuration(metadata.tags));
    g_ready.get_future().wait();

    // Declared before the chain, so it is still there while the queues' threads end.
    Arrival passed;
    std::vector<std::unique_ptr<BareQueue>> chain;  // the last one first
    // The end of the chain notes the arrival. Each queue added after it passes on to the one added
    // before, so an item pushed into the last of the six makes six hand-overs. The queues sit
    // behind pointers, so their addresses hold when the vector grows.
    chain.push_back(std::make_unique<BareQueue>([&] { passed.note(); }));
    while (chain.size() < 6)
        chain.push_back(std::make_unique<BareQueue>([next = chain.back().get()] { next->push(next); }));

    image_info_t image;
    image.logicMetadata = metadata.block.get();
    camVynBufferAllocate(1440, 1080, 17, &image.imageBuffer, 0x33, nullptr);
    KV params = parameters("request_", 30);
    params.push_back({"preview_callback_type", "0"});
    // Must stay the last parameter: the loop writes each frame's identity through params.back().
    params.push_back({"identity", ""});
    std::vector<double> times, bareTimes;
    // The send runs inside the measured time, for the library and for the chain alike.
    const auto sample = [](Arrival& arrival, std::vector<double>& into, const auto& send) {
        std::this_thread::sleep_for(std::chrono::microseconds(60));  // the threads fall asleep
        const Clock::rep sent = Clock::now().time_since_epoch().count();
        send();
        into.push_back((arrival.await() - sent) * 1e-3);
    };
    for (auto _ : state) {
        // Frame number and identity rise together, so no two frames of a run share one.
        params.back().value = std::to_string(++image.frameId);
        sample(g_answer, times, [&] { manager.dispatchInputData(params, {image}, nullptr, {}, {}); });
        sample(passed, bareTimes, [&] { chain.back()->push(&chain); });
        // This is the whole way through the library; the share of the bare hand-overs is taken off
        // only in the counter library_us.
        state.SetIterationTime(times.back() * 1e-6);
    }
    while (!chain.empty()) chain.pop_back();
    VYN_BUFFER_RELEASE(image.imageBuffer);
    state.counters["bare_us"] = median(bareTimes);
    state.counters["library_us"] = median(times) - median(bareTimes);
}

BENCHMARK(frame)->UseManualTime()->Iterations(3000)->Repetitions(5)->Unit(benchmark::kMicrosecond);

}  // namespace

BENCHMARK_MAIN();
