// A stored capture of eight frames, through the cache and past it, beside one stream of as many bytes to the same disk;
// wanted: a ratio of 1.1 at most.

#include "Beside.h"

#include "standin.h"
#include "storage/VYNIOController.h"

#include <pictral/VynBuffer.h>

#include <fcntl.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <memory>

namespace {

constexpr int kFrames = 8;
constexpr uint32_t kWidth = 4096, kHeight = 3072, kNv21 = 17;
constexpr size_t kFrameSize = size_t{kWidth} * kHeight * 3 / 2, kPiece = 4 << 20;
constexpr char kStore[] = "/data/vendor/camera_process/0";

struct Frames {
    Frames() {
        for (AHardwareBuffer*& frame : buffers) {
            VYNMemTrace::HardwareBuff::allocate(kWidth, kHeight, kNv21, &frame, 0x33, __FILE_NAME__, __LINE__);
            const PlaneLock lock(frame, kLockReadWrite);
            const std::vector<uint8_t> pixels = benchPixels(lock.planes.size);
            std::copy(pixels.begin(), pixels.end(), lock.planes.planes[0].data);
        }
    }
    ~Frames() {
        for (AHardwareBuffer* frame : buffers) VYN_BUFFER_RELEASE(frame);
    }

    // A job that the store may release.
    std::vector<CacheItem> job() const {
        std::vector<CacheItem> items(kFrames + 2);
        for (size_t i = 0; i < items.size(); ++i) {
            items[i].jobId = 1;
            items[i].task = {i == 0         ? DEFER_START
                             : i <= kFrames ? DEFER_ADD
                                            : DEFER_END,
                             0, int64_t(i), 0, items.size()};
            items[i].params = VYN_NEW(KV, KV{{"identity", "1"}});
            if (items[i].task.type != DEFER_ADD) continue;
            items[i].imageInfo.imageBuffer = buffers[i - 1];
            VYN_BUFFER_ACQUIRE(buffers[i - 1]);
        }
        return items;
    }

    AHardwareBuffer* buffers[kFrames]{};
};

void writeStream(const std::string& path) {
    static uint8_t* const piece = static_cast<uint8_t*>(aligned_alloc(4096, kPiece));
    const int fd = open(path.c_str(), O_WRONLY | O_CREAT | O_DIRECT, 0644);
    for (size_t written = 0; written < kFrames * kFrameSize; written += kPiece)
        if (write(fd, piece, kPiece) != ssize_t{kPiece}) abort();
    fdatasync(fd);
    close(fd);
}

void job(benchmark::State& state, bool direct) {
    const standin::Phone phone;
    VYNFileStorage::createDirectory(kStore);
    const std::string folder = phone.path(kStore);
    const int disk = open(folder.c_str(), O_RDONLY);
    const Frames frames;
    VYNIOController store(nullptr, kStore);
    if (direct) store.updateEnvParams({{"avai_memory", "1000000000"}, {"pulvane_pressure_io_level", "0"}});
    runBeside(
        state,
        [&] {
            store.saveJob(frames.job());
            store.forcewriteJob(true);
        },
        [&] { writeStream(folder + "/stream"); },
        [&] {
            for (const auto& old : std::filesystem::directory_iterator(folder)) std::filesystem::remove_all(old);
            syncfs(disk);
        });
    close(disk);
    state.SetBytesProcessed(state.iterations() * kFrames * kFrameSize);
}
BENCHMARK_CAPTURE(job, cached, false)->UseManualTime()->Iterations(15)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(job, direct, true)->UseManualTime()->Iterations(15)->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
