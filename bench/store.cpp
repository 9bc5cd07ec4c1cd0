// How fast a stored capture gets to the disk, beside one sequential stream that goes around the page cache: eight raw
// frames, every file on the disk before the call returns.

#include "Beside.h"
#include "standin.h"
#include "storage/VYNIOController.h"

#include <pictral/VYNMemTrace.h>
#include <pictral/VynBuffer.h>

#include <fcntl.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <memory>

namespace {

constexpr char kStore[] = "/data/vendor/camera_process/0";
constexpr uint32_t kFrames = 8, kWidth = 3500, kHeight = 2688, kRaw16 = 32;  // 18.8 MB each
using Clock = std::chrono::steady_clock;

std::vector<BufferRef> makeFrames() {
    const std::vector<uint8_t> pixels = benchPixels(size_t{kWidth} * kHeight * 2);
    std::vector<BufferRef> frames;
    for (uint32_t i = 0; i < kFrames; ++i) {
        AHardwareBuffer* frame = nullptr;
        if (VYNMemTrace::HardwareBuff::allocate(kWidth, kHeight, kRaw16, &frame, 0x33, __FILE_NAME__, __LINE__) != 0)
            abort();
        const PlaneLock lock(frame, kLockReadWrite);
        memcpy(lock.planes.planes[0].data, pixels.data(), pixels.size());
        frames.emplace_back(frame);
    }
    return frames;
}

// As a recording leaves it; the store takes it over.
std::vector<CacheItem> makeJob(int64_t identity, const std::vector<BufferRef>& frames) {
    std::vector<CacheItem> items(frames.size() + 3);
    for (size_t i = 0; i < items.size(); ++i) {
        CacheItem& item = items[i];
        const bool isFrame = i >= 2 && i + 1 < items.size();
        item.jobId = identity;
        item.task = {isFrame ? DEFER_ADD
                     : i < 2 ? static_cast<int32_t>(i)
                             : DEFER_END,
                     0, static_cast<int64_t>(i), 0, items.size()};
        item.params = VYN_NEW(KV, KV{{"identity", std::to_string(identity)}});
        if (!isFrame) continue;
        item.imageInfo.imageBuffer = frames[i - 2].get();
        VYN_BUFFER_ACQUIRE(item.imageInfo.imageBuffer);
    }
    return items;
}

void writeStream(const std::string& path, size_t size) {
    constexpr size_t kPiece = 4 << 20;
    static const std::unique_ptr<void, decltype(&free)> piece(aligned_alloc(4096, kPiece), free);
    memset(piece.get(), 0x5a, kPiece);
    const int fd = open(path.c_str(), O_CREAT | O_TRUNC | O_WRONLY | O_DIRECT, 0644);
    for (size_t written = 0; written < size; written += kPiece)
        if (write(fd, piece.get(), kPiece) != kPiece) abort();
    fdatasync(fd);
    close(fd);
}

double secondsOf(auto&& work) {
    const auto start = Clock::now();
    work();
    return std::chrono::duration<double>(Clock::now() - start).count();
}

// "speed" is the stream's time in parts of the store's; the time is the store's.
void storeJob(benchmark::State& state, bool isMemoryShort) {
    const standin::Phone phone;
    VYNIOController store(nullptr, kStore);
    store.updateEnvParams(
        {{"avai_memory", isMemoryShort ? "1000000000" : "8000000000"}, {"pulvane_pressure_io_level", "0"}});
    const std::vector<BufferRef> frames = makeFrames();
    const std::string stream = phone.path("/stream");
    std::vector<double> speeds;
    int64_t identity = 0;
    for (auto _ : state) {
        const std::vector<CacheItem> job = makeJob(++identity, frames);
        const double time = secondsOf([&] {
            store.saveJob(job);
            store.forcewriteJob(true);
        });
        store.deleteJob({0, 0, identity, true}, "finish");
        store.forcewriteJob(true);
        speeds.push_back(secondsOf([&] { writeStream(stream, size_t{kFrames} * kWidth * kHeight * 2); }) / time);
        unlink(stream.c_str());
        state.SetIterationTime(time);
    }
    std::nth_element(speeds.begin(), speeds.begin() + speeds.size() / 2, speeds.end());
    state.counters["speed"] = speeds[speeds.size() / 2];
}

void fifteenTimes(benchmark::internal::Benchmark* benchmark) {
    benchmark->UseManualTime()->Iterations(15)->Unit(benchmark::kMillisecond);
}
BENCHMARK_CAPTURE(storeJob, usually, false)->Apply(fifteenTimes);
BENCHMARK_CAPTURE(storeJob, whileMemoryIsShort, true)->Apply(fifteenTimes);

}  // namespace

int main(int count, char** arguments) {
    setenv("TMPDIR", "/var/tmp", 0);  // a disk, where /tmp may be memory
    standin::property("vendor.kelmar.camera.debug.keep_raw_data", "0");
    benchmark::Initialize(&count, arguments);
    benchmark::RunSpecifiedBenchmarks();
}
