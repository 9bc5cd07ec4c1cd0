// How fast a stored capture gets to the disk, beside one sequential stream that goes around the page cache: eight raw
// frames, every file on the disk before the call returns. That alone costs much of the stream's speed, since the disk
// must finish what it has before each file gets its name: how much is measured with the bare files.

#include "Beside.h"
#include "standin.h"
#include "storage/VYNIOController.h"

#include <pictral/VYNMemTrace.h>
#include <pictral/VynBuffer.h>

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <memory>
#include <thread>

namespace {

constexpr char kStore[] = "/data/vendor/camera_process/0";
constexpr uint32_t kFrames = 8, kWidth = 3500, kHeight = 2688, kRaw16 = 32;
constexpr size_t kFrameSize = size_t{kWidth} * kHeight * 2;  // 18.8 MB
using Clock = std::chrono::steady_clock;

std::vector<BufferRef> makeFrames() {
    const std::vector<uint8_t> pixels = benchPixels(kFrameSize);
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
    constexpr size_t kPiece = 4 << 20, kHugePage = 2 << 20;
    static const std::unique_ptr<void, decltype(&free)> piece(aligned_alloc(kHugePage, kPiece), free);
    madvise(piece.get(), kPiece, MADV_HUGEPAGE);
    memset(piece.get(), 0x5a, kPiece);
    const int fd = open(path.c_str(), O_CREAT | O_TRUNC | O_WRONLY | O_DIRECT, 0644);
    for (size_t rest = (size + 4095) & ~size_t{4095}; rest > 0;) {
        const size_t part = std::min(rest, kPiece);
        if (write(fd, piece.get(), part) != static_cast<ssize_t>(part)) abort();
        rest -= part;
    }
    if (fdatasync(fd) != 0) abort();
    close(fd);
}

// The frames' files as the store must write them, out of memory that is ready: nothing is copied, locked or encoded.
void writeBareFiles(const std::string& folder) {
    std::filesystem::create_directory(folder);
    std::atomic<uint32_t> next = 0;
    const auto writer = [&] {
        for (uint32_t i; (i = next++) < kFrames;) {
            const std::string path = folder + "/" + std::to_string(i);
            writeStream(path + ".tmp", kFrameSize);
            std::filesystem::rename(path + ".tmp", path);
        }
    };
    { const std::jthread first(writer), second(writer), third(writer); }
    VYNFileStorage::syncDirectory(folder);
}

double secondsOf(auto&& work) {
    const auto start = Clock::now();
    work();
    return std::chrono::duration<double>(Clock::now() - start).count();
}

double median(std::vector<double> values) {
    std::nth_element(values.begin(), values.begin() + values.size() / 2, values.end());
    return values[values.size() / 2];
}

// "speed" is the stream's time in parts of the store's, "bare" in parts of the bare files'; the time is the store's.
void storeJob(benchmark::State& state, bool isMemoryShort) {
    const standin::Phone phone;
    VYNIOController store(nullptr, kStore);
    store.updateEnvParams(
        {{"avai_memory", isMemoryShort ? "1000000000" : "8000000000"}, {"pulvane_pressure_io_level", "0"}});
    const std::vector<BufferRef> frames = makeFrames();
    const std::string stream = phone.path("/stream"), bareFiles = phone.path("/bare");
    std::vector<double> speeds, bareSpeeds;
    int64_t identity = 0;
    for (auto _ : state) {
        const std::vector<CacheItem> job = makeJob(++identity, frames);
        const double time = secondsOf([&] {
            store.saveJob(job);
            store.forcewriteJob(true);
        });
        store.deleteJob({0, 0, identity, true}, "finish");
        store.forcewriteJob(true);
        const double streamTime = secondsOf([&] { writeStream(stream, kFrames * kFrameSize); });
        std::filesystem::remove(stream);
        speeds.push_back(streamTime / time);
        bareSpeeds.push_back(streamTime / secondsOf([&] { writeBareFiles(bareFiles); }));
        std::filesystem::remove_all(bareFiles);
        state.SetIterationTime(time);
    }
    state.counters["speed"] = median(speeds);
    state.counters["bare"] = median(bareSpeeds);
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
